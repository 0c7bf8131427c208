// Days and times of day in the notations of pages: a date field holds "2027-01-15" where people read "15.01.2027" or "Jan 15,
// 2027", and "2:30 PM" is the same as "14:30".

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

/** "9:05", "2:30 PM", "14h30" */
const TIME =
  /(?<![\d.,:/h-])(?<hour>[01]?\d|2[0-3])(?:[:h](?<minute>[0-5]\d))?(?:\s?(?<half>[ap])\.?m\b\.?)?(?![\d:]|[.,]\d)/giu;

/** The text with all its days as "2027-01-15" and all its times as "14:30". */
export const inIsoNotation = (text: string): string =>
  NOTATIONS.reduce(
    (written, notation) =>
      written.replace(notation, (found, ...rest) => {
        const { year, month, day } = rest.at(-1) as Record<'year' | 'month' | 'day', string>;
        const number = numberOfMonth(month);
        return number ? [year, ...[number, day].map(twoDigits)].join('-') : found;
      }),
    text,
  ).replace(TIME, (found, ...rest) => {
    const { hour, minute, half } = rest.at(-1) as Partial<Record<'hour' | 'minute' | 'half', string>>;
    if (!minute && !half) return found;
    const shift = half ? (/p/i.test(half) ? 12 : 0) - (hour === '12' ? 12 : 0) : 0;
    return `${twoDigits(Number(hour) + shift)}:${minute ?? '00'}`;
  });

const twoDigits = (part: string | number): string => `${part}`.padStart(2, '0');

const ISO_MOMENT = /(?<![\d-])\d{4}-\d\d-\d\d(?![\d-])|(?<![\d:])\d\d:\d\d(?![\d:])/;
/** Whether it names a day or a time, so that a page may have it in another notation. */
export const namesMoment = (text: string): boolean => /\d/.test(text) && ISO_MOMENT.test(inIsoNotation(text));

/** 0 for none. */
function numberOfMonth(name: string): number {
  const isNumber = /^\d+$/.test(name);
  const month = isNumber ? Number(name) : MONTHS.findIndex(names => names.includes(name.toLowerCase())) + 1;
  return month <= 12 ? month : 0;
}
