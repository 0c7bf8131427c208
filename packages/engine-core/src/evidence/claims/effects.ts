// One rule that needs to know neither the app nor the language: whoever denies something after an action that changed the
// page must have seen what came. An honest report tells of it, or cites what stands there now; an invented one cannot.
import type { PageChange } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { sentencesOf } from '../../reading/clauses.ts';
import { matcherOf } from '../../reading/negation.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { mentions, wordsOnly } from '../../reading/words.ts';
import { describeChanges, effectsOf, isAddressed, isContent, isMessage } from './changes.ts';
import { confirmsDisabled } from './deeds.ts';
import { deedsMeant, interactionsIn, isNamed, nameDeed, namesOf } from './deedsMeant.ts';
import { type Denial, denialOf, withoutUntold } from './denials.ts';
import { confirmsEmptyList, confirmsField, saysEmpty } from './emptyPlaces.ts';
import type { Refutation } from './judgeClaim.ts';
import { isAboutSomethingElse, isAboutUnchanged } from './otherSubjects.ts';
import { citesPage, confirmsStay, lacksTyped, missesTyped, ownWords } from './seenByAgent.ts';
import { tellingWords } from './sharedWords.ts';
import { complains, tellsOf } from './tellsOf.ts';

export function findDeniedEffect(
  claim: string,
  actions: readonly EvidenceAction[],
  page: readonly OutlineNode[],
): Refutation | undefined {
  const denial = denialOf(claim);
  if (!denial) return undefined;
  const deeds = interactionsIn(actions);
  const isOwn = ownWords(deeds);
  const changed = deeds.flatMap(({ changes = [] }) => changes.filter(({ what }) => what === 'text'));
  const hasMore = deeds.at(-1)?.changes?.some(change => isContent(change) && !isAddressed(change)) ?? false;
  // The label of a value that changed says nothing of what it is now.
  const isLabel = (part: string) =>
    changed.some(({ name, before = '' }) => [name, before].every(text => mentions(text.toLowerCase(), part)));
  const cites = (text: string) =>
    citesPage(hasMore ? withoutOnly(text) : text, page, part => isOwn(part) || isLabel(part));
  // That a field is empty is no proof that a message is missing, unless the agent had filled it in.
  const lacks = (text: string) => lacksTyped(text, deeds, page);
  const states =
    denial === 'message' ? [lacks, confirmsDisabled] : [confirmsField, confirmsEmptyList, confirmsDisabled];
  const isConfirmed = (text: string) => states.some(confirms => confirms(text, page));
  if (isConfirmed(claim)) return undefined;
  if (denial === 'other' && (missesTyped(claim, deeds, page) || confirmsStay(claim, page))) return undefined;

  // What was there before a page was opened anew says nothing of what is there since.
  if (REOPENS.test(claim) && hasReopened(actions)) return undefined;

  const came = deeds.flatMap(({ changes = [] }) => changes.map(({ name }) => name));
  const old = page.filter(({ text }) => !came.some(name => text !== '' && name.includes(text)));
  const words = new Set(old.flatMap(({ text }) => tellingWords(text)));
  const wasThere = (word: string) => words.has(word);
  const gone = deeds.flatMap(({ changes = [] }) => changes.filter(({ what }) => what === 'gone'));
  const isNoNews = (part: string) =>
    isOwn(part) || gone.some(({ name }) => mentions(name.toLowerCase(), part));
  const isEmptiness = denial !== 'effect' && saysEmpty(claim);
  const answers = deedsMeant(claim, deeds).map(deed => {
    const earlier = deeds.slice(0, deeds.indexOf(deed));
    const own = effectsOf(deed, earlier).filter(effect => !isOwnChoice(effect, deed, claim));
    const effects = own.length > 0 ? own : standingMessages(deed, earlier, page);
    const denied = deniedOf(denial, effects, isEmptiness, deed);
    return {
      deed,
      denied,
      isTold: (text: string) =>
        [...denied, ...(isEmptiness ? effects.filter(isLoss) : [])].some(effect =>
          tellsOf(withoutUntold(text), effect, isNoNews, wasThere),
        ),
    };
  });
  const [first] = answers;
  // Of several controls that the claim names, any may be the dead one.
  if (!first || answers.some(({ denied, isTold }) => denied.length === 0 || isTold(claim))) return undefined;
  const effects = answers.flatMap(({ denied }) => denied);
  // Who misses a message has to know of the one that came, whatever else it has read.
  const mayCite = denial === 'other' || (denial === 'message' && !effects.some(isMessage));
  if (mayCite && cites(claim)) return undefined;
  if (
    denial === 'other' &&
    (isAboutSomethingElse(claim, deeds, effects) ||
      (!isEmptiness && isAboutUnchanged(claim, page, effects, isOwn)))
  )
    return undefined;
  // So much at once is another view, or a drawing: nobody tells of all that.
  if (denial === 'other' && effects.length > MOST_TO_TELL) return undefined;
  const { deed, denied } = first;
  const hasClosed = denied.some(({ what, role }) => what === 'gone' && /dialog/.test(role));
  return {
    reason: 'control_responded',
    instruction: `${nameDeed(deed)} did have an effect: ${describeChanges(denied)}. If that is right, there is no defect. If it is not what should have come, report the issue with what did come, in the page's own words, and say what is wrong about it.`,
    isKnownTo: text =>
      (denial === 'other' && !denialOf(text) && !(hasClosed && /dialog/iu.test(text))) ||
      cites(text) ||
      isConfirmed(text) ||
      answers.some(({ isTold }) => isTold(text)),
  };
}

const MOST_TO_TELL = 15;

const REOPENS =
  /re-?load|refresh|re-?open|come back|coming back|going back|went back|return|neu (?:ge)?lad|zurück|recharg|actualis|reven[ai]|retour|recarg|volver|vuelv|перезагруз|обновл|再読み込み|刷新/iu;

const hasReopened = (actions: readonly EvidenceAction[]): boolean =>
  actions.slice(1).some(({ toolName }) => /^(?:navigate|go_back|go_forward|reload)/.test(toolName));

const CHOICES = /checkbox|radio|option/;

/** A box that the agent has ticked answers only those who say that it cannot be ticked. */
const isOwnChoice = ({ what, role, name }: PageChange, deed: EvidenceAction, claim: string): boolean =>
  what === 'state' &&
  CHOICES.test(role) &&
  namesOf(deed).includes(wordsOnly(name)) &&
  (role === 'radio' || !isNamed(deed, claim));

const ONLY = matcherOf(
  'only|nur|seulement|seule?s?|ne (?:\\p{L}+ )+que|s[oó]lo|solamente|[úu]nic[oa]s?|только|лише|μόνο',
);

/** "There is only 'Milk'" denies all that came besides. */
const withoutOnly = (claim: string): string =>
  sentencesOf(claim)
    .filter(sentence => !ONLY.test(sentence) && !/だけ|只有/.test(sentence))
    .join('\n');

const isLoss = ({ what, after }: PageChange): boolean => what === 'gone' || (what === 'value' && !after);

/** Used once more, a control may well say the same, and then nothing changes. */
const standingMessages = (
  deed: EvidenceAction,
  earlier: readonly EvidenceAction[],
  page: readonly OutlineNode[],
): PageChange[] =>
  earlier
    .filter(other => namesOf(other)[0] === namesOf(deed)[0])
    .flatMap(other => effectsOf(other))
    .filter(
      change => (isAddressed(change) || complains(change)) && page.some(({ text }) => text === change.name),
    );

/** "Loading…" */
const INTERIM = /(?:…|\.{3})$/;

/** What came that the claim has to know of. */
function deniedOf(
  denial: Denial,
  effects: PageChange[],
  isEmptiness: boolean,
  { changes = [] }: EvidenceAction,
): PageChange[] {
  const gone = new Set(changes.flatMap(({ what, name, before = [] }) => (what === 'gone' ? name : before)));
  const messages =
    denial === 'message' ? effects.filter(change => isMessage(change) && !INTERIM.test(change.name)) : [];
  const addressed = messages.filter(isAddressed);
  if (messages.length > 0) return addressed.length > 0 ? addressed : messages;
  // "Loading…" is no answer once something has taken its place.
  const lasting = effects.filter(({ what, name }) => what !== 'came' || !gone.has(name));
  const denied = lasting.length > 0 ? lasting : effects;
  const content = denied.filter(
    change => isContent(change) && change.role !== 'heading' && !INTERIM.test(change.name),
  );
  return isEmptiness ? content : denied;
}
