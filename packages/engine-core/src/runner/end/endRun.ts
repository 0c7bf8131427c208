// Every way out of a run leads through here.

import { runVerdict } from '@zorvanta/shared-types';
import type { RunLoopResult } from '../../contracts/loop.ts';
import type { ScreencastState } from '../../contracts/runtime.ts';
import { messageOf } from '../../errors/errorText.ts';
import { within } from '../../ground/abort.ts';
import { findDismissedCauses } from '../../issues/dismissedCauses.ts';
import { emitSessionEnd } from '../../runtime/sessionRecords.ts';
import { trimDanglingToolCalls } from '../../trace/upkeep.ts';
import type { PlanRun } from '../planRun.ts';
import { book, closeRecord, type RunOutcome } from '../runRecord.ts';
import { keepSignIn } from '../steps/signInCapture.ts';
import { settleFailure } from './runFailure.ts';
import { outcomeOfLoop } from './unfinishedRun.ts';

/** What a run has opened, and how it was left. */
export interface RunEnd {
  /** What has escaped from the start or the loop. */
  failure?: { error: unknown };
  /** How the loop has ended by itself. */
  loop?: RunLoopResult;
  screencast?: ScreencastState;
  /** Of the message that opened the run. */
  openingMessageId?: string;
  hasTouchedBrowser: boolean;
}

/** Of whoever could keep the user from hearing the verdict. */
const PATIENCE_MS = 5000;

/** Books the run if nobody has, tells everybody, and frees the browser. Never fails. */
export async function endRun(run: PlanRun, end: RunEnd): Promise<void> {
  const { runtime, record, session } = run;
  const { sink } = runtime.baseDeps;
  const attempt = async (what: string, work: () => Promise<unknown> | undefined) => {
    try {
      await within(PATIENCE_MS, Promise.resolve(work()));
    } catch (error) {
      runtime.log('warn', 'RunnerRuntime', `run_end:${what}_failed`, { error: messageOf(error) });
    }
  };
  runtime.unattendedRun = false;

  await settleOutcome(run, end);
  await attempt('conversation', () => keepConversation(run));
  const turnId = end.openingMessageId ?? record.id;
  const videoUrl = await runtime.recording.teardownScreencast(end.screencast, turnId);
  if (end.hasTouchedBrowser) {
    await attempt('sign_in', () => keepSignIn(run));
    await attempt('cleanup', () => freeBrowser(run));
  }
  await attempt('dismissed_causes', () => noteDismissedCauses(run));
  await closeRecord(run, { videoUrl });

  if (record.status === 'error') runtime.runState.markRunErrored();
  runtime.run = null;
  runtime.endRun();
  emitSessionEnd({ sessionId: session.id, baseDeps: runtime.baseDeps, runState: runtime.runState });
  await attempt('diagnostics', () => sink.flush());
  const { id: sessionId, projectId } = session;
  if (projectId) runtime.emit('session:coverage-requested', { sessionId, projectId });
}

/** Whatever fails after a stop fails because of it. Error texts are no sign: addresses have "cancelled" in them too. */
async function settleOutcome(run: PlanRun, { failure, loop }: RunEnd): Promise<void> {
  if (failure && !run.signal.aborted) return settleFailure(run, failure.error);
  if (run.isDecided) return;
  await book(run, run.signal.aborted ? outcomeOfStop(run) : outcomeOfLoop(run, loop));
}

function outcomeOfStop({ runtime, givenUp }: PlanRun): RunOutcome {
  return runtime.runState.getStopReason() === 'error'
    ? { status: 'error', terminationReason: 'error', summary: givenUp, errorMessage: givenUp }
    : { status: 'cancelled', terminationReason: 'user_stopped' };
}

/** Whoever reads why it has failed also reads that the user has called that right. */
async function noteDismissedCauses({ runtime, record, session: { projectId } }: PlanRun): Promise<void> {
  const stored = await runtime.baseDeps.issuesRepo.list(projectId, { status: 'dismissed' });
  const dismissedCauses = stored.length > 0 && (await findDismissedCauses(runtime, record, stored));
  if (dismissedCauses && runVerdict(record) === 'fail') Object.assign(record, { dismissedCauses });
}

/** The chat about the plan goes on from here, and no model takes a conversation with an open call. */
async function keepConversation({ runtime, session }: PlanRun): Promise<void> {
  const { conversationTrace } = runtime;
  const { length } = conversationTrace;
  trimDanglingToolCalls(runtime, conversationTrace);
  if (conversationTrace.length < length) await runtime.persistConversationTrace(session, conversationTrace);
}

/** Its passwords go with it. */
export const freeBrowser = ({ runtime, session }: PlanRun): Promise<void> =>
  runtime.baseDeps.computerUseService.cleanupSession(session.id);
