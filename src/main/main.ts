// The host process. It starts the window first and loads its own parts while Chromium starts.
import { setTimeout as pause } from 'node:timers/promises';
import { hasDisplay, startShell, userDataFolder } from '../shell/app.ts';
import { ShellError } from '../shell/shell.ts';

/** Quitting is not held back for a browser that does not end. */
const END_LIMIT_MS = 3000;

try {
  await run();
  process.exit(0);
} catch (error) {
  console.error(error instanceof ShellError ? error.message : error);
  process.exit(1);
}

async function run(): Promise<void> {
  const headless = !hasDisplay();
  if (headless) console.log('There is no display: the window runs headless, where nobody sees it.');

  const userData = userDataFolder();
  const shell = startShell({
    userData,
    headless,
    debuggingPort: process.env.HOST_CDP_PORT,
  });
  const stopped = new Promise<void>(resolve => {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => resolve());
  });
  try {
    const { createWindow } = await import('./window.ts');
    const opened = await Promise.race([createWindow(shell, userData), stopped]);
    if (!opened) return;
    const { window, services } = opened;
    // Ready before the first agent asks for it, and out of the way of the window's start.
    services.loadBrowser().catch(error => console.error('[main] Cannot load the browser service:', error));
    await Promise.race([window.closed, stopped]);
    await Promise.race([services.end(), pause(END_LIMIT_MS)]);
  } finally {
    await shell.end();
  }
}
