/*
 * Checks two things about the messages of a chat: how live and stored ones are brought together,
 * and which of them stand in the chat or have to be made up for lost child agents. The helpers
 * build small messages whose fields can be overridden, and the tables run one expectation over
 * many of them.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { assistantSessionReducer, initialSessionState } from './assistantSessionState.ts';
import { isDisplayed, orphanedChildCompletions } from './chatMessages.ts';

const message = (id: string, timestamp: number, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  sessionId: 's1',
  role: 'system',
  timestamp,
  ...fields,
});

const child = (actionName: string, id?: string): Partial<ChatMessage> => ({
  actionName,
  actionArgs: id ? { childAgent: { id, label: `Agent ${id}`, type: 'explorer' } } : {},
});

test('what the agent says while the stored messages are being read stays, in order and once', () => {
  const added = message('b', 2, { role: 'model', text: 'new', hasScreenshot: true });
  const heard = assistantSessionReducer(initialSessionState(), {
    type: 'message:added',
    event: { sessionId: 's1', message: added },
  });
  // The stored list comes unsorted and with a poorer version of 'b', which has no text and no
  // screenshot.
  const { messages } = assistantSessionReducer(heard, {
    type: 'messages-loaded',
    messages: [message('c', 3), message('b', 2, { hasScreenshot: false }), message('a', 2)],
  });
  // 'a' and 'b' share the timestamp 2, so their ids decide.
  expect(messages.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  expect(messages[1]).toEqual(added);
});

// A second start under the same id replaces the first, so one report settles both. Without ids the
// oldest start is settled first, which leaves '2'.
test.each([
  {
    case: 'a child that never reported',
    messages: [message('1', 1, child('spawn_agent', 'child-1')), message('2', 50)],
    orphans: ['1_orphaned'],
  },
  {
    case: 'a child that was started twice and reported once',
    messages: [
      message('1', 1, child('spawn_agent', 'child-1')),
      message('2', 2, child('spawn_agent', 'child-1')),
      message('3', 3, child('child_completed', 'child-1')),
    ],
    orphans: [],
  },
  {
    case: 'children without ids, one of which reported',
    messages: [
      message('1', 1, child('spawn_agent')),
      message('2', 2, child('spawn_agent')),
      message('3', 3, child('child_completed')),
    ],
    orphans: ['2_orphaned'],
  },
])('reports for $case', ({ messages, orphans }) => {
  // With 10 as the present, the first case still reports at 51, just after its last message at 50;
  // the third reports at 10.
  const reports = orphanedChildCompletions(messages, 10);
  expect(reports.map(({ id }) => id)).toEqual(orphans);
  // Stored, they settle the matter.
  expect(orphanedChildCompletions([...messages, ...reports], 10)).toEqual([]);
  for (const report of reports) expect(report.timestamp).toBeGreaterThan(messages.at(-1)!.timestamp);
});

// The session 's1:child-1' marks a child's own message, which stays out of the chat unless it is a
// milestone such as the last row.
test.each([
  { shown: true, fields: { role: 'user', text: 'hello' } },
  { shown: true, fields: { role: 'system', actionName: 'report_issue' } },
  { shown: false, fields: { role: 'system', actionName: 'click_at' } },
  { shown: false, fields: { role: 'model', actionName: 'propose_memory', text: 'I learned' } },
  { shown: false, fields: { role: 'model', text: ' <ctrl46> ' } },
  { shown: false, fields: { role: 'model', text: 'Found it', sessionId: 's1:child-1' } },
  { shown: true, fields: { ...child('child_completed', 'child-1'), sessionId: 's1:child-1' } },
] as { shown: boolean; fields: Partial<ChatMessage> }[])(
  '$fields stands in the chat: $shown',
  ({ shown, fields }) => {
    expect(isDisplayed(message('1', 1, fields))).toBe(shown);
  },
);
