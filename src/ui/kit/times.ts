const inWords = (options: Intl.DateTimeFormatOptions) => {
  // Made when it is first needed: the browser loads its language data for it, and the first screen would wait.
  let known: Intl.DateTimeFormat | undefined;
  return {
    format(time: number): string {
      // Damaged records have none.
      if (!time) return 'at an unknown time';
      known ??= new Intl.DateTimeFormat(undefined, options);
      return known.format(time);
    },
  };
};

/** In the user's own order and language. */
export const DATE = inWords({ dateStyle: 'medium' });
export const TIME = inWords({ dateStyle: 'medium', timeStyle: 'short' });
