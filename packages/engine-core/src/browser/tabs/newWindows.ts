import type { BrowserContext, Page, Request } from 'playwright-core';
import { withLimit } from '../limits.ts';

const OWN_PAGE_LIMIT_MS = 10_000;

/** A page that opens windows without end must not fill the memory while nobody looks. */
const MOST_WAITING = 3;

/** The windows that pages open by themselves, until the session's tabs take them. */
export class NewWindows {
  private readonly context: BrowserContext;
  private waiting: Page[];
  /** Address of a window that has no page yet, because its server has not answered. */
  private opening: string | undefined;

  constructor(context: BrowserContext) {
    this.context = context;
    // The first page is where the session begins.
    this.waiting = context.pages().slice(1);
    context.on('page', page => this.receive(page));
    context.on('request', request => {
      if (isWithoutPage(request)) this.opening = request.url();
    });
    context.on('requestfailed', request => {
      // A download, or an answer without content: no page will come.
      const isOver = request.failure()?.errorText.includes('ERR_ABORTED');
      if (isOver && request.url() === this.opening) this.opening = undefined;
    });
  }

  /** Hands over the pages that have opened since the last call, the oldest first. */
  take(): Page[] {
    return this.waiting.splice(0).filter(page => !page.isClosed());
  }

  /** The address of a window that is still to come. It is told once. */
  takeOpening(): string | undefined {
    const { opening } = this;
    this.opening = undefined;
    return opening;
  }

  /** An empty page for the service itself. */
  async openOwn(): Promise<Page> {
    const page = await withLimit('new tab', OWN_PAGE_LIMIT_MS, this.context.newPage());
    this.release(page);
    return page;
  }

  private receive(page: Page): void {
    this.opening = undefined;
    this.waiting.push(page);
    page.on('crash', () => this.release(page));
    if (this.waiting.length > MOST_WAITING) closePage(this.waiting.shift()!);
  }

  private release(page: Page): void {
    this.waiting = this.waiting.filter(each => each !== page);
  }
}

/** Nobody waits for it: a page that is busy takes its time to close. */
export function closePage(page: Page): void {
  page.close().catch(() => {}); // It has closed by itself.
}

/** The driver learns which page a request belongs to when the first answer comes. */
function isWithoutPage(request: Request): boolean {
  if (!request.isNavigationRequest()) return false;
  try {
    request.frame();
    return false;
  } catch {
    return true;
  }
}
