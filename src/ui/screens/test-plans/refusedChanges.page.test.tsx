/*
 * Puts a web service that refuses changes behind the platform and follows a refused change from
 * the edit to the page of its plan. The edit goes through the store into the queue that the sync
 * drain sends. A refusal comes back through onRefusedChange and is shown at the plan, where "Give
 * up" drops the change and "Send again" repeats it. The service keeps a plan of its own, which
 * tells what has really arrived.
 */
import {
  appStore,
  changeTestPlanAction,
  createPlatform,
  setPlatform,
  testPlansAtom,
  toastsAtom,
} from '@zorvanta/platform';
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { beforeAll, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { showRefusal } from '../../../../packages/platform/src/lifeCycle/outbox.ts';
import { createEntityRepositories } from '../../../../packages/platform/src/records/cloud/cloudEntityRepositories.ts';
import { onRefusedChange } from '../../../../packages/platform/src/records/cloud/sendChanges.ts';
import { startSyncDrain } from '../../../../packages/platform/src/records/cloud/syncDrain.ts';
import { FakeWebService, json } from '../../../../packages/platform/src/records/cloud/webService.fixture.ts';
import { routePaths } from '../../routePaths.ts';
import { openWindow, projectId, startStage } from '../stage.fixture.tsx';

beforeAll(startStage);

test('a change that the service refuses is taken back at its plan, where it can be sent again or given up', async () => {
  // The copy that the service holds. It changes when a PUT is accepted and at no other time.
  let stored: TestPlanRecord = {
    ...{ id: 'plan', projectId, title: 'Buy a lamp', steps: [], createdAt: 1, updatedAt: 1 },
  };
  // As long as this is set, every PUT is answered with 403. The test clears it later to let a
  // change through.
  let refusal: Response | undefined = json({ error: 'Only its owner can do that' }, 403);
  const service = new FakeWebService();
  service.answer = ({ method, path, body }) => {
    if (method === 'PUT') {
      // The body of a Response can be read once, and several changes are refused with this one, so
      // each gets a clone.
      if (refusal) return refusal.clone();
      stored = body as unknown as TestPlanRecord;
    }
    return json(
      /test-plans\/plan/.test(path)
        ? { entity: stored }
        : { items: path.includes('test-plans') ? [stored] : [] },
    );
  };
  setPlatform(createPlatform(createEntityRepositories(service, () => {})).service);
  onRefusedChange(change => void showRefusal(change));
  const nothing = () => {};
  startSyncDrain({ apiClient: service, onQueueChange: nothing, onStateChange: nothing, onDrained: nothing });
  await openWindow(routePaths.testPlan(projectId, 'plan'));
  await expect.element(page.getByRole('heading', { name: 'Buy a lamp' })).toBeVisible();

  const rename = (title: string) =>
    appStore.set(changeTestPlanAction, { testPlanId: 'plan', edit: plan => ({ ...plan, title }) });
  const shown = () => appStore.get(testPlansAtom)[projectId]?.[0]?.title;
  // Looked for inside the main part of the page, because the refusal has to stand at the plan and
  // not in a passing message.
  const told = page.getByRole('main').getByText(/title was not changed to “Buy two lamps”. Only its owner/);
  await rename('Buy two lamps');
  await expect.element(told).toBeVisible();
  // The store shows the new title at first and has to return to the one that the service still
  // holds.
  await expect.poll(shown).toBe('Buy a lamp');
  await page.getByRole('button', { name: 'Give up' }).click();
  await expect.element(page.getByRole('button', { name: 'Give up' })).not.toBeInTheDocument();

  const steps: PlanStep[] = [{ type: 'action', text: 'Ask for the bill' }];
  await appStore.set(changeTestPlanAction, { testPlanId: 'plan', edit: plan => ({ ...plan, steps }) });
  // Refused steps are not lost from sight: they can be opened and read before they are given up.
  await page.getByText('Your steps').click();
  await expect.element(page.getByText('1. Ask for the bill')).toBeVisible();
  await page.getByRole('button', { name: 'Give up' }).click();
  await expect.element(page.getByRole('button', { name: 'Give up' })).not.toBeInTheDocument();

  await rename('Buy three lamps');
  await expect.element(page.getByRole('button', { name: 'Send again' })).toBeVisible();
  // The service gives in before the button is pressed. The other way round, the change would be
  // refused once more.
  refusal = undefined;
  await page.getByRole('button', { name: 'Send again' }).click();
  await expect.poll(() => stored.title).toBe('Buy three lamps');
  await expect.element(page.getByRole('button', { name: 'Send again' })).not.toBeInTheDocument();
  // The refusals were told at the plan alone, so no toast may have been left over from them.
  expect(appStore.get(toastsAtom)).toEqual([]);
});
