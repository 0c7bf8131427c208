import type { ActionMarker, PlanRunner } from '@zorvanta/engine-core';
import type { ChildInfo } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { chatRepo } from '../local/index.ts';
import { appStore } from '../store/appStore.ts';
import { liveFrameOf, setChildStream, streamKeyOf } from './childStreams.ts';
import { childVideoTurnId, persistTurnVideo } from './turnVideos.ts';
import { VideoRecorder } from './videoRecorder.ts';

interface Recording {
  recorder: VideoRecorder;
  /** By the video's own clock. The child's began to run before its browser showed anything. */
  markers: ActionMarker[];
}

/**
 * Shows and records what the agent of a chat and its children see, whichever page is on the screen. A recording lasts as
 * long as the work that it shows.
 */
export function recordAgent(sessionId: string, agent: Pick<PlanRunner, 'on'>): void {
  const recordings = new Map<string, Recording>();
  /** The message that the turn answers. The recording of what the agent itself sees goes by its name. */
  let openingMessageId = sessionId;
  const idOf = ({ childAgent }: { childAgent?: ChildInfo }) => childAgent?.id ?? openingMessageId;
  const end = (agentId: string) => {
    const recording = recordings.get(agentId);
    recordings.delete(agentId);
    if (recording) void finish(sessionId, agentId, recording);
  };

  agent.on('message:added', ({ message, childAgent }) => {
    const isAtWork = recordings.has(openingMessageId);
    if (!childAgent && message.role === 'user' && !isAtWork) openingMessageId = message.id;
  });
  agent.on('screencast:started', event => {
    const agentId = idOf(event);
    if (recordings.has(agentId)) return;
    recordings.set(agentId, { recorder: new VideoRecorder(), markers: [] });
    setChildStream(sessionId, agentId, { kind: 'live' });
  });
  agent.on('screencast:frame', event => {
    const agentId = idOf(event);
    const recording = recordings.get(agentId);
    if (!recording) return;
    recording.recorder.addFrame(event.data);
    appStore.set(liveFrameOf(streamKeyOf(sessionId, agentId)), event.data);
  });
  agent.on('action:progress', event => {
    const { action } = event;
    const recording = recordings.get(idOf(event));
    if (action.status !== 'started' || !recording) return;
    const { actionName, intent: label, planStepIndex } = action;
    recording.markers.push({ timestamp: recording.recorder.elapsedMs, actionName, label, planStepIndex });
  });
  agent.on('screencast:stopped', event => end(idOf(event)));
  // A child that hangs is left behind and announces nothing.
  agent.on('session:status-changed', ({ status }) => {
    if (status !== 'running') for (const agentId of recordings.keys()) end(agentId);
  });
}

async function finish(sessionId: string, agentId: string, { recorder, markers }: Recording): Promise<void> {
  const video = await recorder.stop();
  setChildStream(
    sessionId,
    agentId,
    video ? { kind: 'recorded', video: { blob: video.blob, markers } } : { kind: 'none' },
  );
  appStore.set(liveFrameOf(streamKeyOf(sessionId, agentId)), undefined);
  if (!video || !getDesktopApi()) return;
  try {
    const session = await chatRepo.getSession(sessionId);
    if (!session) return;
    const turn = { projectId: session.projectId, sessionId, turnId: childVideoTurnId(agentId) };
    await persistTurnVideo(turn, video, markers);
    setChildStream(sessionId, agentId, { kind: 'recorded' });
  } catch (error) {
    // It can be watched until the window is closed.
    console.warn('[turnRecorder] Failed to persist a recording:', error);
  }
}
