// Starts the Chromium whose application window is the product's window. It ends with the host: its debugging
// pipe breaks when the host dies, however that happens.
import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { browserEnvironment } from './browserEnvironment.ts';
import { CdpConnection } from './cdp.ts';
import { findChromium, missingChromium } from './findChromium.mjs';
import { cannotWrite } from './instance.ts';
import { prepareProfile } from './preferences.ts';
import { ShellError } from './shell.ts';

export interface ChromiumOptions {
  /** Chromium's own folder for page storage and preferences. */
  profile: string;
  headless: boolean;
  /** What the window shows until the page is there. */
  firstPage: string;
  size: { width: number; height: number };
  /** Opens a debugging port as well, for tools that look into the page; 0 lets Chromium choose one. */
  debuggingPort?: string;
}

export interface Chromium {
  connection: CdpConnection;
  /** Whether it has ever said anything: false only once it can no longer. */
  answered: Promise<boolean>;
  /** Resolves when the process is gone. */
  exited: Promise<ChromiumExit>;
  kill(): void;
}

export interface ChromiumExit {
  /** 0 after its last window was closed; null when it was killed or never ran. */
  code: number | null;
  /** The end of its error output. */
  words: string;
  /** It was ended because it had not answered. */
  silent: boolean;
}

/** A first start from a slow disk, with a virus scanner beside it, takes some seconds. */
const ANSWER_LIMIT_MS = 30_000;

/** What it says when it will never answer: a policy keeps the debugging pipe shut. */
const NEVER_ANSWERS = 'remote debugging is disallowed';

/** A crash prints a page of addresses after its reason. */
const LONGEST_WORDS = 20_000;

const FLAGS = [
  '--remote-debugging-pipe=cbor',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  // The host answers for all that the window shows, and Chromium's own questions to its maker are nobody's wish.
  '--no-proxy-server',
  '--host-resolver-rules=MAP * ~NOTFOUND',
  // That leaves its network nothing to do, and to start a process for it would hold up the window.
  '--enable-features=NetworkServiceInProcess2',
  // Else Chromium offers to translate the application for users of other languages.
  '--disable-features=Translate',
  // Agents run in the page: its timers must keep full speed while the window is hidden.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // The window is dark from the first moment, also while Chromium has only drawn its own part of it.
  '--force-dark-mode',
  // The profile keeps no passwords, and Linux and macOS would ask the user to unlock a keyring.
  '--password-store=basic',
  '--use-mock-keychain',
  // On Windows, a browser with an administrator's rights starts itself anew, and the new one lacks the debugging pipe.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // The window shows a single origin, so nothing in it needs a process of its own. The application's page takes over
  // the process of the first page, where it would wait for the start of another.
  '--disable-site-isolation-trials',
  '--renderer-process-limit=1',
  // Without this, a bar across the window calls such flags unsupported.
  '--test-type',
  // The same for the bar with which Chrome for Testing sends people to another Chrome.
  '--disable-infobars',
];

export function startChromium(options: ChromiumOptions): Chromium {
  const program = findChromium();
  if (!program) throw new ShellError(missingChromium());
  try {
    prepareProfile(options.profile);
  } catch (error) {
    throw cannotWrite(options.profile, error);
  }
  const child = spawn(program, chromiumArguments(options), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // On Linux, the empty window has the colour of the GTK theme.
    env: { ...browserEnvironment(), GTK_THEME: 'Adwaita:dark' },
  });
  const [, , , input, output] = child.stdio;
  const connection = new CdpConnection(input as Writable, output as Readable);
  const answered = connection.browser.send('Browser.getVersion').then(
    () => true,
    () => false,
  );
  return {
    connection,
    answered,
    exited: exitOf(child, answered),
    kill: () => child.kill('SIGKILL'),
  };
}

function chromiumArguments({ profile, headless, firstPage, size, debuggingPort }: ChromiumOptions): string[] {
  // Chromium refuses its sandbox to root.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  return [
    ...FLAGS,
    ...asRoot,
    ...(headless ? ['--headless'] : []),
    ...(debuggingPort ? [`--remote-debugging-port=${debuggingPort}`] : []),
    `--user-data-dir=${profile}`,
    `--window-size=${size.width},${size.height}`,
    // An "about:" address would open an ordinary browser window, and the page's own address would load before
    // anybody answers its requests.
    `--app=data:text/html;charset=utf-8,${encodeURIComponent(firstPage)}`,
  ];
}

function exitOf(child: ChildProcess, answered: Promise<boolean>): Promise<ChromiumExit> {
  let words = '';
  let waiting = true;
  let silent = false;
  const giveUp = () => {
    silent = true;
    child.kill('SIGKILL');
  };
  const patience = setTimeout(giveUp, ANSWER_LIMIT_MS);
  void answered.then(() => {
    waiting = false;
    clearTimeout(patience);
  });
  child.stderr?.on('data', data => {
    words = (words + data).slice(-LONGEST_WORDS);
    if (waiting && words.includes(NEVER_ANSWERS)) giveUp();
  });
  return new Promise(resolve => {
    child.on('error', error => resolve({ code: null, words: error.message, silent }));
    child.on('close', code => resolve({ code, words, silent }));
  });
}
