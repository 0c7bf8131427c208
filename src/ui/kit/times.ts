const inWords = (options: Intl.DateTimeFormatOptions) => {
  const known = new Intl.DateTimeFormat(undefined, options);
  // Damaged records have none.
  return { format: (time: number) => (time ? known.format(time) : 'at an unknown time') };
};

/** In the user's own order and language. */
export const DATE = inWords({ dateStyle: 'medium' });
export const TIME = inWords({ dateStyle: 'medium', timeStyle: 'short' });
