import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChromiumInstallation } from './chromiumInstallation.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'installation-'));
  vi.stubEnv('ZORVANTA_CHROMIUM', undefined);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
});

/** A machine without a browser, on which this script stands in for the driver's installer. */
async function machineWith(script: string) {
  const installer = join(folder, 'installer.cjs');
  const chromium = join(folder, 'chromium');
  await writeFile(
    installer,
    `const fs = require('fs'); const chromium = ${JSON.stringify(chromium)}; ${script}`,
  );
  const onInstalling = vi.fn();
  const find = () => (existsSync(chromium) ? chromium : undefined);
  return {
    chromium,
    onInstalling,
    installation: new ChromiumInstallation({ installer, find, onInstalling }),
  };
}

test('all who need a browser wait for one installation', async () => {
  const { installation, chromium, onInstalling } = await machineWith(
    `fs.appendFileSync(chromium, process.argv.slice(2).join(' '))`,
  );
  const both = [installation.findOrInstall(), installation.findOrInstall()];
  expect(await Promise.all(both)).toEqual([chromium, chromium]);
  expect(await installation.findOrInstall()).toBe(chromium);
  expect(await readFile(chromium, 'utf8')).toBe('install --no-shell --no-progress chromium');
  expect(onInstalling.mock.calls).toEqual([[true], [false]]);
});

test('a failure says why, and the next request tries again', async () => {
  const { installation, chromium, onInstalling } = await machineWith(`
    const tried = chromium + '-tried';
    if (fs.existsSync(tried)) fs.writeFileSync(chromium, '');
    else { fs.writeFileSync(tried, ''); console.error('no network'); process.exit(1); }`);
  await expect(installation.findOrInstall()).rejects.toThrow('Chromium could not be installed: no network');
  expect(onInstalling.mock.calls).toEqual([[true], [false]]);
  expect(await installation.findOrInstall()).toBe(chromium);
});

test('an installation that hangs can be ended', async () => {
  const { installation, onInstalling } = await machineWith('setInterval(() => {}, 1000)');
  const waiting = installation.findOrInstall();
  installation.stop();
  await expect(waiting).rejects.toThrow('Chromium could not be installed: the browser was closed');
  expect(onInstalling).toHaveBeenLastCalledWith(false);
});

test('whoever has chosen a browser gets no other one', async () => {
  const { installation, onInstalling } = await machineWith(`fs.writeFileSync(chromium, '')`);
  vi.stubEnv('ZORVANTA_CHROMIUM', '/no/such/browser');
  await expect(installation.findOrInstall()).rejects.toThrow('/no/such/browser');
  expect(onInstalling).not.toHaveBeenCalled();
});
