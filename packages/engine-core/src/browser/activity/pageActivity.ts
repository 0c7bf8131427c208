import type { BrowserContext } from 'playwright-core';
import type { PageEvents } from '../../contracts/browserService.ts';

/** What the session's pages write to the console and ask of the network. */
export class PageActivity {
  constructor(_context: BrowserContext) {}

  /** Everything since the last call, for the model. */
  takeDigest(): PageEvents {
    return {};
  }
}
