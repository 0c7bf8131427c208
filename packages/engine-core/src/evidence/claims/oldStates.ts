// The page as it was, given for the page as it is.
import type { PageChange } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { sentencesOf } from '../../reading/clauses.ts';
import { matcherOf } from '../../reading/negation.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { mentions, quotesIn } from '../../reading/words.ts';
import { assertsText } from './asserted.ts';
import { describeChanges, effectsOf } from './changes.ts';
import { deedsMeant, interactionsIn } from './deedsMeant.ts';
import type { Refutation } from './judgeClaim.ts';
import { says } from './missingThings.ts';
import { CONTROLS } from './pageBlocks.ts';
import { citesPage, confirmsStay, ownWords, STAYS, sharesNumber } from './seenByAgent.ts';
import { sharesWord, tellingWords } from './sharedWords.ts';
import { tellsOf } from './tellsOf.ts';

/** The old state that a claim gives as the present one: "The counter still says 3", and "3 events" became "4 events". */
export function findStaleValue(
  claim: string,
  actions: readonly EvidenceAction[],
  page: readonly OutlineNode[],
): Refutation | undefined {
  if (confirmsStay(claim, page)) return undefined;
  const deeds = interactionsIn(actions);
  const isOwn = ownWords(deeds);
  const cites = (text: string) =>
    citesPage(claim, [{ role: 'text', text }], isOwn) ||
    (sharesWord(claim, text) && sharesNumber(claim, text));
  const isOld = (change: PageChange) =>
    change.what === 'text' && (keepsOldWord(claim, change) || quotesOld(change));
  const quotesOld = ({ before = '' }: PageChange) =>
    quotesIn(claim).some(
      ({ quote }) =>
        says(before, quote) && !page.some(({ text }) => text.toLowerCase().includes(quote.toLowerCase())),
    );
  const older = deeds.filter(({ changes = [] }) => changes.some(isOld));
  const effects = [...new Set([...deedsMeant(claim, deeds), ...deeds.slice(-1), ...older])]
    .map(deed => effectsOf(deed))
    // Another page has replaced all.
    .filter(changes => !changes.some(({ what }) => what === 'address'))
    .flat()
    .map(change => upToNow(change, deeds));
  const stale = effects.find(effect => {
    if (effect.what === 'gone' || (effect.what === 'value' && !effect.after)) {
      return saysItStays(claim, effect, page);
    }
    if (effect.what !== 'text') return false;
    const isOld = (cites(effect.before ?? '') && !cites(effect.name)) || keepsOldWord(claim, effect);
    return isOld && !tellsOf(claim, effect, isOwn);
  });
  if (!stale) return undefined;
  // The same number may stand elsewhere, but then the claim does not speak of this one.
  const others = page.filter(({ text }) => text !== stale.name);
  if (
    stale.what === 'text' &&
    !keepsOldWord(claim, stale) &&
    citesPage(claim, others, isOwn) &&
    !sharesWord(claim, stale.name)
  )
    return undefined;
  return {
    reason: 'value_is_old',
    instruction: `${describeChanges([stale])}, so the issue tells of what was there before. Report only what the page shows now, in its own words.`,
    isKnownTo: text =>
      tellsOf(text, stale, isOwn) || (!keepsOldWord(text, stale) && citesPage(text, page, isOwn)),
  };
}

/** What has changed several times is what the last change made of it. */
function upToNow(change: PageChange, deeds: readonly EvidenceAction[]): PageChange {
  if (change.what !== 'text') return change;
  const texts = deeds.flatMap(({ changes = [] }) => changes.filter(({ what }) => what === 'text'));
  const name = texts
    .slice(texts.findIndex(({ name, before }) => name === change.name && before === change.before) + 1)
    .reduce((text, next) => (next.before === text ? next.name : text), change.name);
  return { ...change, name, after: name };
}

const BECAME = /^(?:to|auf|à)$/;
const CIRCUMSTANCE = /^(?:after|while|when|by|nach|beim|après|tras|al)$/;
const WORD = /[\p{L}\p{N}]+(?:[:.,][\p{N}]+)*/gu;

/** "It stays at 9:00", and 9:00 is what has been replaced. */
function keepsOldWord(claim: string, { name, before = '' }: PageChange): boolean {
  const wordsIn = (text: string): string[] => text.toLowerCase().match(WORD) ?? [];
  const now = wordsIn(name);
  const replaced = wordsIn(before).filter(
    word => (word.length > 1 || /\d/.test(word)) && !now.includes(word),
  );
  return sentencesOf(claim).some(sentence => {
    const said = wordsIn(sentence);
    const isNewSaid = now.some(
      word => !wordsIn(before).includes(word) && said.includes(word) && assertsText(sentence, word),
    );
    // "After sending" is no old "Sending…".
    const isOldSaid = said.some(
      (word, index) => replaced.includes(word) && !CIRCUMSTANCE.test(said[index - 1] ?? ''),
    );
    if (STAYS.test(sentence) && !isNewSaid && isOldSaid) return true;
    // "It rose from 28 to 31", and it went from 31 to 28.
    return said.some(
      (word, index) =>
        BECAME.test(said[index - 1] ?? '') &&
        /\d/.test(word) &&
        replaced.includes(word) &&
        (!isNewSaid || now.includes(said[index - 2] ?? '')),
    );
  });
}

const IS_BACK = matcherOf(
  'comes? back|came back|reappears?|reappeared|is back|there again|in the list again|(?:ist|sind|taucht|steht) wieder|réapparaît|revient|reaparece|vuelve a aparecer',
);
const STAYS_BEHIND = new RegExp(`^["')\\s]*(?:\\p{L}+\\s){0,3}?(?:${STAYS.source})`, 'iu');
const STAYS_BEFORE = new RegExp(`(?:${STAYS.source})(?:\\s\\p{L}+){0,3}\\s"$`, 'iu');

/** "'Milk' remains in the list", and it has gone; "the dialog stays open", and it has closed. */
function saysItStays(claim: string, { what, role, name }: PageChange, page: readonly OutlineNode[]): boolean {
  const isBack = page.some(
    node => !CONTROLS.has(node.role) && tellingWords(node.text).length > 0 && mentions(name, node.text),
  );
  if (what === 'gone' && isBack) return false;
  return sentencesOf(claim).some(sentence => {
    const quotes = quotesIn(sentence).filter(({ quote }) => says(name, quote));
    if (IS_BACK.test(sentence) && quotesIn(claim).some(({ quote }) => says(name, quote))) return true;
    // "I removed 'Tea', and the total is still the same" speaks of another thing that stays.
    const isMeant = quotes.some(
      ({ start, end }) =>
        STAYS_BEHIND.test(sentence.slice(end)) || STAYS_BEFORE.test(sentence.slice(0, start + 1)),
    );
    return (
      isMeant ||
      (/dialog/.test(role) &&
        /dialog|modal|fenster|dialogue|fenêtre|di[áa]logo|ventana/iu.test(sentence) &&
        STAYS.test(sentence))
    );
  });
}
