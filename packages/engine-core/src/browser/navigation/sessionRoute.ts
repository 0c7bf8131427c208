import type { SessionNotice } from '../../contracts/browserService.ts';

/** Where the session has been, and what it learned about the origins on its way. */
export class SessionRoute {
  readonly notices: SessionNotice[] = [];
}
