/*
 * Puts web requests, activity reports and the saving of recordings through their edge cases, with
 * `fetch` or the host's `save` faked where a test has to see or steer what goes out. The client
 * given to `setWebClient` is state shared by the whole module, and `restoreAllMocks` does not
 * touch it. So the test with fake time clears it at its end, and the test of reports counts on
 * that: its first report has to find no client.
 */
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { afterEach, expect, test, vi } from 'vitest';
import { postAppCrash, postUserActivity } from './activityReports.ts';
import { createDesktopVideoDownloads, type VideoSource, withVideoExtension } from './videoDownloads.ts';
import {
  askWebService,
  compareNewestFirst,
  createApiClient,
  setWebClient,
  toRequestError,
} from './webClient.ts';

afterEach(() => void vi.restoreAllMocks());

test('requests carry the token of the moment, a second one when that is refused, and none leaves without', async () => {
  const sent: [string, Record<string, string>][] = [];
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // `Headers` turns names into lower case, which is why `X-Kept` is expected as `x-kept`.
    const headers = Object.fromEntries(init?.headers as Headers);
    sent.push([String(url), headers]);
    return new Response(null, { status: headers.authorization === 'Bearer old' ? 401 : 200 });
  });
  // Taken one by one: /a gets "good"; /b gets "old", is refused and goes out again with "new"; /c
  // gets "old", finds no replacement and hands back its 401; /d gets null and is answered 401
  // without being sent.
  const tokens = ['good', 'old', 'old', null];
  const others = ['new', null];
  const client = createApiClient('https://service.test', {
    userId: () => 'u1',
    getToken: async () => tokens.shift() ?? null,
    replaceToken: async () => others.shift() ?? null,
  });
  // The caller's own authorization has to give way to the token of the account, while other
  // headers stay.
  const headers = { authorization: 'mine', 'X-Kept': 'yes' };
  const answers = [];
  for (const path of ['/a', '/b', '/c', '/d']) {
    answers.push((await client.fetch(path, { method: 'PUT', headers })).status);
  }
  // Asks for no token at all, so it leaves without an authorization even though the account has
  // run out of them.
  await client.fetch('/open', { credentials: 'omit' });

  const kept = { 'x-kept': 'yes' };
  expect(answers).toEqual([200, 200, 401, 401]);
  expect(sent).toEqual([
    ['https://service.test/a', { ...kept, authorization: 'Bearer good' }],
    ['https://service.test/b', { ...kept, authorization: 'Bearer old' }],
    ['https://service.test/b', { ...kept, authorization: 'Bearer new' }],
    ['https://service.test/c', { ...kept, authorization: 'Bearer old' }],
    ['https://service.test/open', {}],
  ]);
});

test('nobody waits for ever for a service that says nothing, and less once that is known', async () => {
  vi.useFakeTimers();
  // Fake timers do not drive the real `AbortSignal.timeout`, so the limit is rebuilt on
  // `setTimeout`, which they do drive.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(limit => {
    const ending = new AbortController();
    setTimeout(() => ending.abort(), limit);
    return ending.signal;
  });
  let isSilent = true;
  vi.spyOn(globalThis, 'fetch').mockImplementation(
    (_, init) =>
      new Promise((resolve, reject) => {
        // A faked `fetch` has to heed the signal itself; otherwise the requests with a method
        // would never end.
        init?.signal?.addEventListener('abort', () => reject(init.signal?.reason));
        if (!isSilent) resolve(Response.json({}));
      }),
  );
  // Silence is remembered by client, so a new one starts with the full patience.
  setWebClient(createApiClient('https://service.test'));
  const secondsOf = async (init?: Parameters<typeof askWebService>[1]) => {
    const begun = Date.now();
    let end: string | undefined;
    askWebService('/a', init).then(
      () => (end = 'answered'),
      (error: Error) => (end = error.message),
    );
    // Time moves in steps of half a second, so an answer that comes at once is measured as 0.5.
    while (!end) await vi.advanceTimersByTimeAsync(500);
    return [end, (Date.now() - begun) / 1000];
  };
  const failure = expect.stringContaining('could not be reached');
  expect(await secondsOf()).toEqual([failure, 10]);
  // The first wait in vain is less than a minute old, which cuts this one from 10 seconds to 1.
  expect(await secondsOf()).toEqual([failure, 1]);
  // By then the first one is given up, which is no answer.
  await vi.advanceTimersByTimeAsync(25_000);
  // 36 seconds after the start, the first request has run into its own limit of 30. Its rejection
  // must not count as a sign of life, so the wait stays short.
  expect(await secondsOf()).toEqual([failure, 1]);
  await vi.advanceTimersByTimeAsync(8 * 3_600_000);
  expect(await secondsOf()).toEqual([failure, 10]);
  // What is sent may have arrived, and large files take their time.
  expect(await secondsOf({ method: 'PUT' })).toEqual([failure, 30]);
  // The quotes of the JSON bring the body to 1,000,000 letters; at 20 a millisecond that adds 50
  // seconds to the usual 30.
  expect(await secondsOf({ method: 'PUT', json: 'x'.repeat(1e6 - 2) })).toEqual([failure, 80]);
  isSilent = false;
  expect(await secondsOf()).toEqual(['answered', 0.5]);
  isSilent = true;
  expect(await secondsOf()).toEqual([failure, 10]);
  // `afterEach` restores only mocks, so the clock and the client have to be put back here.
  vi.useRealTimers();
  setWebClient(undefined);
});

test('without an address no request leaves, not even to the page itself', async () => {
  const sent = vi.spyOn(globalThis, 'fetch');
  await expect(createApiClient('').fetch('/api/a')).rejects.toThrow('No web service');
  expect(sent).not.toHaveBeenCalled();
});

test('a refusal speaks with the words of the web service when it has any', () => {
  const refusal = toRequestError(403, { error: 'Not yours', code: 'OWNER' }, 'Failed');
  expect(refusal).toMatchObject({ message: 'Not yours', status: 403, code: 'OWNER' });
  expect(toRequestError(500, null, 'Failed')).toMatchObject({ message: 'Failed', status: 500 });
});

test('records come newest first, and in a fixed order when they are equally old', () => {
  const records = [
    { id: 'a' },
    { id: 'b', createdAt: 1 },
    { id: 'c', createdAt: 1 },
    { id: 'd', createdAt: 2 },
  ];
  // The newest, d, leads; b and c share a time, so the greater id goes first; a has no time and
  // counts as older than any.
  expect(records.toSorted(compareNewestFirst).map(({ id }) => id)).toEqual(['d', 'c', 'b', 'a']);
});

test('reports never trouble their caller', async () => {
  // The rejection has to be swallowed by the report itself, since its caller gets no promise to
  // catch.
  const send = vi.fn(async () => Promise.reject(new Error('offline')));
  postUserActivity('project_deleted', 'p1');
  setWebClient({ fetch: send });
  postAppCrash('Broken', 'x'.repeat(5000), { platform: 'desktop' });
  const [path, init] = send.mock.calls[0] as unknown as [string, RequestInit];
  expect([send.mock.calls.length, path]).toEqual([1, '/api/analytics/activity']);
  expect(JSON.parse(init.body as string).metadata).toEqual({
    error: 'Broken',
    stack: 'x'.repeat(2000),
    platform: 'desktop',
  });
});

const film = new Blob(['film'], { type: 'video/mp4' });
const bytes = new TextEncoder().encode('film');

// A blob keeps the name it came with, even an mp4 called a.webm. Only a blob URL has its ending
// set by the type of what was fetched, whatever its case: a.WebM becomes a.mp4. A url source
// without its url fails before the host is asked.
test.each<{ source: VideoSource; saved?: object; error?: string }>([
  {
    source: { kind: 'blob', blob: film, filename: 'a.webm' },
    saved: { kind: 'buffer', buffer: bytes, filename: 'a.webm' },
  },
  {
    source: { kind: 'blobUrl', blobUrl: URL.createObjectURL(film), filename: 'a.WebM' },
    saved: { kind: 'buffer', buffer: bytes, filename: 'a.mp4' },
  },
  {
    source: { kind: 'localPath', localPath: '/v.mp4', filename: 'a' },
    saved: { kind: 'localPath', localPath: '/v.mp4', filename: 'a' },
  },
  { source: { kind: 'url', filename: 'a' }, error: 'url missing for url kind' },
])('a recording given as $source.kind is saved as $saved.kind', async ({ source, saved, error }) => {
  const save = vi.fn<DesktopAPI['video']['save']>(async () => ({ ok: true, savedPath: '/chosen' }));
  const result = await createDesktopVideoDownloads({ save }).download(source);
  expect(save.mock.calls).toEqual(saved ? [[saved]] : []);
  expect(result).toEqual(error ? { ok: false, error } : { ok: true, savedPath: '/chosen' });
});

test('a recording that is gone is not saved as an empty file', async () => {
  // A 404 still has a body that could be read as a blob, so the status has to be checked before
  // anything is saved.
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response(null, { status: 404 }));
  const save = vi.fn<DesktopAPI['video']['save']>();
  const source = { kind: 'blobUrl', blobUrl: 'blob:gone', filename: 'a' } as const;
  expect(await createDesktopVideoDownloads({ save }).download(source)).toEqual({
    ok: false,
    error: 'blobUrl fetch failed: 404',
  });
  expect(save).not.toHaveBeenCalled();
});

test('a file of an unknown kind keeps its name', () => {
  // The type names neither webm nor mp4, so there is nothing better to go by than the given
  // ending.
  expect(withVideoExtension('a.webm', 'application/octet-stream')).toBe('a.webm');
});
