// The latest result of the chat in a few words: for the model that classifies the next message, and for the user when
// no model answers.
import type { ChatMessage } from '@zorvanta/shared-types';
import type {
  FindingsCheckpointData,
  FindingsIssue,
  FindingsMessageArgs,
  ScopeCheckpointData,
} from '../../contracts/checkpoints.ts';
import { cardsOf } from './cards.ts';
import { shownVerdict } from './shownVerdict.ts';

const RESULTS = new Set(['task_result', 'present_checkpoint', 'assistant_v2_report']);

interface Wording {
  findings(card: Partial<FindingsCheckpointData>, areas: string[]): string[];
  scope(areas: string[], needs: number): string[];
  other(text: string): string[];
}

/** What is stored may come from an older version, or from a model that left something out. */
function describe(messages: readonly ChatMessage[], wording: Wording, separator: string): string | undefined {
  const message = messages.findLast(
    ({ role, actionName = '' }) => role === 'model' && RESULTS.has(actionName),
  );
  if (!message) return undefined;
  const [findings] = cardsOf([message], 'findings').map(asShown);
  const scope: Partial<ScopeCheckpointData> | undefined = cardsOf([message], 'scope')[0]?.data;
  const areas = namesOf(scope?.areas);
  const text = message.text?.trim();
  const parts = findings
    ? wording.findings(findings, namesOf(findings.tested_areas))
    : areas.length > 0
      ? wording.scope(areas, scope?.needs?.length ?? 0)
      : text
        ? wording.other(text)
        : [];
  return parts.filter(Boolean).join(separator) || undefined;
}

/** After what the user has said of the issues. */
function asShown({ data, issueDecisions = {} }: FindingsMessageArgs): Partial<FindingsCheckpointData> {
  const isDismissed = ({ id }: FindingsIssue) => issueDecisions[id] === 'dismissed';
  return {
    ...data,
    ...(data.verdict && { verdict: shownVerdict(data, isDismissed) }),
    reported_issues: data.reported_issues?.filter(issue => !isDismissed(issue)),
  };
}

export const buildRecentAnswerContext = (messages: readonly ChatMessage[]): string | undefined =>
  describe(
    messages,
    {
      findings: ({ verdict, reported_issues = [] }, areas) => [
        'Most recent orchestrated findings:',
        areas.length > 0 ? `Tested areas: ${areas.join(', ')}` : '',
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
      findings: ({ verdict, reported_issues: { length } = [] }, areas) => [
        areas.length > 0 ? `The most recent orchestrated findings covered ${areas.join(', ')}.` : '',
        verdict?.rationale ?? '',
        length === 0
          ? 'No issues were reported.'
          : `${length} ${length === 1 ? 'issue was' : 'issues were'} reported.`,
      ],
      scope: (areas, needs) => [
        `I already mapped this app. Discovered areas: ${formatAreaList(areas)}.`,
        needs === 1 ? 'There is 1 outstanding need before full testing.' : '',
        needs > 1 ? `There are ${needs} outstanding needs before full testing.` : '',
        'Tell me which area to test next, or approve the scope to continue.',
      ],
      other: text => [text],
    },
    ' ',
  );

const MOST_AREAS = 8;

function formatAreaList(areas: readonly string[]): string {
  const more = areas.length - MOST_AREAS;
  return `${areas.slice(0, MOST_AREAS).join(', ')}${more > 0 ? `, plus ${more} more` : ''}`;
}

const namesOf = (areas: readonly { name?: string }[] = []): string[] =>
  areas.flatMap(area => area.name?.trim() || []);
