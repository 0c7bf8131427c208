/*
 * Checks that a planned area becomes a prompt with its goals and exclusions, and a scope that is
 * the planned address, or more for a sign-up.
 */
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
  expect(buildChildPromptFromPlan(plan, false)).toMatchObject({
    scope: [plan.url],
    prompt: expect.stringMatching(/^Navigate to .*\/checkout and.*\n- Test Checkout\n\nSkip: Refunds\n/s),
  });
  // Here /register is widened to the root of the site.
  expect(buildChildPromptFromPlan(planOf('Register'), false).scope).toEqual(['https://app.example/']);
});
