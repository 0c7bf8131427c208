// The latest result of the chat in a few words: for the model that classifies the next message, and for the user when
// no model answers.
import type { ChatMessage } from '@zorvanta/shared-types';
import type { FindingsCheckpointData, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import { cardsOf } from './cards.ts';
import { findingsAsShown } from './shownVerdict.ts';

/**
 * Only a message of the model that came from one of these actions counts as a result. One without
 * an `actionName` is looked up as the empty string and so passes for plain talk.
 */
const RESULTS = new Set(['task_result', 'present_checkpoint', 'assistant_v2_report']);

/**
 * `describe` calls one of these methods at most, for the kind of result it has found. An
 * implementation may return an empty string for a part that does not apply, since those are
 * dropped before the rest is joined.
 */
interface Wording {
  findings(card: Partial<FindingsCheckpointData>, tested: string[], notTested: string[]): string[];
  scope(areas: string[], needs: number): string[];
  other(text: string): string[];
}

/** What is stored may come from an older version, or from a model that left something out. */
function describe(messages: readonly ChatMessage[], wording: Wording, separator: string): string | undefined {
  // Only the newest result counts. If it has neither card nor text, the answer is `undefined`, and
  // no older result is tried.
  const message = messages.findLast(
    ({ role, actionName = '' }) => role === 'model' && RESULTS.has(actionName),
  );
  if (!message) return undefined;
  const [findings] = cardsOf([message], 'findings').map(findingsAsShown);
  const scope: Partial<ScopeCheckpointData> | undefined = cardsOf([message], 'scope')[0]?.data;
  const areas = namesOf(scope?.areas);
  const text = message.text?.trim();
  // Findings go before scope, and scope before plain text. A scope card without a single named
  // area falls through to the text of the message.
  const parts = findings
    ? wording.findings(findings, ...areasOf(findings))
    : areas.length > 0
      ? wording.scope(areas, scope?.needs?.length ?? 0)
      : text
        ? wording.other(text)
        : [];
  // If all parts were empty, the join gives an empty string, which becomes `undefined`: callers
  // get words or nothing.
  return parts.filter(Boolean).join(separator) || undefined;
}

/** The card lists an area also when its agent came to nothing. */
function areasOf({ tested_areas, verdict }: Partial<FindingsCheckpointData>): [string[], string[]] {
  const notTested = (verdict?.not_tested ?? []).map(({ area }) => area);
  // With "Login" and "Cart" on the card and "Cart" under `not_tested`, this gives ["Login"] and
  // ["Cart"], so no area is told as both.
  return [namesOf(tested_areas).filter(name => !notTested.includes(name)), notTested];
}

export const buildRecentAnswerContext = (messages: readonly ChatMessage[]): string | undefined =>
  describe(
    messages,
    {
      // The heading and the number of issues are told even when there are none, so the model can
      // tell "0 issues" from no test at all. The rationale comes only along with a recommendation.
      findings: ({ verdict, reported_issues = [], places = [] }, tested, notTested) => [
        'Most recent orchestrated findings:',
        places.length > 0 ? `Tested at: ${places.join(', ')}, and nowhere else` : '',
        tested.length > 0 ? `Tested areas: ${tested.join(', ')}` : '',
        notTested.length > 0 ? `Not tested: ${notTested.join(', ')}` : '',
        verdict?.recommendation ? `Verdict: ${verdict.recommendation}. ${verdict.rationale ?? ''}` : '',
        `Reported issues: ${reported_issues.length}`,
      ],
      scope: (areas, needs) => [
        'Most recent discovery scope:',
        `Discovered areas: ${formatAreaList(areas)}`,
        `Outstanding needs: ${needs}`,
      ],
      other: text => ['Most recent QA response:', `Summary: ${text}`],
    },
    '\n',
  );

/** For the user. */
export const buildRecentAnswerFallback = (messages: readonly ChatMessage[]): string | undefined =>
  describe(
    messages,
    {
      // Without a heading, all three parts can be empty here, and then the user gets no sentence
      // about the test. The places are named only if some area was tested.
      findings: ({ verdict, places = [] }, tested, notTested) => [
        // What works on staging says little of production.
        tested.length > 0
          ? `The latest test covered ${quoted(tested)}${places.length > 0 ? ` at ${places.join(', ')}` : ''}.`
          : '',
        verdict?.rationale ?? '',
        notTested.length > 0 ? `Not tested: ${quoted(notTested)}.` : '',
      ],
      scope: (areas, needs) => [
        `I have looked around in this app, and found these areas: ${formatAreaList(areas)}.`,
        needs > 0 ? 'The card says what I still need from you.' : '',
        'Approve what is to be tested, or tell me where to begin.',
      ],
      other: text => [`The latest report of an agent: ${text}`],
    },
    ' ',
  );

const quoted = (names: readonly string[]): string => names.map(name => `"${name}"`).join(', ');

/**
 * Holds for discovered areas alone; the tested and untested ones of a findings card are listed in
 * full.
 */
const MOST_AREAS = 8;

function formatAreaList(areas: readonly string[]): string {
  // For 11 areas this is 3: the first 8 are named, then ", plus 3 more". For 8 or fewer it is zero
  // or negative, and nothing is added.
  const more = areas.length - MOST_AREAS;
  return `${areas.slice(0, MOST_AREAS).join(', ')}${more > 0 ? `, plus ${more} more` : ''}`;
}

/**
 * A missing list counts as empty, and areas whose name is missing or blank are left out, so no
 * stray commas appear in the joined text.
 */
const namesOf = (areas: readonly { name?: string }[] = []): string[] =>
  areas.flatMap(area => area.name?.trim() || []);
