import { type ChildProcess, spawn } from 'node:child_process';
import { connect } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import type { RealIosDevice, WdaStatus } from '@zorvanta/shared/records';
import { runTool, ToolError } from './runTool.ts';
import { resolveMobilecliPath } from './serverProcess.ts';

const IOS_TUNNEL_PORT = 60105;
/** Of WebDriverAgent, which drives an iPhone from the inside; the same here and there. */
const WDA_PORT = 8100;
const FORWARD_LIMIT_MS = 10_000;
/** Of a long list it takes its time. */
const READ_LIMIT_MS = 30_000;

/** The device server looks for WebDriverAgent on one port only, so one iPhone at a time can be driven. */
interface PortForward {
  udid: string;
  process: ChildProcess;
  ended: Promise<unknown>;
}

/** iPhones and iPads on a cable. */
export class IosDeviceService {
  #forward?: PortForward;
  readonly #driven = new Set<string>();

  async checkGoIosInstalled(signal?: AbortSignal): Promise<boolean> {
    try {
      const { stdout } = await runTool('ios', ['version'], { limitMs: 5000, signal });
      return Boolean(JSON.parse(String(stdout)).version);
    } catch {
      return false;
    }
  }

  checkTunnelRunning(): Promise<boolean> {
    return listensOn(IOS_TUNNEL_PORT, 3000);
  }

  /** Before each call for an iPhone, as another session may have turned to another one. Simulators need nothing. */
  async directCallsTo(udid: string): Promise<void> {
    if (this.#driven.has(udid)) await this.startPortForward(udid);
  }

  async startPortForward(udid: string): Promise<void> {
    this.#driven.add(udid);
    if (this.#forward?.udid === udid) return;
    // Otherwise the iPhone before this one would go on being driven.
    await this.endPortForward();
    // Somebody else's way to the phone.
    if (await listensOn(WDA_PORT, 2000)) return;
    const process = spawn('ios', ['forward', `${WDA_PORT}`, `${WDA_PORT}`, '--udid', udid], {
      stdio: 'ignore',
      windowsHide: true,
    });
    const ended = new Promise(resolve => process.on('exit', resolve).on('error', resolve));
    const forward = { udid, process, ended };
    this.#forward = forward;
    ended.then(() => {
      if (this.#forward === forward) this.#forward = undefined;
    });
    const limit = Date.now() + FORWARD_LIMIT_MS;
    while (this.#forward === forward && Date.now() < limit && !(await listensOn(WDA_PORT, 2000))) {
      await pause(50);
    }
  }

  async endPortForward(): Promise<void> {
    const forward = this.#forward;
    forward?.process.kill();
    await forward?.ended;
  }

  async listRealDevices(signal?: AbortSignal): Promise<RealIosDevice[]> {
    try {
      const { devices = [] } = await this.#ask(
        ['devices', '--platform', 'ios', '--type', 'real'],
        10_000,
        signal,
      );
      return devices.map(({ id = '', name = 'Unknown', version = '', type = 'real' }) => ({
        udid: id,
        name,
        osVersion: version,
        connectionType: type,
      }));
    } catch (error) {
      console.warn('[IosDeviceService] Failed to list devices:', (error as Error).message);
      return [];
    }
  }

  async checkWdaStatus(udid: string, signal?: AbortSignal): Promise<WdaStatus> {
    try {
      const limit = AbortSignal.timeout(5000);
      const answer = await fetch(`http://127.0.0.1:${WDA_PORT}/status`, { signal: limit });
      if (answer.status === 200 && (await answer.json()).value?.ready === true) {
        return { running: true, installed: true };
      }
    } catch {
      // Whether it is installed, the phone itself can tell.
    }
    const apps = await this.#run(['apps', 'list', '--device', udid], 15_000, signal).catch(() => '');
    return { running: false, installed: String(apps).toLowerCase().includes('webdriveragent') };
  }

  /** Whether it is driven through a port of this machine, which leads to one iPhone at a time. Simulators are not. */
  isDriven(udid: string): boolean {
    return this.#driven.has(udid);
  }

  /** What WebDriverAgent says. Only in turn with all other calls to iPhones. */
  async askDriver<Value>(udid: string, path: string, signal?: AbortSignal): Promise<Value | null> {
    await this.startPortForward(udid);
    const limit = AbortSignal.any([AbortSignal.timeout(READ_LIMIT_MS), ...(signal ? [signal] : [])]);
    const answer = await fetch(`http://127.0.0.1:${WDA_PORT}${path}`, { signal: limit });
    return (await answer.json()).value;
  }

  async getForegroundApp(udid: string, signal?: AbortSignal): Promise<string> {
    const { packageName = '' } = await this.#ask(['apps', 'foreground', '--device', udid], 10_000, signal);
    return packageName;
  }

  /** A PNG in Base64. */
  async takeScreenshot(udid: string, signal?: AbortSignal): Promise<string> {
    const picture = await this.#run(['screenshot', '--device', udid, '-o', '-'], 5000, signal);
    return picture.toString('base64');
  }

  async #ask(parameters: string[], limitMs: number, signal?: AbortSignal): Promise<CliData> {
    const output = await this.#run(parameters, limitMs, signal);
    return JSON.parse(String(output)).data ?? {};
  }

  async #run(parameters: string[], limitMs: number, signal?: AbortSignal): Promise<Buffer> {
    try {
      return (await runTool(resolveMobilecliPath(), parameters, { limitMs, signal })).stdout;
    } catch (error) {
      if (error instanceof ToolError && error.isMissing) throw new Error('mobilecli binary not found');
      throw error;
    }
  }
}

interface CliData {
  devices?: { id?: string; name?: string; version?: string; type?: string }[];
  packageName?: string;
}

function listensOn(port: number, limitMs: number): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect({ host: '127.0.0.1', port, timeout: limitMs });
    const finish = (isListening: boolean) => () => {
      socket.destroy();
      resolve(isListening);
    };
    socket.on('connect', finish(true)).on('timeout', finish(false)).on('error', finish(false));
  });
}
