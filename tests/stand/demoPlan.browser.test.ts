/*
 * Lets the runner carry out saved plans in the agents' browser, on pages of the stand's site,
 * while the demo scenario answers in place of a model. Each test replaces the steps of the first
 * stand plan by its own, sets the scenario, and only then starts the run, whose final status is
 * compared. Both tables pair a run that has to pass with one that has to fail, so a runner that
 * gives the same verdict every time is noticed.
 */
import { expect, test } from 'vitest';
import { newRunner } from '../../packages/engine-core/src/runner/runner.fixture.ts';
import { openAgentBrowser } from './browserService.ts';
import { demoScenario } from './model/index.ts';
import { STAND_PLANS, savedPlan } from './plans/index.ts';
import { openScriptedModel } from './scriptedAgents.ts';

const stand = openAgentBrowser();
const scripted = openScriptedModel();

test.each([
  ['a', 'failed'],
  ['b', 'passed'],
])('without a key, a saved plan comes to a true verdict on shop %s: %s', async (edition, status) => {
  // Built inside the test because the site starts in a beforeAll hook; while the file loads, there
  // is no address yet.
  const address = `${stand.site.url}/defects/cart/${edition}`;
  const plan = savedPlan(STAND_PLANS[0]!);
  const steps = [
    { type: 'action' as const, text: `Open ${address}.` },
    {
      type: 'verify' as const,
      text: 'Check the cart',
      criteria: [
        { check: '"Stoneware mug" is on the page', strict: true },
        { check: 'There is no "Brass reading lamp"' },
        { check: '"Free shipping" is on the page', strict: false },
        { check: 'The total is right', strict: true, expectedValue: '€78.00' },
      ],
    },
    { type: 'action' as const, text: 'Click "Go to checkout"' },
    {
      type: 'verify' as const,
      text: 'Look',
      criteria: [{ check: 'The heading says "Checkout"', strict: true }],
    },
  ];
  const runner = newRunner({
    plan: { ...plan, steps },
    config: { initialUrl: address },
    deps: { model: scripted.model, computerUseService: stand.service },
  });
  scripted.play(demoScenario);
  expect((await runner.run()).status).toBe(status);
});

test.each([
  ['"Your cart" is shown', 'passed'],
  ['"Your cart" is not on the page', 'failed'],
])('what a click left as it was is on the page, too: %s, %s', async (check, status) => {
  const address = `${stand.site.url}/defects/basket/a`;
  // Both rows share these steps and differ in the claim alone, so the opposite verdicts come from
  // reading the same page.
  const steps = [
    { type: 'action' as const, text: `Open ${address}` },
    { type: 'action' as const, text: 'Click "Redeem"' },
    { type: 'verify' as const, text: 'Look at the cart', criteria: [{ check, strict: true }] },
  ];
  const runner = newRunner({
    plan: { ...savedPlan(STAND_PLANS[0]!), steps },
    config: { initialUrl: address },
    deps: { model: scripted.model, computerUseService: stand.service },
  });
  scripted.play(demoScenario);
  expect((await runner.run()).status).toBe(status);
});
