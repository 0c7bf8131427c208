// What the model reads of a child's end.
import { toldStep } from '@zorvanta/shared-types';
import type { ChildState, EndedRun } from '../../../contracts/coordinator.ts';
import type {
  ChildFailurePayload,
  ChildHaltPayload,
  ChildNotStartedPayload,
  ChildReportPayload,
  ChildResultPayload,
  ExplorerResult,
  ReportedIssue,
} from '../../../contracts/explorer.ts';
import type { ToolResponse } from '../../../contracts/loop.ts';
import { verdictOf } from '../../chat/runsInWords.ts';
import type { LeadAgent } from '../../lead.ts';
import { revealedFactsFromExplorerResult } from './revealedFacts.ts';
import { childRunStepPayload } from './runSteps.ts';

export const NOT_STARTED = 'Interrupted before a concurrency slot became available';

/** Of an Explorer. `haltReason` is why its failure stops the turn. */
export function explorerPayload(child: ChildState, haltReason?: string): ChildResultPayload {
  const { status, result, error } = child;
  const durationMs = durationOf(child);
  if (haltReason) return haltPayload(haltReason, durationMs);
  if (error === NOT_STARTED) return notStartedPayload(durationMs);
  if (error === undefined && result) {
    const report = reportPayload(result, durationMs);
    // The model may have sent it to test one area, when nobody knew the app yet.
    return child.intent?.area.isDiscovery ? { ...report, not_tested: [ONLY_MAPPED] } : report;
  }
  return failurePayload(status as ChildFailurePayload['status'], error ?? '', durationMs, result);
}

const ONLY_MAPPED =
  'Everything: this agent has only looked around. Present a scope with what is to be tested.';

/** With the verdict on every step, if there are any. */
export async function runnerPayload({ baseDeps }: LeadAgent, child: ChildState): Promise<ToolResponse> {
  const { run, error } = child;
  const duration_ms = durationOf(child);
  if (!run) return { status: 'failed', error, duration_ms };
  const { id, status, summary } = run;
  // Its verdict is known, whatever becomes of the steps.
  const record = await baseDeps.testPlanV2RunRepo?.get?.(id).catch(() => undefined);
  const steps = childRunStepPayload(record?.stepResults);
  const verdict = verdictOf(run) === 'warned' && { verdict: 'passed with warnings' };
  return { status, ...verdict, summary: summary || 'Run completed', run_id: id, ...steps, duration_ms };
}

/** For a child that nobody waited for. */
export function childResultMessage(child: ChildState, haltReason?: string): string {
  const { id, type, label, run, error } = child;
  // Whoever was sent out by an approved scope is known to the model by its area only.
  if (type === 'explorer') return childResultBlock(id, { label, ...explorerPayload(child, haltReason) });
  return error === undefined
    ? runnerResultLine(label, run)
    : runnerFailureLine(label, error, durationOf(child));
}

const durationOf = ({ startTime, endTime = Date.now() }: ChildState): number => endTime - startTime;

// ---- In the form that the model knows

/** Three lines: what ended and how, one line of JSON, and the closing mark. */
export function childResultBlock(childId: string, payload: ChildResultPayload & { label?: string }): string {
  const status = 'halted' in payload ? 'halted' : payload.status;
  return `[CHILD_RESULT ${childId} ${status}]\n${JSON.stringify(payload)}\n[/CHILD_RESULT]`;
}

/** The child's turn ended by itself. */
export function reportPayload(result: ExplorerResult, durationMs: number): ChildReportPayload {
  const { status, summary, discoveredAreas, draftTestCase, issues, coverage = [] } = result;
  const notTested = coverage.flatMap(entry => entry.notTested ?? []);
  return {
    status,
    summary,
    discoveredAreas,
    draftTestCase: draftTestCase && {
      ...draftTestCase,
      steps: draftTestCase.steps.map(toldStep),
    },
    issues: issues.map(withoutEvidence),
    ...(notTested.length > 0 && { not_tested: notTested }),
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
        partialFindings: { ...result, deeds: undefined, issues: result.issues.map(withoutEvidence) },
      }),
    duration_ms: durationMs,
    ...pauseAndFacts(result),
  };
}

/** The child's failure stopped the whole turn; `reason` is for instance "device init failed (boot)". */
const haltPayload = (reason: string, durationMs: number): ChildHaltPayload => ({
  status: 'error',
  summary: `Stopped: ${reason}`,
  halted: true,
  duration_ms: durationMs,
});

const notStartedPayload = (durationMs: number): ChildNotStartedPayload => ({
  status: 'interrupted',
  error: NOT_STARTED,
  summary: NOT_STARTED,
  duration_ms: durationMs,
  started: false,
});

const runnerResultLine = (label: string, run: EndedRun | undefined): string =>
  `[CHILD_RESULT] Runner "${label}" completed: ${run?.status ?? 'unknown'}${run && verdictOf(run) === 'warned' ? ' with warnings' : ''}. ${run?.summary?.replace(/\.$/, '') ?? ''}. Run ID: ${run?.id ?? 'unknown'}`;

const runnerFailureLine = (label: string, error: string, durationMs: number): string =>
  `[CHILD_RESULT] Runner "${label}" came to no verdict after ${secondsOf(durationMs)}s: ${error}`;

const secondsOf = (durationMs: number): number => Math.round(durationMs / 1000);

/** Recorded actions are for the user's card and for judges; the model would pay for them with every later call. */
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
