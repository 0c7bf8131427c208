/** Models do not know it, and pages speak of "today" and "tomorrow". */
export const currentDate = (): string => dayOf(Date.now());

export const dayOf = (timestamp: number): string =>
  new Date(timestamp).toLocaleDateString('en-US', {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    year: 'numeric',
  });
