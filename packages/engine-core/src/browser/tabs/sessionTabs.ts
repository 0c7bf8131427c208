import type { Page } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';

export type TabName = 'tab1' | 'tab2';

/** The session's two tabs, and which of them the agent is on. */
export class SessionTabs {
  private readonly session: BrowserSession;
  private pages: Page[] = [];
  private activeIndex = 0;

  constructor(session: BrowserSession) {
    this.session = session;
    this.pages = session.context.pages();
  }

  get active(): Page {
    const page = this.pages[this.activeIndex];
    if (!page) throw new Error(`Session ${this.session.id} has no page`);
    return page;
  }

  /** For the model, in sessions with two tabs. */
  describe(): Pick<EnvStateMetadata, 'activeTab' | 'tabCount' | 'tabUrls'> {
    if (this.pages.length < 2) return {};
    return {
      activeTab: `tab${this.activeIndex + 1}`,
      tabCount: this.pages.length,
      tabUrls: this.pages.map(page => page.url()),
    };
  }
}
