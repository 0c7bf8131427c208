// Texts that read differently tomorrow, or in an hour, without anything being wrong.
import { matcherOf } from './negators.ts';
import { MONTH } from './numbers.ts';

/**
 * The \\1 wants the separator of a date again, so "12/05/2025" fits and "12/05-2025" does not. It
 * counts capturing groups from the front, so no alternative before it may bring one; the others
 * here capture nothing.
 */
const PASSING = matcherOf(
  [
    '\\d{1,4}([-/.])\\d{1,2}\\1\\d{2,4}|\\d{1,2}:\\d{2}(?::\\d{2})?(?: ?[ap]m)?|\\d{1,2} ?(?:[ap]m|uhr)',
    `\\d{1,2}(?:st|nd|rd|th|\\.)?,? (?:of |de )?${MONTH}|${MONTH}\\.? \\d{1,4}`,
    '(?:mon|tues|wednes|thurs|fri|satur|sun)day|today|yesterday|tomorrow|just now|\\p{L}+ ago|in \\d+ (?:day|hour|minute)s?',
    '(?:mon|diens|donners|frei|sams|sonn)tag|mittwoch|sonnabend|heute|gestern|vor \\d+ \\p{L}+',
    "(?:lun|mar|mercre|jeu|vendre|same)di|dimanche|aujourd['’]hui|hier|demain|il y a",
    'lunes|martes|miércoles|jueves|viernes|sábado|domingo|hoy|ayer|mañana|hace \\d+ \\p{L}+',
    // Greetings
    'good (?:morning|afternoon|evening)|guten (?:morgen|tag|abend)|bonjour|bonsoir|buen[oa]s (?:días|tardes|noches)',
  ].join('|'),
);

/**
 * One alternative that fits is enough: "5 minutes ago" passes by its "minutes ago".
 */
export const tellsPassingTime = (text: string): boolean => PASSING.test(text);
