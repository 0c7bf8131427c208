// Things that are said to be lost for good: they may stand elsewhere now, or the agent itself may have put them away.
import type { PageChange } from '../../../contracts/browserService.ts';
import type { EvidenceAction } from '../../../contracts/loop.ts';
import { ABSENT, matcherOf, NOT } from '../../../reading/negation.ts';
import { mentions, quotesIn } from '../../../reading/words.ts';
import { describeInteraction, isNamed } from '../interactions.ts';
import { CONTROL_ROLES, FIELD_ROLES, isInMessage, placeInWords } from '../pageBlocks.ts';
import type { Rule } from '../rule.ts';
import { namesThing } from '../sharedWords.ts';

/**
 * These phrases decide two things: thingsLostIn looks for quoted and changed names only when one
 * of them matches, and a rewritten report must be free of them to count as an answer.
 */
const FOR_GOOD = matcherOf(
  [
    'lost|nowhere|anywhere|for good|permanently|for ever|forever|no longer exists?|never (?:appears?|appeared|arrives?|arrived|created|added)',
    'verloren|nirgend\\p{L}*|endgültig|für immer|existiert nicht mehr|nie (?:angezeigt|erschienen)',
    "perdue?s?|nulle part|définitivement|pour toujours|n['’]existe plus|n['’]appara[iî]t jamais",
    'perdid[oa]s?|ninguna parte|ningún lado|definitivamente|para siempre|ya no existe|nunca aparece',
  ].join('|'),
);

/**
 * Up to two words may stand between the denial and the verb, so "been successfully" before "added"
 * still fits. Openings of a place such as "in the" count like a verb.
 */
const NOT_SEEN = matcherOf(
  `(?:${NOT})(?: \\p{L}+){0,2} (?:appears?|shown|shows?|listed|added|posted|published|aparecen?|publica|affichée?|ajoutée?|publiée?|angezeigt|erscheint|hinzugefügt|in the|on the|in der|dans|en la|en el)`,
);

/** "It does not appear", in other scripts. */
const NOT_SEEN_ELSEWHERE =
  /не (?:появ|отобра|вид|показ|добав|сохран)|δεν (?:εμφαν|φαίν|προστ|αποθηκ)|(?:出て|表示され|現れ|追加され|保存され|見つかり)[^。]{0,4}(?:ない|ません)|(?:没有|未|不)(?:出现|显示|添加|保存)|(?:나타나|표시되|추가되|저장되|보이)지 않|(?:لا|لم) [تي](?:ظهر|ضاف|حفظ)|לא (?:מופיע|נוסף|נשמר|מוצג)/u;

/**
 * Tested on the text just before a quotation, hence the anchor at the end: in 'the page shows
 * "Saved"' the quotation is what was seen, not what was lost.
 */
const SEEN = /(?:reads?|shows?|says?|displays?|see|zeigt|steht|sieht|affiche|voit|muestra|ve)\s$/iu;

/** "The file is gone for good", and it lies in the bin. */
export const findLostThing: Rule = (claim, { interactions, page }) => {
  // What a field has lost stands in the field, and not beside its name.
  const isField = (thing: string) => page.some(({ role, name }) => FIELD_ROLES.has(role) && name === thing);
  // Things are tried in the order of thingsLostIn, and the first that passes every check gives the
  // answer.
  for (const thing of thingsLostIn(claim, interactions)) {
    // A button, a heading or a message can carry the name of a thing without being that thing, so
    // none of them proves that it is still there.
    const found = page.findIndex(
      ({ role, text }, index) =>
        !CONTROL_ROLES.has(role) &&
        role !== 'heading' &&
        namesThing(text, thing) &&
        !isInMessage(page, index),
    );
    // Text that this run neither typed nor saw change may be something else of the same name, so
    // it refutes nothing.
    if (found < 0 || isField(thing) || !hasMoved(thing, interactions)) continue;
    return {
      reason: 'negative_state_recovered',
      instruction: `"${thing}" is not lost: the page shows "${page[found]!.text}"${placeInWords(page, found)}. If it should not be there, report the issue with the place where it stands.`,
      isAnsweredBy: text => !FOR_GOOD.test(text) && !ABSENT_WORD.test(text),
    };
  }
  return undefined;
};

/**
 * Words of finality take precedence. Without them, only text that the agent typed and the claim
 * repeats literally is looked for, and a claim that fits neither reading yields an empty list,
 * which ends the rule.
 */
function thingsLostIn(claim: string, interactions: readonly EvidenceAction[]): string[] {
  if (FOR_GOOD.test(claim)) {
    // The clamp matters near the beginning: for a quotation at 12, a start of -18 would make slice
    // count from the end of the claim.
    const isSeen = (start: number) => SEEN.test(claim.slice(Math.max(0, start - 30), start));
    const quotes = quotesIn(claim).flatMap(({ quote, start }) => (isSeen(start) ? [] : quote));
    return [...quotes, ...changedNamesIn(claim, interactions)];
  }
  const isUnseen = NOT_SEEN_ELSEWHERE.test(claim) || NOT_SEEN.test(claim);
  // An empty typed text has to drop out first, since every claim includes the empty string.
  return isUnseen ? interactions.flatMap(({ typed }) => (typed && claim.includes(typed) ? typed : [])) : [];
}

/**
 * A change of state, such as a ticked box, leaves a thing where it was and does not count as
 * moving.
 */
const hasMoved = (thing: string, interactions: readonly EvidenceAction[]): boolean =>
  interactions.some(
    ({ typed, changes = [] }) =>
      typed === thing || changes.some(({ what, name }) => what !== 'state' && mentions(name, thing)),
  );

const ABSENT_WORD = matcherOf(`${ABSENT}|no longer|nicht mehr|ne \\p{L}+ plus|ya no`);
/**
 * Used twice below: a whole name needs at least three characters, its first part more than three.
 * "Ana, 9:15" passes the first check, but is cut to "Ana" and dropped.
 */
const SHORTEST_NAME = 3;

/** What came or went, where the claim gives its name without quotation marks. */
const changedNamesIn = (claim: string, interactions: readonly EvidenceAction[]): string[] =>
  interactions
    .flatMap(({ changes = [] }) => changes)
    .filter(({ what, name }) => (what === 'gone' || what === 'came') && name.length >= SHORTEST_NAME)
    .flatMap(({ name }) => name.split(/,? /, 1))
    .filter(
      name => name.length > SHORTEST_NAME && /\p{L}.*[.\d]|^\p{Lu}/u.test(name) && claim.includes(name),
    );

const PUT_AWAY = matcherOf(
  `${ABSENT}|lost|deleted|removed|gelöscht|entfernt|verloren|supprimée?s?|perdue?s?|borrad[oa]s?|eliminad[oa]s?|perdid[oa]s?`,
);
/**
 * A claim with such words denies any cause, so findOwnDoing answers it even when the action was a
 * plain click.
 */
const BY_ITSELF = matcherOf(
  'without (?:being|me|the user|any reason)|suddenly|by (?:it|them)self|by themselves|unexpectedly|plötzlich|von (?:selbst|allein)|soudain\\p{L}*|tout seul|sans raison|de repente|sin motivo',
);
const NARROWS = /filter|search|such|recherch|filtr|busca|b[úu]squeda|поиск|検索|搜索/iu;

/** "Two events were deleted", and the agent has typed a word into the search box. */
export const findOwnDoing: Rule = (claim, { interactions }) => {
  const quotes = quotesIn(claim).map(({ quote }) => quote);
  // Only quoted names are compared, so a claim without quotations finds no cause and the rule
  // stays silent.
  const goneWith = ({ changes = [] }: EvidenceAction): PageChange[] =>
    changes.filter(({ what, name }) => what === 'gone' && quotes.some(quote => namesThing(name, quote)));
  // If several actions removed something the claim quotes, the latest one is taken as the cause.
  const cause = interactions.findLast(interaction => goneWith(interaction).length > 0);
  if (!cause || !PUT_AWAY.test(claim) || isTold(claim, cause)) return undefined;
  const { typed, changes = [] } = cause;
  // Typing or selecting can narrow a view, so a disappearance may be its purpose. After any other
  // action the rule speaks only if the claim says that it happened by itself.
  const isChoice =
    BY_ITSELF.test(claim) ||
    typed !== undefined ||
    changes.some(({ what, after }) => what === 'state' && /checked|selected|pressed/.test(after ?? ''));
  if (!isChoice) return undefined;
  const gone = goneWith(cause).map(({ name }) => `"${name}"`);
  return {
    reason: 'own_doing',
    instruction: `${describeInteraction(cause)} made ${gone.join(', ')} disappear. If that is what it is for, there is no defect. If it is wrong, report the issue and say that this was the cause.`,
    // The same test that lets a claim pass above: naming the action, mentioning a search or
    // filter, or quoting the typed text is enough.
    isAnsweredBy: text => isTold(text, cause),
  };
};

/** Whether a text knows what the agent did there. */
const isTold = (text: string, cause: EvidenceAction): boolean =>
  isNamed(cause, text) || NARROWS.test(text) || quotesIn(text).some(({ quote }) => quote === cause.typed);
