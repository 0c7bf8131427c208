/*
 * Sets up a temporary Android SDK folder with a link to the machine's adb and a script in place of
 * the emulator. The script passes its arguments to emulator.mjs along with the port of a local
 * server, which answers from the devices in `devices`. That server must listen before the script
 * is written, because its port is part of the text. Child processes need `environment` to reach
 * these tools, and close() takes everything down again.
 */
import { execFile, spawnSync } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, symlink, writeFile } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

/** What an `emulator` command can start. */
export interface VirtualDevice {
  readonly avdName: string;
  readonly running: boolean;
  start(): Promise<void>;
  /**
   * Also called after the device has stopped by itself, because the closing socket triggers it.
   */
  quit(): Promise<void>;
  /** Resolves when it no longer runs. */
  stopped(): Promise<void>;
}

/** Android's tools on the tester's machine: the real adb with a server of its own, and an emulator that is ours. */
export class Tools {
  readonly devices = new Set<VirtualDevice>();
  readonly environment: Record<string, string>;
  readonly adbPort: number;
  readonly #folder: string;
  readonly #adb: string;
  readonly #starter: Server;

  private constructor(folder: string, adbPort: number, starter: Server) {
    this.#folder = folder;
    this.#adb = join(folder, 'platform-tools', 'adb');
    this.#starter = starter;
    this.adbPort = adbPort;
    // The two folders come first in PATH, so `adb` and `emulator` resolve to these before any
    // others on the machine.
    this.environment = {
      ANDROID_HOME: folder,
      ANDROID_SDK_ROOT: folder,
      ANDROID_ADB_SERVER_PORT: String(adbPort),
      // It would look for emulators by itself, and find the phones of others.
      ADB_LOCAL_TRANSPORT_MAX_PORT: '5554',
      PATH: [join(folder, 'platform-tools'), join(folder, 'emulator'), process.env.PATH].join(delimiter),
    };
  }

  static async open(): Promise<Tools> {
    const adb = findAdb();
    if (!adb) throw new Error(MISSING_ADB);
    const folder = await mkdtemp(join(tmpdir(), 'stand-phone-'));
    // `tools` is assigned further down; the callback reads it only once a connection arrives.
    const starter = createServer(socket => void tools.#serveEmulator(socket));
    const port = await listen(starter);
    await Promise.all(['platform-tools', 'emulator'].map(name => mkdir(join(folder, name))));
    await symlink(adb, join(folder, 'platform-tools', 'adb'));
    const emulator = join(folder, 'emulator', 'emulator');
    const script = fileURLToPath(new URL('emulator.mjs', import.meta.url));
    // exec puts node in the shell's place, so a signal to the command reaches node itself, and
    // "$@" keeps arguments with spaces whole.
    await writeFile(emulator, `#!/bin/sh\nexec '${process.execPath}' '${script}' ${port} "$@"\n`);
    await chmod(emulator, 0o755);
    const tools = new Tools(folder, await freePort(), starter);
    // Registered before adb starts, so the folder is removed at exit even if the start fails. Exit
    // handlers cannot wait for promises, hence the synchronous calls in close.
    process.once('exit', tools.close);
    await promisify(execFile)(tools.#adb, ['start-server'], {
      env: { ...process.env, ...tools.environment },
    });
    return tools;
  }

  /** An adb server outlives whoever started it, so this must also do when the process is about to end. */
  readonly close = (): void => {
    process.off('exit', this.close);
    this.#starter.close();
    // This runs the adb linked in the folder, so it has to come before the folder is removed.
    spawnSync(this.#adb, ['kill-server'], { env: { ...process.env, ...this.environment } });
    rmSync(this.#folder, { recursive: true, force: true });
  };

  /**
   * The first chunk must hold all the command's arguments as a JSON array; the reply is plain
   * text, and ending the socket ends the exchange.
   */
  async #serveEmulator(socket: Socket): Promise<void> {
    socket.on('error', () => {});
    const [line] = await new Promise<Buffer[]>(resolve => socket.once('data', data => resolve([data])));
    const options: string[] = JSON.parse(String(line));
    const named = options[options.indexOf('-avd') + 1];
    const device = [...this.devices].find(({ avdName }) => avdName === named);
    if (options.includes('-list-avds')) {
      socket.end([...this.devices].map(({ avdName }) => `${avdName}\n`).join(''));
    } else if (!device) socket.end(`PANIC: ERROR: Unknown AVD name [${named}]\n`);
    else if (device.running)
      socket.end('ERROR: Running multiple emulators with the same AVD is not possible.\n');
    else {
      // The open socket stands for the running emulator: if the command goes away, the device
      // quits, and once the device has stopped, the socket ends. Listening before start() covers a
      // command that dies during the start.
      socket.on('close', () => void device.quit());
      await device.start();
      await device.stopped();
      socket.end();
    }
  }
}

const MISSING_ADB = "The stand's phone needs adb. On Debian: sudo apt-get install adb";

/**
 * ANDROID_HOME wins over PATH, whose folders are tried in order.
 */
function findAdb(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return [process.env.ANDROID_HOME && join(process.env.ANDROID_HOME, 'platform-tools'), ...folders]
    .map(folder => folder && join(folder, 'adb'))
    .find(path => path && existsSync(path));
}

/** For tests, which are skipped without it; says so once. */
export function hasAdb(): boolean {
  const found = findAdb() !== undefined;
  if (!found) console.warn(`Tests with a phone are skipped. ${MISSING_ADB}`);
  return found;
}

/**
 * Port 0 lets the system choose, so the number returned is the one actually bound. A failure to
 * bind rejects.
 */
export async function listen(server: Server, port = 0): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  return (server.address() as { port: number }).port;
}

/**
 * Binds a port just to learn its number, then releases it so that adb's server can take it.
 */
async function freePort(): Promise<number> {
  const server = createServer();
  const port = await listen(server);
  await new Promise(resolve => server.close(resolve));
  return port;
}
