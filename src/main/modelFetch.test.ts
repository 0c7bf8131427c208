import { afterEach, expect, it, vi } from 'vitest';
import { modelFetch, proxyHost } from './modelFetch.ts';

afterEach(() => void vi.unstubAllGlobals());

it.each([
  [200, 20],
  [500, 1],
])('an endless answer with status %s ends after %s MB', async (status, megabytes) => {
  let sent = 0;
  const stopped = vi.fn();
  const chunk = new Uint8Array(2 ** 20);
  const endless = () =>
    new ReadableStream({
      pull(controller) {
        sent++;
        controller.enqueue(chunk);
      },
      cancel: stopped,
    });
  vi.stubGlobal('fetch', async () => new Response(endless(), { status }));

  const response = await modelFetch('https://model.test/');
  await expect(response.text()).rejects.toThrow(`more than ${megabytes} MB`);
  await expect.poll(() => stopped.mock.calls).toHaveLength(1);
  expect(sent).toBeLessThan(megabytes + 5);
});

it('a proxy that lets nobody through has answered, and has a name', async () => {
  const refused = new Error('Proxy response (403) !== 200 when HTTP Tunneling');
  const cause = new Error('Request was cancelled.', { cause: refused });
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed', { cause })));
  expect(await modelFetch('https://model.test/')).toMatchObject({ status: 403, statusText: 'Forbidden' });
  expect(proxyHost({ https_proxy: 'http://me:secret@proxy.corp:3128' })).toBe('proxy.corp:3128');
  expect(proxyHost({})).toBeUndefined();
});
