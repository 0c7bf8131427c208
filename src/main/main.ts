// The host process. It starts the window first and loads its own parts while Chromium starts.
import { hasDisplay, startShell, userDataFolder } from '../shell/app.ts';
import { ShellError } from '../shell/shell.ts';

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

  const shell = startShell({
    userData: userDataFolder(),
    headless,
    debuggingPort: process.env.HOST_CDP_PORT,
  });
  const stopped = new Promise<void>(resolve => {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => resolve());
  });
  try {
    const { createWindow } = await import('./window.ts');
    const window = await Promise.race([createWindow(shell), stopped]);
    if (window) await Promise.race([window.closed, stopped]);
  } finally {
    await shell.end();
  }
}
