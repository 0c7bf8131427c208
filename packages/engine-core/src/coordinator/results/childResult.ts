// How the end of a child reaches the Coordinator's conversation, and what of its work goes into the turn's.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import type {
  ChildFailurePayload,
  ChildHaltPayload,
  ChildNotStartedPayload,
  ChildReportPayload,
  ChildResultPayload,
  DraftTestCase,
  ExplorerResult,
  ReportedIssue,
} from '../../contracts/explorer.ts';
import type { ChildState, ChildStatus } from '../turn.ts';
import { SMOKE_PREFIX } from './areaNames.ts';
import { revealedFactsFromExplorerResult } from './facts.ts';
import { decisiveTry } from './testedAreas.ts';

export function childTerminalStatusFromExplorerResult({
  status,
}: Pick<ExplorerResult, 'status'>): ChildStatus {
  return status === 'error' ? 'failed' : status;
}

/** Three lines: what ended and how, one line of JSON, and the closing mark. */
export function childResultBlock(childId: string, payload: ChildResultPayload & { label?: string }): string {
  const status = 'halted' in payload ? 'halted' : payload.status;
  return `[CHILD_RESULT ${childId} ${status}]\n${JSON.stringify(payload)}\n[/CHILD_RESULT]`;
}

/** The child's turn ended by itself. */
export function reportPayload(result: ExplorerResult, durationMs: number): ChildReportPayload {
  const { status, summary, discoveredAreas, draftTestCase, issues } = result;
  return {
    status,
    summary,
    discoveredAreas,
    draftTestCase,
    issues: issues.map(withoutEvidence),
    duration_ms: durationMs,
    ...pauseAndFacts(result),
  };
}

/** The child's turn broke off; `result` is what it had by then. */
export function failurePayload(
  status: ChildFailurePayload['status'],
  error: string,
  durationMs: number,
  result?: ExplorerResult,
): ChildFailurePayload {
  const word = { interrupted: 'Interrupted', timed_out: 'Timed out', failed: 'Failed' }[status];
  return {
    status,
    error,
    summary: `${word} after ${secondsOf(durationMs)}s: ${error}`,
    ...(result &&
      hasFindings(result) && {
        partialFindings: { ...result, issues: result.issues.map(withoutEvidence) },
      }),
    duration_ms: durationMs,
    ...pauseAndFacts(result),
  };
}

/** The child's failure stopped the whole turn; `reason` is for instance "device init failed (boot)". */
export const haltPayload = (reason: string, durationMs: number): ChildHaltPayload => ({
  status: 'error',
  summary: `Stopped: ${reason}`,
  halted: true,
  duration_ms: durationMs,
});

export const NOT_STARTED = 'Interrupted before a concurrency slot became available';

export const notStartedPayload = (durationMs: number): ChildNotStartedPayload => ({
  status: 'interrupted',
  error: NOT_STARTED,
  summary: NOT_STARTED,
  duration_ms: durationMs,
  started: false,
});

export const runnerResultLine = (
  label: string,
  run: Partial<Pick<TestPlanV2Run, 'id' | 'status' | 'summary'>> | undefined,
): string =>
  `[CHILD_RESULT] Runner "${label}" completed: ${run?.status ?? 'unknown'}. ${run?.summary?.replace(/\.$/, '') ?? ''}. Run ID: ${run?.id ?? 'unknown'}`;

export const runnerFailureLine = (label: string, error: string, durationMs: number): string =>
  `[CHILD_RESULT] Runner "${label}" FAILED after ${secondsOf(durationMs)}s: ${error}`;

const secondsOf = (durationMs: number): number => Math.round(durationMs / 1000);

/** The recorded actions are for the user's card; the model would pay for them with every later call. */
const withoutEvidence = ({ evidence: _, ...issue }: ReportedIssue): ReportedIssue => issue;

const hasFindings = (result: ExplorerResult): boolean =>
  result.status !== 'error' ||
  result.issues.length > 0 ||
  !!result.draftTestCase ||
  !!result.discoveredAreas?.length ||
  !!result.coverage?.length;

function pauseAndFacts(
  result: ExplorerResult | undefined,
): Pick<ChildReportPayload, 'blockKind' | 'userPause' | 'revealedFacts'> {
  const revealedFacts = revealedFactsFromExplorerResult(result);
  return {
    ...(result?.blockKind && { blockKind: result.blockKind }),
    ...(result?.userPause && { userPause: result.userPause }),
    ...(revealedFacts && { revealedFacts }),
  };
}

// ---- Drafts

/** That of a discovery only tells that the pages open, and is named so. Agents that know the rule have done it. */
export function titledDraft({ label, intent }: ChildState, draft: DraftTestCase): DraftTestCase {
  if (!intent?.area.isDiscovery) return draft;
  const title = draft.title || label;
  return { ...draft, title: title.startsWith(SMOKE_PREFIX) ? title : SMOKE_PREFIX + title };
}

/** Of several tries at an area the one that counts: who is sent there again and fails has a plan of its first steps only. */
export function draftsByLabel(children: Iterable<ChildState>): Map<string, DraftTestCase> {
  const drafted = [...children].filter(({ result }) => result?.draftTestCase);
  const byLabel = Map.groupBy(drafted, ({ label, intent }) =>
    intent?.area.isDiscovery ? SMOKE_PREFIX + label : label,
  );
  return new Map(
    [...byLabel].map(([label, tries]) => [label, decisiveTry(tries).result!.draftTestCase!] as const),
  );
}
