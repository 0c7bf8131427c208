/*
 * Notes a turn as under way without holding its lock, as a closed window leaves it, and checks
 * what `noteCutOffTurns` then writes into the chat.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { startPlatform } from '../../lifeCycle/startPlatform.ts';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { noteCutOffTurns, turnsUnderWayAtom } from './turnsUnderWay.ts';

const card: Partial<ChatMessage> = {
  role: 'model',
  actionName: 'present_checkpoint',
  actionArgs: { type: 'findings', data: {} },
};

test.each([
  ['an agent at work', { role: 'system', actionName: 'spawn_agent' }, ['spawn_agent', 'turn_ended']],
  ['its findings told', card, ['present_checkpoint']],
  ['nothing done', undefined, []],
] as const)('a turn whose window was closed with %s', async (_, last, expected) => {
  await startPlatform();
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  const { id: sessionId } = await chatRepo.createSession('p1', config);
  if (last)
    await chatRepo.addMessage({ id: `${sessionId}-1`, sessionId, role: 'model', timestamp: 101, ...last });
  // `noteIfCutOff` looks at messages from `startedAt` on, so the one at 101 belongs to this turn.
  // With no message at all the turn counts as never begun: it is forgotten and gets no note.
  appStore.set(turnsUnderWayAtom, { [sessionId]: { id: `${sessionId}-turn`, startedAt: 100 } });
  await noteCutOffTurns();
  const told = await chatRepo.listMessages(sessionId);
  expect(told.map(({ actionName }) => actionName)).toEqual(expected);
});
