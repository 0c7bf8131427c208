import { appStore, saveIssueAction, startPlatform } from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';
import { Provider as StoreProvider } from 'jotai';
import { MemoryRouter } from 'react-router';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SidebarIssuesSection } from './SidebarIssuesSection.tsx';

test('an issue stands in the list from its confirmation on, and is deleted after a question', async () => {
  await startPlatform();
  const page = await render(
    <StoreProvider store={appStore}>
      <MemoryRouter>
        <SidebarIssuesSection projectId="p1" />
      </MemoryRouter>
    </StoreProvider>,
  );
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
  await appStore.set(saveIssueAction, issue);
  const row = page.getByText(issue.title, { exact: true });
  await expect.element(row).toBeVisible();

  const deleteButton = page.getByRole('button', { name: 'Delete issue' });
  await userEvent.click(deleteButton);
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }));
  await expect.element(row).toBeVisible();
  await userEvent.click(deleteButton);
  await userEvent.click(page.getByRole('button', { name: 'Delete', exact: true }));
  await expect.element(page.getByText('No confirmed issues.')).toBeVisible();
});
