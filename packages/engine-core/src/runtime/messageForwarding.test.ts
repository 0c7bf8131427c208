/*
 * Passes single messages to forwardMessage with a recording sink and compares the event that comes
 * out. The rows cover plain text, steps that worked or failed, a script's result and the start of
 * a child agent.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { SinkEvent } from '../contracts/sink.ts';
import { forwardMessage } from './messageForwarding.ts';

function forwarded(message: Partial<ChatMessage>) {
  const events: SinkEvent[] = [];
  const sink = { emit: (event: SinkEvent) => events.push(event), async flush() {}, destroy() {} };
  // The row's fields come last and override these defaults, so a row names just what it is about.
  const complete: ChatMessage = { id: 'm1', sessionId: 's1', role: 'model', timestamp: 5, ...message };
  forwardMessage(sink, { sessionId: 's1', message: complete, durationMs: 7 });
  return events;
}

test.each<[string, Partial<ChatMessage>, object]>([
  ['an answer', { text: 'Hello' }, { kind: 'message', role: 'model', text: 'Hello' }],
  [
    'a step',
    { actionName: 'click_at', url: 'https://shop', actionArgs: { ref: 'e1' }, stepIndex: 2 },
    {
      kind: 'tool_call',
      toolName: 'click_at',
      args: { ref: 'e1' },
      result: { status: 'success', url: 'https://shop' },
      durationMs: 7,
      stepIndex: 2,
    },
  ],
  [
    'a failed step',
    { actionName: 'wait', actionArgs: { status: 'error', error: 'late', errorClass: 'timeout' } },
    { result: { status: 'error', error: 'late', errorClass: 'timeout' } },
  ],
  [
    'a script',
    { actionName: 'run_js', actionArgs: { runJsResult: { authToken: 'hunter2', items: 3 } } },
    { result: { runJsResult: { authToken: '[REDACTED]', items: 3 } } },
  ],
  [
    'the start of a child',
    { actionName: 'spawn_agent', actionArgs: { childAgent: { id: 'c1' } } },
    { childId: 'c1' },
  ],
])('%s is reported', (_name, message, reported) => {
  const events = forwarded(message);
  // Comparing with an array of one also proves that a message causes exactly one event.
  expect(events).toMatchObject([{ ts: 5, sessionId: 's1', ...reported }]);
  // Searches the whole event, as the secret could survive in `args` even when `result` is
  // redacted.
  expect(JSON.stringify(events)).not.toContain('hunter2');
});
