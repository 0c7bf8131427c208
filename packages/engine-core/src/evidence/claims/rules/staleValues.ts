// The page as it was, given for the page as it is.
import type { PageChange } from '../../../contracts/browserService.ts';
import type { EvidenceAction } from '../../../contracts/loop.ts';
import { sentencesOf } from '../../../reading/clauses.ts';
import { matcherOf } from '../../../reading/negation.ts';
import { mentions, quotesIn } from '../../../reading/words.ts';
import { acknowledges } from '../acknowledges.ts';
import { assertsText } from '../asserted.ts';
import { describeChanges, effectsOf } from '../changes.ts';
import { citesPage, confirmsStay, ownWords, STAYS, sharesNumber } from '../citations.ts';
import { interactionsMeant } from '../interactions.ts';
import { CONTROL_ROLES } from '../pageBlocks.ts';
import type { Page, Rule } from '../rule.ts';
import { contentWords, namesThing, sharesWord } from '../sharedWords.ts';

/** The old state that a claim gives as the present one: "The counter still says 3", and "3 events" became "4 events". */
export const findStaleValue: Rule = (claim, { interactions, page }) => {
  if (confirmsStay(claim, page)) return undefined;
  const isOwn = ownWords(interactions);
  const stale = changesMeant(claim, interactions, page).find(change =>
    isDeniedBy(claim, change, page, isOwn),
  );
  if (!stale || isAboutOtherText(claim, stale, page, isOwn)) return undefined;
  return {
    reason: 'value_is_old',
    instruction: `${describeChanges([stale])}, so the issue tells of what was there before. Report only what the page shows now, in its own words.`,
    isAnsweredBy: text =>
      acknowledges(text, stale, isOwn) || (!keepsOldWord(text, stale) && citesPage(text, page, isOwn)),
  };
};

/** What the interactions changed that the claim may mean, as it is now. */
function changesMeant(claim: string, interactions: readonly EvidenceAction[], page: Page): PageChange[] {
  const isShown = (quote: string) =>
    page.some(({ text }) => text.toLowerCase().includes(quote.toLowerCase()));
  const quotesOld = ({ before = '' }: PageChange) =>
    quotesIn(claim).some(({ quote }) => namesThing(before, quote) && !isShown(quote));
  const isOld = (change: PageChange) =>
    change.what === 'text' && (keepsOldWord(claim, change) || quotesOld(change));
  const older = interactions.filter(({ changes = [] }) => changes.some(isOld));
  const meant = new Set([...interactionsMeant(claim, interactions), ...interactions.slice(-1), ...older]);
  return (
    [...meant]
      .map(interaction => effectsOf(interaction))
      // Another page has replaced all.
      .filter(changes => !changes.some(({ what }) => what === 'address'))
      .flat()
      .map(change => upToNow(change, interactions))
  );
}

/** Whether the claim speaks as if the change had not taken place. */
function isDeniedBy(
  claim: string,
  change: PageChange,
  page: Page,
  isOwn: (part: string) => boolean,
): boolean {
  const { what, name, before = '', after } = change;
  if (what === 'gone' || (what === 'value' && !after)) return saysItStays(claim, change, page);
  if (what !== 'text') return false;
  const cites = (text: string) =>
    citesPage(claim, [{ role: 'text', text }], isOwn) ||
    (sharesWord(claim, text) && sharesNumber(claim, text));
  const isOld = (cites(before) && !cites(name)) || keepsOldWord(claim, change);
  return isOld && !acknowledges(claim, change, isOwn);
}

/** The same number may stand elsewhere, but then the claim does not speak of this one. */
const isAboutOtherText = (
  claim: string,
  stale: PageChange,
  page: Page,
  isOwn: (part: string) => boolean,
): boolean =>
  stale.what === 'text' &&
  !keepsOldWord(claim, stale) &&
  !sharesWord(claim, stale.name) &&
  citesPage(
    claim,
    page.filter(({ text }) => text !== stale.name),
    isOwn,
  );

/** What has changed several times is what the last change made of it. */
function upToNow(change: PageChange, interactions: readonly EvidenceAction[]): PageChange {
  if (change.what !== 'text') return change;
  const texts = interactions.flatMap(({ changes = [] }) => changes.filter(({ what }) => what === 'text'));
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
function saysItStays(claim: string, { what, role, name }: PageChange, page: Page): boolean {
  const isBack = page.some(
    node => !CONTROL_ROLES.has(node.role) && contentWords(node.text).length > 0 && mentions(name, node.text),
  );
  if (what === 'gone' && isBack) return false;
  return sentencesOf(claim).some(sentence => {
    const quotes = quotesIn(sentence).filter(({ quote }) => namesThing(name, quote));
    if (IS_BACK.test(sentence) && quotesIn(claim).some(({ quote }) => namesThing(name, quote))) return true;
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
