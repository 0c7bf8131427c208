import type { Page } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { describeCrash } from '../../errors/lostPage.ts';
import { withLimit } from '../limits.ts';
import { whenReadable } from '../navigation/arrival.ts';
import { askPage } from '../pageTools.ts';
import type { SessionSettings } from '../sessions/settings.ts';
import { PageDialogs, type WindowHost } from './dialogs.ts';
import { type Extension, findExtension } from './extension.ts';
import { closePage, NewWindows } from './newWindows.ts';

const TAB_NAMES = ['tab1', 'tab2'] as const;
export type TabName = (typeof TAB_NAMES)[number];

const SHOW_LIMIT_MS = 1000;
const LOAD_LIMIT_MS = 5000;

type TabState = Pick<EnvStateMetadata, 'activeTab' | 'tabCount' | 'tabUrls' | 'pendingExtensionPopup'>;

interface TabHost extends WindowHost {
  readonly settings: SessionSettings;
}

/**
 * The session's two tabs, and which of them the agent is on. An agent acts on what it has seen last, so a window that
 * opens or closes by itself counts only when `follow` is called, after the agent's next input.
 */
export class SessionTabs {
  /** The page that the agent sees. It may have closed since. */
  active: Page;
  private readonly session: TabHost;
  private readonly dialogs: PageDialogs;
  private readonly windows: NewWindows;
  private activeTab: TabName = 'tab1';
  /** Of the pages in one tab the last one shows. */
  private readonly pages: Record<TabName, Page[]>;
  private extension: Extension | undefined;
  /** Opened by the extension while the agent was on the other tab. */
  private unseenPopup: Page | undefined;

  constructor(session: TabHost) {
    const { context } = session;
    this.session = session;
    this.dialogs = new PageDialogs(session);
    this.windows = new NewWindows(context);
    this.active = context.pages()[0]!;
    this.pages = { tab1: [this.active], tab2: [] };
    for (const page of context.pages()) this.watch(page);
    context.on('page', page => this.watch(page));
  }

  /** What the agent answers to the dialogs of its next action, if it does not just accept them. */
  set dialogAnswer(answer: string | undefined) {
    this.dialogs.expect(answer);
  }

  /** Settles when the agent next cancels that a page is left. */
  whenKept(): Promise<void> {
    return this.dialogs.whenKept();
  }

  /** Moves the agent to where its action has led. Call it before anything looks at the page after an input. */
  async follow(): Promise<void> {
    this.dialogs.startTelling();
    await this.takeWindows();
    const opening = this.windows.takeOpening();
    if (opening)
      this.session.note(
        `A new tab is opening, but ${opening} has not answered yet. The tab shows when it has.`,
      );
    await this.show();
  }

  /** The page in which an address belongs: the one that the agent is on, unless an extension has a tab of its own. */
  async pageForNavigation(url: string): Promise<Page> {
    const tab = this.activeTab;
    // What has opened before must not take the agent away from the address that it asks for.
    await this.takeWindows();
    if (this.isExtensionSession) this.activeTab = this.isOfExtension(url) ? 'tab1' : 'tab2';
    else if (this.pages[tab].length > 0) this.activeTab = tab;
    const [home, ...above] = this.pages[this.activeTab];
    this.pages[this.activeTab] = [home ?? (await this.windows.openOwn())];
    above.forEach(closePage);
    await this.show();
    return this.active;
  }

  /** False when there is no such tab. */
  async switchTo(tab: TabName): Promise<boolean> {
    await this.repair();
    if (this.pages[tab].length === 0) return false;
    this.activeTab = tab;
    await this.show();
    return true;
  }

  /** False on tab 1, which always stays. */
  async closeActive(): Promise<boolean> {
    if (this.activeTab === 'tab1') return false;
    const page = this.pages.tab2.pop();
    if (page) closePage(page);
    if (this.pages.tab2.length === 0) this.activeTab = 'tab1';
    await this.repair();
    await this.show();
    return true;
  }

  /** For the model, in sessions with two tabs. */
  describe(): TabState {
    const shown = TAB_NAMES.flatMap(tab => this.pages[tab].slice(-1));
    if (shown.length < 2 && !this.isExtensionSession) return {};
    return {
      activeTab: this.activeTab,
      tabCount: shown.length,
      tabUrls: shown.map(page => page.url()),
      ...(this.unseenPopup && { pendingExtensionPopup: true }),
    };
  }

  private get isExtensionSession(): boolean {
    return this.session.settings.extensionPath !== undefined;
  }

  private isOfExtension(url: string): boolean {
    return this.extension !== undefined && url.startsWith(this.extension.root);
  }

  private watch(page: Page): void {
    page.on('close', () => this.forget(page));
    page.on('crash', () => {
      this.session.note(describeCrash(page.url()));
      this.forget(page);
      closePage(page);
    });
  }

  private forget(page: Page): void {
    for (const tab of TAB_NAMES) this.pages[tab] = this.pages[tab].filter(each => each !== page);
    if (this.unseenPopup === page) this.unseenPopup = undefined;
  }

  /** There is always a tab 1. In an ordinary session the page of tab 2 takes the place of one that has gone. */
  private async repair(): Promise<void> {
    const { pages } = this;
    if (pages.tab1.length === 0 && !this.isExtensionSession) pages.tab1 = pages.tab2.splice(0);
    if (pages.tab1.length === 0) {
      this.session.note('The page has closed. An empty one took its place.');
      pages.tab1 = [await this.windows.openOwn()];
    }
    if (pages.tab2.length === 0 && this.activeTab === 'tab2') {
      this.session.note('The tab that was open is gone. This is the one that is left.');
      this.activeTab = 'tab1';
    }
    if (this.isExtensionSession) await this.showExtension(pages.tab1[0]!);
  }

  private async showExtension(page: Page): Promise<void> {
    if (page.url() !== 'about:blank') return;
    const { context, settings } = this.session;
    try {
      this.extension ??= await findExtension(context, settings.extensionPath!);
      const { startPage } = this.extension;
      if (startPage) await page.goto(startPage, { waitUntil: 'domcontentloaded', timeout: LOAD_LIMIT_MS });
    } catch (error) {
      const [reason] = (error as Error).message.split('\n');
      this.session.note(`The extension's own page could not be opened: ${reason}`);
    }
  }

  private async takeWindows(): Promise<void> {
    await this.repair();
    for (const page of this.windows.take()) await this.add(page);
  }

  private async add(page: Page): Promise<void> {
    const isOfExtension = this.isOfExtension(page.url());
    const tab = isOfExtension ? 'tab1' : 'tab2';
    // The extension, and the site it is tried on, come back when a window that they have opened closes.
    const stays = this.isExtensionSession ? this.pages[tab].slice(0, 1) : [];
    const replaced = this.pages[tab].slice(stays.length);
    this.pages[tab] = [...stays, page];
    replaced.forEach(closePage);
    await this.adoptLayout(page);
    if (isOfExtension && this.activeTab === 'tab2') this.unseenPopup = page;
    else this.activeTab = tab;
  }

  /** A new window begins with the session's first layout, whatever the agent has chosen since. */
  private async adoptLayout(page: Page): Promise<void> {
    const { screenWidth, screenHeight } = this.session.settings;
    const chosen = this.pages.tab1[0]?.viewportSize();
    const own = page.viewportSize();
    // A page may have asked for a size of its own.
    const hasFirstLayout = own?.width === screenWidth && own.height === screenHeight;
    if (!chosen || !hasFirstLayout || (chosen.width === own.width && chosen.height === own.height)) return;
    await withLimit('layout', SHOW_LIMIT_MS, page.setViewportSize(chosen)).catch(() => {}); // It is shown as it is.
  }

  private async show(): Promise<void> {
    const page = this.pages[this.activeTab].at(-1)!;
    if (page === this.active) return;
    const left = this.active;
    this.active = page;
    if (page === this.unseenPopup) this.unseenPopup = undefined;
    // A page that is busy is shown as it is.
    const timeout = LOAD_LIMIT_MS;
    await whenReadable(page, timeout).catch(() => {});
    await withLimit('tab', SHOW_LIMIT_MS, page.bringToFront()).catch(() => {});
    const behind = isSmaller(page, left) ? 'behind' : 'hidden';
    const tell = (each: Page) =>
      withLimit('tab', SHOW_LIMIT_MS, askPage(each, 'showTab', each === page ? 'front' : behind));
    await Promise.allSettled([left, page].filter(each => !each.isClosed()).map(tell));
  }
}

/** Around a window that asked for a size of its own, people go on seeing the page that opened it. */
function isSmaller(window: Page, page: Page): boolean {
  const [own, whole] = [window.viewportSize(), page.viewportSize()];
  return own !== null && whole !== null && own.width * own.height < whole.width * whole.height;
}
