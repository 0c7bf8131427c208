// The life of the application as the desktop sees it: where its data lies, how it starts, how it ends.
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { APPLICATION_NAME } from '@zorvanta/shared/settings';
import { type Chromium, startChromium } from './chromium.ts';
import type { Shell } from './shell.ts';

const SIZE = { width: 1200, height: 800 };

/**
 * What the window shows before the page paints: the page's own background, so that nothing flashes. Only where the page has
 * to be built first is there time for the words.
 */
const FIRST_PAGE = `<title>${APPLICATION_NAME}</title>
<style>
  body { display: grid; height: 90vh; place-content: center; background: #0C0C0E; color: #A1A1AA; font: 14px system-ui }
  p { animation: appear 0s 1s both }
  @keyframes appear { from { display: none } }
</style>
<p>Getting ready…`;

const END_LIMIT_MS = 3000;

/** There is no installer yet: every run comes from a development tree. */
export const PACKAGED: boolean = false;

export interface ShellOptions {
  userData: string;
  /** For machines without a display: the window exists, but nobody sees it. */
  headless: boolean;
  /** Opens a debugging port into the window; 0 lets Chromium choose one. Any local program can then read the page. */
  debuggingPort?: string;
}

/** The per-user folder of this system, unless the environment names another. */
export function userDataFolder(environment = process.env, platform: string = process.platform): string {
  if (environment.ZORVANTA_TEST_USER_DATA) return environment.ZORVANTA_TEST_USER_DATA;
  const home = homedir();
  const base = {
    darwin: join(home, 'Library', 'Application Support'),
    win32: environment.APPDATA || join(home, 'AppData', 'Roaming'),
  }[platform];
  return join(base ?? (environment.XDG_CONFIG_HOME || join(home, '.config')), APPLICATION_NAME);
}

/** Only Linux tells by itself whether there is one. An empty DISPLAY asks every system to do without. */
export function hasDisplay(
  { DISPLAY, WAYLAND_DISPLAY }: NodeJS.ProcessEnv = process.env,
  platform: string = process.platform,
): boolean {
  return platform === 'linux' ? Boolean(DISPLAY || WAYLAND_DISPLAY) : DISPLAY !== '';
}

/** What the system must run to start this same application. */
export function startCommand(): string[] {
  return [process.execPath, resolve(process.argv[1])];
}

/** Starts Chromium at once, so that its window appears while the host still loads its own parts. */
export function startShell(
  { userData, headless, debuggingPort }: ShellOptions,
  platform: string = process.platform,
): Shell {
  const profile = join(userData, 'Chromium');
  const chromium = startChromium({
    profile,
    headless,
    firstPage: FIRST_PAGE,
    size: SIZE,
    debuggingPort,
  });
  // Only now: Chromium starts sooner by the time that loading all of this takes.
  const target = import('./window.ts').then(({ claimWindow }) => claimWindow(chromium.connection));
  // Whoever opens the window hears of it.
  target.catch(() => {});
  return {
    async openWindow(options) {
      const { openWindow } = await import('./openWindow.ts');
      return openWindow({ chromium, target, userData, profile, headless, platform }, options);
    },
    end: () => end(chromium),
  };
}

async function end({ connection, exited, kill }: Chromium): Promise<void> {
  const patience = setTimeout(kill, END_LIMIT_MS);
  connection.browser.send('Browser.close').catch(() => {});
  await exited;
  clearTimeout(patience);
}
