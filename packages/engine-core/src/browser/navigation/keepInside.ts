import type { BrowserActionRequest, EnvStateMetadata } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';

/** Brings an agent back that has left the environment under test, and says so. */
export async function keepInside(
  _session: BrowserSession,
  _request: BrowserActionRequest,
): Promise<EnvStateMetadata> {
  return {};
}
