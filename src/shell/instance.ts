// One application for each user-data folder: a later start hands its command line to the running one and ends.
import { randomUUID } from 'node:crypto';
import { accessSync, constants, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { APPLICATION_NAME } from '@zorvanta/shared/settings';
import { ShellError } from './shell.ts';

export interface InstanceOptions {
  userData: string;
  /** What this start was asked to do, for the application that runs already. */
  commandLine: readonly string[];
  /** Receives the command line of each later start. */
  onLaterStart(commandLine: string[]): void;
}

export interface Instance {
  /** From now on, later starts wait for the end of this process and then take its place. */
  retire(): void;
}

/** Longer than an orderly end of the application takes. */
const PATIENCE_MS = 15_000;

/** No start of ours takes longer to say what it wants, or has more to say. */
const MESSAGE_LIMIT_MS = 5000;
const MESSAGE_LIMIT = 2_000_000;

const ACCEPTED = 'accepted';

/** Gives nothing when the application runs already; it has then received the command line. */
export async function claimInstance(
  options: InstanceOptions,
  platform: string = process.platform,
): Promise<Instance | undefined> {
  const { userData, commandLine, onLaterStart } = options;
  openFolder(userData);
  let retired = false;
  const server = createServer(async socket => {
    // Whoever asks may vanish at any moment.
    socket.on('error', () => {});
    const received = await receiveCommandLine(socket);
    if (!received) {
      socket.destroy();
    } else if (!retired) {
      socket.end(ACCEPTED);
      onLaterStart(received);
    }
    // Else the question stays open, and the end of this process answers it.
  });
  const instance = {
    retire() {
      retired = true;
    },
  };
  try {
    const place = platform === 'win32' ? new PipePlace(userData) : new SocketPlace(userData);
    return (await takePlace(place, server, commandLine)) ? instance : undefined;
  } catch (error) {
    if (error instanceof ShellError) throw error;
    // The path may be too long for a socket, or the disk may know none. Chromium still refuses a second window.
    console.warn('[shell] Later starts cannot reach this one:', (error as Error).message);
    return instance;
  }
}

/** Else Chromium would be the first to fail, with the words that it has for a second window. */
function openFolder(userData: string): void {
  try {
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    accessSync(userData, constants.W_OK);
  } catch (error) {
    throw cannotWrite(userData, error);
  }
}

export function cannotWrite(place: string, error: unknown): ShellError {
  return new ShellError(
    `${APPLICATION_NAME} keeps your work in ${place} and cannot write there (${codeOf(error)}). Give yourself the right to, then start again.`,
  );
}

/** Where later starts look for the running application. */
interface Place {
  /** False when somebody else has it. */
  take(server: Server): Promise<boolean>;
  /** The address of whoever has it; nothing when it has just become free. */
  holder(): string | undefined;
  /** Clears away what a killed holder has left. */
  clear(holder: string): void;
  /** Takes back an attempt that came too late. */
  leave(server: Server): void;
}

/** False when the running application has accepted the command line. */
async function takePlace(place: Place, server: Server, commandLine: readonly string[]): Promise<boolean> {
  for (const begun = Date.now(); Date.now() - begun < PATIENCE_MS; ) {
    if (await place.take(server)) return true;
    const holder = place.holder();
    if (!holder) continue;
    const answer = await handOver(holder, commandLine);
    if (answer === 'accepted') {
      place.leave(server);
      return false;
    }
    if (answer === 'dead') place.clear(holder);
    else await pause(20);
  }
  place.leave(server);
  throw new ShellError(`${APPLICATION_NAME} is running already, but does not answer.`);
}

/**
 * Each start listens in a folder of its own and then tries to move that folder to the one place. The system refuses
 * while another socket lies there, so of two starts at the same moment only one succeeds. A socket that refuses
 * connections belongs to a process that was killed; its name is never used again, so deleting it hits no live one.
 */
class SocketPlace implements Place {
  readonly #shared: string;
  readonly #own: string;
  readonly #name: string;
  #listening?: Promise<void>;

  constructor(userData: string) {
    this.#shared = join(userData, 'Instance');
    // Open to this user only, and so is the socket in it.
    this.#own = mkdtempSync(join(userData, 'Start-'));
    this.#name = this.#own.slice(-6);
  }

  async take(server: Server): Promise<boolean> {
    this.#listening ??= listen(server, join(this.#own, this.#name));
    await this.#listening;
    try {
      renameSync(this.#own, this.#shared);
      // The next start then need not find out that nobody listens any more.
      process.once('exit', () => this.clear(join(this.#shared, this.#name)));
      return true;
    } catch (error) {
      if (['EEXIST', 'ENOTEMPTY'].includes(codeOf(error))) return false;
      throw error;
    }
  }

  holder(): string | undefined {
    const [name] = readdirSync(this.#shared);
    return name && join(this.#shared, name);
  }

  clear(holder: string): void {
    rmSync(holder, { force: true });
  }

  leave(server: Server): void {
    server.close();
    rmSync(this.#own, { recursive: true, force: true });
  }
}

/** Windows lets only one process open a pipe for listening, and removes the pipe with the process. */
class PipePlace implements Place {
  readonly #pipe: string;

  constructor(userData: string) {
    this.#pipe = `\\\\.\\pipe\\${APPLICATION_NAME}-${secretName(userData)}`;
  }

  async take(server: Server): Promise<boolean> {
    try {
      await listen(server, this.#pipe);
      return true;
    } catch (error) {
      if (codeOf(error) === 'EADDRINUSE') return false;
      throw error;
    }
  }

  holder(): string {
    return this.#pipe;
  }

  clear(): void {}

  leave(): void {}
}

/** Whoever else uses the machine sees all pipes by name, and could be there first if the name were known beforehand. */
function secretName(userData: string): string {
  const shared = join(userData, 'Pipe');
  const own = mkdtempSync(join(userData, 'Start-'));
  mkdirSync(join(own, randomUUID()));
  try {
    // Of two first starts at the same moment, only one succeeds.
    renameSync(own, shared);
  } catch {
    rmSync(own, { recursive: true, force: true });
  }
  return readdirSync(shared)[0]!;
}

function listen(server: Server, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, () => {
      server.off('error', reject);
      resolve();
    });
  });
}

/** "silent": somebody is there, but ended the conversation without an answer. */
function handOver(address: string, commandLine: readonly string[]): Promise<'accepted' | 'dead' | 'silent'> {
  return new Promise(resolve => {
    let answer = '';
    const socket = connect(address);
    socket.setEncoding('utf8');
    socket.setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.on('data', piece => {
      answer += piece;
      if (answer === ACCEPTED) socket.destroy();
    });
    socket.on('error', error => {
      if (['ECONNREFUSED', 'ENOTSOCK', 'ENOENT'].includes(codeOf(error))) resolve('dead');
    });
    socket.on('close', () => resolve(answer === ACCEPTED ? 'accepted' : 'silent'));
    // A line break ends the message: Windows cannot end one half of a connection and keep the other.
    socket.write(`${JSON.stringify(commandLine)}\n`);
  });
}

/** Gives nothing for a message that no start of ours would send. */
function receiveCommandLine(socket: Socket): Promise<string[] | undefined> {
  return new Promise(resolve => {
    let message = '';
    const tooLate = setTimeout(resolve, MESSAGE_LIMIT_MS);
    socket.setEncoding('utf8');
    socket.on('data', (piece: string) => {
      message += piece;
      if (piece.includes('\n')) resolve(parseCommandLine(message));
      else if (message.length > MESSAGE_LIMIT) resolve(undefined);
    });
    socket.on('close', () => {
      clearTimeout(tooLate);
      resolve(undefined);
    });
  });
}

function parseCommandLine(message: string): string[] | undefined {
  try {
    const parsed: unknown = JSON.parse(message);
    return Array.isArray(parsed) && parsed.every(part => typeof part === 'string') ? parsed : undefined;
  } catch {
    return undefined;
  }
}

function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? '';
}
