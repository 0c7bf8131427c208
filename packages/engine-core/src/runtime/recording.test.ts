/*
 * Runs a `Recording` on a real emitter, with fakes for the screencast, the recorder and the
 * upload. Emitted events and calls of the recorder go into one list, `happened`, so that a test
 * can check their order across both. The cases cover a normal turn, boxes that arrive before the
 * picture, parts that fail or are absent, and a service that hangs.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type { ScreencastFrame } from '../contracts/browserService.ts';
import type { AgentSessionEvents } from '../contracts/runtime.ts';
import { TypedEmitter } from '../ground/emitter.ts';
import { Recording, type RecordingHost } from './recording.ts';

const session = { id: 's1', projectId: 'p1', config: {} } as ChatSession;

/**
 * `deps` is a function of the list because the fakes have to write into the same one as the
 * listeners below.
 */
function newRecording(deps: (happened: string[]) => RecordingHost['baseDeps']) {
  const happened: string[] = [];
  const host = Object.assign(new TypedEmitter<AgentSessionEvents>(), {
    sessionId: 's1',
    runAbortSignal: undefined as AbortSignal | undefined,
    baseDeps: deps(happened),
    log: () => {},
  });
  host.on('screencast:started', () => happened.push('started'));
  host.on('screencast:frame', ({ data }) => happened.push(`frame ${data}`));
  host.on('screencast:stopped', ({ turnId, actionMarkers, videoUrl }) =>
    happened.push(
      `stopped ${turnId} ${JSON.stringify(actionMarkers.map(marker => marker.label))} ${videoUrl}`,
    ),
  );
  // Goes through the emitter, so it reaches a recording only while that recording listens for
  // actions.
  const act = (status: 'started' | 'completed', intent: string) =>
    host.emit('action:progress', {
      sessionId: 's1',
      action: { actionName: 'click_at', intent, status, stepIndex: 1 },
    });
  return { recording: new Recording(host), host, happened, act };
}

/**
 * `start` gets a wrapper that looks up `show` at the time of each frame. It therefore reaches the
 * callback that `onFrame` has put there, and before that the empty one.
 */
const screencast = (start: (show: (frame: ScreencastFrame) => void) => Promise<void>) => {
  let show: (frame: ScreencastFrame) => void = () => {};
  return {
    onFrame(_sessionId: string, callback: typeof show) {
      show = callback;
      return () => {};
    },
    startScreencast: () => start(frame => show(frame)),
    stopScreencast: async () => {},
  };
};

const recorder = (happened: string[]) => ({
  start: () => {},
  addFrame: (data: string) => void happened.push(`recorded ${data}`),
  stop: async () => ({ filePath: '/video', sizeBytes: 1 }),
  cleanup: () => void happened.push('cleaned up'),
});

// Some tests switch to a fake clock; this puts the real one back even after a failed test, or the
// next one would wait on a clock that stands still.
afterEach(() => {
  vi.useRealTimers();
});

test('a stop announces the end at once, the video follows with the turn', async () => {
  vi.useFakeTimers();
  const { recording, happened, act } = newRecording(events => ({
    screencastService: screencast(async show => {
      // The clock moves while the screencast is still starting, after the recording has noted its
      // start time. That is why the marker below stands at 40 and not at 0.
      await vi.advanceTimersByTimeAsync(40);
      show({ data: 'A', timestamp: 1 });
    }),
    createVideoRecorder: () => recorder(events),
    uploadVideo: async (file, key) => `https://cdn${file}/${key}`,
  }));
  const state = await recording.setupScreencast(session);
  act('started', 'Open the cart');
  act('completed', 'Open the cart');
  expect(state.actionMarkers).toMatchObject([
    { timestamp: 40, actionName: 'click_at', label: 'Open the cart' },
  ]);

  // The second call must stay silent, and so must the teardown's own announcement under `m1`: the
  // list below holds one stop without a video.
  recording.signalActiveScreencastStopped('s1');
  recording.signalActiveScreencastStopped('s1');
  const videoUrl = await recording.teardownScreencast(state, 'm1');
  act('started', 'After the end');
  expect(videoUrl).toBe('https://cdn/video/videos/p1/s1/m1.mp4');
  // The recorder gets the frame first, then the start is announced, then the frame is shown, so a
  // listener hears of the start before it sees a picture.
  expect(happened).toEqual([
    'recorded A',
    'started',
    'frame A',
    'stopped s1 ["Open the cart"] undefined',
    'cleaned up',
    `stopped m1 ["Open the cart"] ${videoUrl}`,
  ]);
});

test('a picture that begins with a password on the phone does not show it', async () => {
  const boxes = [{ x: 0, y: 0.5, width: 1, height: 0.1 }];
  const covered: unknown[] = [];
  const { recording, host } = newRecording(() => ({
    screencastService: {
      ...screencast(async () => void covered.push('begins')),
      resumePolling: given => void covered.push(given),
    },
  }));
  // The agent has looked at the phone, and thinks for a while before it does anything.
  host.emit('screencast:resume-polling', { sessionId: 's1', boxes });
  await recording.setupScreencast(session);
  expect(covered).toEqual(['begins', boxes]);
});

// Each row has a name, the deps and what must have happened. In the first row the service exists
// but fails to start: no start is announced, the action leaves no marker, and the teardown still
// announces the stop. Without a service there are no such events at all, yet a recorder is cleaned
// up.
test.each<[string, (happened: string[]) => RecordingHost['baseDeps'], string[]]>([
  [
    'a screencast that does not start',
    () => ({ screencastService: screencast(() => Promise.reject(new Error('no picture'))) }),
    ['stopped m1 [] undefined'],
  ],
  ['a host that shows nothing', () => ({}), []],
  ['a video that nobody takes', events => ({ createVideoRecorder: () => recorder(events) }), ['cleaned up']],
  [
    'an upload that fails',
    events => ({
      createVideoRecorder: () => recorder(events),
      uploadVideo: () => Promise.reject(new Error('offline')),
    }),
    ['cleaned up'],
  ],
])('%s does not disturb the turn', async (_name, deps, expected) => {
  const { recording, happened, act } = newRecording(deps);
  const state = await recording.setupScreencast(session);
  act('started', 'Open the cart');
  expect(await recording.teardownScreencast(state, 'm1')).toBeUndefined();
  expect(happened).toEqual(expected);
});

test('a screencast that hangs holds up neither a stop nor the end of a turn', async () => {
  vi.useFakeTimers();
  const hanging = {
    ...screencast(() => new Promise(() => {})),
    stopScreencast: () => new Promise<void>(() => {}),
  };
  const { recording, host } = newRecording(() => ({ screencastService: hanging }));
  const run = new AbortController();
  host.runAbortSignal = run.signal;
  const setup = recording.setupScreencast(session);
  // The start never settles by itself, so the setup can return only because of this abort.
  run.abort();
  const teardown = recording.teardownScreencast(await setup, 't1');
  // Moves the clock by exactly the patience of the recording. The teardown is not awaited before
  // this, since it would wait for a timer that nothing moves.
  await vi.advanceTimersByTimeAsync(1000);
  await teardown;
});
