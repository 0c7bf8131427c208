/*
 * Feeds short chats to `worstOf` and checks which severity it picks from the last turn, or that it
 * finds none.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { worstOf } from './chatFindings.ts';

/**
 * The cast allows messages without an id, a time or a text, which `worstOf` does not read.
 */
const say = (actionName: string, actionArgs: object, role = 'model') =>
  ({ role, actionName, actionArgs }) as ChatMessage;
/**
 * Each severity is also the id of its issue, so `{ high: 'dismissed' }` takes out the high one and
 * leaves low.
 */
const card = (severities: string[], issueDecisions = {}) =>
  say('present_checkpoint', {
    data: { reported_issues: severities.map(severity => ({ id: severity, severity })) },
    issueDecisions,
  });
const request = say('', {}, 'user');

// Issues come from three places: `data.reported_issues` of a checkpoint, the arguments of
// `report_issue` itself, and `reported_issues` directly in a `task_result`. In the earlier-turn
// case the slice begins after the request, so the high card before it is not seen.
test.each<[what: string, messages: ChatMessage[], expected: string | undefined]>([
  ['the worst counts', [request, card(['low', 'high', 'medium'])], 'high'],
  ['not what was dismissed', [request, card(['low', 'high'], { high: 'dismissed' })], 'low'],
  ['nor what an earlier turn has found', [card(['high']), request, card([])], undefined],
  [
    'nor what its card only repeats from earlier',
    [
      request,
      say('present_checkpoint', {
        data: { reported_issues: [{ id: 'a', severity: 'high', carriedForward: true }] },
      }),
    ],
    undefined,
  ],
  ['an issue by itself', [request, say('report_issue', { issueId: 'a', severity: 'medium' })], 'medium'],
  [
    "not what stands among an agent's steps",
    [request, { ...say('report_issue', { severity: 'high' }), childAgent: {} } as ChatMessage, card(['low'])],
    'low',
  ],
  ['one check', [request, say('task_result', { reported_issues: [{ id: 'a', severity: 'low' }] })], 'low'],
])('what a chat has found: %s', (_what, messages, expected) => {
  expect(worstOf(messages)).toBe(expected);
});
