/*
 * Plays a first use of the application against a scripted model and a local site, from the address
 * and the key to a confirmed issue and a saved plan. Then it kills the host and launches another
 * on the same user data folder, where both must still be found. The folder ties the two launches
 * together, so it is removed only when the test finishes.
 */
import { rm } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { demoScenario, startScriptedModel } from '../stand/model/index.ts';
import { startSite } from '../stand/site/index.ts';
import { accessibilityFaults } from './accessibilityFaults.ts';
import { enterKey } from './modelKey.ts';
import { connect, pageOf, portFileOf, removeUserData, temporaryUserData } from './openedWindow.ts';
import { launchHost } from './runningHost.ts';

test('an address and a key lead to a finding and a plan, which survive the end of the application', async () => {
  // There is no keyring here.
  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
  const [model, site] = await Promise.all([startScriptedModel({ scenario: demoScenario }), startSite()]);
  const userData = await temporaryUserData();
  onTestFinished(async () => {
    await Promise.all([model.close(), site.close(), removeUserData(userData)]);
  });
  const first = launchHost(userData);
  const page = await pageOf(await connect(userData));
  await page.setViewportSize({ width: 1440, height: 900 });

  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).fill(site.url);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Specific task' }).click();
  await page.getByRole('textbox', { name: 'Task' }).fill(`Test ${site.url}/defects/lamp/b`);
  await page.getByRole('button', { name: 'Start testing' }).click();
  await enterKey(page, model);

  // The message has left by itself.
  const finding = page.getByRole('heading', { name: '"Save to wishlist" does nothing' });
  // An agent has to work through the page before the finding appears, so this waits longer than
  // Playwright's usual 30 seconds.
  await finding.waitFor({ timeout: 90_000 });
  await page.getByRole('button', { name: 'View screenshot' }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Confirm' }).click();
  const issues = page.getByRole('region', { name: 'Issues 1' });
  await issues.getByText('"Save to wishlist" does nothing').waitFor();
  await page.getByRole('button', { name: 'Save test plan' }).click();
  await page.getByRole('region', { name: 'Test Plans 1' }).waitFor();

  // SIGKILL leaves the host no chance to save anything on its way out, so whatever the second
  // window shows had been stored before.
  first.process.kill('SIGKILL');
  await first.ended;
  // A port file that outlives the kill would give `connect` the old port, where its fetch would
  // fail at once instead of being tried again. With force, a file that is already gone is no
  // error.
  await rm(portFileOf(userData), { force: true });
  launchHost(userData);
  const next = await pageOf(await connect(userData));
  await next.setViewportSize({ width: 1440, height: 900 });
  await next.getByRole('link', { name: 'localhost' }).click();
  await next.getByRole('region', { name: 'Issues 1' }).waitFor();
  await next.getByRole('region', { name: 'Test Plans 1' }).waitFor();
  await next.getByRole('article').getByText('"Save to wishlist" does nothing').first().waitFor();
  // `count` does not wait, so it comes after the finding has been drawn. Asked earlier, it could
  // give 0 merely because the page was still empty.
  expect(await next.getByRole('button', { name: 'Confirm' }).count()).toBe(0);
});
