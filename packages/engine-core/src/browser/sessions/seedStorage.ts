import type { SeedLocalStorage } from '@zorvanta/shared-types';
import type { BrowserContext, Page } from 'playwright-core';
import type { BrowserSessionConfig } from '../../contracts/browserService.ts';

type Seeds = Pick<BrowserSessionConfig, 'seedCookies' | 'seedLocalStorage'>;
type Cookie = Parameters<BrowserContext['addCookies']>[0][number];
type Log = (msg: string, data: Record<string, unknown>) => void;

const ORIGIN_LIMIT_MS = 5_000;

/**
 * Puts a sign-in state into a new browser context. It is written once, before any page opens: a script that wrote it
 * at every page load would sign an agent in again that has signed out.
 */
export async function applySeedBrowserStorage(
  context: BrowserContext,
  { seedCookies = [], seedLocalStorage = [] }: Seeds,
  log: Log = () => {},
): Promise<void> {
  await Promise.all([
    addCookies(context, seedCookies as Cookie[], log),
    writeLocalStorage(context, seedLocalStorage, log),
  ]);
}

async function addCookies(context: BrowserContext, cookies: Cookie[], log: Log): Promise<void> {
  if (cookies.length === 0) return;
  try {
    await context.addCookies(cookies);
  } catch {
    // The driver refuses them all for the sake of one.
    for (const cookie of cookies) {
      await context
        .addCookies([cookie])
        .catch((error: Error) =>
          log('a seeded cookie was refused', { name: cookie?.name, error: error.message }),
        );
    }
  }
}

async function writeLocalStorage(
  context: BrowserContext,
  seeds: SeedLocalStorage[],
  log: Log,
): Promise<void> {
  const itemsByOrigin = new Map<string, Record<string, string>>();
  for (const { url, items } of seeds) {
    const origin = URL.parse(url)?.origin;
    if (!origin || origin === 'null') log('seeded local storage names no origin', { url });
    else itemsByOrigin.set(origin, { ...itemsByOrigin.get(origin), ...items });
  }
  if (itemsByOrigin.size === 0) return;

  // Empty pages stand in for the real ones, whose scripts would already look for the items.
  const page = await context.newPage();
  try {
    await page.route('**/*', route => route.fulfill({ contentType: 'text/html', body: '' }));
    for (const [origin, items] of itemsByOrigin) {
      await writeItems(page, origin, items).catch((error: Error) =>
        log('local storage could not be seeded', { origin, error: error.message }),
      );
    }
  } finally {
    await page.close();
  }
}

async function writeItems(page: Page, origin: string, items: Record<string, string>): Promise<void> {
  await page.goto(origin, { timeout: ORIGIN_LIMIT_MS });
  await page.evaluate(entries => {
    const { localStorage } = globalThis as unknown as { localStorage: Map<string, string> & Storage };
    for (const [name, value] of entries) localStorage.setItem(name, value);
  }, Object.entries(items));
}
