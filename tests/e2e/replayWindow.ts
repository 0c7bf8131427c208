// The application's own window and host, with agents that play recordings: no model is asked, no site is visited.
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { build } from 'vite';
import { onTestFinished } from 'vitest';
import { forUsers } from '../../scripts/pageBuild.ts';
import { createWindow } from '../../src/main/window.ts';
import { startShell } from '../../src/shell/app.ts';
import { connect, pageOf, removeUserData, temporaryUserData } from './openedWindow.ts';

const project = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url));

/** Built as the application's page is, around another first script. Returns the folder, which the caller removes. */
export async function buildReplayPage(): Promise<string> {
  const outDir = await mkdtemp(join(tmpdir(), 'zorvanta-replay-'));
  await forUsers(async () => {
    await build({
      configFile: project('vite.config.ts'),
      root: project('tests/stand/replay'),
      logLevel: 'error',
      build: { outDir, emptyOutDir: true },
    });
  });
  return outDir;
}

export async function openReplayWindow(pageFolder: string): Promise<Page> {
  const userData = await temporaryUserData();
  const shell = startShell({ userData, headless: true, debuggingPort: '0' });
  onTestFinished(async () => {
    await shell.end();
    await removeUserData(userData);
  });
  const { services } = await createWindow(shell, userData, pageFolder);
  onTestFinished(() => services.end());
  return pageOf(await connect(userData));
}
