/*
 * Sends requests through the dispatcher as the page would, by channel name and a list of
 * arguments, to real handlers and host services on top of mocked surroundings. First come refusals
 * with their exact texts, then requests that get through to a service, and last a sweep of
 * malformed arguments over the request channels. Each failure is expected as a rejected promise
 * whose message begins with the type of the error.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { IBrowserHostService } from '@zorvanta/engine-core';
import { api } from '@zorvanta/shared/channels';
import { afterAll, expect, test, vi } from 'vitest';
import { TestKeychain } from '../../shell/testKeychain.fixture.ts';
import { createHostServices } from '../hostServices.ts';
import type { Phones } from '../phones/phones.ts';
import { createHandlers } from './handlers.ts';
import { createDispatcher } from './register.ts';

/**
 * One folder serves all tests here, so what one host writes is still there for the next.
 */
const userData = mkdtempSync(join(tmpdir(), 'host-'));
afterAll(() => rmSync(userData, { recursive: true }));

/**
 * Gives the services along with the dispatcher, so that a test can look at the mocks which its
 * requests reach.
 */
function startHost() {
  const surroundings = {
    userData,
    encryption: new TestKeychain(),
    emit: vi.fn(),
    app: { version: '1.2.3', packaged: false, openExternal: vi.fn(async () => {}) },
    window: { minimize: vi.fn(), toggleMaximize: vi.fn(), close: vi.fn() },
    dialogs: { pickFolder: vi.fn(), pickFile: vi.fn(), chooseSavePath: vi.fn(async () => undefined) },
  };
  // The surroundings come last: where a host service has the same name, the mock is the one that
  // handlers get.
  const services = {
    ...createHostServices(surroundings),
    ...surroundings,
    loadBrowser: async () => ({}) as IBrowserHostService,
    loadPhones: async () => ({}) as Phones,
  };
  return { services, dispatch: createDispatcher(createHandlers(services)) };
}

/** Exact texts: the page shows some of them and looks for others. */
test.each<[channel: string, args: unknown[], failure: string]>([
  ['auth:set-data', ['text'], 'auth:set-data missing payload'],
  ['computer-use:invoke', [null], 'computerUse.invoke missing payload'],
  ['image-storage:update-settings', [], 'image-storage:update-settings missing updates'],
  ['file-read:read', [{ path: '' }], 'file-read:read missing path'],
  ['browser-profile:get', [{}], 'browser-profile:get requires projectId'],
  ['attachments:store', [{ sessionId: 's1' }], 'attachments:store requires sessionId and file'],
  ['attachments:addRef', [{ storedPath: 'a' }], 'attachments:addRef requires storedPath and ref'],
  ['screencast:start', [''], 'screencast:start requires sessionId'],
  ['computer-use:evaluate', [], 'computer-use:evaluate requires sessionId'],
  ['computer-use:evaluate', ['s1', ''], 'computer-use:evaluate requires expression'],
  ['test-asset:delete-multiple', ['a'], 'test-asset:delete-multiple requires storedPaths array'],
  ['app:open-external', [''], 'URL is required'],
  ['app:open-external', ['HTTPS://example.com'], 'Only http/https URLs are allowed'],
  ['app:open-external', ['file:///etc/passwd'], 'Only http/https URLs are allowed'],
  ['no:such-channel', [], 'Unknown channel: no:such-channel'],
  ['constructor', [], 'Unknown channel: constructor'],
  ['__proto__', [], 'Unknown channel: __proto__'],
])('%s refuses %j', async (channel, args, failure) => {
  const { dispatch, services } = startHost();
  // An Error as the expectation compares the whole message, where a plain string would be content
  // with a part of it.
  await expect(dispatch(channel, args)).rejects.toThrow(new Error(`Error: ${failure}`));
  expect(services.app.openExternal).not.toHaveBeenCalled();
});

test('a request that passes its checks reaches its service, whose failure comes back with its type', async () => {
  const { dispatch, services } = startHost();
  expect(await dispatch('app:get-version', [])).toBe('1.2.3');
  await dispatch('window:maximize', []);
  expect(services.window.toggleMaximize).toHaveBeenCalledOnce();

  await dispatch('app:open-external', ['https://example.com/a']);
  expect(services.app.openExternal).toHaveBeenCalledExactlyOnceWith('https://example.com/a');
  // Set only after the single call has been checked, as the next request calls the mock again.
  services.app.openExternal.mockRejectedValue(new TypeError('no browser'));
  await expect(dispatch('app:open-external', ['https://example.com'])).rejects.toThrow(
    new Error('TypeError: no browser'),
  );
});

/**
 * Wrong in type, shape or name. `constructor` and `__proto__` exist on every plain object, so a
 * lookup without an own-property check would find something. `JSON.parse` makes `__proto__` a key
 * of its own, while an object literal would set the prototype.
 */
const malformed: unknown[][] = [
  [],
  [null],
  ['text'],
  [7],
  [[]],
  [{}],
  [{ path: 7, projectId: {}, sessionId: [], provider: true, file: 'x', key: null }],
  ['constructor'],
  ['__proto__'],
  [JSON.parse('{ "__proto__": { "path": "x" }, "provider": "constructor" }')],
];

test('no channel throws at once, hangs or fails without a text, whatever the page sends', async () => {
  for (const method of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  const { dispatch } = startHost();
  // Read from the table of channels, so a new request channel is covered without a change here.
  const requests = Object.values(api)
    .flatMap(member => Object.values(member))
    .filter(row => row.kind === 'request');
  for (const channel of [...requests.map(row => row.channel), 'log']) {
    for (const args of malformed) {
      // An answer is fine too and leaves `failure` undefined. A throw before any promise is
      // returned would pass by both callbacks and fail the test.
      const failure = await dispatch(channel, args).then(
        () => undefined,
        error => error.message,
      );
      // `TypeError: no browser` fits, a bare `Error: ` does not, because one more character must
      // follow. The channel is named when the check fails.
      if (failure !== undefined) expect(failure, channel).toMatch(/^\w*Error: ./);
    }
  }
});
