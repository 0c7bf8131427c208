// One day in the notations of pages: a date field holds "2027-01-15" where people read "15.01.2027" or "Jan 15, 2027".

const LANGUAGES = ['en', 'de', 'fr', 'es'];

/** The names of each month in lower case, long and short ones, without full stops. */
const MONTHS = Array.from({ length: 12 }, (_, month) =>
  LANGUAGES.flatMap(language =>
    (['long', 'short'] as const).map(style =>
      new Intl.DateTimeFormat(language, { month: style, timeZone: 'UTC' })
        .format(Date.UTC(2027, month, 15))
        .replace(/\.$/, '')
        .toLowerCase(),
    ),
  ),
);

const NOTATIONS = [
  /(?<![\d.,/-])(?<day>\d{1,2})\.(?<month>\d{1,2})\.(?<year>\d{4})(?!\d)/gu,
  // "04/05/2027" may be two days, so it is none.
  /(?<![\d.,/-])(?<day>1[3-9]|2\d|3[01])\/(?<month>\d{1,2})\/(?<year>\d{4})(?!\d)/gu,
  /(?<![\d.,/-])(?<month>\d{1,2})\/(?<day>1[3-9]|2\d|3[01])\/(?<year>\d{4})(?!\d)/gu,
  /(?<![\d.,/-])(?<day>\d{1,2})(?:st|nd|rd|th|er|\.)? (?:de )?(?<month>\p{L}{3,10})\.?,? (?:de )?(?<year>\d{4})(?!\d)/gu,
  /(?<!\p{L})(?<month>\p{L}{3,10})\.? (?<day>\d{1,2})(?:st|nd|rd|th)?,? (?<year>\d{4})(?!\d)/gu,
];

/** The text with all its days as "2027-01-15". */
export const withIsoDays = (text: string): string =>
  NOTATIONS.reduce(
    (written, notation) =>
      written.replace(notation, (found, ...rest) => {
        const { year, month, day } = rest.at(-1) as Record<'year' | 'month' | 'day', string>;
        const number = numberOfMonth(month);
        return number ? [year, ...[number, day].map(part => `${part}`.padStart(2, '0'))].join('-') : found;
      }),
    text,
  );

const ISO_DAY = /(?<![\d-])\d{4}-\d\d-\d\d(?![\d-])/;
export const namesDay = (text: string): boolean => /\d{4}/.test(text) && ISO_DAY.test(withIsoDays(text));

/** 0 for none. */
function numberOfMonth(name: string): number {
  const isNumber = /^\d+$/.test(name);
  const month = isNumber ? Number(name) : MONTHS.findIndex(names => names.includes(name.toLowerCase())) + 1;
  return month <= 12 ? month : 0;
}
