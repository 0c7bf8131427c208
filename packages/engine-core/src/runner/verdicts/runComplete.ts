// The model says that the run is over. Whether it is, and how it ended, is decided here.
import type { RunTerminationReason } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { messageOf } from '../../errors/errorText.ts';
import { breathe } from '../../ground/breathe.ts';
import { expectationOf } from '../../plans/planCriteria.ts';
import { preparePage } from '../../reading/citations.ts';
import { answer, endTurnWith } from '../../runtime/toolAnswer.ts';
import { refuseEarlyPass } from '../evidence/gates.ts';
import type { PlanRun } from '../planRun.ts';
import { beginStep, book } from '../runRecord.ts';
import { refuseUntriedAccount } from '../steps/credentials.ts';
import { addPagesOfOwnDeeds, findForgottenLooks } from '../steps/forgottenMarkers.ts';
import { bookBlock, noteFailures } from '../steps/reports.ts';
import { unjudgedSteps, withUntoldSteps } from '../unjudgedSteps.ts';
import { readReport, readStatus } from './readReport.ts';
import type { Report, SendBack, Stage } from './report.ts';
import { runStatusOf, statusOf, stepResultsOf, summaryOf } from './rulings.ts';
import { ADDITIONS, STAGES } from './stages.ts';

export async function handleRunComplete(
  run: PlanRun,
  written: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const call = { ...written, args: { ...written.args, status: readStatus(written.args.status) } };
  findForgottenLooks(run);
  addPagesOfOwnDeeds(run);
  const refuse = () =>
    (call.args.status === 'failed' && refuseUntriedAccount(run)) || refuseEarlyPass(run, call, context);
  const refusal = run.isConcluding ? undefined : refuse();
  if (refusal) return refusal;
  const report = readReport(run, call, context);
  await readPages(run);
  for (const stage of STAGES) {
    await breathe();
    const sendBack = await judge(report, stage);
    // Judges give up when the run is stopped, and what they leave behind is no verdict.
    run.signal.throwIfAborted();
    if (sendBack && !run.sentBack.has(sendBack.reason)) return returnReport(report, sendBack);
    if (report.untested) {
      const { step, ...told } = report.untested;
      const block = { stepIndex: step.index, attempted: step.step.text, ...told };
      // Nobody was stopped at the step that came last.
      await bookBlock(run, block, { stepResults: unjudgedSteps(run) });
      return endTurnWith({ status: 'awaiting_user_guidance' });
    }
  }
  await bookVerdict(report);
  return endTurnWith({ status: 'ok' });
}

/** Before the checks are compared with them: to read hundreds of pages takes seconds. */
async function readPages({ looks }: PlanRun): Promise<void> {
  for (const { outline } of looks) {
    await breathe();
    preparePage(outline);
  }
}

/** What fails must not end the run. But nobody knows what a stage would have found, so no check passes without it. */
async function judge(report: Report, stage: Stage): Promise<SendBack | undefined> {
  const { runtime, signal } = report.run;
  try {
    return (await stage(report)) ?? undefined;
  } catch (error) {
    if (signal.aborted) throw error;
    const details = { stage: stage.name, error: messageOf(error) };
    runtime.log('error', 'RunnerRuntime', 'run_complete:stage_failed', details);
    if (!ADDITIONS.has(stage)) leaveUnconfirmed(report);
    return undefined;
  }
}

function leaveUnconfirmed({ steps }: Report): void {
  const because = 'The pass could not be compared with what the run has seen, so it is not confirmed.';
  for (const step of steps.filter(({ facts }) => facts.isVerify || expectationOf(facts.step))) {
    if (statusOf(step) === 'passed') step.rulings.push({ by: 'runComplete', atMost: 'warning', because });
  }
}

/** What has failed by these says nothing of the app, and their instructions name a question as the right end. */
const MAY_END_OPEN: ReadonlySet<SendBack['reason']> = new Set(['used_up', 'step_not_done']);

function returnReport(
  { run, status, steps }: Report,
  { reason, response, returnTo }: SendBack,
): ToolCallResult {
  run.sentBack.add(reason);
  const failed = steps.flatMap(({ reported, facts }) => (reported === 'failed' ? facts.index : []));
  noteFailures(run, MAY_END_OPEN.has(reason) ? [] : failed);
  if (returnTo) beginStep(run, returnTo);
  const { instruction, pageSnapshot, ...details } = response;
  run.runtime.log('warn', 'RunnerRuntime', `run_complete:${reason}_rejected`, { status, ...details });
  const page = pageSnapshot && { pageSnapshot };
  return { ...answer({ status: reason, ...details, instruction, ...page }), resetLoopDetector: true };
}

async function bookVerdict(report: Report): Promise<void> {
  const { run, reflection } = report;
  const status = runStatusOf(report);
  const summary = summaryOf(report);
  if (status === 'failed') forgetValues(report);
  const stepResults = stepResultsOf(report);
  logReasons(report, status);
  await book(run, {
    status,
    summary,
    stepResults: withUntoldSteps(run, stepResults),
    terminationReason: terminationReasonOf(report),
    message: {
      text: `Test ${status}. ${summary}`,
      actionName: 'run_complete',
      actionArgs: { status, stepResults, screenshots: screenshotsOf(run), reflection },
    },
  });
}

/** A broken app may have shown them wrong, and the repaired one would be blamed for the difference. */
function forgetValues({ steps }: Report): void {
  for (const { result } of steps.flatMap(({ grades }) => grades)) delete result.groundingObservation;
}

function terminationReasonOf({ run, isBlockedByIssue }: Report): RunTerminationReason {
  if (isBlockedByIssue) return 'blocked_by_issue';
  // Only a run that was halted at a control which does nothing gets a concluding turn.
  return run.isConcluding ? 'control_unresponsive' : 'completed';
}

const screenshotsOf = ({ looks, steps }: PlanRun) =>
  looks
    .filter(({ picture }) => picture)
    .map(({ actionName, at: timestamp, step: stepIndex, intent }) => ({
      actionName,
      timestamp,
      stepIndex,
      stepText: stepIndex && steps[stepIndex - 1]?.step.text,
      intent,
      kind: actionName === 'upload_file' ? 'upload' : 'full_frame',
    }));

function logReasons({ run, steps, status: reported }: Report, status: string): void {
  const reasons = steps.flatMap(({ facts: { index: stepIndex }, rulings, grades }) => [
    ...rulings.map(({ by, atMost, because }) => ({ stepIndex, by, atMost, because })),
    ...grades.flatMap(({ refusal, result }) =>
      refusal ? { stepIndex, check: result.check, ...refusal } : [],
    ),
  ]);
  const level = reasons.length > 0 ? 'warn' : 'info';
  run.runtime.log(level, 'RunnerRuntime', 'run_complete:judged', { reported, status, reasons });
}
