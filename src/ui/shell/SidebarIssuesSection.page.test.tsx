/*
 * Checks the section of issues in a real browser, against the shared store and a started platform.
 * The first test holds back the reading of the list to see what is shown before, after a failure
 * and after a second try. The second follows one issue from being saved to being deleted.
 */
import { appStore, getPlatform, saveIssueAction, startPlatform } from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';
import { Provider as StoreProvider } from 'jotai';
import { MemoryRouter } from 'react-router';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SidebarIssuesSection } from './SidebarIssuesSection.tsx';

/**
 * The component gets the same store that the tests write to, or a saved issue would never reach
 * it.
 */
const openSection = (projectId: string) =>
  render(
    <StoreProvider store={appStore}>
      <MemoryRouter>
        <SidebarIssuesSection projectId={projectId} />
      </MemoryRouter>
    </StoreProvider>,
  );

test('nobody is told that there are no issues before the list was read', async () => {
  await startPlatform();
  // Settled by hand, so the test decides how long the reading lasts.
  const reading = Promise.withResolvers<IssueRecord[]>();
  const list = vi.spyOn(getPlatform().data.issues, 'list').mockReturnValue(reading.promise);
  const page = await openSection('unread');
  const none = page.getByText('No confirmed issues.');
  // Waits until the reading has begun. Without this the next check could pass merely because
  // nothing had happened yet.
  await expect.poll(() => list.mock.calls.length).toBeGreaterThan(0);
  await expect.element(none).not.toBeInTheDocument();
  reading.reject(new Error('The web service answered 503'));
  await expect.element(page.getByText('Could not be read.', { exact: false })).toBeVisible();
  await expect.element(none).not.toBeInTheDocument();
  // From here on the real list answers, so "Try again" can succeed and find the project empty.
  list.mockRestore();
  await userEvent.click(page.getByRole('button', { name: 'Try again' }));
  await expect.element(none).toBeVisible();
});

test('an issue stands in the list from its confirmation on, and is deleted after a question', async () => {
  await startPlatform();
  const page = await openSection('p1');
  await expect.element(page.getByText('No confirmed issues.')).toBeVisible();
  const issue: IssueRecord = {
    id: 'i1',
    projectId: 'p1',
    status: 'confirmed',
    title: 'The total is wrong',
    description: '',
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
  };
  // Saved past the component, as a card in a chat would do it; the row must appear without a new
  // reading.
  await appStore.set(saveIssueAction, issue);
  const row = page.getByText(issue.title, { exact: true });
  await expect.element(row).toBeVisible();

  const deleteButton = page.getByRole('button', { name: 'Delete issue' });
  await userEvent.click(deleteButton);
  // Cancelling must leave the issue in place, and the same button must then be able to ask again.
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }));
  await expect.element(row).toBeVisible();
  await userEvent.click(deleteButton);
  await userEvent.click(page.getByRole('button', { name: 'Delete', exact: true }));
  await expect.element(page.getByText('No confirmed issues.')).toBeVisible();
});
