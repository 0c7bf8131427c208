import type { BrowserSession } from '../sessions/session.ts';

/** Opens the session's start address, right after its browser context was made. */
export async function openStartPage(session: BrowserSession): Promise<void> {
  const { initialUrl } = session.config;
  if (initialUrl && initialUrl !== 'about:blank') await session.page.goto(initialUrl);
}
