/*
 * Drives chat cards in a real browser page and checks what their buttons leave behind in the app's
 * store. Each test makes its own project and opens a chat whose first message picks the replayed
 * answer. Clicks go through the page, while changes from elsewhere in the app are imitated by
 * setting atoms or emitting chat notes. Results that arrive later are polled, so the steps must
 * stay in their order.
 */
import {
  appStore,
  changeTestPlanAction,
  chatNotes,
  chatTabsOfProjectAtom,
  getPlatform,
  issuesAtom,
  testPlansAtom,
  updateIssueStatus,
} from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createProject, openChatPage } from '../chatStage.fixture.tsx';

// Runs through save and undo twice: the first plan is untouched, the second is edited in between,
// and only that one brings up the question.
test('a plan saved from a task’s result is taken back at once, and not without a question after it was changed', async () => {
  const projectId = await createProject();
  const { page } = await openChatPage(projectId, 'report');
  const card = page.getByRole('group', { name: 'Task result' });
  // `exact` keeps "Save" from matching "Saved" or "Save again", and `last` settles for one button
  // if several match.
  const click = (name: string) => userEvent.click(card.getByRole('button', { name, exact: true }).last());
  const plans = () => appStore.get(testPlansAtom)[projectId] ?? [];

  // Each click waits for the list to reach its new length, or the next would look for a button
  // that is not drawn yet.
  await click('Save');
  await expect.poll(plans).toHaveLength(1);
  await click('Undo');
  await expect.poll(plans).toHaveLength(0);

  await click('Save');
  await expect.poll(plans).toHaveLength(1);
  // A new title is enough for the plan to differ from what the card saved.
  const edit = (plan: TestPlanRecord) => ({ ...plan, title: 'Voucher' });
  await appStore.set(changeTestPlanAction, { testPlanId: plans()[0]!.id, edit });
  // Cancel must leave the plan alone, so the same Undo can be clicked again, this time to confirm
  // with Delete.
  await click('Undo');
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }));
  expect(plans()).toHaveLength(1);
  await click('Undo');
  await userEvent.click(page.getByRole('button', { name: 'Delete' }));
  await expect.poll(plans).toHaveLength(0);
  // The atom is only what the app holds in memory; this asks the data layer whether the plan is
  // gone there too.
  expect(await getPlatform().data.testPlans.list({ projectId })).toEqual([]);
});

test('an issue that was resolved since cannot be made undecided from its card', async () => {
  const projectId = await createProject();
  const { page } = await openChatPage(projectId, 'report');
  // Confirming puts the issue into the project's list, from which its id is read below.
  await userEvent.click(page.getByRole('button', { name: 'Confirm' }).first());
  const issues = () => appStore.get(issuesAtom)[projectId] ?? [];
  await expect.poll(issues).toHaveLength(1);
  const undo = page.getByRole('button', { name: 'Undo' });
  await expect.element(undo).toBeVisible();
  // Sets the status past the card, as another screen could. The card has to follow the store and
  // take its Undo button away.
  await appStore.set(updateIssueStatus, { issueId: issues()[0]!.id, status: 'resolved' });
  await expect.element(undo).not.toBeInTheDocument();
});

test('a card that an agent has filled wrongly stands in the chat as its text', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page } = await openChatPage(await createProject(), 'broken');
  await expect.element(page.getByText('Findings without a verdict').first()).toBeVisible();
  await expect.element(page.getByRole('textbox')).toBeVisible();
});

test('a message that reached no agent can be sent again with one click', async () => {
  const projectId = await createProject();
  const { page } = await openChatPage(projectId, 'Look at the search');
  await expect.element(page.getByText('The search works.')).toBeVisible();
  // Notes are addressed by session, so the id of the chat just opened is needed; the default only
  // satisfies the type.
  const [sessionId = ''] = appStore.get(chatTabsOfProjectAtom)(projectId).openSessionIds;
  // The delay in milliseconds keeps the timestamps apart, so the user's message at 1 comes before
  // the failure notice at 2.
  const add = (message: Pick<ChatMessage, 'id' | 'role' | 'text' | 'actionName'>, delay: number) =>
    chatNotes.emit('message:added', {
      sessionId,
      message: { ...message, sessionId, timestamp: Date.now() + delay },
    });
  add({ id: 'm1', role: 'user', text: 'checkout' }, 1);
  add({ id: 'm2', role: 'system', actionName: 'web_llm_connection_issue', text: 'No connection' }, 2);
  const tryAgain = page.getByRole('button', { name: 'Try again' });
  // The answer must be about the checkout, the text of the added message, and not about the search
  // that opened the chat.
  await userEvent.click(tryAgain);
  await expect.element(page.getByText(/^I will test the checkout/)).toBeVisible();
  await expect.element(tryAgain).not.toBeInTheDocument();
});
