/*
 * Checks two things about the chat on a plan's page: a failed reading is told and can be repeated,
 * and messages written from another tab appear while the page is open. Both tests open a plan, get
 * its session from openPlanChat, and write messages to the repository under that session's id.
 */
import { chatRepo, openPlanChat } from '@zorvanta/platform';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { UnfinishedDatabase } from '../../../../packages/platform/src/records/localDatabase.ts';
import { button, openPlan, startPlansStage } from './plansStage.fixture.tsx';

beforeAll(startPlansStage);

test('a chat that cannot be read does not pass for an empty one', async () => {
  const { router, path, stored } = await openPlan('Long discussed', [
    { type: 'action', text: 'Open the cart' },
  ]);
  const { id: sessionId } = await openPlanChat((await stored())!);
  // The page is left first, so that it has to read the messages again on the way back, when the
  // reading fails.
  await router.navigate('/');
  const message = { id: 'asked', sessionId, role: 'user', text: 'Which cart?', timestamp: 1 } as const;
  await chatRepo.addMessage(message);
  const reading = vi.spyOn(chatRepo, 'listMessages').mockRejectedValue(new Error('The disk is gone'));
  await router.navigate(path);
  await expect.element(page.getByText('What was said here before could not be read.')).toBeVisible();
  // The real reading must be back before the button is pressed, or the retry would fail as well.
  reading.mockRestore();
  await button('Try again').click();
  await expect.element(page.getByText('Which cart?')).toBeVisible();
  await expect.element(button('Try again')).not.toBeInTheDocument();
});

test('what a plan’s agent answers in another tab shows as it comes', async () => {
  const { stored } = await openPlan('Discussed in another tab', [{ type: 'action', text: 'Open the cart' }]);
  const { id: sessionId } = await openPlanChat((await stored())!);
  // A channel does not hear itself, but others of the same name do, even within one window. So
  // this one can play another tab.
  const otherTab = new BroadcastChannel(UnfinishedDatabase.name);
  onTestFinished(() => otherTab.close());
  // With a value it says that a turn is under way in the session; without one, that the turn is
  // over.
  const tell = (value?: object) => otherTab.postMessage({ kind: 'turnsUnderWay', id: sessionId, value });
  const say = (id: string, text: string) =>
    chatRepo.addMessage({ id, sessionId, role: 'model', text, timestamp: Date.now() });
  // Waits until the page shows the chat as empty, so that what follows has to arrive while it is
  // open.
  await expect.element(page.getByText('Ask why a step failed', { exact: false })).toBeVisible();

  tell({ id: 'turn', startedAt: Date.now() });
  await say('first', 'I look at the cart.');
  await expect.element(page.getByText('I look at the cart.')).toBeVisible();
  await say('last', 'It is empty.');
  // The end is told right after the last message is stored, and that message must still appear.
  tell();
  await expect.element(page.getByText('It is empty.').first()).toBeVisible();
});
