/*
 * Exercises `createBridge` against a fake port that records outgoing messages instead of reaching
 * a host. Each test opens a fresh bridge, so `sent` and `listeners` start empty. Requests and
 * notices land in `sent` as one flat list of channel and arguments, while events are played by
 * calling the function that the bridge left in `listeners`.
 */
import { api, type DesktopAPI } from '@zorvanta/shared/channels';
import { expect, test, vi } from 'vitest';
import { createBridge } from './bridge.ts';

function openBridge() {
  const sent: [channel: string, ...args: unknown[]][] = [];
  const listeners = new Map<string, (payload: unknown) => void>();
  const bridge = createBridge(
    {
      request: async (channel, args) => {
        sent.push([channel, ...args]);
        return `answer of ${channel}`;
      },
      // `push` returns the new length; `void` drops it, since `bridge.log` passes on what `notify`
      // returns and must give undefined.
      notify: (channel, args) => void sent.push([channel, ...args]),
      subscribe: (channel, listener) => {
        // One listener a channel: a later subscription replaces the earlier one, and removal goes
        // by channel name. The bridge must therefore drop its keeping listener before it
        // subscribes the page's callback, or it would remove that callback.
        listeners.set(channel, listener);
        return () => listeners.delete(channel);
      },
    },
    { platform: 'linux', getPathForFile: async file => `/home/me/${file.name}` },
  );
  return { bridge, sent, listeners };
}

test('every member of the bridge is there, also the ones that need no channel', async () => {
  const { bridge, sent } = openBridge();
  // The 21 members of `api` plus `log` and `getPathForFile`; `platform` and `allowsLocalFileUrls`
  // sit inside existing members and add nothing here.
  expect(Object.keys(bridge)).toHaveLength(23);
  for (const [member, rows] of Object.entries(api)) {
    expect(bridge[member as keyof DesktopAPI]).toMatchObject(
      Object.fromEntries(Object.keys(rows).map(method => [method, expect.any(Function)])),
    );
  }
  expect(bridge.windowControls.platform).toBe('linux');
  expect(bridge.computerUse.allowsLocalFileUrls()).toBe(true);
  expect(await bridge.getPathForFile(new File([], 'plan.txt'))).toBe('/home/me/plan.txt');
  // Building the bridge and using its local members sends nothing, though events that wait are
  // already subscribed.
  expect(sent).toEqual([]);
});

test.each<[method: string, call: (bridge: DesktopAPI) => Promise<unknown>, sent: unknown[]]>([
  ['without arguments', bridge => bridge.secrets.clearAllSecrets(), ['secrets:clear-all']],
  [
    'one value as it is',
    bridge => bridge.imageStorage.clearProject('p1'),
    ['image-storage:clear-project', 'p1'],
  ],
  [
    'several values in order',
    bridge => bridge.computerUse.seedCredentials('s1', [{ name: 'admin', secret: 'x' }]),
    ['computer-use:seed-credentials', 's1', [{ name: 'admin', secret: 'x' }]],
  ],
  [
    'parameters in a record',
    bridge => bridge.secrets.setProviderKey('openai', 'k'),
    ['secrets:set-provider-key', { provider: 'openai', key: 'k' }],
  ],
  [
    'a record and a parameter in one',
    bridge => bridge.fileRead.read('/a.log', { offset: 3, limit: 10 }),
    ['file-read:read', { path: '/a.log', offset: 3, limit: 10 }],
  ],
  [
    'an optional record left out',
    bridge => bridge.fileRead.read('/a.log'),
    ['file-read:read', { path: '/a.log' }],
  ],
  [
    'a session set-up in one record',
    bridge => bridge.mobileMcp.initializeSession('s1', { deviceType: 'ios', simulatorUdid: 'u' }),
    ['mobile-session:initialize', { sessionId: 's1', deviceType: 'ios', simulatorUdid: 'u' }],
  ],
])('a request packs %s and gives the answer', async (_, call, expected) => {
  const { bridge, sent } = openBridge();
  expect(await call(bridge)).toBe(`answer of ${expected[0]}`);
  // Exactly one message may go out. `toEqual` takes a key holding undefined as absent, so the case
  // without a record doesn't tell the two apart.
  expect(sent).toEqual([expected]);
});

test('a log entry is a notice that nobody answers', () => {
  const { bridge, sent } = openBridge();
  expect(bridge.log('warn', 'slow', { ms: 900 })).toBeUndefined();
  expect(sent).toEqual([['log', 'warn', 'slow', { ms: 900 }]]);
});

test('a subscription hears its own channel until it is removed', () => {
  const { bridge, listeners } = openBridge();
  const hear = vi.fn();
  const stop = bridge.screencast.onStopped(hear);
  listeners.get('screencast:stopped')?.({ sessionId: 's1' });
  expect(hear).toHaveBeenCalledExactlyOnceWith({ sessionId: 's1' });
  stop();
  expect(listeners.has('screencast:stopped')).toBe(false);
});

test('a sign-in that arrives before the page listens is not lost, and comes once', () => {
  const { bridge, listeners } = openBridge();
  listeners.get('auth:callback')?.('early');
  const heard: unknown[] = [];
  const stop = bridge.auth.onAuthCallback(tokens => heard.push(tokens));
  // By now the page's callback has taken the place of the keeping listener, so this payload
  // reaches it directly.
  listeners.get('auth:callback')?.('later');
  stop();
  // The second subscription finds the kept payloads already handed out; a repeat of "early" would
  // show up in `heard`.
  bridge.auth.onAuthCallback(tokens => heard.push(tokens));
  expect(heard).toEqual(['early', 'later']);
});
