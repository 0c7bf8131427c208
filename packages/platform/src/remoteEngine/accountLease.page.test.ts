import { afterEach, beforeEach, expect, test } from 'vitest';
import { runPlan } from '../runs/planRuns.ts';
import { endEngineStage, newPlan, stand, startEngineStage } from './engineStage.fixture.ts';

beforeEach(startEngineStage);
afterEach(endEngineStage);

test('a plan runs again at once, although its test account is still on its way back', async () => {
  const plan = newPlan(1);
  stand.disturb = async ({ method, path }) => {
    const isReturn = method === 'DELETE' && path.endsWith('/credential-pool/lease');
    if (isReturn) await new Promise(resolve => setTimeout(resolve, 1000));
    return undefined;
  };
  expect(await runPlan(plan.id)).toMatchObject({ status: 'passed' });
  expect(stand.sharedAccounts.leased).not.toEqual([]);
  expect(await runPlan(plan.id)).toMatchObject({ status: 'passed' });
  await expect.poll(() => stand.sharedAccounts.leased).toEqual([]);
});
