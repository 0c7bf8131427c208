import { type AgentSessionEvents, TypedEmitter } from '@zorvanta/engine-core';
import {
  appStore,
  chatRepo,
  PlatformProvider,
  setAgentOrchestrator,
  startPlatform,
  upsertProjectAction,
} from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { accessibilityFaults } from '../../kit/accessibilityFaults.fixture.ts';
import { SelfTestPage } from './SelfTestPage.tsx';

const projectId = 'p1';
const LIST = {
  promptTemplate: 'Open [TEST_URL] and do what it says.',
  pages: [
    { id: 'good', label: 'Fill in a form', path: '/good' },
    {
      id: 'bad',
      label: 'Find a defect',
      path: '/bad',
      steps: [{ prompt: 'Look', assert: { reportedIssue: true } }],
    },
  ],
};

class FakeAgent extends TypedEmitter<AgentSessionEvents> {
  isRunning = false;
  sendMessage = vi.fn(async () => {});
  async stop() {}
  async truncateBeforeResubmit() {}
}

test('tests run one after the other, and each tells what did not hold', async () => {
  await page.viewport(1200, 800);
  const services = await startPlatform();
  const now = Date.now();
  const project = {
    id: projectId,
    name: 'Shop',
    defaultUrl: 'https://shop.test',
    createdAt: now,
    updatedAt: now,
  };
  await appStore.set(upsertProjectAction, project);
  const agent = new FakeAgent();
  setAgentOrchestrator({
    getOrCreateAgent: async () => agent,
    getExistingAgent: () => null,
    removeAgent: () => {},
  });
  const evaluate = async (_sessionId: string, expression: string) =>
    expression.startsWith('fetch') ? JSON.stringify(LIST) : 'PASS';
  vi.stubGlobal('desktopAPI', {
    computerUse: { invoke: async () => ({}), evaluate, cleanupSession: async () => {} },
  });

  const router = createMemoryRouter([{ path: '/:projectId', element: <SelfTestPage /> }], {
    initialEntries: [`/${projectId}`],
  });
  await render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...services}>
        <main>
          <RouterProvider router={router} />
        </main>
      </PlatformProvider>
    </StoreProvider>,
  );
  await userEvent.click(page.getByRole('button', { name: 'Run All' }));
  await expect.element(page.getByText('1/2 tests passed')).toBeVisible();
  await expect.element(page.getByText('Expected report_issue call, but none found')).toBeVisible();
  const sent = agent.sendMessage.mock.calls as unknown as [unknown, string][];
  expect(sent.map(([, text]) => text)).toEqual([
    'Open http://localhost:3001/good and do what it says.',
    'Look',
  ]);
  const chats = await chatRepo.listSessions(projectId);
  expect(chats.map(({ title, kind }) => [title, kind]).sort()).toEqual([
    ['Self-Test: Fill in a form', 'self_test'],
    ['Self-Test: Find a defect', 'self_test'],
  ]);
  expect(await accessibilityFaults()).toEqual([]);
});
