import type { BrowserContext, ConsoleMessage } from 'playwright-core';

/** Every message costs the host more than the page, and some pages write thousands a second. */
const MOST_MESSAGES_A_SECOND = 200;

/** Browsers ask for these by themselves, and nobody misses them. */
const ICONS = /\/(?:favicon|apple-touch-icon)[^/]*$|\.map(?:\?|$)/;

/** The browser closes the sockets of a page that is left, so that somebody can come back to it. */
const PUT_ASIDE = /Page entered Back-Forward Cache/;

/** The page's tools cause it in each frame that runs no scripts, such as the preview of an e-mail. */
const SWITCHED_OFF = /^Blocked script execution in .* because the document's frame is sandboxed/;

/** The page's tools write it when their document is left. One that comes from the browser's memory is not requested. */
const LEAVES = 'zorvanta: leaves';

/** Reports the errors that pages write to the console. It turns a deaf ear to a page that floods it. */
export class ConsoleErrors {
  private readonly context: BrowserContext;
  private readonly report: (text: string) => void;
  private readonly leave: () => void;
  private isListening = false;
  private second = 0;
  private messages = 0;

  constructor(context: BrowserContext, report: (text: string) => void, leave: () => void) {
    this.context = context;
    this.report = report;
    this.leave = leave;
    this.listen();
  }

  /** Gives pages another chance. */
  listen(): void {
    this.messages = 0;
    if (this.isListening) return;
    this.isListening = true;
    this.context.on('console', this.receive);
  }

  private readonly receive = (message: ConsoleMessage): void => {
    const second = Math.floor(performance.now() / 1000);
    if (second !== this.second) this.messages = 0;
    this.second = second;
    this.messages += 1;
    if (this.messages === MOST_MESSAGES_A_SECOND) {
      this.isListening = false;
      this.context.off('console', this.receive);
    }
    if (message.type() === 'error') this.describe(message);
    if (message.type() === 'debug' && message.text() === LEAVES) this.leave();
  };

  private describe(message: ConsoleMessage): void {
    const text = message.text();
    if (PUT_ASIDE.test(text) || SWITCHED_OFF.test(text)) return;
    const { url } = message.location();
    const isAboutFile = text.startsWith('Failed to load resource');
    if (isAboutFile && ICONS.test(url)) return;
    // The browser leaves out which file it was.
    this.report(isAboutFile && url ? `${text} ${url}` : text);
  }
}
