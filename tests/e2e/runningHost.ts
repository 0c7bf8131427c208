// Starts the whole application as a user does on a machine without a display.
import { type ChildProcess, spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { connect, pageOf, removeUserData, temporaryUserData } from './openedWindow.ts';

const hostScript = fileURLToPath(new URL('../../src/main/main.ts', import.meta.url));

export interface HostProcess {
  process: ChildProcess;
  /** Resolves with the exit code, or null after a signal. */
  ended: Promise<number | null>;
  /** What it has printed so far. */
  output(): string;
}

export interface RunningHost extends HostProcess {
  userData: string;
  page: Page;
}

export async function startHost(): Promise<RunningHost> {
  const userData = await temporaryUserData();
  onTestFinished(() => removeUserData(userData));
  const host = launchHost(userData);
  return { ...host, userData, page: await pageOf(await connect(userData)) };
}

/** Does not wait for a window: a second start opens none. */
export function launchHost(userData: string, ...parameters: string[]): HostProcess {
  const host = spawn(process.execPath, [hostScript, ...parameters], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: {
      ...process.env,
      DISPLAY: '',
      WAYLAND_DISPLAY: '',
      HOST_CDP_PORT: '0',
      ZORVANTA_TEST_USER_DATA: userData,
    },
  });
  let output = '';
  host.stdout.setEncoding('utf8').on('data', piece => (output += piece));
  const ended = new Promise<number | null>(resolve => host.on('exit', resolve));
  onTestFinished(async () => {
    host.kill('SIGKILL');
    await ended;
  });
  return { process: host, ended, output: () => output };
}
