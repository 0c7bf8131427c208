/*
 * Drives the issue pages in a browser against the app's store and data: searching, deciding,
 * deleting, copying, re-testing and a reading that fails. Each test saves its issues through the
 * store, opens a page by its route and checks what is seen, and in places what was stored or sent.
 * The tests share one stage, so issues are cleared before each test and spies are taken back after
 * it.
 */
import { appStore, chatRepo, DEFAULT_SESSION_CONFIG, getPlatform, saveIssueAction } from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { installReplayAgents } from '../../../../tests/stand/replay/replayAgent.ts';
import { routePaths } from '../../routePaths.ts';
import { expectAccessible, openWindow, projectId, startStage } from '../stage.fixture.tsx';

/**
 * A complete confirmed issue, so that a test names only the fields it is about. Unless given, the
 * title follows the id: "i1" gives "Issue i1".
 */
const issue = (id: string, fields: Partial<IssueRecord> = {}): IssueRecord => ({
  id,
  projectId,
  status: 'confirmed',
  title: `Issue ${id}`,
  description: 'The login is gone',
  severity: 'high',
  category: 'ux',
  confidence: 1,
  reproSteps: [],
  hasScreenshot: false,
  url: '',
  detectedAt: 1,
  detectedInSessionId: 'chat',
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

beforeAll(startStage);
beforeEach(async () => {
  // The tests use the same ids again, and leftovers would turn up in the lists and counts of the
  // next one.
  for (const { id } of await getPlatform().data.issues.list()) await getPlatform().data.issues.delete(id);
});
// Also covers a test that fails before it has restored its own spy.
afterEach(() => vi.restoreAllMocks());

const main = page.getByRole('main');

test('an issue is found by its title, resolved, opened again and deleted, by keyboard alone', async () => {
  await appStore.set(saveIssueAction, issue('i1', { title: 'Login fails' }));
  await appStore.set(saveIssueAction, issue('i2', { title: 'The cart is empty' }));
  const router = await openWindow(routePaths.issues(projectId));
  await main.getByPlaceholder('Search issues...').click();
  // The blanks and capitals are there to be ignored: the search trims and lowers them before it
  // compares.
  await userEvent.keyboard(' LOGIN ');
  // Waits until the filtered list is drawn; before that the first row might still be another
  // issue.
  await expect.element(main.getByRole('link', { name: 'The cart is empty' })).not.toBeInTheDocument();
  await expectAccessible();
  // One Tab from the search field must reach the link of the first row found, which Enter then
  // follows.
  await userEvent.tab();
  await userEvent.keyboard('{Enter}');

  await expect.element(page.getByRole('heading', { name: /Login fails/ })).toBeVisible();
  page.getByRole('button', { name: 'Issue actions' }).element().focus();
  // The first Enter opens the menu, the second takes its first item, which is "Mark resolved" for
  // a confirmed issue.
  await userEvent.keyboard('{Enter}{Enter}');
  await expect.poll(() => router.state.location.pathname).toBe(routePaths.issues(projectId));
  await expect.element(main.getByRole('link', { name: 'Login fails' })).not.toBeInTheDocument();

  await main.getByRole('link', { name: /View resolved issues/ }).click();
  await main.getByRole('button', { name: 'Re-open' }).click();
  // It was the only resolved issue, so the empty state shows that its row has gone without the
  // page being opened anew.
  await expect.element(main.getByText('No resolved issues')).toBeVisible();
  await expectAccessible();

  await router.navigate(routePaths.issue(projectId, 'i1'));
  await page.getByRole('button', { name: 'Issue actions' }).click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Refuses once only: the first press must leave the dialog open with the reason, and the second
  // reaches the real deletion.
  vi.spyOn(getPlatform().data.issues, 'delete').mockRejectedValueOnce(new Error('The disk is full'));
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await expect.element(dialog.getByText('The disk is full')).toBeVisible();
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => router.state.location.pathname).toBe(routePaths.issues(projectId));
  // Looks in the data and not only at the page: i1 is gone and i2 is untouched.
  expect((await getPlatform().data.issues.list()).map(({ id }) => id)).toEqual(['i2']);
});

test('an issue shows what the browser noticed, and is copied for a bug tracker', async () => {
  const response = (status: number) => ({ method: 'GET', url: '/api', status, durationMs: 12 });
  // Four responses go in and the heading is expected to count three, so one of them is left out
  // when the evidence is sorted.
  const events = { recentWrites: [201, 404, 500, 0].map(response), consoleErrors: [{ text: 'x is null' }] };
  // The second action has no events but still counts, hence "2 actions" below. The cast allows
  // evidence with only the fields this test needs.
  const evidence = { actions: [{ events }, {}] } as unknown as IssueRecord['evidence'];
  const reproSteps = ['Open the shop', 'Sign in'];
  await appStore.set(saveIssueAction, issue('i1', { evidence, reproSteps, url: 'https://shop.test' }));
  await openWindow(routePaths.issue(projectId, 'i1'));
  await expect.element(page.getByText('Network responses (3)')).toBeVisible();
  await expect.element(page.getByText(/across 2 actions/)).toBeVisible();
  // No failed request was recorded, so not even the heading may appear.
  await expect.element(page.getByText('Failed requests')).not.toBeInTheDocument();
  await expectAccessible();

  // Catches the text on its way to the clipboard, so that it can be compared to the letter.
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await page.getByRole('button', { name: 'Copy steps' }).click();
  await expect.element(page.getByRole('button', { name: 'Copied!' })).toBeVisible();
  expect(write.mock.calls).toEqual([
    [
      'Issue: Issue i1\n\nDescription: The login is gone\n\nReproduction Steps:\n1. Open the shop\n2. Sign in\n\nURL: https://shop.test',
    ],
  ]);
});

test('a confirmed issue is tested again in a chat of its own, which bears its name', async () => {
  installReplayAgents({ stepMs: 10 });
  await appStore.set(saveIssueAction, issue('i1', { title: 'Login fails', url: 'https://shop.test/login' }));
  const router = await openWindow(routePaths.issue(projectId, 'i1'));
  await userEvent.click(page.getByRole('button', { name: 'Re-test issue' }));
  await expect.poll(() => router.state.location.pathname).toBe(routePaths.projectAssistant(projectId));
  await expect
    .element(main.getByText('Re-test issue "Login fails" at https://shop.test/login'))
    .toBeVisible();
  const sent = async () => {
    // At the first polls there may be no chat or message yet; that gives undefined and another try
    // instead of an exception.
    const [chat] = await chatRepo.listSessions(projectId);
    const [message] = chat ? await chatRepo.listMessages(chat.id) : [];
    return [chat?.title, message?.text];
  };
  const request = 'Re-test issue "Login fails" at https://shop.test/login';
  // The title need only begin with the request, but the message must match whole, with its
  // "[retest:i1]" mark. The address is part of it because a new chat has not been there.
  await expect
    .poll(sent)
    .toEqual([expect.stringMatching(/^Re-test issue "Login fails"/), `[retest:i1] ${request}`]);
});

test('the chat that has found an issue tests it again: it knows the way there', async () => {
  installReplayAgents({ stepMs: 10 });
  const { id: chat } = await chatRepo.createSession(projectId, DEFAULT_SESSION_CONFIG, {
    kind: 'assistant_v2',
  });
  await chatRepo.addMessage({
    id: 'first',
    sessionId: chat,
    role: 'user',
    timestamp: 1,
    text: 'Test the preview',
  });
  // The session id names a child of the chat. retestIssue cuts off ":child-1" and so finds the
  // chat itself.
  const found = {
    title: 'Login fails',
    url: 'https://shop.test/login',
    detectedInSessionId: `${chat}:child-1`,
  };
  await appStore.set(saveIssueAction, issue('i1', found));
  await openWindow(routePaths.issue(projectId, 'i1'));
  await userEvent.click(page.getByRole('button', { name: 'Re-test issue' }));
  const texts = async () =>
    (await chatRepo.listMessages(chat)).filter(({ role }) => role === 'user').map(({ text }) => text);
  // The request follows the first message in the same chat, and leaves out the address because
  // this chat is the one that found the issue.
  await expect.poll(texts).toEqual(['Test the preview', '[retest:i1] Re-test issue "Login fails"']);
});

test('a list that cannot be read says so, and keeps what is known', async () => {
  await appStore.set(saveIssueAction, issue('i1'));
  // Fails each reading until it is restored. The issue saved just before is in the store already,
  // so there is something to keep.
  const list = vi.spyOn(getPlatform().data.issues, 'list').mockRejectedValue(new Error('locked'));
  await openWindow(routePaths.issues(projectId));
  const failure = main.getByTestId('refresh-failure');
  await expect.element(failure).toBeVisible();
  await expect.element(main.getByRole('link', { name: 'Issue i1' })).toBeVisible();
  // Has to come before the press, or the new attempt would fail as well.
  list.mockRestore();
  await main.getByRole('button', { name: 'Try again' }).click();
  await expect.element(failure).not.toBeInTheDocument();
});
