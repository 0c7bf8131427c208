/*
 * Checks what a start does when another host is running, or was just killed, on the same user data
 * folder. With a host running, the later start passes on its link and ends with 0, and the one
 * window stays. After a hard kill, the next start opens a window of its own. The shared folder is
 * what lets the starts find each other, so every launch within a test gets the same one.
 */
import { rm } from 'node:fs/promises';
import type {} from '@zorvanta/platform';
import { expect, onTestFinished, test } from 'vitest';
import { connect, pageOf, portFileOf, removeUserData, temporaryUserData, until } from './openedWindow.ts';
import { launchHost, startHost } from './runningHost.ts';

test('two starts at the same moment leave one window', async () => {
  const userData = await temporaryUserData();
  onTestFinished(() => removeUserData(userData));
  const hosts = [launchHost(userData), launchHost(userData)];
  // Gives the host that ends first, provided that it ended with 0. Any other exit code gives
  // undefined, and the next expectation fails.
  const first = await Promise.race(hosts.map(async host => ((await host.ended) === 0 ? host : undefined)));
  expect(first?.output()).toContain('Zorvanta is running already');

  const page = await pageOf(await connect(userData));
  await page.getByRole('heading').waitFor();
  expect(page.context().pages()).toHaveLength(1);
});

test('a later start restores the window and hands over its link, whose tokens are not logged', async () => {
  const { page, userData, output } = await startHost();
  await page.getByRole('heading').waitFor();
  // The callback must be registered before the link arrives. It leaves the tokens on window, where
  // the test can poll for them.
  await page.evaluate(async () => {
    window.desktopAPI!.auth.onAuthCallback(tokens => Object.assign(window, { tokens }));
    await window.desktopAPI!.windowControls.minimize();
  });
  const devtools = await page.context().newCDPSession(page);
  const windowState = async () => (await devtools.send('Browser.getWindowForTarget')).bounds.windowState;
  expect(await windowState()).toBe('minimized');

  expect(await launchHost(userData, 'zorvanta://auth?token=secret').ended).toBe(0);
  // A dialog of the browser would hold up the agents that work in the page.
  const question = page.getByRole('dialog', { name: 'Sign in with this link?' });
  await question.getByRole('button', { name: 'Sign in' }).click();
  const tokens = await until(() => page.evaluate(() => Reflect.get(window, 'tokens')));
  expect(tokens).toEqual({ accessToken: 'secret', refreshToken: '' });
  expect(await windowState()).toBe('normal');
  await question.waitFor({ state: 'detached' });
  // This shows that the link was logged at all; without it, the next check would also pass on an
  // empty log.
  expect(output()).toContain('zorvanta://auth');
  expect(output()).not.toContain('secret');
});

test('the application starts again at once after it was killed hard', async () => {
  const { process: host, page, userData, ended } = await startHost();
  await page.getByRole('heading').waitFor();
  host.kill('SIGKILL');
  // Only the host is awaited. Its Chromium may still be closing, and the new start has to cope
  // with that.
  await ended;
  await rm(portFileOf(userData), { force: true });

  launchHost(userData);
  const next = await pageOf(await connect(userData));
  await next.getByRole('heading').waitFor();
});
