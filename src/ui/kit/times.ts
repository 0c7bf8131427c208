/** In the user's own order and language. */
export const DATE = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' });
export const TIME = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });
