// Signs that whoever claims something has looked at the page: what it quotes, and the numbers that it gives.
import type { EvidenceAction } from '../../contracts/loop.ts';
import { type NumberInText, numbersIn } from '../../reading/numbers.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { remembering } from '../../reading/remembering.ts';
import { mentions, normalizeNegativeStateText, quotesIn } from '../../reading/words.ts';
import { isAsserted, isCalledAbsent } from './asserted.ts';
import { namesOf } from './interactions.ts';
import { CONTROL_ROLES } from './pageBlocks.ts';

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
