import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import packageInfo from '../../package.json' with { type: 'json' };
import { connect, pageOf, removeUserData, temporaryUserData, until } from './openedWindow.ts';

const hostScript = fileURLToPath(new URL('../../src/main/main.ts', import.meta.url));

interface RunningHost {
  process: ChildProcess;
  userData: string;
  page: Page;
  /** Resolves with the exit code, or null after a signal. */
  ended: Promise<number | null>;
}

/** Starts the whole application as a user does on a machine without a display. */
async function startHost(): Promise<RunningHost> {
  const userData = await temporaryUserData();
  const host = spawn(process.execPath, [hostScript], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: {
      ...process.env,
      DISPLAY: '',
      WAYLAND_DISPLAY: '',
      HOST_CDP_PORT: '0',
      ZORVANTA_TEST_USER_DATA: userData,
    },
  });
  const ended = new Promise<number | null>(resolve => host.on('exit', resolve));
  onTestFinished(async () => {
    host.kill('SIGKILL');
    await ended;
    await removeUserData(userData);
  });
  return { process: host, userData, page: await pageOf(await connect(userData)), ended };
}

const processesWith = (text: string) =>
  execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(text));

test('the window names the application and its version, and closing it ends the host', async () => {
  const { page, userData, ended } = await startHost();
  await page.getByText(`Version ${packageInfo.version}`).waitFor();
  expect(await page.getByRole('heading').innerText()).toBe('Zorvanta');

  await page.close();
  expect(await ended).toBe(0);
  expect(processesWith(userData)).toEqual([]);
});

test('a host that is killed hard leaves no Chromium behind', async () => {
  const { process: host, page, userData } = await startHost();
  await page.getByRole('heading').waitFor();
  expect(processesWith(userData)).not.toEqual([]);

  host.kill('SIGKILL');
  await until(async () => processesWith(userData).length === 0);
});

// On a busy machine, Chromium answers late and in another order than on an idle one.
test('the window opens on a busy machine too', async () => {
  const hosts = await Promise.all(Array.from({ length: 8 }, startHost));
  for (const { page } of hosts) await page.getByText(`Version ${packageInfo.version}`).waitFor();
});
