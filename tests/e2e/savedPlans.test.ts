/*
 * Takes one stored plan through the running application: it is edited, run against a local site,
 * read again after a reload, found in the run history and last started in a batch that is stopped.
 * A scripted model answers by role, so the verdict is known beforehand. The steps build on each
 * other: the run needs the edited text, and the history needs the finished run.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { byRole, callTool, JUDGES, startScriptedModel } from '../stand/model/index.ts';
import { carryOut, STAND_PLANS, savedPlan } from '../stand/plans/index.ts';
import { GROUNDS } from '../stand/site/defects.ts';
import { startSite } from '../stand/site/index.ts';
import { accessibilityFaults } from './accessibilityFaults.ts';
import { enterKey } from './modelKey.ts';
import { startHost } from './runningHost.ts';
import { store } from './storedRecords.ts';

test('a plan is edited, run against a real site and found in the history, and a batch stops from anywhere', async () => {
  // There is no keyring here.
  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
  const plan = STAND_PLANS.find(({ ground }) => ground === 'cart')!;
  const scenario = byRole({ ...JUDGES, runner: { answer: carryOut(plan) } });
  const [model, site] = await Promise.all([startScriptedModel({ scenario }), startSite()]);
  onTestFinished(async () => {
    await Promise.all([model.close(), site.close()]);
  });
  const { page } = await startHost();
  await page.setViewportSize({ width: 1440, height: 900 });
  // The cart plan meets the broken variant of its ground, so the run has to fail with the observed
  // value awaited below.
  const defaultUrl = `${site.url}/defects/cart/${GROUNDS.cart!.broken}`;
  const saved = savedPlan(plan);
  // The copy under another id gives the batch its second plan, hence "Run (2)".
  await store(page, {
    projects: [{ id: saved.projectId, name: 'Shop', defaultUrl, createdAt: 1, updatedAt: 1 }],
    testPlansV2: [saved, { ...saved, id: 'later', title: 'Later' }],
  });
  const plans = `#/projects/${saved.projectId}/test-plans-v2`;
  await page.evaluate(address => location.assign(address), `${plans}/${saved.id}`);
  // A new hash alone does not load the page again. The reload does, so the application starts with
  // the records just written.
  await page.reload();
  await enterKey(page, model);

  await page.getByRole('button', { name: 'Edit steps' }).click();
  const steps = page.getByRole('textbox', { name: 'Steps', exact: true });
  // The added words mark the edited version; the history is searched for them later.
  await steps.fill((await steps.inputValue()).replace('the checkout begins', 'the checkout begins at once'));
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  const reason = page.getByText('Actual: Observed value "€30.00".');
  await reason.waitFor({ timeout: 90_000 });
  expect(await accessibilityFaults(page)).toEqual([]);
  const recording = page.getByRole('button', { name: 'Watch the recording' });
  // On a busy machine it is made after the verdict, and a page that is gone makes none.
  await recording.waitFor();
  await page.reload();
  await reason.waitFor();
  await page.getByRole('img', { name: 'The page at this step' }).waitFor();
  await recording.waitFor();

  await page.getByRole('button', { name: 'Run history' }).click();
  await page.getByRole('link', { name: 'Test failed' }).click();
  await page.getByText('As executed in this run').waitFor();
  await page.getByText('Check that the checkout begins at once').waitFor();
  await reason.waitFor();
  await recording.waitFor();

  // From here the model only asks for screenshots and gives no verdict, so the batch is still
  // running when it is stopped.
  model.play(() => callTool('screenshot', { intent: 'Look around' }));
  await page.evaluate(address => location.assign(address), plans);
  await page.getByRole('button', { name: 'Run (2)' }).click();
  await page.getByRole('link', { name: 'Later' }).first().click();
  // Stopping before the model was asked would not show that a working agent is stopped.
  await model.nextRequest(60_000);
  await page.goBack();
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await page.getByRole('button', { name: 'Run (2)' }).waitFor({ timeout: 5000 });
  const asked = model.requests.length;
  // A stopped agent must stay silent, so the count is compared after a pause.
  await page.waitForTimeout(1000);
  expect(model.requests).toHaveLength(asked);
});
