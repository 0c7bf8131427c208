import { createRequire } from 'node:module';

/** More than any page has under way at once. */
const MOST_RECORDS = 3_000;

interface DriverBundle {
  server?: { setMaxDispatchersForTest?: (most: number) => void };
}

/**
 * The driver remembers the last 10,000 requests and as many answers, with headers and bodies sent: up to 200 MB that
 * nobody reads. It offers no option for it, only this switch of its own tests.
 */
export function limitDriverMemory(): void {
  const bundle = createRequire(import.meta.url)('playwright-core/lib/coreBundle') as DriverBundle;
  bundle.server?.setMaxDispatchersForTest?.(MOST_RECORDS);
}
