// Not everything that an agent finds wrong after an action has to do with what the action changed.
import type { PageChange } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { denialsIn, matcherOf } from '../../reading/negation.ts';
import { quotesIn } from '../../reading/words.ts';
import { CLAUSE_END } from './acknowledges.ts';
import { STAYS } from './citations.ts';
import { isAboutInteractions } from './interactions.ts';
import { CONTROL_ROLES } from './pageBlocks.ts';
import type { Page } from './rule.ts';
import { contentWords, namesThing, sharedWords, sharesWord } from './sharedWords.ts';

/** Their names only say what stands in them. */
const FRAMES = /^(?:heading|list|table|grid|tree|region|group|form|navigation|columnheader|img)$/;

/** "The total is the same as before": it stands there, and none of what came is about it. */
export function isAboutUnchanged(
  claim: string,
  page: Page,
  effects: readonly PageChange[],
  isOwn: (part: string) => boolean,
): boolean {
  const changed = effects.map(({ role, name, before = '' }) => `${role} ${name} ${before}`).join(' ');
  const texts = page
    .filter(({ role }) => !CONTROL_ROLES.has(role) && !FRAMES.test(role))
    .map(({ text }) => text);
  const shown = new Set(texts.flatMap(contentWords));
  return (
    effects.every(({ what }) => what !== 'order') &&
    claim.split(CLAUSE_END).some(sentence => {
      if (!STAYS.test(sentence) && denialsIn(sentence).length === 0) return false;
      const words = contentWords(sentence).filter(word => !isOwn(word));
      return (
        words.some(word => word.length > 3 && shown.has(word)) &&
        !words.some(word => sharesWord(changed, word))
      );
    })
  );
}

/** One long word in common is no accident, and neither are two short ones. */
const CERTAIN_LENGTH = 8;

/** What the claim misses, or speaks of, is none of what came. */
export function isAboutSomethingElse(
  claim: string,
  interactions: readonly EvidenceAction[],
  effects: readonly PageChange[],
): boolean {
  const speaksOf = ({ what, name, before = '' }: PageChange): boolean =>
    what !== 'order' &&
    (sharedWords(claim, `${name} ${before}`).join('').length >= CERTAIN_LENGTH ||
      quotesIn(claim).some(({ quote }) => namesThing(name, quote) || namesThing(before, quote)));
  return (
    (!isAboutInteractions(claim, interactions) && !effects.some(speaksOf)) ||
    lacksSomethingElse(claim, effects)
  );
}

const LACKS = matcherOf(
  "there (?:is|are) no|(?:has|have) no|(?:is|are) missing|lacks?|do(?:es)?(?: not|n't) (?:tell|say|have|offer|state|mention|indicate)|without an?|es gibt kein\\p{L}*|fehl(?:t|en)|il n'y a (?:pas|aucun)|manquent?|no hay|faltan?",
);

/** "A count of the orders is missing": it has been missing all the time, and no effect is about it. */
const lacksSomethingElse = (claim: string, effects: readonly PageChange[]): boolean =>
  LACKS.test(claim) &&
  !quotesIn(claim).some(({ quote }) => effects.some(({ name }) => namesThing(name, quote))) &&
  !effects.some(
    ({ what, name, before = '' }) =>
      (what === 'came' && sharesWord(claim, name)) ||
      denialsIn(claim).some(({ start, end }) => sharesWord(claim.slice(start, end), `${name} ${before}`)),
  );
