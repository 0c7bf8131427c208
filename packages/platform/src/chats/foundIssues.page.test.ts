/*
 * Runs the handling of a turn cut off by a closed window against real chat and issue records. It
 * seeds a chat and issues, marks a turn as under way in the store, calls noteCutOffTurns and reads
 * the chat back. The second pass reuses the same chat, so its expectation counts on what the first
 * pass wrote.
 */
import type { ChatMessage, IssueRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { noteCutOffTurns, turnsUnderWayAtom } from './turnsUnderWay.ts';

test('what agents had found when the window was closed stands in the chat, to be decided on', async () => {
  await startPlatform();
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  const { id: sessionId } = await chatRepo.createSession('p1', config);
  const say = (message: Partial<ChatMessage> & Pick<ChatMessage, 'id' | 'role'>) =>
    chatRepo.addMessage({ sessionId, timestamp: 101, ...message });
  await say({ id: 'm1', role: 'user', text: 'Test the cart' });
  await say({
    id: 'm2',
    role: 'model',
    actionName: 'present_checkpoint',
    actionArgs: { issues: [{ id: 'told' }] },
  });

  // By default an issue qualifies: a draft, found by a child agent of this chat at 102. Each later
  // call changes what should rule it out.
  const issue = (id: string, more: Partial<IssueRecord> = {}) =>
    getPlatform().data.issues.upsert({
      ...{ id, projectId: 'p1', status: 'draft', title: id, description: '', severity: 'high' },
      ...{ category: 'logical', confidence: 1, reproSteps: [], hasScreenshot: false, url: '' },
      ...{ detectedAt: 102, detectedInSessionId: `${sessionId}:child-1`, createdAt: 102, updatedAt: 102 },
      ...more,
    });
  await issue('new');
  // Differs from 'new' only in its id, which m2 already carries in its arguments as a quoted
  // string.
  await issue('told');
  await issue('earlier', { detectedAt: 50 });
  await issue('dismissed', { status: 'dismissed' });
  await issue('of another chat', { detectedInSessionId: 'other:child-1' });

  // Starting at 100 puts the messages at 101 and the issues at 102 inside the turn, and 'earlier'
  // at 50 before it.
  appStore.set(turnsUnderWayAtom, { [sessionId]: { id: 'turn-1', startedAt: 100 } });
  await noteCutOffTurns();
  const messages = await chatRepo.listMessages(sessionId);
  expect(messages.slice(2).map(({ actionName, actionArgs }) => [actionName, actionArgs?.issueId])).toEqual([
    ['report_issue', 'new'],
    ['turn_ended', undefined],
  ]);

  // The next turn had told its findings when its window was closed.
  const actionArgs = { type: 'findings', data: {} };
  // Ten milliseconds ahead, so this turn starts later than the messages the first pass has just
  // written.
  const startedAt = Date.now() + 10;
  await say({ id: 'm3', role: 'user', text: 'And the search', timestamp: startedAt });
  await say({
    id: 'm4',
    role: 'model',
    actionName: 'present_checkpoint',
    actionArgs,
    timestamp: startedAt + 1,
  });
  appStore.set(turnsUnderWayAtom, { [sessionId]: { id: 'turn-2', startedAt } });
  await noteCutOffTurns();
  // The one left is from the first turn; the second adds none.
  expect(
    (await chatRepo.listMessages(sessionId)).filter(({ actionName }) => actionName === 'turn_ended'),
  ).toHaveLength(1);
});
