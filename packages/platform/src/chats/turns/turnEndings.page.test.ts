/*
 * Plays agent events into a chat and checks what they leave behind: the messages stored in it and
 * its entry in `chatNewsAtom`. Small functions that each emit one event make up the scripts, and
 * the tests run them in order on a bare emitter that `followAgent` listens to. The first test is a
 * table of such scripts, the second shifts the clock of the messages. The tests share `chatRepo`
 * and `appStore`, so a fresh session id keeps their results apart.
 */
import { TypedEmitter } from '@zorvanta/engine-core';
import { newId } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import type { ChatAgent, ChatAgentEvents } from './chatAgent.ts';
import { followAgent } from './followAgent.ts';
import { chatNewsAtom, showChatAction } from './turnEndings.ts';

type Play = (agent: TypedEmitter<ChatAgentEvents>, sessionId: string) => void;

const start: Play = (agent, sessionId) =>
  agent.emit('session:status-changed', { sessionId, status: 'running' });
const stop: Play = (agent, sessionId) => agent.emit('session:stopped', { sessionId });
const followUp: Play = (agent, sessionId) =>
  agent.emit('session:interrupt-requested', { sessionId, reason: 'user-followup' });
const fail: Play = (agent, sessionId) => agent.emit('session:error', { sessionId, error: 'No quota' });
const lose: Play = (agent, sessionId) =>
  agent.emit('session:end-kind', { sessionId, endKind: 'engine_lost' });
/**
 * The message is emitted but not added to `chatRepo`, so rows with a question still expect an
 * empty `stored`. With `autoApproved: true` the question leaves no `isAsking`.
 */
const ask =
  (actionArgs = {}): Play =>
  (agent, sessionId) =>
    agent.emit('message:added', {
      sessionId,
      message: { id: 'q', sessionId, role: 'model', timestamp: 1, actionName: 'ask_user', actionArgs },
    });
/**
 * `terminationReason` stays `completed` throughout, so an expected `max_iterations` can come only
 * from `endKind`.
 */
const end =
  (endKind: 'completed' | 'error' | 'max_iterations' | 'user_stopped' = 'completed'): Play =>
  (agent, sessionId) =>
    agent.emit('session:status-changed', {
      sessionId,
      status: 'idle',
      terminationReason: 'completed',
      endKind,
    });

// `stored` lists the `actionArgs` of the expected messages. A completed turn has none, as
// `noteTurnEnding` returns before it writes. Where a script tells two endings, one note at most
// may remain: `error` and then `engine_lost` leaves just `engine_lost`.
test.each([
  { turn: 'is done', play: [start, end()], stored: [], news: { isUnread: true } },
  {
    turn: 'ends with a question',
    play: [start, ask(), end()],
    stored: [],
    news: { isAsking: true, isUnread: true },
  },
  {
    turn: 'answered its question by itself',
    play: [start, ask({ autoApproved: true }), end()],
    stored: [],
    news: { isUnread: true },
  },
  {
    turn: 'reaches its limit',
    play: [start, end('max_iterations')],
    stored: [{ endKind: 'max_iterations' }],
    news: { endKind: 'max_iterations', isUnread: true },
  },
  {
    turn: 'fails',
    play: [start, fail, end('error')],
    stored: [{ endKind: 'error', error: 'No quota' }],
    news: { endKind: 'error', isUnread: true },
  },
  {
    turn: 'turns out to be lost after its end',
    play: [start, end('error'), lose],
    stored: [{ endKind: 'engine_lost' }],
    news: { endKind: 'engine_lost', isUnread: true },
  },
  {
    turn: 'ends because its chat is closed',
    play: [start, stop, end()],
    stored: [{ endKind: 'user_stopped' }],
    news: { endKind: 'user_stopped' },
  },
  {
    turn: 'gives way to the next message',
    play: [start, followUp, stop, end('user_stopped')],
    stored: [],
    news: {},
  },
  {
    turn: 'was over when its agent was stopped',
    play: [start, end(), stop],
    stored: [],
    news: { isUnread: true },
  },
  {
    turn: 'failed, and the next one runs',
    play: [start, end('error'), start],
    stored: [{ endKind: 'error' }],
    news: {},
  },
])('a turn that $turn', async ({ play, stored, news }) => {
  const sessionId = newId('chat');
  const agent = new TypedEmitter<ChatAgentEvents>();
  followAgent(sessionId, agent as unknown as ChatAgent);
  for (const event of play) event(agent, sessionId);
  const messages = await chatRepo.listMessages(sessionId);
  expect(messages.map(({ actionArgs }) => actionArgs)).toEqual(stored);
  // `toEqual` passes over undefined keys. After a completed turn the entry is `{ endKind:
  // undefined, isUnread: true }`, which matches `{ isUnread: true }`.
  expect(appStore.get(chatNewsAtom)[sessionId] ?? {}).toEqual(news);
  appStore.set(showChatAction, sessionId);
  expect(appStore.get(chatNewsAtom)[sessionId]?.isUnread).toBeFalsy();
  appStore.set(showChatAction, null);
});

test.each([-600_000, 600_000])(
  'an agent whose clock differs by %s ms is stopped where it was, and not below the next turn',
  async difference => {
    const sessionId = newId('chat');
    const agent = new TypedEmitter<ChatAgentEvents>();
    followAgent(sessionId, agent as unknown as ChatAgent);
    // Both messages use the agent's clock, and the note has to follow it: one millisecond after
    // the first message, at `begin + 1`, it stands before `begin + 2000`. Taken from the page's
    // clock, it would come ten minutes too late at -600,000 and too early at 600,000.
    const begin = Date.now() + difference;
    const say = async (text: string, after: number) => {
      const message = { id: newId('msg'), sessionId, role: 'user', text, timestamp: begin + after } as const;
      await chatRepo.addMessage(message);
      agent.emit('message:added', { sessionId, message });
    };
    start(agent, sessionId);
    await say('Test the cart', 0);
    for (const event of [stop, end('user_stopped'), start]) event(agent, sessionId);
    await say('Test the search', 2000);
    // The note about the ending has no text, so it appears by its `actionName`.
    const shown = (await chatRepo.listMessages(sessionId)).map(({ text, actionName }) => text ?? actionName);
    expect(shown).toEqual(['Test the cart', 'turn_ended', 'Test the search']);
  },
);
