// The host process: the order in which the application starts and ends. The window comes first: whatever Chromium can
// do without is loaded while it starts.
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { APPLICATION_NAME } from '@zorvanta/shared/settings';
import { hasDisplay, startCommand, startShell, userDataFolder } from '../shell/app.ts';
import { claimInstance } from '../shell/instance.ts';
import { registerScheme } from '../shell/scheme.ts';
import { type Shell, ShellError, type ShellWindow, WindowClosedError } from '../shell/shell.ts';
import { initSentry, installErrorGuards } from './crashReports.ts';
import { findDeepLink, handleDeepLink } from './deepLinks.ts';
import type { HostServices } from './hostServices.ts';
import { followSystemProxy } from './network.ts';
import { shellPathFixed } from './shellPath.ts';

/** Quitting is not held back for a browser that does not end. */
const END_LIMIT_MS = 3000;

interface OpenedWindow {
  window: ShellWindow;
  services: HostServices;
}

/** Ends the process with the application. `preparePage` runs while Chromium starts, and may build the page. */
export async function runApplication(preparePage: () => Promise<void> = async () => {}): Promise<never> {
  try {
    loadEnvironmentFile();
    initSentry();
    installErrorGuards();
    await run(preparePage);
    process.exit(0);
  } catch (error) {
    if (error instanceof WindowClosedError) process.exit(0);
    console.error(error instanceof ShellError ? error.message : error);
    process.exit(1);
  }
}

/** Settings of a development tree; variables that are set already keep their values. */
function loadEnvironmentFile(): void {
  try {
    process.loadEnvFile(fileURLToPath(new URL('../../.env', import.meta.url)));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

async function run(preparePage: () => Promise<void>): Promise<void> {
  const userData = userDataFolder();
  const ownCommandLine = process.argv.slice(2);
  let opened: OpenedWindow | undefined;
  /** What came before there was a window to show it. */
  const early = [ownCommandLine];
  const instance = await claimInstance({
    userData,
    commandLine: ownCommandLine,
    onLaterStart: commandLine => {
      if (opened) welcomeLaterStart(opened, commandLine).catch(logFailure('Cannot answer a second start'));
      else early.push(commandLine);
    },
  });
  if (!instance) {
    console.log(`${APPLICATION_NAME} is running already: its window comes to the front.`);
    return;
  }

  const headless = !hasDisplay();
  if (headless) console.log('There is no display: the window runs headless, where nobody sees it.');
  const shell = startShell({ userData, headless, debuggingPort: process.env.HOST_CDP_PORT });
  const stopped = stopSignal();
  try {
    opened = await Promise.race([openWindow(shell, userData, preparePage), stopped]);
    if (!opened) return;
    completeStart(opened.services);
    for (const commandLine of early) {
      followLinkIn(commandLine, opened.services).catch(logFailure('Cannot follow the link of this start'));
    }
    await Promise.race([opened.window.closed, stopped]);
  } finally {
    instance.retire();
    // Agents that lose their browser while the page still lives would tell it as a failure of their own.
    await shell.end();
    if (opened) await endServices(opened.services);
  }
}

async function openWindow(
  shell: Shell,
  userData: string,
  preparePage: () => Promise<void>,
): Promise<OpenedWindow> {
  await preparePage();
  await followSystemProxy();
  const { createWindow } = await import('./window.ts');
  return createWindow(shell, userData);
}

/** Repeated signals change nothing: Ctrl+C reaches the host twice, from the terminal and from npm. */
function stopSignal(): Promise<undefined> {
  return new Promise(resolve => {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => resolve(undefined));
  });
}

/** What the window does not need to open. No part waits for another, and none that fails ends the host. */
function completeStart({ auth, attachments, images, videos, updater }: HostServices): void {
  shellPathFixed().catch(logFailure('Cannot read the search path'));
  images.initialize().catch(logFailure('Cannot tidy the images'));
  videos.initialize().catch(logFailure('Cannot tidy the videos'));
  attachments.deleteOldUploads().catch(logFailure('Cannot tidy the uploads'));
  updater.startAutoUpdateCheck().catch(logFailure('Cannot look for updates'));
  // A test must not change which program opens the user's links.
  if (auth.getWebApiUrl() && !process.env.ZORVANTA_TEST_USER_DATA) {
    registerScheme(startCommand()).catch(logFailure('Cannot register for links'));
  }
}

async function welcomeLaterStart({ window, services }: OpenedWindow, commandLine: string[]): Promise<void> {
  await window.focus();
  await followLinkIn(commandLine, services);
}

async function followLinkIn(commandLine: string[], services: HostServices): Promise<void> {
  const link = findDeepLink(commandLine);
  if (link) await handleDeepLink(link, services);
}

async function endServices(services: HostServices): Promise<void> {
  const ended = services.end().catch(logFailure('Cleanup error during quit'));
  await Promise.race([ended, pause(END_LIMIT_MS)]);
}

function logFailure(what: string): (error: unknown) => void {
  return error => console.error(`[main] ${what}:`, error);
}
