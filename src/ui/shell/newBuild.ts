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
