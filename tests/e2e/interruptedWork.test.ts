/*
 * Runs a stored test plan against a scripted model and interrupts the work, once with a question
 * to the user and once by closing the window. `openPlan` does the common part: it starts model,
 * site and host, stores a project with its plan, enters the key and returns the Run button. The
 * scenario decides what the agents do, and the requests that the model receives show what they
 * were told and whether they still work.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { callTool, offersTool, type Scenario, say, startScriptedModel } from '../stand/model/index.ts';
import { startSite } from '../stand/site/index.ts';
import { enterKey } from './modelKey.ts';
import { startHost } from './runningHost.ts';
import { store } from './storedRecords.ts';

const STEPS: PlanStep[] = [{ type: 'action', text: 'Enter the code that was sent' }];

async function openPlan(scenario: Scenario) {
  // There is no keyring here.
  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
  const [model, site] = await Promise.all([startScriptedModel({ scenario }), startSite()]);
  onTestFinished(async () => {
    await Promise.all([model.close(), site.close()]);
  });
  const host = await startHost();
  const { page } = host;
  await page.setViewportSize({ width: 1440, height: 900 });
  const times = { createdAt: 1, updatedAt: 1 };
  await store(page, {
    projects: [{ id: 'shop', name: 'Shop', defaultUrl: site.url, ...times }],
    testPlansV2: [{ id: 'plan', projectId: 'shop', title: 'Confirm', steps: STEPS, ...times }],
  });
  await page.evaluate(() => location.assign('#/projects/shop/test-plans-v2/plan'));
  // The line before changes only the hash, which loads no new document. The reload makes the page
  // start afresh, with the stored records already there.
  await page.reload();
  await enterKey(page, model);
  const run = page.getByRole('button', { name: 'Run', exact: true });
  return { ...host, model, run };
}

test('what a run has asked and the user has answered is known to the next one, and stays on the page', async () => {
  const question = 'Which code was sent to you?';
  // Tells the conversations apart by the tools they offer: one with signal_step is answered with
  // the question, any other with plain text.
  const inRun = offersTool('signal_step');
  const ask = callTool('exploration_blocked', {
    stepIndex: 1,
    attempted: 'Looked for the code',
    obstacle: 'The app wants a code.',
    question,
  });
  const told = 'The next run will know it.';
  const { page, model, run } = await openPlan(conversation => (inRun(conversation) ? ask : say(told)));
  await run.click();
  await page.getByText(question).first().waitFor({ timeout: 60_000 });
  await run.waitFor();

  await page.getByRole('textbox', { name: 'Message' }).fill('It is 839201');
  await page.keyboard.press('Enter');
  await page.getByText(told).first().waitFor();
  model.play(() => ask);
  await run.click();
  const asked = await model.nextRequest(60_000);
  // The conversation is searched as one text, since it does not matter which message carries the
  // answer.
  expect(JSON.stringify(asked.conversation)).toContain('It is 839201');
  await page.getByText('It is 839201').waitFor();
});

test('a window whose agents work asks before it closes, once', async () => {
  // Each request is answered with one more screenshot call, so the work does not finish by itself.
  const { page, run, ended, model } = await openPlan(() => callTool('screenshot', { intent: 'Look around' }));
  await run.click();
  await model.nextRequest(60_000);
  // With a listener the test driver leaves the question of the browser to the application.
  page.on('dialog', () => {});
  const question = page.getByRole('dialog', { name: 'Close the window?' });
  // Without runBeforeUnload, Playwright would close the page without giving it a chance to object.
  await page.close({ runBeforeUnload: true });
  await question.getByRole('button', { name: 'Cancel' }).click();
  // Cancel must leave the agents working, so the number of requests has to grow beyond what it was
  // just after the click.
  const worked = model.requests.length;
  await expect.poll(() => model.requests.length, { timeout: 20_000 }).toBeGreaterThan(worked);

  await page.close({ runBeforeUnload: true });
  await question.waitFor();
  // The question is still open at this point. The second attempt closes the window without an
  // answer to it, and the host ends with 0.
  await page.close({ runBeforeUnload: true });
  expect(await ended).toBe(0);
});
