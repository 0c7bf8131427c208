/*
 * Renders a proposal to loosen one check of a saved plan, and makes sure that the plan in the
 * store changes only after a click on Apply. Project and plan are real entries in the shared
 * store, while the chat around the card is a stub.
 */
import { appStore, createTestPlanAction, testPlansAtom } from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { Provider as StoreProvider } from 'jotai';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { CardChatContext } from '../../../../parts/transcript/cardChat.ts';
import { createProject } from '../../chatStage.fixture.tsx';
import { PlanProposal } from './PlanProposal.tsx';

test('a check that an agent wants to change stays until the user agrees', async () => {
  // Keeps errors logged during the test out of its output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const projectId = await createProject();
  const total: PlanStep = {
    text: 'Look at the total',
    type: 'verify',
    criteria: [{ check: 'The total is €78.00', strict: true }],
  };
  const plan = await appStore.set(createTestPlanAction, { projectId, title: 'Total', steps: [total] });
  // Same step with a looser check: neither the amount nor `strict` is left.
  const newStep = { ...total, criteria: [{ check: 'A total is shown' }] };
  const chat = {
    projectId,
    sessionId: 's1',
    readMessages: () => [],
    readSession: () => null,
    changeConfig: async () => {},
  };
  // `stepIndex` counts from one, so 1 means the step that `checks` reads at index 0. `stepTexts`
  // carries the text that this step has in the plan.
  const message = {
    id: 'm1',
    sessionId: 's1',
    role: 'model',
    timestamp: 1,
    actionName: 'propose_update',
    actionArgs: {
      testPlanId: plan.id,
      updates: [{ stepIndex: 1, action: 'update', newStep }],
      stepTexts: [total.text],
    },
  } as const;
  const page = await render(
    <StoreProvider store={appStore}>
      <CardChatContext value={{ ...chat, send: async () => {}, focusMessageBox: () => {} }}>
        <PlanProposal message={message} isLastTurn isLatest />
      </CardChatContext>
    </StoreProvider>,
  );
  // Reads the store anew at each call, which lets `poll` below see the change.
  const checks = () =>
    appStore.get(testPlansAtom)[projectId]?.[0]?.steps[0]?.criteria?.map(({ check }) => check);
  // Showing the proposal must not have touched the plan.
  expect(checks()).toEqual(['The total is €78.00']);
  await userEvent.click(page.getByRole('button', { name: 'Apply' }));
  await expect.poll(checks).toEqual(['A total is shown']);
});
