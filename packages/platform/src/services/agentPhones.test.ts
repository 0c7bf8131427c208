/*
 * Checks that leaveApp aborts the phone calls under way for a session and its child sessions,
 * leaves other sessions alone, and asks the desktop bridge to clean up.
 */
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { afterEach, expect, test, vi } from 'vitest';
import { createAgentPhones, leaveApp } from './agentPhones.ts';

afterEach(() => void vi.unstubAllGlobals());

test('whoever is cut off touches neither browser nor phone any more, nor do those whom they have sent out', async () => {
  const cleanupSession = vi.fn(async () => {});
  vi.stubGlobal('window', { desktopAPI: { computerUse: { cleanupSession } } });
  const ended: string[] = [];
  // Settles only by abort, so each call stays under way until something ends it.
  const callTool = (sessionId: string, _name: string, _args: object, signal: AbortSignal) =>
    new Promise((_, reject) => {
      signal.addEventListener('abort', () => {
        ended.push(sessionId);
        reject(signal.reason);
      });
    });
  const phones = createAgentPhones({ mobileMcp: { callTool } } as unknown as DesktopAPI);
  const turn = new AbortController();
  // 'chat2' shares the letters but not the colon: 'chat2:' does not start with 'chat:'.
  const calls = ['chat', 'chat:child-1', 'chat2'].map(id => phones.callTool(id, 'tap', {}, turn.signal));
  // Attached before the first abort, so that no rejection goes unhandled.
  const outcomes = Promise.allSettled(calls);

  await leaveApp('chat');
  expect(ended).toEqual(['chat', 'chat:child-1']);
  expect(cleanupSession).toHaveBeenCalledWith('chat');
  turn.abort();
  expect(ended).toEqual(['chat', 'chat:child-1', 'chat2']);
  expect((await outcomes).every(({ status }) => status === 'rejected')).toBe(true);
});
