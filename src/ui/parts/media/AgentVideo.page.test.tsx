/*
 * Runs the watching and replaying of an agent's video in a real browser, against a fake host that
 * keeps recordings in memory. The tests emit screencast events on a bare emitter that the
 * orchestrator hands out as the agent; the platform's code records them, and a small chat offers a
 * button as soon as useAgentVideos knows a video. Session, emitter, host and spawn time are made
 * anew before each test, while the store is shared. A restart is played by clearing the session's
 * streams in that store, so that only the host still has the recording.
 */
import { TypedEmitter } from '@zorvanta/engine-core';
import {
  appStore,
  type ChatAgent,
  type ChatAgentEvents,
  chatRepo,
  childStreamsOf,
  createDesktopVideoDownloads,
  DEFAULT_SESSION_CONFIG,
  DESKTOP_CAPABILITIES,
  getAgentOrchestrator,
  PlatformProvider,
  type PlatformServices,
  setAgentOrchestrator,
} from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { StoredVideo, VideoMetadata } from '@zorvanta/shared/records';
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { Provider } from 'jotai';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { useAgentVideos } from './useAgentVideos.tsx';

const CHILD = { id: 'child-7', label: 'Checkout', type: 'explorer' as const };
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));

let session: ChatSession;
let agent: TypedEmitter<ChatAgentEvents>;
let isHostFull: boolean;
let spawnedAt: number;
/**
 * Answers each download with a failure, which is enough because the test reads only the request
 * that was made.
 */
const downloads = vi.fn(async (_request: unknown) => ({ ok: false as const, error: 'The disk is full' }));

beforeEach(async () => {
  isHostFull = false;
  // Earlier than any recording made here, so a recording counts as the agent's own unless a test
  // moves this time forward.
  spawnedAt = 1;
  Object.assign(window, { desktopAPI: fakeHost() });
  session = await chatRepo.createSession('p1', DEFAULT_SESSION_CONFIG);
  agent = new TypedEmitter();
  setAgentOrchestrator({
    getOrCreateAgent: async () => agent as unknown as ChatAgent,
    getExistingAgent: () => null,
    removeAgent: () => {},
  });
  // The result is not needed. The call has the agent handed out before a test emits on it, which
  // some do before they open a chat.
  await getAgentOrchestrator()?.getOrCreateAgent(session.id);
});

/** Keeps recordings as the real one does, as far as the page can tell. */
function fakeHost(): Partial<DesktopAPI> {
  const videos = new Map<string, StoredVideo>();
  const records = new Map<string, VideoMetadata>();
  const videoStorage: Partial<DesktopAPI['videoStorage']> = {
    async save({ turnId, base64, format, piece }) {
      // Read at each save, so a test can fill the disk after the host has been made.
      if (isHostFull) throw new Error('No space left');
      // Piece 0, or a save without pieces, starts over; a later piece is appended. Pieces "AAAA"
      // and "BBBB" are kept as "AAAABBBB", undecoded, so an earlier piece must not end in padding.
      const earlier = piece?.index ? (videos.get(turnId)?.base64 ?? '') : '';
      videos.set(turnId, { format, base64: earlier + base64 });
      return null;
    },
    saveMetadata: async ({ turnId, metadata }) => void records.set(turnId, metadata),
    get: async ({ turnId }) => videos.get(turnId) ?? null,
    getMetadata: async ({ turnId }) => records.get(turnId) ?? null,
    getPath: async ({ turnId }) => (videos.has(turnId) ? `/videos/${turnId}.webm` : null),
  };
  return { videoStorage: videoStorage as DesktopAPI['videoStorage'] };
}

function pictureOf(colour: string): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 400 });
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
  pen.fillStyle = colour;
  pen.fillRect(0, 0, 640, 400);
  // A data URL has its type before the comma and the base64 after it, and frames carry the base64
  // alone.
  return canvas.toDataURL('image/jpeg').split(',')[1] as string;
}

const show = (colour: string) =>
  agent.emit('screencast:frame', {
    sessionId: session.id,
    childAgent: CHILD,
    data: pictureOf(colour),
    timestamp: 0,
  });

const start = () => agent.emit('screencast:started', { sessionId: session.id, childAgent: CHILD });
const stop = () =>
  agent.emit('screencast:stopped', {
    sessionId: session.id,
    childAgent: CHILD,
    turnId: 't',
    actionMarkers: [],
  });
const act = (intent: string) => {
  const action = { actionName: 'click_at', intent, stepIndex: 1, status: 'started' } as const;
  agent.emit('action:progress', { sessionId: session.id, childAgent: CHILD, action });
};

function Chat() {
  const spawn: ChatMessage = {
    id: 'm',
    sessionId: session.id,
    role: 'system',
    timestamp: spawnedAt,
    childAgent: CHILD,
  };
  // The one message stands for the moment at which the agent was spawned; its timestamp is what a
  // stored recording is measured against.
  const { videos, openVideo, openedVideo } = useAgentVideos('p1', session.id, [spawn]);
  return (
    <>
      {videos[CHILD.id] && (
        <button type="button" onClick={() => openVideo(CHILD.id)}>
          Watch {videos[CHILD.id]}
        </button>
      )}
      {openedVideo}
    </>
  );
}

/**
 * Only the video service is filled in, so a component under this provider that asks for another
 * one gets undefined.
 */
const services = { video: createDesktopVideoDownloads({ save: downloads }) } as PlatformServices;
const openChat = () =>
  render(
    <Provider store={appStore}>
      <PlatformProvider service={services} capabilities={DESKTOP_CAPABILITIES}>
        <Chat />
      </PlatformProvider>
    </Provider>,
  );

const shownVideo = () => document.querySelector('video') as HTMLVideoElement;

test('who watches an agent sees its recording in the same place, and again after a restart', async () => {
  const chat = await openChat();
  start();
  show('red');
  await page.getByRole('button', { name: 'Watch live' }).click();
  const dialog = page.getByRole('dialog', { name: 'Checkout' });
  // A canvas is 300 wide until a picture sets its size, so 640 shows that the first frame has been
  // drawn. Only then is its place worth measuring.
  await expect.poll(() => document.querySelector('canvas')?.width).toBe(640);
  const place = document.querySelector('canvas')?.getBoundingClientRect();
  act('Open the cart');
  // The two pauses put "Pay" about 1.2 seconds into the recording and its end at about 2.4, which
  // the checks for more than 1 and more than 2 seconds below rely on.
  await pause(1200);
  act('Pay');
  show('blue');
  await pause(1200);
  stop();

  // The last picture stays until somebody plays the recording.
  await expect.element(dialog.getByRole('button', { name: 'Play (Space)' })).toBeVisible();
  await expect.poll(() => document.querySelector('canvas')).toBeNull();
  const video = shownVideo();
  expect(video.getBoundingClientRect()).toEqual(place);
  expect(video.paused).toBe(true);
  expect(video.currentTime).toBeCloseTo(video.duration, 1);
  await expect.element(dialog.getByText('Pay', { exact: true })).toBeVisible();

  // Two steps back from the end reach the first action, and one forward returns to the second.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}');
  await expect.element(dialog.getByText('Open the cart', { exact: true })).toBeVisible();
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(dialog.getByText('Pay', { exact: true })).toBeVisible();
  await expect.poll(() => video.currentTime).toBeGreaterThan(1);
  await userEvent.keyboard('{Escape}');
  await expect.element(dialog).not.toBeInTheDocument();

  // Unmounting and clearing the streams leaves the page without any memory of the agent. The
  // recording can then come only from the host, whose maps outlive the chat.
  await chat.unmount();
  appStore.set(childStreamsOf(session.id), {});
  await openChat();
  await page.getByRole('button', { name: 'Watch recorded' }).click();
  await expect.poll(() => shownVideo()?.duration).toBeGreaterThan(2);
  await dialog.getByRole('button', { name: 'Download video' }).click();
  // The mock's last request is polled because the source is built asynchronously after the click.
  // The path is the one that the fake host gives, so the stored file is passed on and not its
  // bytes.
  await expect
    .poll(() => downloads.mock.lastCall?.[0])
    .toMatchObject({
      kind: 'localPath',
      localPath: '/videos/child-video:child-7.webm',
      filename: expect.stringMatching(/^checkout-\d{8}-\d{4}\.webm$/),
    });
});

test('a window that is killed leaves what was recorded until then', async () => {
  start();
  act('Open the cart');
  show('red');
  // Puts the second picture 5.1 seconds after the first without waiting for it. The clock is
  // restored at once, since only that picture should be late.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 5100);
  show('blue');
  clock.mockRestore();
  const turn = { projectId: 'p1', sessionId: session.id, turnId: `child-video:${CHILD.id}` };
  const stored = () => window.desktopAPI?.videoStorage.getMetadata(turn);
  // No stop was emitted, so what is stored by now was saved while the recording still ran.
  await expect.poll(stored).toMatchObject({ actionMarkers: [{ label: 'Open the cart' }] });

  // The next window knows nothing of the agent.
  appStore.set(childStreamsOf(session.id), {});
  await openChat();
  await page.getByRole('button', { name: 'Watch recorded' }).click();
  await expect.poll(() => shownVideo()?.duration).toBeGreaterThan(5);
});

test('an agent does not offer the recording of another one that had its name, and whose turn was deleted', async () => {
  start();
  show('red');
  stop();
  const turn = { projectId: 'p1', sessionId: session.id, turnId: `child-video:${CHILD.id}` };
  await expect.poll(() => window.desktopAPI?.videoStorage.getMetadata(turn)).toBeTruthy();
  // Waits until the recording has settled in the store. Clearing the streams earlier would let a
  // late update bring it back.
  await expect.poll(() => appStore.get(childStreamsOf(session.id))[CHILD.id]?.kind).toBe('recorded');
  appStore.set(childStreamsOf(session.id), {});
  // One millisecond past now makes the spawn later than the recording, although both have the same
  // child id.
  spawnedAt = Date.now() + 1;
  await openChat();
  await expect.poll(() => appStore.get(childStreamsOf(session.id))[CHILD.id]).toEqual({ kind: 'none' });
});

test('a recording that the host cannot store is there until the window closes', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  isHostFull = true;
  await openChat();
  start();
  show('red');
  // It hangs, and its turn ends without it.
  const end = { terminationReason: 'completed', endKind: 'completed' } as const;
  agent.emit('session:status-changed', { sessionId: session.id, status: 'idle', ...end });
  // The button must appear though no stop was emitted and saving fails, so the recording is played
  // from memory.
  await page.getByRole('button', { name: 'Watch recorded' }).click();
  // A readyState of 2 or more means that the video has data for its current position, so there is
  // a picture to show.
  await expect.poll(() => shownVideo()?.readyState).toBeGreaterThan(1);
});

test('controls keep their own keys', async () => {
  await openChat();
  start();
  show('red');
  await pause(1500);
  stop();
  await page.getByRole('button', { name: 'Watch recorded' }).click();
  // The dialog was opened after the recording was done, so it plays by itself, and its end gives
  // the key presses a known start.
  await expect.poll(() => shownVideo()?.ended).toBe(true);

  const speed = page.getByRole('combobox', { name: 'Speed' });
  (speed.element() as HTMLElement).focus();
  // The space has to open the list instead of playing the video. That the video is still at its
  // end afterwards proves it.
  await userEvent.keyboard(' ');
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.poll(() => shownVideo().playbackRate).toBe(2);
  expect(shownVideo().ended).toBe(true);

  const position = page.getByRole('slider', { name: 'Position' });
  (position.element() as HTMLElement).focus();
  await userEvent.keyboard('{Home}');
  await expect.poll(() => shownVideo().currentTime).toBe(0);
  // From 0 the slider's own step must move the video, but by less than half a second.
  await userEvent.keyboard('{ArrowRight}');
  await expect.poll(() => shownVideo().currentTime).toBeGreaterThan(0);
  expect(shownVideo().currentTime).toBeLessThan(0.5);
});
