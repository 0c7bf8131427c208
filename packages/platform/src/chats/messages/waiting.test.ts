/*
 * Runs short chats through `findWaitingCard` and `waitsForReply`, which both search from the
 * latest message back. The messages share one timestamp, so only their place in the array orders
 * them.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { findWaitingCard, waitsForReply } from './waiting.ts';

/**
 * The text doubles as the id and, for a card, as its `type`, which is why a waiting scope comes
 * back as 'scope'.
 */
const say = (role: ChatMessage['role'], text: string, actionName?: string): ChatMessage => ({
  ...{ id: text, sessionId: 'chat', timestamp: 1, role, text },
  ...(actionName && { actionName, actionArgs: { type: text } }),
});
const scope = say('model', 'scope', 'present_checkpoint');
const answer = say('model', 'It shows prices.');

// The search passes over plain answers and questions. An approval, a `spawn_agent` step or a
// findings card ends it, and none of these asks for approval itself.
test.each<[string, ChatMessage[], boolean]>([
  ['a question of the user', [say('user', 'What does the cart show?'), answer], true],
  ['a question of the agent', [say('user', 'Hm'), say('model', 'Which cart?', 'ask_user')], true],
  ['the approval', [say('user', 'Approved. Testing all areas.')], false],
  ['another task', [say('user', 'Test the login'), say('system', 'Login', 'spawn_agent'), answer], false],
  ['findings', [say('model', 'findings', 'present_checkpoint')], false],
])('after %s a scope waits for its approval, or no longer', (_case, later, isWaiting) => {
  expect(findWaitingCard([say('user', 'Test the shop'), scope, ...later])).toBe(
    isWaiting ? 'scope' : undefined,
  );
});

// In the talk about a scope the latest user message needs nothing, so the true comes from the
// scope that `findWaitingCard` still finds. Once approved, the approval ends that search first.
test.each<[string, ChatMessage[], boolean]>([
  ['a question', [say('model', 'Which cart?', 'ask_user')], true],
  ['an answered question', [say('model', 'Which cart?', 'ask_user'), say('user', 'The red'), answer], false],
  ['talk about a scope', [scope, say('user', 'What does the cart show?'), answer], true],
  ['an approved scope', [scope, say('user', 'Approved. Testing all areas.'), answer], false],
  ['findings', [say('model', 'findings', 'present_checkpoint')], false],
])('after %s an agent waits for the reply, or for nothing', (_case, later, waits) => {
  expect(waitsForReply([say('user', 'Test the shop'), ...later])).toBe(waits);
});
