import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';

/** The answer instead of a navigation that the session's scope does not allow, or nothing. */
export function refuseOutsideScope(
  _session: BrowserSession,
  _targetUrl: string,
  _origin: 'typed' | 'link on the page',
): EnvStateMetadata | undefined {
  return undefined;
}
