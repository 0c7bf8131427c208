import type { ActionMarker, PlanRunner } from '@zorvanta/engine-core';
import type { ChildInfo } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { chatRepo } from '../records/index.ts';
import { appStore } from '../state/appStore.ts';
import { liveFrameOf, setChildStream, streamKeyOf } from './childStreams.ts';
import type { RecordedVideo } from './encoderMessages.ts';
import { childVideoTurnId, persistTurnVideo } from './turnVideos.ts';
import { VideoRecorder } from './videoRecorder.ts';

interface Recording {
  recorder: VideoRecorder;
  /** By the video's own clock. The child's began to run before its browser showed anything. */
  markers: ActionMarker[];
  /** When to store the next copy, by the same clock. */
  copyDueMs: number;
  lastCopy: Promise<void>;
}

/** A window that is killed says no goodbye, and leaves what was stored before. */
const FIRST_COPY_MS = 5000;
/** Copies grow as well, and all together are to stay a few times as large as the recording. */
const COPY_GROWTH = 1.5;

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
    recordings.set(agentId, {
      recorder: new VideoRecorder(),
      markers: [],
      copyDueMs: FIRST_COPY_MS,
      lastCopy: Promise.resolve(),
    });
    setChildStream(sessionId, agentId, { kind: 'live' });
  });
  agent.on('screencast:frame', event => {
    const agentId = idOf(event);
    const recording = recordings.get(agentId);
    if (!recording) return;
    recording.recorder.addFrame(event.data);
    if (recording.recorder.elapsedMs >= recording.copyDueMs) {
      recording.copyDueMs = recording.recorder.elapsedMs * COPY_GROWTH;
      recording.lastCopy = recording.lastCopy.then(() => storeCopy(sessionId, agentId, recording));
    }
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

async function storeCopy(
  sessionId: string,
  agentId: string,
  { recorder, markers }: Recording,
): Promise<void> {
  try {
    const video = await recorder.soFar();
    if (video) await store(sessionId, agentId, video, markers);
  } catch (error) {
    console.warn('[turnRecorder] Failed to persist a copy:', error);
  }
}

async function finish(sessionId: string, agentId: string, recording: Recording): Promise<void> {
  const { recorder, markers, lastCopy } = recording;
  const video = await recorder.stop();
  setChildStream(
    sessionId,
    agentId,
    video ? { kind: 'recorded', video: { blob: video.blob, markers } } : { kind: 'none' },
  );
  appStore.set(liveFrameOf(streamKeyOf(sessionId, agentId)), undefined);
  await lastCopy;
  try {
    if (video && (await store(sessionId, agentId, video, markers))) {
      setChildStream(sessionId, agentId, { kind: 'recorded' });
    }
  } catch (error) {
    // It can be watched until the window is closed.
    console.warn('[turnRecorder] Failed to persist a recording:', error);
  }
}

/** False where there is no place for it, or no chat any more. */
async function store(
  sessionId: string,
  agentId: string,
  video: RecordedVideo,
  markers: ActionMarker[],
): Promise<boolean> {
  const videoStorage = getDesktopApi()?.videoStorage;
  const session = videoStorage && (await chatRepo.getSession(sessionId));
  if (!session) return false;
  const { projectId } = session;
  await persistTurnVideo({ projectId, sessionId, turnId: childVideoTurnId(agentId) }, video, markers);
  if (await chatRepo.getSession(sessionId)) return true;
  // Whoever has deleted the chat meanwhile could not delete this.
  await videoStorage.deleteSession(projectId, sessionId);
  return false;
}
