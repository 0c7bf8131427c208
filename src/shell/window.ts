// The application window: one Chromium page that shows nothing but the application.
import type { CdpConnection, CdpSession } from './cdp.ts';
import { chooseSavePath, pickFile } from './dialogs.ts';
import type { ShellWindow } from './shell.ts';
import type { Transport } from './transport.ts';

export interface WindowTarget {
  page: CdpSession;
  /** The number of the page, which is also that of its top frame. */
  id: string;
  /** Resolves when the page is gone. */
  closed: Promise<void>;
}

/**
 * Gives the window's own page. Every other window is closed before its first request, whether a page, a key of Chromium
 * or a second start with the same profile asked for it: it would be a browser inside the application, with its address
 * bar and a button that clears the user's data.
 */
export function claimWindow({ browser, closed, session }: CdpConnection): Promise<WindowTarget> {
  let claimed = false;
  return new Promise((resolve, reject) => {
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId: id, type, url, openerId } = targetInfo;
      // The developer tools are of another type.
      if (openerId || (type === 'page' && claimed)) {
        browser.send('Target.closeTarget', { targetId: id }).catch(() => {});
        return;
      }
      const page = session(sessionId);
      page.send('Runtime.runIfWaitingForDebugger').catch(() => {});
      // Chromium may hold a new-tab page ready; only the first page of an application window has such an address.
      if (type !== 'page' || !url.startsWith('data:')) return;
      claimed = true;
      const gone = new Promise<void>(done => {
        browser.on('Target.detachedFromTarget', detached => {
          if (detached.sessionId === sessionId) done();
        });
      });
      resolve({ page, id, closed: Promise.race([gone, closed]) });
    });
    browser
      .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
      .then(() => closed)
      .then(() => reject(new Error('Chromium has ended')), reject);
  });
}

export class ChromiumWindow implements ShellWindow {
  readonly closed: Promise<void>;
  #browser: CdpSession;
  #target: WindowTarget;
  #transport: Transport;

  constructor(browser: CdpSession, target: WindowTarget, transport: Transport) {
    this.closed = target.closed;
    this.#browser = browser;
    this.#target = target;
    this.#transport = transport;
  }

  send(channel: string, payload?: unknown): void {
    this.#transport.send(channel, payload);
  }

  async focus(): Promise<void> {
    await this.#changeState(now => (now === 'minimized' ? 'normal' : now));
    await this.#target.page.send('Page.bringToFront');
  }

  pickFile(endings: string[]): Promise<string | undefined> {
    return pickFile(this.#target.page, endings);
  }

  chooseSavePath(suggestedName: string): Promise<string | undefined> {
    return chooseSavePath(this.#browser, this.#target.page, suggestedName);
  }

  minimize(): Promise<void> {
    return this.#changeState(() => 'minimized');
  }

  toggleMaximize(): Promise<void> {
    return this.#changeState(now => (now === 'maximized' ? 'normal' : 'maximized'));
  }

  async close(): Promise<void> {
    await this.#browser.send('Target.closeTarget', { targetId: this.#target.id });
    await this.closed;
  }

  async #changeState(choose: (now: WindowState) => WindowState): Promise<void> {
    const { windowId, bounds } = await this.#browser.send('Browser.getWindowForTarget', {
      targetId: this.#target.id,
    });
    const windowState = choose(bounds.windowState);
    if (windowState === bounds.windowState) return;
    await this.#browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }
}

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen' | undefined;
