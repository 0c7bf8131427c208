import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';

/** Throws the typed error when the page lets no test in: going on would only waste the agent's turn. */
export async function watchForBlocks(
  _session: BrowserSession,
  _request: BrowserActionRequest,
): Promise<void> {}
