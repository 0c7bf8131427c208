/*
 * Sends events through a real sink or tracker and checks what a simulated service has received.
 * Each test has its own service and sink and an empty localStorage, and runs on a fake clock, so
 * that an hour of timers and timeouts passes quickly. Tests move that clock with `pass`, and swap
 * `stand.disturb` to let the service fail, fall silent or recover. The sink alone takes part in
 * the first three tests; the later ones are about the tracker and the names of app builders.
 */
import type { SinkEvent } from '@zorvanta/engine-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService, silence } from '../../../../tests/stand/service/service.ts';
import { createApiClient } from '../bridge/webClient.ts';
import { createTracker } from './analyticsTracker.ts';
import { classifyAppBuilderHost } from './appBuilders.ts';
import { RemoteAnalyticsSink } from './remoteAnalyticsSink.ts';

let stand: StandService;
let sink: RemoteAnalyticsSink;
/** What went to the storage of pictures. */
let stored: string[];

beforeEach(() => {
  localStorage.clear();
  // Must come before the sink is made, whose interval starts with it and has to run on the fake
  // clock.
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  stand = new StandService();
  stored = [];
  answerPage(stand, async url => {
    stored.push(url);
    return new Response();
  });
  // The longest test lets more than an hour pass, and replaceToken has no new token to offer, so
  // this one must outlive it.
  stand.accounts.tokenLifeMs = 24 * 60 * 60_000;
  const { accessToken } = stand.accounts.issue(stand.accounts.named('Anna'));
  const getToken = async () => accessToken;
  sink = new RemoteAnalyticsSink(
    createApiClient(SERVICE_URL, { userId: () => 'u-anna', getToken, replaceToken: async () => null }),
  );
});
afterEach(() => {
  // Still on the fake clock, where the sink's interval was set and where it has to be cleared.
  sink.destroy();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  stand.demandRightUse();
});

const start = (sessionId: string): SinkEvent => ({
  kind: 'session_start',
  ts: 1,
  sessionId,
  sessionMeta: { projectId: 'p1' } as Extract<SinkEvent, { kind: 'session_start' }>['sessionMeta'],
});
const end = (sessionId: string): SinkEvent =>
  ({
    ...{ kind: 'session_end', ts: 3, sessionId },
    ...{ status: 'completed', endKind: 'completed' },
  }) as SinkEvent;
const click = (sessionId: string, screenshotBase64?: string): SinkEvent => ({
  ...{ kind: 'tool_call', ts: 2, sessionId, toolName: 'click', args: {}, result: { status: 'success' } },
  screenshotBase64,
});

const at = (path: string) => stand.reports.received.filter(report => report.path.endsWith(path));
const rows = () =>
  at('ingest').flatMap(({ body }) => body.events as { actionType?: string; screenshotUrl?: string }[]);
/** In steps, with real time between them in which requests are read and answered. */
async function pass(milliseconds: number, until = () => false): Promise<void> {
  // Twenty small steps and not one leap: 61 seconds go by in steps of 3.05. It stops early as soon
  // as `until` holds.
  for (let step = 0; step < 20 && !until(); step++) await vi.advanceTimersByTimeAsync(milliseconds / 20);
}

test('what a session reports arrives once and in order, with its pictures', async () => {
  sink.emit(click('s'));
  // Long enough for one tick of the sink's 60-second timer, which finds no record of the session
  // and leaves the click waiting.
  await pass(61_000);
  // Nobody knows yet what this session is.
  expect(rows()).toEqual([]);
  sink.emit(start('s'));
  sink.emit(click('s', btoa('picture')));
  sink.emit(end('s'));
  await pass(5000, () => rows().length === 4);
  // Tool calls have no actionType, so the two undefined are the clicks. The first is the one from
  // before the start.
  expect(rows().map(row => row.actionType)).toEqual([undefined, 'session_start', undefined, 'session_end']);
  expect(rows()[2]?.screenshotUrl).toBe('https://pictures.test/1');
  expect(stored).toEqual(['https://pictures.test/1?signed']);
  // The end was noted before anything was posted, so even the first request says completed.
  expect(at('ingest')[0]?.body.session).toMatchObject({ desktopSessionId: 's', status: 'completed' });
  // Two more ticks of the timer must not send anything again.
  await pass(120_000);
  expect(rows()).toHaveLength(4);
});

test.each([
  ['fails', () => json({}, 503)],
  ['says nothing', silence],
])('a service that %s for an hour holds nobody up and fills no memory', async (_, answer) => {
  stand.disturb = answer;
  vi.stubGlobal('desktopAPI', {});
  sink.emit(start('s'));
  // This session never starts, so its end stays waiting and cannot pass for the session_end
  // awaited below.
  sink.emit(end('early'));
  for (let minute = 0; minute < 60; minute++) {
    // Forty a minute make 2400 clicks in the hour, far more than the 500 that may wait.
    for (let i = 0; i < 40; i++) sink.emit(click('s', 'aGVsbG8='));
    const flushed = vi.fn();
    void sink.flush().then(flushed);
    await vi.advanceTimersByTimeAsync(60_000);
    // flush gives up after three seconds, and a whole minute has gone by.
    expect(flushed).toHaveBeenCalled();
  }
  stand.disturb = () => undefined;
  sink.emit(end('s'));
  await pass(300_000, () => rows().some(row => row.actionType === 'session_end'));
  expect(rows().at(-1)?.actionType).toBe('session_end');
  // One list of up to 500 can be on its way while another of 500 fills up.
  expect(rows().length).toBeLessThanOrEqual(1001);
  // Two such lists with 50 pictures each make 100.
  expect(at('upload-image').length).toBeLessThanOrEqual(100);
});

test('a report that is too large goes in halves', async () => {
  sink.emit(start('s'));
  for (let i = 0; i < 3; i++)
    sink.emit({ ...click('s'), args: { text: 'x'.repeat(2_000_000) } } as SinkEvent);
  void sink.flush();
  await pass(5000, () => rows().length === 4);
  expect(rows()).toHaveLength(4);
  // The start and three clicks come to some six million characters, over the limit of 3.5. The
  // first half, start and click, fits into one request; the second, two clicks, is halved again.
  // That makes three, as bodies over the limit are split before they are sent.
  expect(at('ingest')).toHaveLength(3);
});

const names = () => at('/t').flatMap(({ body }) => [body].flat().map(event => event.name));

test('what people do is told once, and later when there was no network', async () => {
  stand.disturb = () => Promise.reject(new TypeError('Failed to fetch'));
  const tracker = createTracker({ client: 'web-app', endpoint: `${SERVICE_URL}/api/t` });
  tracker.trackEvent({ name: 'offline' });
  await pass(1000);
  // While the waiting ones are on their way, another one fails.
  stand.disturb = async () => {
    stand.disturb = () => Promise.reject(new TypeError('Failed to fetch'));
    tracker.trackEvent({ name: 'meanwhile' });
    // Keeps the request open on the fake clock, so that `meanwhile` fails before the network is
    // back.
    await new Promise(resolve => setTimeout(resolve, 100));
    stand.disturb = () => undefined;
    return undefined;
  };
  window.dispatchEvent(new Event('online'));
  await pass(1000);
  // The test never tracks first_touch; the tracker tells it by itself. `meanwhile` has to wait for
  // the next online event.
  expect(names()).toEqual(['first_touch', 'offline']);
  window.dispatchEvent(new Event('online'));
  await pass(1000);
  expect(names()).toEqual(['first_touch', 'offline', 'meanwhile']);
});

test('what nobody known did is told as the work of whoever signs in next, and never that of another user', async () => {
  const tracker = createTracker({ client: 'web-app', endpoint: `${SERVICE_URL}/api/t` });
  for (const user of ['u-anna', 'u-anna', 'u-ben']) tracker.identify(user);
  tracker.reset();
  tracker.trackEvent({ name: 'nobody' });
  tracker.identify('u-ben');
  await pass(1000);
  // Four calls of identify lead to two requests.
  expect(at('identify').map(({ body }) => body.user_id)).toEqual(['u-anna', 'u-ben']);
  const told = at('/t').find(({ body }) => body.name === 'nobody');
  // The event bears the same anonymous id as the second identify, and that ties it to u-ben.
  expect(told?.body.distinctId).toBe(at('identify')[1]?.body.anon_id);
});

test('whoever does not want to be tracked is not', async () => {
  vi.stubGlobal('navigator', { globalPrivacyControl: true });
  createTracker({ client: 'web-app', endpoint: `${SERVICE_URL}/api/t` }).trackEvent({ name: 'seen' });
  await pass(1000);
  expect(stand.requests).toEqual([]);
  // Not even an id may be left in the browser.
  expect(localStorage).toHaveLength(0);
});

test('an app builder is known by its own names and those below, not by look-alikes', () => {
  // The first is a subdomain and counts. The second has the same ending but no dot before it, and
  // the last is no address at all, which must give none and not throw.
  const hosts = ['https://shop.vercel.app/x', 'https://notvercel.app', 'https://v0.dev', 'nonsense'];
  expect(hosts.map(classifyAppBuilderHost)).toEqual(['vercel', 'none', 'v0', 'none']);
});
