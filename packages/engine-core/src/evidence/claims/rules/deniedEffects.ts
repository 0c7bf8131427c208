// One rule that needs to know neither the app nor the language: whoever denies something after an action that changed the
// page must have seen what came. An honest report tells of it, or cites what stands there now; an invented one cannot.
import { kindOf } from '../../../contracts/actionKinds.ts';
import type { PageChange } from '../../../contracts/browserService.ts';
import type { EvidenceAction } from '../../../contracts/loop.ts';
import { sentencesOf } from '../../../reading/clauses.ts';
import { matcherOf } from '../../../reading/negation.ts';
import { mentions, wordsOnly } from '../../../reading/words.ts';
import { acknowledges, complains } from '../acknowledges.ts';
import { describeChanges, effectsOf, isAddressed, isContent, isMessage } from '../changes.ts';
import { citesPage, confirmsStay, lacksTyped, missesTyped, ownWords } from '../citations.ts';
import { type Denial, denialOf, withoutUntold } from '../denials.ts';
import { describeInteraction, interactionsMeant, isNamed, namesOf } from '../interactions.ts';
import { isAboutSomethingElse, isAboutUnchanged } from '../otherSubjects.ts';
import type { Evidence, Page, Rule } from '../rule.ts';
import { contentWords } from '../sharedWords.ts';
import { confirmsEmptyList, confirmsField, saysEmpty } from './emptyPlaces.ts';
import { confirmsFailure } from './failedRequests.ts';
import { confirmsDisabled } from './unusedControls.ts';

/** What came of an interaction that the claim speaks of. */
interface Response {
  interaction: EvidenceAction;
  /** The effects of which the claim has to know. */
  denied: PageChange[];
  isAcknowledgedBy(text: string): boolean;
}

export const findDeniedEffect: Rule = (claim, evidence) => {
  const denial = denialOf(claim);
  if (!denial || confirmsFailure(claim, evidence.actions) || isBorneOut(claim, denial, evidence))
    return undefined;
  const responses = responsesMeant(claim, denial, evidence);
  const [first] = responses;
  // Of several controls that the claim names, any may be the dead one.
  const isAnyDead = responses.some(({ denied }) => denied.length === 0);
  if (!first || isAnyDead || responses.some(response => response.isAcknowledgedBy(claim))) return undefined;
  const effects = responses.flatMap(({ denied }) => denied);
  if (mayCiteInstead(denial, effects) && citesNews(claim, evidence)) return undefined;
  if (denial === 'other' && isAboutOthers(claim, effects, evidence)) return undefined;

  const { interaction, denied } = first;
  const hasClosed = denied.some(({ what, role }) => what === 'gone' && /dialog/.test(role));
  const deniesNothing = (text: string) => !denialOf(text) && !(hasClosed && /dialog/iu.test(text));
  return {
    reason: 'control_responded',
    instruction: `${describeInteraction(interaction)} did have an effect: ${describeChanges(denied)}. If that is right, there is no defect. If it is not what should have come, report the issue with what did come, in the page's own words, and say what is wrong about it.`,
    isAnsweredBy: text =>
      (denial === 'other' && deniesNothing(text)) ||
      citesNews(text, evidence) ||
      describesPage(text, denial, evidence) ||
      responses.some(response => response.isAcknowledgedBy(text)),
  };
};

// ---- Claims that the page itself bears out

function isBorneOut(claim: string, denial: Denial, evidence: Evidence): boolean {
  const { actions, interactions, page } = evidence;
  return (
    describesPage(claim, denial, evidence) ||
    (denial === 'other' && (missesTyped(claim, interactions, page) || confirmsStay(claim, page))) ||
    // What was there before a page was opened anew says nothing of what is there since.
    (REOPENS.test(claim) && hasReopened(actions))
  );
}

/** Whether a field, a list or a control is in the very state of which the claim tells. */
const describesPage = (claim: string, denial: Denial, { interactions, page }: Evidence): boolean =>
  confirmsDisabled(claim, page) ||
  // That a field is empty is no proof that a message is missing, unless the agent had filled it in.
  (denial === 'message'
    ? lacksTyped(claim, interactions, page)
    : confirmsField(claim, page) || confirmsEmptyList(claim, page));

const REOPENS =
  /re-?load|refresh|re-?open|come back|coming back|going back|went back|return|neu (?:ge)?lad|zurück|recharg|actualis|reven[ai]|retour|recarg|volver|vuelv|перезагруз|обновл|再読み込み|刷新/iu;

const hasReopened = (actions: readonly EvidenceAction[]): boolean =>
  actions.slice(1).some(({ toolName }) => kindOf(toolName) === 'navigate');

// ---- What came

function responsesMeant(claim: string, denial: Denial, { interactions, page }: Evidence): Response[] {
  const changes = interactions.flatMap(interaction => interaction.changes ?? []);
  const isOwn = ownWords(interactions);
  const gone = changes.filter(({ what }) => what === 'gone');
  const isKnown = (part: string) =>
    isOwn(part) || gone.some(({ name }) => mentions(name.toLowerCase(), part));
  const unchanged = page.filter(
    ({ text }) => !changes.some(({ name }) => text !== '' && name.includes(text)),
  );
  const oldWords = new Set(unchanged.flatMap(({ text }) => contentWords(text)));
  const isEmptiness = denial !== 'effect' && saysEmpty(claim);

  return interactionsMeant(claim, interactions).map(interaction => {
    const earlier = interactions.slice(0, interactions.indexOf(interaction));
    const own = effectsOf(interaction, earlier).filter(effect => !isOwnChoice(effect, interaction, claim));
    const effects = own.length > 0 ? own : standingMessages(interaction, earlier, page);
    const denied = deniedAmong(effects, denial, isEmptiness, interaction);
    const telling = isEmptiness ? [...denied, ...effects.filter(isLoss)] : denied;
    return {
      interaction,
      denied,
      isAcknowledgedBy: text =>
        telling.some(effect =>
          acknowledges(withoutUntold(text), effect, isKnown, word => oldWords.has(word)),
        ),
    };
  });
}

const CHOICES = /checkbox|radio|option/;

/** A box that the agent has ticked answers only those who say that it cannot be ticked. */
const isOwnChoice = ({ what, role, name }: PageChange, interaction: EvidenceAction, claim: string): boolean =>
  what === 'state' &&
  CHOICES.test(role) &&
  namesOf(interaction).includes(wordsOnly(name)) &&
  (role === 'radio' || !isNamed(interaction, claim));

const isLoss = ({ what, after }: PageChange): boolean => what === 'gone' || (what === 'value' && !after);

/** Used once more, a control may well say the same, and then nothing changes. */
const standingMessages = (
  interaction: EvidenceAction,
  earlier: readonly EvidenceAction[],
  page: Page,
): PageChange[] =>
  earlier
    .filter(other => namesOf(other)[0] === namesOf(interaction)[0])
    .flatMap(other => effectsOf(other))
    .filter(
      change => (isAddressed(change) || complains(change)) && page.some(({ text }) => text === change.name),
    );

/** "Loading…" */
const INTERIM = /(?:…|\.{3})$/;

/** The effects of which a claim with this denial has to know. */
function deniedAmong(
  effects: PageChange[],
  denial: Denial,
  isEmptiness: boolean,
  { changes = [] }: EvidenceAction,
): PageChange[] {
  const messages =
    denial === 'message' ? effects.filter(change => isMessage(change) && !INTERIM.test(change.name)) : [];
  const addressed = messages.filter(isAddressed);
  if (messages.length > 0) return addressed.length > 0 ? addressed : messages;
  // "Loading…" is no answer once something has taken its place.
  const gone = new Set(changes.flatMap(({ what, name, before = [] }) => (what === 'gone' ? name : before)));
  const lasting = effects.filter(({ what, name }) => what !== 'came' || !gone.has(name));
  const denied = lasting.length > 0 ? lasting : effects;
  const isListed = (change: PageChange) =>
    isContent(change) && change.role !== 'heading' && !INTERIM.test(change.name);
  return isEmptiness ? denied.filter(isListed) : denied;
}

// ---- Claims that know of what came, or speak of something else

/** Who misses a message has to know of the one that came, whatever else it has read. */
const mayCiteInstead = (denial: Denial, effects: readonly PageChange[]): boolean =>
  denial === 'other' || (denial === 'message' && !effects.some(isMessage));

/** Whether a text cites what the page shows now, and not only what the agent knew before. */
function citesNews(text: string, { interactions, page }: Evidence): boolean {
  const isOwn = ownWords(interactions);
  const changed = interactions.flatMap(({ changes = [] }) => changes.filter(({ what }) => what === 'text'));
  // The label of a value that changed says nothing of what it is now.
  const isLabel = (part: string) =>
    changed.some(({ name, before = '' }) => [name, before].every(old => mentions(old.toLowerCase(), part)));
  const hasMore = interactions.at(-1)?.changes?.some(change => isContent(change) && !isAddressed(change));
  return citesPage(hasMore ? withoutOnly(text) : text, page, part => isOwn(part) || isLabel(part));
}

const ONLY = matcherOf(
  'only|nur|seulement|seule?s?|ne (?:\\p{L}+ )+que|s[oó]lo|solamente|[úu]nic[oa]s?|только|лише|μόνο',
);

/** "There is only 'Milk'" denies all that came besides. */
const withoutOnly = (claim: string): string =>
  sentencesOf(claim)
    .filter(sentence => !ONLY.test(sentence) && !/だけ|只有/.test(sentence))
    .join('\n');

/** So much at once is another view, or a drawing: nobody tells of all that. */
const MOST_TO_TELL = 15;

const isAboutOthers = (
  claim: string,
  effects: readonly PageChange[],
  { interactions, page }: Evidence,
): boolean =>
  effects.length > MOST_TO_TELL ||
  isAboutSomethingElse(claim, interactions, effects) ||
  (!saysEmpty(claim) && isAboutUnchanged(claim, page, effects, ownWords(interactions)));
