// The program that drives phones, as a process of ours: where it lies, what it is told, and how it ends.
import { type ChildProcess, spawn } from 'node:child_process';
import { createRequire } from 'node:module';
import { basename, delimiter, dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { findAndroidTool } from './androidTools.ts';

const installed = createRequire(import.meta.url);

export const SERVER_SCRIPT = installed.resolve('@mobilenext/mobile-mcp/lib/index.js');

/** The command-line tool by which the server drives iOS simulators, and we iPhones. Tests name another one. */
export function resolveMobilecliPath(): string {
  if (process.env.ZORVANTA_MOBILECLI) return process.env.ZORVANTA_MOBILECLI;
  const system = process.platform === 'win32' ? 'windows' : process.platform;
  const chip = process.arch === 'arm64' ? 'arm64' : 'amd64';
  const program = `mobilecli-${system}-${chip}${system === 'windows' ? '.exe' : ''}`;
  return join(dirname(installed.resolve('mobilecli/package.json')), 'bin', program);
}

/** The server must use the same adb as we do: two versions would end each other's servers. */
export function serverEnvironment(adb = findAndroidTool('adb')): NodeJS.ProcessEnv {
  const folder = adb && dirname(adb);
  const kit = folder && basename(folder) === 'platform-tools' ? dirname(folder) : undefined;
  return {
    ...process.env,
    PATH: [folder, process.env.PATH].filter(Boolean).join(delimiter),
    ANDROID_HOME: kit,
    MOBILECLI_PATH: resolveMobilecliPath(),
    // Otherwise emulators go by other names, and package names reach the phone's shell unchecked.
    MOBILEMCP_LEGACY_ROBOT: '1',
    // Links into apps, such as "shop://cart", are tested like all else.
    MOBILEMCP_ALLOW_UNSAFE_URLS: '1',
    // It would report every call to its maker,
    MOBILEMCP_DISABLE_TELEMETRY: '1',
    // and write down what is typed.
    LOG_FILE: undefined,
  };
}

/** Speaks to the server by its input and output, a line for each message. */
export class ServerProcess implements Transport {
  onmessage?: (message: JSONRPCMessage) => void;
  onclose?: () => void;
  onerror?: (error: Error) => void;
  #child?: ChildProcess;
  readonly #script: string;

  constructor(script: string) {
    this.#script = script;
  }

  async start(): Promise<void> {
    const child = spawn(process.execPath, [this.#script], {
      env: serverEnvironment(),
      // Its errors quote what is typed.
      stdio: ['pipe', 'pipe', 'ignore'],
      // A group of its own, so that what it has started ends with it.
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    this.#child = child;
    child.stdin.on('error', () => {});
    child.on('exit', () => this.onclose?.());
    createInterface({ input: child.stdout }).on('line', line => this.#read(line));
    await new Promise((resolve, reject) => {
      child.on('spawn', resolve);
      child.on('error', reject);
    });
  }

  #read(line: string): void {
    try {
      this.onmessage?.(JSON.parse(line));
    } catch (error) {
      // The answer that somebody waits for may have been in it.
      this.onerror?.(error as Error);
      void this.close();
    }
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.#child?.stdin?.write(`${JSON.stringify(message)}\n`);
  }

  /** At once: it may wait for a phone that does not answer. */
  async close(): Promise<void> {
    const child = this.#child;
    if (!child?.pid || child.exitCode !== null || child.signalCode) return;
    const ended = new Promise(resolve => child.once('exit', resolve));
    try {
      if (process.platform === 'win32') child.kill('SIGKILL');
      else process.kill(-child.pid, 'SIGKILL');
    } catch {
      // It has ended this very moment.
    }
    await ended;
  }
}
