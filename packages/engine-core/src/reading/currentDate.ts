/** Models do not know it, and pages speak of "today" and "tomorrow". */
export const currentDate = (): string =>
  new Date().toLocaleDateString('en-US', {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    year: 'numeric',
  });
