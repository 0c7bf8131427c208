// Whether a text speaks of what only eyes can tell: colours, pictures, and whether something can be read.
import { matcherOf } from './negators.ts';

const LOOKS = [
  'colou?r(?:s|ed)?|red|green|blue|yellow|orange|purple|pink|gr[ae]y|black|white|brown|dark|bright',
  'readable|legible|unreadable|illegible|contrast|blurr?(?:y|ed)|bold|italic|overlap\\p{L}*|cut off|truncated|aligned|centered',
  'farb\\p{L}*|rot\\p{L}{0,2}|grün\\p{L}{0,2}|blau\\p{L}{0,2}|gelb\\p{L}{0,2}|schwarz\\p{L}{0,2}|weiß\\p{L}{0,2}|lesbar\\p{L}{0,2}',
  'couleurs?|rouges?|verte?s?|bleue?s?|jaunes?|noire?s?|blanc(?:he)?s?|lisibles?',
  'color(?:es)?|roj[ao]s?|verdes?|azul(?:es)?|amarill[ao]s?|negr[ao]s?|blanc[ao]s?|legibles?',
].join('|');
/** The text of a page tells something of these as well: that a picture is there, or that a row is chosen. */
const TOLD_IN_PART = [
  'highlighted',
  'pictures?|images?|photos?|logos?|icons?|avatars?|thumbnails?|illustrations?|charts?|graphs?|diagrams?|drawings?|canvas|maps?',
  'bild(?:er)?|fotos?|symbole?|icônes?|im[aá]gen(?:es)?',
].join('|');

const SEEN = matcherOf(`${LOOKS}|${TOLD_IN_PART}`);
export const needsEyes = (text: string): boolean => SEEN.test(text);

const EACH_LOOK = new RegExp(matcherOf(LOOKS).source, 'giu');
/** Colours and the like, of which the text of a page says nothing. */
export const looksIn = (text: string): string[] => text.match(EACH_LOOK) ?? [];
