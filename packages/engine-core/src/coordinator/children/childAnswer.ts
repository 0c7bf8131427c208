// What the model reads of a child's end.
import type { ChildFailurePayload, ChildResultPayload } from '../../contracts/explorer.ts';
import type { ToolResponse } from '../../contracts/loop.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import {
  childResultBlock,
  failurePayload,
  haltPayload,
  NOT_STARTED,
  notStartedPayload,
  reportPayload,
  runnerFailureLine,
  runnerResultLine,
} from '../results/childResult.ts';
import type { ChildState } from '../turn.ts';
import { childRunStepPayload } from './runSteps.ts';

const durationOf = ({ startTime, endTime = Date.now() }: ChildState): number => endTime - startTime;

/** Of an Explorer. `haltReason` is why its failure stops the turn. */
export function explorerPayload(child: ChildState, haltReason?: string): ChildResultPayload {
  const { status, result, error } = child;
  const durationMs = durationOf(child);
  if (haltReason) return haltPayload(haltReason, durationMs);
  if (error === NOT_STARTED) return notStartedPayload(durationMs);
  if (error === undefined && result) return reportPayload(result, durationMs);
  return failurePayload(status as ChildFailurePayload['status'], error ?? '', durationMs, result);
}

/** With the verdict on every step, if there are any. */
export async function runnerPayload(
  { baseDeps }: CoordinatorRuntime,
  child: ChildState,
): Promise<ToolResponse> {
  const { run, error } = child;
  const duration_ms = durationOf(child);
  if (!run) return { status: 'failed', error, duration_ms };
  const { id, status, summary } = run;
  // Its verdict is known, whatever becomes of the steps.
  const record = await baseDeps.testPlanV2RunRepo?.get?.(id).catch(() => undefined);
  const steps = childRunStepPayload(record?.stepResults);
  return { status, summary: summary || 'Run completed', run_id: id, ...steps, duration_ms };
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
