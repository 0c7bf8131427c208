const CHECK_INTERVAL_MS = 300_000;
/** As `vite.config.ts` names it. */
export const MAIN_SCRIPT = /\/assets\/index-[\w-]+\.js/;

const loadedBuildScriptPath = (): string | undefined =>
  [...document.scripts].map(({ src }) => MAIN_SCRIPT.exec(src)?.[0]).find(Boolean);

/** Whether the web service has published another build of the page since this one was loaded. */
export async function isNewBuildAvailable(loaded = loadedBuildScriptPath()): Promise<boolean> {
  if (!loaded || !location.protocol.startsWith('http')) return false;
  try {
    const response = await fetch(`${location.origin}/?_vc=${Date.now()}`, {
      cache: 'no-store',
      headers: { 'cache-control': 'no-cache' },
    });
    const served = response.ok ? MAIN_SCRIPT.exec(await response.text())?.[0] : undefined;
    return served !== undefined && served !== loaded;
  } catch {
    return false;
  }
}

/** Calls once, and gives a function that ends the watching. */
export function watchForNewBuild(onNewBuild: () => void): () => void {
  const timer = setInterval(async () => {
    if (!(await isNewBuildAvailable())) return;
    clearInterval(timer);
    onNewBuild();
  }, CHECK_INTERVAL_MS);
  return () => clearInterval(timer);
}

/** The screen that the user has opened comes first. */
const FIRST_SCREEN_MS = 5000;

/**
 * Loads whatever screens and dialogs are made of, before anybody opens them: by then the network may be away, or the web
 * service may have put another build in the place of this one.
 */
export async function loadWholeBuild(): Promise<void> {
  await new Promise(resolve => setTimeout(resolve, FIRST_SCREEN_MS));
  const response = await fetch('./files.json').catch(() => undefined);
  const names: string[] = response?.ok ? await response.json().catch(() => []) : [];
  for (const name of names) {
    const link = document.createElement('link');
    link.rel = name.endsWith('.css') ? 'stylesheet' : 'modulepreload';
    link.crossOrigin = '';
    link.fetchPriority = 'low';
    link.href = `./${name}`;
    document.head.append(link);
  }
}
