/*
 * Drives a real browser session against a small test application and checks what the session tells
 * its agent about errors, requests and writes. The tests share one session and one application, so
 * each begins by navigating to a page of its own. They then act on it and read the events that
 * come back with an action's metadata. Reading empties the lists, so each result covers only what
 * happened since the action before.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { startTestApp } from './app.fixture.ts';

const stand = openAgentBrowser();
const { act, sessionId } = stand.openSession();
let app: Awaited<ReturnType<typeof startTestApp>>;
beforeAll(async () => {
  app = await startTestApp();
});
afterAll(() => app.close());

test('the digest tells faults of the application, each once, and no noise', async () => {
  await act('navigate', { url: app.url });
  const { metadata } = await act('click_at', { label: 'Report errors' });
  // Console texts are matched one by one, since the browser words some of them; the other lists
  // must match exactly.
  const { consoleErrors = [], ...events } = metadata?.events ?? {};
  const texts = consoleErrors.map(({ text }) => text);
  expect(texts.filter(text => text === 'Cart is broken')).toHaveLength(1);
  expect(texts).toContainEqual(expect.stringMatching(/status of 500.*\/api\?ms=30$/));
  expect(texts.join()).not.toContain('favicon');
  expect(events).toEqual({
    pageErrors: [{ name: 'TypeError', message: 'No cart' }],
    failedRequests: [{ method: 'GET', url: 'http://127.0.0.1:9/gone', error: 'net::ERR_UNSAFE_PORT' }],
    recentWrites: [
      { method: 'DELETE', url: `${app.url}/api?ms=30`, status: 500, durationMs: expect.any(Number) },
    ],
  });
  // The lists were emptied by the click, and empty ones are left out, so nothing remains but an
  // empty object.
  const next = await act('screenshot');
  expect(next.metadata?.events).toEqual({});
});

test('a change that the server has not confirmed is pending, and can be waited for', async () => {
  await act('navigate', { url: app.url });
  const { metadata } = await act('click_at', { label: 'After a long time' });
  expect(metadata?.events?.pendingRequests).toEqual([{ url: `${app.url}/api?ms=3000` }]);

  const impatient = await stand.service.waitForWritesDrained(sessionId, 100);
  expect(impatient).toMatchObject({ drained: false, timedOut: true, pendingAtStart: 1, pendingAtEnd: 1 });
  expect(impatient.oldestAgeMs).toBeGreaterThan(100);
  // The server has failed once, not with every action that follows.
  const again = await stand.service.waitForWritesDrained(sessionId, 100);
  expect(again).toMatchObject({ drained: false, timedOut: false });
  const stopped = await stand.service.waitForWritesDrained(sessionId, 9000, { signal: AbortSignal.abort() });
  expect(stopped).toMatchObject({ drained: false, aborted: true, timedOut: false });
  // The answer takes 3000 ms, so this wait ends with the write confirmed, well before its own
  // limit.
  const patient = await stand.service.waitForWritesDrained(sessionId, 9000);
  expect(patient).toMatchObject({ drained: true, pendingAtEnd: 0, oldestAgeMs: null });
});

test('workers that a page has written itself, or ended at once, are no requests to a server', async () => {
  await act('navigate', { url: app.url });
  const start = `for (const script of [URL.createObjectURL(new Blob(['1'])), '/part.js']) new Worker(script).terminate()`;
  await act('run_js', { code: start });
  const started = performance.now();
  const { metadata } = await act('screenshot', { afterLoading: true });
  expect(metadata?.events?.pendingRequests).toBeUndefined();
  // A script still counted as awaited could hold `outlastLoading` for its full 6000 ms, so the
  // bound lies below that.
  expect(performance.now() - started).toBeLessThan(4000);
});

test('a page that floods the console does not hold up its agent', async () => {
  await act('navigate', { url: '/obstacles/rogue?does=flood' });
  // Long enough for the flood to pass 200 messages within a second, at which `ConsoleErrors` stops
  // listening until the next input or digest.
  await act('wait', { seconds: 3 });
  const start = performance.now();
  await act('screenshot');
  expect(performance.now() - start).toBeLessThan(5000);
});

test('nobody leaves a page that is still saving, and what is cut off all the same is told', async () => {
  await act('navigate', { url: app.url });
  const writesOf = async (button: string) => {
    await act('click_at', { label: button });
    return (await act('navigate', { url: `${app.url}/next` })).metadata?.events;
  };
  // The first answer takes 3000 ms, over the 2000 of `ANSWER_LIMIT_MS`, which marks the address as
  // lasting. The second round shows that such a write still counts when it follows an input.
  for (let time = 1; time <= 2; time += 1) {
    const { recentWrites } = (await writesOf('After a long time')) ?? {};
    expect(recentWrites, `time ${time}`).toMatchObject([{ method: 'POST', status: 200 }]);
    await act('navigate', { url: app.url });
  }
  const cutOff = [{ method: 'POST', error: expect.stringContaining('cut off') }];
  expect((await writesOf('Too late'))?.failedRequests).toMatchObject(cutOff);
  // Nobody requests the next page when it is still in the browser's memory.
  await act('go_back');
  await act('click_at', { label: 'Too late' });
  // With no request to show that the page is leaving, `isLeaving` depends on the console message
  // that the page's tools write.
  expect((await act('go_forward')).metadata?.events?.failedRequests).toMatchObject(cutOff);
});
