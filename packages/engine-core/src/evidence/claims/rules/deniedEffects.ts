// Whoever says that a control does nothing must have seen what came of it. An honest report tells of it, or cites what
// stands there now; an invented one cannot. Claims of another kind are left alone: what came says nothing about them.
import { kindOf } from '../../../contracts/actionKinds.ts';
import type { PageChange } from '../../../contracts/browserService.ts';
import type { EvidenceAction } from '../../../contracts/loop.ts';
import { sentencesOf } from '../../../reading/clauses.ts';
import { matcherOf } from '../../../reading/negation.ts';
import { mentions, wordsOnly } from '../../../reading/words.ts';
import { acknowledges, complains } from '../acknowledges.ts';
import { describeChanges, effectsOf, isAddressed, isContent } from '../changes.ts';
import { citesPage, ownWords } from '../citations.ts';
import { saysNothingCame, withoutUntold } from '../denials.ts';
import { describeInteraction, interactionsMeant, isNamed, namesOf } from '../interactions.ts';
import type { Evidence, Page, Rule } from '../rule.ts';
import { contentWords } from '../sharedWords.ts';
import { confirmsEmptyList, confirmsField } from './emptyPlaces.ts';
import { confirmsFailure } from './failedRequests.ts';
import { confirmsDisabled } from './unusedControls.ts';

/** What came of the use of a control that is said to do nothing. */
interface Response {
  interaction: EvidenceAction;
  effects: PageChange[];
  isAcknowledgedBy(text: string): boolean;
}

export const findDeniedEffect: Rule = (claim, evidence) => {
  if (confirmsFailure(claim, evidence.actions) || isBorneOut(claim, evidence)) return undefined;
  const responses = responsesOfDead(claim, evidence);
  const [first] = responses;
  // Of several controls that the claim names, any may be the dead one.
  const isAnyDead = responses.some(({ effects }) => effects.length === 0);
  if (!first || isAnyDead || responses.some(response => response.isAcknowledgedBy(claim))) return undefined;
  return {
    reason: 'control_responded',
    instruction: `${describeInteraction(first.interaction)} did have an effect: ${describeChanges(first.effects)}. If that is right, there is no defect. If it is not what should have come, report the issue with what did come, in the page's own words, and say what is wrong about it.`,
    isAnsweredBy: text =>
      citesNews(text, evidence) ||
      describesPage(text, evidence) ||
      responses.some(response => response.isAcknowledgedBy(text)),
  };
};

// ---- Claims that the page itself bears out

const isBorneOut = (claim: string, evidence: Evidence): boolean =>
  describesPage(claim, evidence) ||
  // What was there before a page was opened anew says nothing of what is there since.
  (REOPENS.test(claim) && hasReopened(evidence.actions));

/** Whether a field, a list or a control is in the very state of which the claim tells. */
const describesPage = (claim: string, { page }: Evidence): boolean =>
  confirmsDisabled(claim, page) || confirmsField(claim, page) || confirmsEmptyList(claim, page);

const REOPENS =
  /re-?load|refresh|re-?open|come back|coming back|going back|went back|return|neu (?:ge)?lad|zurück|recharg|actualis|reven[ai]|retour|recarg|volver|vuelv|перезагруз|обновл|再読み込み|刷新/iu;

const hasReopened = (actions: readonly EvidenceAction[]): boolean =>
  actions.slice(1).some(({ toolName }) => kindOf(toolName) === 'navigate');

// ---- What came

/** What came of the controls of which the claim says that they do nothing. */
function responsesOfDead(claim: string, { interactions, page }: Evidence): Response[] {
  const said = callsDead(claim);
  const dead = interactionsMeant(said, interactions).filter(interaction => isNamed(interaction, said, 2));
  if (dead.length === 0) return [];
  const changes = interactions.flatMap(interaction => interaction.changes ?? []);
  const isOwn = ownWords(interactions);
  const gone = changes.filter(({ what }) => what === 'gone');
  const isKnown = (part: string) =>
    isOwn(part) || gone.some(({ name }) => mentions(name.toLowerCase(), part));
  const unchanged = page.filter(
    ({ text }) => !changes.some(({ name }) => text !== '' && name.includes(text)),
  );
  const oldWords = new Set(unchanged.flatMap(({ text }) => contentWords(text)));

  return dead.map(interaction => {
    const earlier = interactions.slice(0, interactions.indexOf(interaction));
    const own = effectsOf(interaction, earlier).filter(effect => !isOwnChoice(effect, interaction, claim));
    const effects = lastingAmong(
      own.length > 0 ? own : standingMessages(interaction, earlier, page),
      interaction,
    );
    return {
      interaction,
      effects,
      isAcknowledgedBy: text =>
        effects.some(effect =>
          acknowledges(withoutUntold(text), effect, isKnown, word => oldWords.has(word)),
        ),
    };
  });
}

/** "I clicked Save. Nothing happened.": the sentence before may name the control. */
function callsDead(claim: string): string {
  const sentences = sentencesOf(claim);
  return sentences.filter((_, index) => sentences.slice(index, index + 2).some(saysNothingCame)).join('.\n');
}

const CHOICES = /checkbox|radio|option/;

/** A box that the agent has ticked answers only those who say that it cannot be ticked. */
const isOwnChoice = ({ what, role, name }: PageChange, interaction: EvidenceAction, claim: string): boolean =>
  what === 'state' &&
  CHOICES.test(role) &&
  namesOf(interaction).includes(wordsOnly(name)) &&
  (role === 'radio' || !isNamed(interaction, claim));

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

/** "Loading…" is no answer once something has taken its place. */
function lastingAmong(effects: PageChange[], { changes = [] }: EvidenceAction): PageChange[] {
  const gone = new Set(changes.flatMap(({ what, name, before = [] }) => (what === 'gone' ? name : before)));
  const lasting = effects.filter(({ what, name }) => what !== 'came' || !gone.has(name));
  return lasting.length > 0 ? lasting : effects;
}

// ---- Reports that know of what came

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
