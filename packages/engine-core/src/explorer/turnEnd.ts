/*
 * Closes a turn step by step: the screencast is torn down, the run is ended and its session end
 * emitted, diagnostics and notices are settled side by side, and only then is the end announced.
 * What is announced depends on the lastResult and endedBlocked that the turn already carries. The
 * awaited work goes through one wrapper that turns a rejection into a logged warning, so a failed
 * flush costs neither the notices nor the notification.
 */
import { messageOf } from '../errors/errorText.ts';
import { emitSessionEnd } from '../runtime/sessionRecords.ts';
import type { Explorer } from './types.ts';

/** Comes after every turn, however it went. Never throws. */
export async function endTurn(runtime: Explorer): Promise<void> {
  const { turn, sessionId, baseDeps } = runtime;
  // A turn that failed before its message was posted has no messageId, so the session's id stands
  // in.
  const teardown = runtime.recording.teardownScreencast(turn.screencast, turn.messageId ?? sessionId);
  await settled(runtime, 'The recording could not be ended', teardown);
  runtime.endRun();
  emitSessionEnd(runtime);
  await Promise.all([
    settled(runtime, 'Diagnostics could not be handed on', baseDeps.sink.flush()),
    settled(runtime, 'Session notices could not be read', readNotices(runtime)),
  ]);
  announceEnd(runtime);
}

async function readNotices({ turn, sessionId, baseDeps }: Explorer): Promise<void> {
  turn.notices = (await baseDeps.computerUseService?.getSessionNotices?.(sessionId)) ?? [];
}

async function settled(runtime: Explorer, failure: string, work: Promise<unknown>): Promise<void> {
  try {
    await work;
  } catch (error) {
    runtime.log('warn', 'ExplorerRuntime', failure, { error: messageOf(error) });
  }
}

function announceEnd(runtime: Explorer): void {
  const { turn, sessionId, baseDeps, currentProjectId, currentProjectName, currentSessionKind } = runtime;
  // Self-tests and projects without a name stop here, yet coverage below is requested for them
  // too.
  if (currentProjectId && currentProjectName && currentSessionKind !== 'self_test') {
    if (turn.endedBlocked) runtime.emit('session:blocked', { sessionId });
    const { status, reportedStatus } = turn.lastResult ?? {};
    const { notificationService } = baseDeps;
    // "Task completed" on the user's screen has to be true, so a turn that just ended says nothing.
    if (status === 'blocked') {
      notificationService?.showAgentBlocked(sessionId, currentProjectName, currentProjectId);
    } else if (status === 'completed' && (reportedStatus === 'ok' || reportedStatus === 'done')) {
      notificationService?.showAgentTurnComplete(sessionId, currentProjectName, currentProjectId);
    }
  }
  if (currentProjectId) {
    runtime.emit('session:coverage-requested', { sessionId, projectId: currentProjectId });
  }
}
