/*
 * Drives the self-test page in a browser with a fake agent and a fake desktop API, so loading,
 * running, checking and storing go through the real code. The first half runs both tests of LIST
 * and looks at the results, the prompts sent and the chats created. The second half stops a test
 * in the middle of a turn. It builds on the first: the loaded list and the count of sent messages
 * carry over.
 */
import { type AgentSessionEvents, TypedEmitter } from '@zorvanta/engine-core';
import { chatRepo, setAgentOrchestrator } from '@zorvanta/platform';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { expectAccessible, openWindow, projectId, startStage } from '../stage.fixture.tsx';
import { SelfTestPage } from './SelfTestPage.tsx';

/**
 * The first page has no steps and so gets the usual prompt and the check for PASS. The second
 * brings its own step and must fail, because the fake agent never reports an issue.
 */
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
  /**
   * Ends the turn at once without emitting any message.
   */
  sendMessage = vi.fn(async () => {});
  async stop() {}
  async truncateBeforeResubmit() {}
}

test('tests run one after the other, and each tells what did not hold', async () => {
  await startStage();
  const agent = new FakeAgent();
  setAgentOrchestrator({
    getOrCreateAgent: async () => agent,
    getExistingAgent: () => null,
    removeAgent: () => {},
  });
  // Serves two callers: the fetch expression that reads the list gets LIST as JSON, and any other
  // expression gets the text that the DOM check expects.
  const evaluate = async (_sessionId: string, expression: string) =>
    expression.startsWith('fetch') ? JSON.stringify(LIST) : 'PASS';
  vi.stubGlobal('desktopAPI', {
    computerUse: { invoke: async () => ({}), evaluate, cleanupSession: async () => {} },
  });

  const element = (
    <main>
      <SelfTestPage />
    </main>
  );
  await openWindow(`/${projectId}`, [{ path: '/:projectId', element }]);
  await userEvent.click(page.getByRole('button', { name: 'Run All' }));
  await expect.element(page.getByText('1/2 tests passed')).toBeVisible();
  await expect.element(page.getByText('Expected report_issue call, but none found')).toBeVisible();
  // The mock is declared without parameters, hence the cast; the second argument is the prompt.
  const sent = agent.sendMessage.mock.calls as unknown as [unknown, string][];
  expect(sent.map(([, text]) => text)).toEqual([
    'Open http://localhost:3001/good and do what it says.',
    'Look',
  ]);
  const chats = await chatRepo.listSessions(projectId);
  // Sorted, so the order in which the repository lists the chats does not matter.
  expect(chats.map(({ title, kind }) => [title, kind]).sort()).toEqual([
    ['Self-Test: Fill in a form', 'self_test'],
    ['Self-Test: Find a defect', 'self_test'],
  ]);
  await expectAccessible();

  // Where a turn breaks off, nothing tells that all of it would have gone well.
  const { promise: isStopped, resolve: stop } = Promise.withResolvers<void>();
  // The turn now stays open until stop is called, which leaves time to press the button while it
  // runs.
  agent.sendMessage.mockImplementation(() => isStopped);
  agent.stop = async () => stop();
  await userEvent.click(page.getByRole('checkbox', { name: 'Select Fill in a form' }));
  await userEvent.click(page.getByRole('button', { name: /^Run Selected/ }));
  // Two calls from the first run and one from this. Waiting for the third makes sure the turn has
  // begun before Stop is pressed.
  await expect.poll(() => agent.sendMessage.mock.calls).toHaveLength(3);
  await userEvent.click(page.getByRole('button', { name: 'Stop' }));
  await expect.element(page.getByText('Stopped by user')).toBeVisible();
});
