// Whether a text speaks of what only eyes can tell: colours, pictures, and whether something can be read.
import { matcherOf } from './negators.ts';

const SEEN = matcherOf(
  [
    'colou?r(?:s|ed)?|red|green|blue|yellow|orange|purple|pink|gr[ae]y|black|white|brown|dark|bright',
    'pictures?|images?|photos?|logos?|icons?|avatars?|thumbnails?|illustrations?|charts?|graphs?|diagrams?|drawings?|canvas|maps?',
    'readable|legible|unreadable|illegible|contrast|blurr?(?:y|ed)|highlighted|bold|italic|overlap\\p{L}*|cut off|truncated|aligned|centered',
    'farb\\p{L}*|rot\\p{L}{0,2}|grün\\p{L}{0,2}|blau\\p{L}{0,2}|gelb\\p{L}{0,2}|schwarz\\p{L}{0,2}|weiß\\p{L}{0,2}|bild(?:er)?|fotos?|symbole?|lesbar\\p{L}{0,2}',
    'couleurs?|rouges?|verte?s?|bleue?s?|jaunes?|noire?s?|blanc(?:he)?s?|icônes?|lisibles?',
    'color(?:es)?|roj[ao]s?|verdes?|azul(?:es)?|amarill[ao]s?|negr[ao]s?|blanc[ao]s?|im[aá]gen(?:es)?|fotos?|legibles?',
  ].join('|'),
);

export const needsEyes = (text: string): boolean => SEEN.test(text);
