import { expect, test } from 'vitest';
import type { PlanItem } from '../../contracts/checkpoints.ts';
import { buildChildPromptFromPlan } from './planOrders.ts';

const planOf = (area: string): PlanItem => ({
  area,
  url: `https://app.example/${area.toLowerCase()}`,
  focus: [`Test ${area}`],
});

test('a planned area becomes a task', () => {
  const plan = { ...planOf('Checkout'), skip: 'Refunds' };
  const typed = 'https://app.example/pay';
  const task = buildChildPromptFromPlan(plan, { isMobile: false, latestExplicitUrl: typed });
  expect(task).toMatchObject({
    scope: [plan.url],
    prompt: expect.stringMatching(/^Navigate to .*\/checkout and.*\n- Test Checkout\n\nSkip: Refunds\n/s),
  });
  expect(task.prompt).toContain(`If ${plan.url} returns 404`);
  const corrected = buildChildPromptFromPlan(plan, {
    isMobile: false,
    latestExplicitUrl: typed,
    overrideWithLatestExplicitUrl: true,
  });
  expect(corrected).toMatchObject({
    scope: [typed],
    prompt: expect.stringContaining(`Navigate to ${typed} `),
  });
  expect(buildChildPromptFromPlan(planOf('Register'), { isMobile: false }).scope).toEqual([
    'https://app.example/',
  ]);
});
