// Whether a check wants to see a value, or only names it on the way to what it wants: "the badge shows 3" does, "adding 3
// items updates the total" does not.
import { matcherOf, PREPOSITION } from '../../reading/negators.ts';

const VERIFY = '(?:verify|check|ensure|confirm|assert)(?: that)?';
const SAYS = [
  'is|are|was|were|be|equals?|shows?|displays?|reads?|says|has|have|contains?|includes?|lists?|holds?|costs?|becomes?|remains?|stays?|returns?|finds?|expect',
  '(?:changes?|updates?|switch(?:es)?|increases?|decreases?|rises?|drops?|falls?|grows?|goes|jumps?|defaults?|changed|updated|set|reset) to',
  'ist|sind|wird|werden|beträgt|betragen|zeigt|zeigen|lautet|enthält|enthalten|hat|haben|kostet|kosten|gibt',
  'est|sont|affichent?|contient|contiennent|coûtent?|indique|es|son|muestran?|contienen?|tienen?|cuestan?|indica|hay',
].join('|');
const EXACTLY = [
  'exactly|precisely|now|still|currently|(?:(?:the|an?) )?(?:total|sum|price|amount|count|quantity)(?: of)?|an?|un total de',
  'genau|jetzt|insgesamt|exactement|maintenant|exactamente|ahora',
].join('|');

const SAYS_SOMETHING = matcherOf(SAYS);
const IS_SAID = new RegExp(
  `(?:^|[:=]|(?<!\\p{L})(?:${VERIFY}|${SAYS}))(?:\\s*(?<!\\p{L})(?:${EXACTLY}))?[\\s"'„“«(]*$`,
  'iu',
);

/** "10 EUR more than before", "a 4-digit code" */
const IS_DIFFERENCE =
  /^(?:-\p{L}|(?: \p{L}+)? (?:less|more|fewer|higher|lower|cheaper|off|extra|additional|weniger|mehr|günstiger|teurer|moins|plus|menos|más)(?!\p{L}))/iu;
/** The page may show "2 MB" as "2048 KB", and a code of 6 digits as itself. */
const HAS_UNIT =
  /^\s?(?:[kmgt]i?b|bytes?|[kcm]?m|k?g|lbs?|oz|miles?|ft|inch(?:es)?|l|ml|ms|s|secs?|seconds?|min|minutes?|h|hours?|°?[cf]|digits?|characters?|letters?|Ziffern|Stellen|Zeichen|chiffres|caractères|dígitos|caracteres)(?![\p{L}\p{N}])/iu;
/** "30 day trial is offered" counts no trials. */
const IS_SINGULAR = /^(?: \p{L}+)+? (?:is|was|has|ist|wird|est|es)(?!\p{L})/iu;

export function isNumberWanted(check: string, value: string): boolean {
  const start = check.indexOf(value);
  const [before, behind] = [check.slice(0, start), check.slice(start + value.length)];
  if (IS_DIFFERENCE.test(behind) || HAS_UNIT.test(behind)) return false;
  if (before === '' && value !== '1' && IS_SINGULAR.test(behind)) return false;
  return IS_SAID.test(before) || isLabelled(before, behind);
}

/** "Total 42" */
function isLabelled(before: string, behind: string): boolean {
  const [words, wordsBehind] = [before, behind].map(text => text.toLowerCase().match(/[\p{L}'’-]+/gu) ?? []);
  return (
    words!.length <= 3 &&
    !/[,;]/.test(before) &&
    wordsBehind!.length <= 2 &&
    ![...words!, ...wordsBehind!].some(word => PREPOSITION.test(word) || SAYS_SOMETHING.test(word)) &&
    // "Adding 3 items", "Express shipping adds 3"
    !/ing$/.test(words![0] ?? '') &&
    !/s$/.test(words!.slice(1).at(-1) ?? '')
  );
}

const IS_FIRST = new RegExp(`^(?:${VERIFY} )?(?:the )?$`, 'i');

/** For a country or a currency: "a customer from Germany can order", where what is wanted comes behind it. */
export function isOnlyMentioned(check: string, start: number, end: number): boolean {
  const before = check.slice(0, start);
  return /\p{L}/u.test(check.slice(end)) && !IS_FIRST.test(before) && !SAYS_SOMETHING.test(before);
}
