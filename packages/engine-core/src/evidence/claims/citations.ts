// Signs that whoever claims something has looked at the page: what it quotes, and the numbers that it gives.
import type { EvidenceAction } from '../../contracts/loop.ts';
import { sentencesOf } from '../../reading/clauses.ts';
import { ABSENT, matcherOf } from '../../reading/negation.ts';
import { type NumberInText, numbersIn } from '../../reading/numbers.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { remembering } from '../../reading/remembering.ts';
import { mentions, normalizeNegativeStateText, quotesIn, wordsOnly } from '../../reading/words.ts';
import { isAsserted, isCalledAbsent } from './asserted.ts';
import { namesOf } from './interactions.ts';
import { CONTROL_ROLES, FIELD_ROLES } from './pageBlocks.ts';
import { NAMES_FIELD } from './placeWords.ts';
import type { Page } from './rule.ts';
import { namesThing } from './sharedWords.ts';

/** What the agent used and typed, it knew before. */
export function ownWords(interactions: readonly EvidenceAction[]): (part: string) => boolean {
  const own = interactions
    .flatMap(interaction => [...namesOf(interaction), interaction.typed ?? ''])
    .map(normalizeNegativeStateText);
  return part => own.some(name => name !== '' && mentions(name, part));
}

const SHORTEST_CITATION = 3;
/** Nobody reads the amounts of a longer text one by one. */
const LONGEST_TEXT = 5000;
const REMEMBERED_CHARS = 500_000;

/** The pages of a session repeat the same texts. */
const readNumbers = remembering(REMEMBERED_CHARS, text => numbersIn(text));
export const numbersShownIn = (text: string): NumberInText[] => readNumbers(text.slice(0, LONGEST_TEXT));

const isSameNumber = (one: NumberInText, other: NumberInText): boolean =>
  (!one.currency || !other.currency || one.currency === other.currency) &&
  one.readings.some(value => other.readings.includes(value));

/** Whether the claim quotes a text or gives a number that stands on the page now. Names of controls prove nothing. */
export function citesPage(
  claim: string,
  page: readonly Pick<OutlineNode, 'role' | 'text'>[],
  isOwn: (part: string) => boolean,
): boolean {
  const texts = page.flatMap(({ role, text }) =>
    CONTROL_ROLES.has(role) || (role === 'heading' && !/\d/.test(text))
      ? []
      : normalizeNegativeStateText(text),
  );
  const controls = new Set(
    page.flatMap(({ role, text }) => (CONTROL_ROLES.has(role) ? normalizeNegativeStateText(text) : [])),
  );
  const quotes = quotesIn(claim.toLowerCase());
  const citesText = quotes.some(
    ({ quote, start, end }) =>
      quote.length >= SHORTEST_CITATION &&
      !isOwn(quote) &&
      !controls.has(quote) &&
      !isCalledAbsent(claim, start + 1, end) &&
      texts.some(text => mentions(text, quote)),
  );
  if (citesText) return true;
  const numbers = numbersIn(claim).filter(
    ({ start, end, text, currency }) => (currency || text.length > 1) && isAsserted(claim, start, end),
  );
  if (numbers.length === 0) return false;
  const shown = texts.flatMap(numbersShownIn);
  return numbers.some(number => shown.some(other => isSameNumber(number, other)));
}

const SAYS_GONE = matcherOf(`${ABSENT}|lost|verloren|perdu|perdid[oa]`);

/** Whether something that the agent typed, and that the claim speaks of, really stands nowhere on the page. */
export const missesTyped = (claim: string, interactions: readonly EvidenceAction[], page: Page): boolean =>
  quotesIn(claim).some(
    ({ quote, start, end }) =>
      (SAYS_GONE.test(claim) || !isAsserted(claim, start + 1, end)) &&
      interactions.some(({ typed }) => typed === quote) &&
      !page.some(({ role, text }) => !CONTROL_ROLES.has(role) && mentions(text, quote)),
  );

/** Whether a field that the claim names has lost what the agent typed there. */
export const lacksTyped = (claim: string, interactions: readonly EvidenceAction[], page: Page): boolean =>
  page.some(
    ({ role, name, value }) =>
      FIELD_ROLES.has(role) &&
      !value &&
      name !== '' &&
      mentions(claim, name) &&
      interactions.some(interaction => interaction.typed && namesOf(interaction).includes(wordsOnly(name))),
  );

export const STAYS = matcherOf(
  [
    'continues?|keeps|stays?|stayed|remains?|remained|still|comes? back|came back|reappears?|reappeared|is back|in the list again',
    'bleib(?:t|en)|blieb(?:en)?|weiterhin|noch|wieder da|taucht wieder',
    'restent?|toujours|encore|réapparaît|revient',
    'siguen?|permanecen?|quedan?|todav[íi]a|reaparecen?|vuelven?',
  ].join('|'),
);

/** "The heading still says '3 unread'", and it does. */
export const confirmsStay = (claim: string, page: Page): boolean =>
  !NAMES_FIELD.test(claim) &&
  quotesIn(claim).some(
    ({ quote, start }) =>
      quote.length >= SHORTEST_CITATION &&
      STAYS.test(sentencesOf(claim.slice(Math.max(0, start - 40), start)).at(-1) ?? '') &&
      page.some(({ role, text }) => !CONTROL_ROLES.has(role) && namesThing(text, quote)),
  );
