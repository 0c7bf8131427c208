// Test environments sometimes turn automated browsers away. The agents' browser shows them no more than any other
// does; a challenge that appears all the same is reported, never solved.
import type { BrowserContext } from 'playwright-core';

/** Else pages can read that the browser is automated. */
export const STEALTH_LAUNCH_ARGS: readonly string[] = ['--disable-blink-features=AutomationControlled'];

/** The browser's own user agent, as it would read with a window. */
export function buildStealthUserAgent(userAgent: string): string {
  return userAgent.replace('HeadlessChrome/', 'Chrome/');
}

/** For browsers that were started without the arguments above. */
export async function applyStealthInitScript(context: BrowserContext): Promise<void> {
  await context.addInitScript(() => {
    const page = globalThis as unknown as { navigator: { webdriver?: boolean } };
    if (!page.navigator.webdriver) return;
    Object.defineProperty(Object.getPrototypeOf(page.navigator), 'webdriver', {
      configurable: true,
      enumerable: true,
      get: () => false,
    });
  });
}
