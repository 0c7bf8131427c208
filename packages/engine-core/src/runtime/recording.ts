/*
 * Follows one turn with a live picture and an optional video. `setupScreencast` makes a state,
 * starts the picture and hands the state to the caller, who must give it back to
 * `teardownScreencast` at the end of the turn. In between, frames go to the recorder and to the
 * listeners, and started actions become markers on the time line. A stop may announce the end
 * early; a flag shared with the teardown keeps that announcement from coming twice. The address of
 * a stored video follows in an event of its own.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import type { Rectangle } from '../contracts/mobileService.ts';
import type { AgentSessionEvents, BaseDeps, ScreencastState } from '../contracts/runtime.ts';
import type { ActionMarker, VideoRecorder } from '../contracts/services.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { messageOf } from '../errors/errorText.ts';
import { pause, unlessAborted } from '../ground/abort.ts';
import type { TypedEmitter } from '../ground/emitter.ts';

const STOP_PATIENCE_MS = 1000;

export interface RecordingHost extends Pick<TypedEmitter<AgentSessionEvents>, 'emit' | 'on' | 'off'> {
  readonly sessionId: string;
  readonly baseDeps: Pick<BaseDeps, 'screencastService' | 'createVideoRecorder' | 'uploadVideo'>;
  readonly runAbortSignal: AbortSignal | undefined;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/** The live picture of a turn and, where the host makes one, its video. No failure here reaches the turn. */
export class Recording {
  /**
   * Set once the setup is through and cleared at the end of the teardown. Outside that span there
   * is nothing whose end could be announced.
   */
  activeScreencastState: ScreencastState | null = null;
  /** The end of the active recording was announced, perhaps by a stop before the turn's own clean-up. */
  screencastStopSignaled = false;
  readonly #host: RecordingHost;
  /** What no picture may show of the phone. An agent looks at it before its turn's picture begins. */
  #boxes: readonly Rectangle[] = [];

  constructor(host: RecordingHost) {
    this.#host = host;
    // Stays subscribed for the life of the host, across turns, and keeps the latest boxes. An
    // empty list replaces the earlier ones too, which lifts the cover.
    host.on('screencast:resume-polling', ({ boxes }) => {
      this.#boxes = boxes;
    });
  }

  /**
   * Returns a state even when the picture does not start, because the recorder in it may already
   * be running and needs the teardown.
   */
  async setupScreencast(session: ChatSession): Promise<ScreencastState> {
    const state = this.#newState(session);
    // A browser with an extension runs outside the reach of the screencast.
    if (!session.config.extensionPath) {
      try {
        await this.#startScreencast(state);
      } catch {
        // The turn runs without a live picture.
      }
    }
    this.activeScreencastState = state;
    this.screencastStopSignaled = false;
    return state;
  }

  signalActiveScreencastStopped(turnId: string): void {
    const state = this.activeScreencastState;
    // Makes repeated calls harmless: the first one for a recording is announced, under the id that
    // this caller gave, and later ones do nothing.
    if (!state || this.screencastStopSignaled) return;
    this.screencastStopSignaled = true;
    this.#announceStop(state, turnId);
  }

  /** Answers with the address of the stored video, when there is one. */
  async teardownScreencast(state: ScreencastState | undefined, turnId: string): Promise<string | undefined> {
    if (!state) return undefined;
    // A state that is not the active one takes its place with a fresh flag. Otherwise a flag left
    // from another recording could swallow the announcement of this one's end.
    if (this.activeScreencastState !== state) {
      this.activeScreencastState = state;
      this.screencastStopSignaled = false;
    }
    // Comes before the first wait, so that actions during the slow clean-up add no more markers to
    // this recording.
    this.#stopListening(state);
    state.unsubscribe?.();
    if (this.#host.baseDeps.screencastService) {
      await this.#stopScreencast(state);
      // Silent when a stop has already announced the end. It waits for the service to stop, but
      // for no longer than the patience above.
      this.signalActiveScreencastStopped(turnId);
      const framesReceived = state.frameCounter.count;
      const details = { turnId, framesReceived };
      if (framesReceived > 0) this.#log('info', 'frames_captured', details);
      else this.#log('warn', 'frames_none', details);
    }
    const videoUrl = await this.#finishVideo(state, turnId);
    // A second event for the same recording, this time with the address. Listeners must be ready
    // for both, or for the first alone when no video was stored.
    if (videoUrl) this.#announceStop(state, turnId, videoUrl);
    this.activeScreencastState = null;
    this.screencastStopSignaled = false;
    return videoUrl;
  }

  // ---- The live picture

  #newState({ id: sessionId, projectId }: ChatSession): ScreencastState {
    const { screencastService } = this.#host.baseDeps;
    const screencastStartTime = Date.now();
    const actionMarkers: ActionMarker[] = [];
    return {
      sessionId,
      unsubscribe: null,
      // An action reports its start and its completion; counting only the start gives it one
      // marker. With a recording begun at 5000 and an action at 5040, the marker's timestamp is
      // 40.
      actionProgressHandler: ({ action }) => {
        if (action.status !== 'started') return;
        const { actionName, intent: label, planStepIndex } = action;
        const timestamp = Date.now() - screencastStartTime;
        actionMarkers.push({ timestamp, actionName, label, planStepIndex });
      },
      tapIndicatorHandler: ({ normX, normY }) => screencastService?.showTapIndicator?.(normX, normY),
      pausePollingHandler: () => screencastService?.pausePolling?.(),
      resumePollingHandler: ({ boxes }) => screencastService?.resumePolling?.(boxes),
      actionMarkers,
      screencastStartTime,
      projectId,
      frameCounter: { count: 0 },
      videoRecorder: this.#startRecorder(sessionId),
    };
  }

  async #startScreencast(state: ScreencastState): Promise<void> {
    const { sessionId } = state;
    const { screencastService } = this.#host.baseDeps;
    if (!screencastService) return;
    let isAnnounced = false;
    // Called by the first frame and again after the start, whichever comes first. A screen that
    // sends no frame is thus announced as well, and none is announced twice.
    const announceStart = () => {
      if (isAnnounced) return;
      isAnnounced = true;
      this.#host.emit('screencast:started', { sessionId });
    };
    // Subscribed before the start, since frames can arrive while the start is still being awaited.
    state.unsubscribe = screencastService.onFrame(sessionId, ({ data, timestamp }) => {
      state.frameCounter.count += 1;
      state.videoRecorder?.addFrame(data, timestamp);
      announceStart();
      this.#host.emit('screencast:frame', { sessionId, data, timestamp });
    });
    const signal = this.#host.runAbortSignal;
    await unlessAborted(signal, () => screencastService.startScreencast(sessionId, signal));
    // `resumePollingHandler` is not subscribed until a few lines below, so boxes that came earlier
    // have to be handed over here.
    if (this.#boxes.length > 0) screencastService.resumePolling?.(this.#boxes);
    announceStart();
    this.#log('info', 'recording_started', { hasRecorder: state.videoRecorder !== undefined });
    // Reached only when the start succeeded. After a failed or aborted start the recording
    // collects no markers and passes no taps on.
    this.#host.on('action:progress', state.actionProgressHandler);
    this.#host.on('tap:indicator', state.tapIndicatorHandler);
    this.#host.on('screencast:pause-polling', state.pausePollingHandler);
    this.#host.on('screencast:resume-polling', state.resumePollingHandler);
  }

  #stopListening(state: ScreencastState): void {
    this.#host.off('action:progress', state.actionProgressHandler);
    this.#host.off('tap:indicator', state.tapIndicatorHandler);
    this.#host.off('screencast:pause-polling', state.pausePollingHandler);
    this.#host.off('screencast:resume-polling', state.resumePollingHandler);
  }

  /** One that hangs must not hold up the end of the turn. */
  async #stopScreencast(state: ScreencastState): Promise<void> {
    // The loser of the race is not cancelled. `#endScreencast` catches its own errors, so a
    // failure that comes after the pause does not become an unhandled rejection.
    await Promise.race([this.#endScreencast(state), pause(STOP_PATIENCE_MS)]);
  }

  async #endScreencast({ sessionId, actionMarkers }: ScreencastState): Promise<void> {
    const { baseDeps } = this.#host;
    try {
      // The steps run one after the other, and a failure in one skips those that follow it.
      await baseDeps.screencastService?.stopScreencast(sessionId);
      await baseDeps.screencastService?.stopDeviceRecording?.(sessionId);
      baseDeps.screencastService?.setActionMarkers?.(actionMarkers);
    } catch {
      // The picture has ended either way.
    }
  }

  #announceStop({ sessionId, actionMarkers }: ScreencastState, turnId: string, videoUrl?: string): void {
    // A copy: an action that was under way when somebody stopped the run may still add to the list.
    const stopped = { sessionId, turnId, actionMarkers: [...actionMarkers] };
    // Without a video the key is left out altogether, rather than being present with the value
    // undefined.
    this.#host.emit('screencast:stopped', videoUrl ? { ...stopped, videoUrl } : stopped);
  }

  // ---- The video

  #startRecorder(sessionId: string): VideoRecorder | undefined {
    // A recorder that cannot be made or started counts as none: the state carries undefined, and
    // the picture goes on without a video.
    try {
      const recorder = this.#host.baseDeps.createVideoRecorder?.();
      recorder?.start(sessionId);
      return recorder;
    } catch (error) {
      this.#log('warn', 'video_start_error', { error: messageOf(error) });
      return undefined;
    }
  }

  /** A recorder that was started is always stopped and cleaned up, even when nobody takes its file. */
  async #finishVideo(state: ScreencastState, turnId: string): Promise<string | undefined> {
    const { videoRecorder: recorder, frameCounter } = state;
    if (!recorder) return undefined;
    const details = { turnId, framesReceived: frameCounter.count };
    try {
      if (recorder.isUnavailable?.()) {
        this.#log('info', 'ffmpeg_unavailable', details);
        return undefined;
      }
      const file = await recorder.stop();
      // Read after the stop, so that an error during the stop is logged too, even when there is a
      // file.
      const ffmpegError = recorder.getLastError?.() ?? undefined;
      this.#log(file ? 'info' : 'warn', file ? 'ffmpeg_produced_file' : 'ffmpeg_no_file', {
        ...details,
        sizeBytes: file?.sizeBytes,
        ...(ffmpegError && { ffmpegError }),
      });
      // The `await` matters. Without it the `finally` below would clean up while the upload is
      // still reading the file, and a failed upload would get past the `catch`.
      return file ? await this.#upload(file.filePath, state, turnId) : undefined;
    } catch (error) {
      this.#log('warn', 'video_finalize_error', { turnId, error: messageOf(error) });
      return undefined;
    } finally {
      this.#cleanUp(recorder);
    }
  }

  async #upload(
    filePath: string,
    { sessionId, projectId }: ScreencastState,
    turnId: string,
  ): Promise<string | undefined> {
    const { baseDeps } = this.#host;
    if (!baseDeps.uploadVideo) return undefined;
    // For project `p1`, session `s1` and turn `m1` this is `videos/p1/s1/m1.mp4`. The same turn id
    // gives the same key again.
    const key = `videos/${projectId}/${sessionId}/${turnId}.mp4`;
    // An empty answer becomes undefined, so callers have one sign for "no video".
    const videoUrl = (await baseDeps.uploadVideo(filePath, key)) || undefined;
    this.#log(videoUrl ? 'info' : 'warn', videoUrl ? 'upload_ok' : 'upload_failed', { turnId, videoUrl });
    return videoUrl;
  }

  #cleanUp(recorder: VideoRecorder): void {
    // Runs inside a `finally`, where a throw would replace the address that is about to be
    // returned.
    try {
      recorder.cleanup();
    } catch (error) {
      this.#log('warn', 'video_cleanup_error', { error: messageOf(error) });
    }
  }

  #log(level: LogLevel, msg: string, details: object): void {
    this.#host.log(level, 'VideoPipeline', msg, { sessionId: this.#host.sessionId, ...details });
  }
}
