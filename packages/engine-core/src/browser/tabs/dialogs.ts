import type { BrowserContext, Dialog, Page } from 'playwright-core';
import { devToolsOf } from '../capture/picture.ts';
import type { SessionView } from '../capture/sessionView.ts';
import { inOneLine } from '../guards/quote.ts';
import { withLimit } from '../limits.ts';
import { closePage } from './newWindows.ts';
import { stopBusyScript } from './stopScript.ts';

/** Tools for browsers call it by either word, and who takes the wrong one would delete what he means to keep. */
const CANCELLING = new Set(['cancel', 'dismiss']);

const MOST_TOLD = 5;
const TEXT_LENGTH = 500;

/** Dialogs that follow each other at once for this long never end by themselves. */
const ENDLESS_AFTER_MS = 2000;
const AT_ONCE_MS = 500;
const STOP_LIMIT_MS = 1500;

/** What the windows of a session need of it. */
export interface WindowHost {
  readonly context: BrowserContext;
  readonly view: SessionView;
  note(text: string): void;
}

/**
 * Answers the boxes with which a page halts itself. A page does nothing while one is open, not even show itself, so
 * they are answered at once, and the agent reads about them.
 */
export class PageDialogs {
  /** "cancel", or a text for a prompt. Nothing accepts them as they are. */
  private wanted: string | undefined;
  private hasAnswered = false;
  private readonly session: WindowHost;
  private told = 0;
  private rowBegan = 0;
  private lastShown = 0;
  private tellKept = () => {};

  constructor(session: WindowHost) {
    this.session = session;
    session.context.on('dialog', dialog => void this.answer(dialog));
  }

  /** What the dialogs of the next action are answered. */
  expect(answer: string | undefined): void {
    this.wanted = answer;
    this.hasAnswered = false;
  }

  /** Call it after the action. The next answer to the agent has room for its own dialogs. */
  startTelling(): void {
    // Whoever believes to have cancelled something takes what has happened for a fault.
    if (this.wanted && !this.hasAnswered)
      this.session.note('The browser showed no dialog, so there was nothing to answer or cancel.');
    this.told = 0;
  }

  whenKept(): Promise<void> {
    return new Promise(resolve => {
      this.tellKept = resolve;
    });
  }

  private async answer(dialog: Dialog): Promise<void> {
    this.hasAnswered = true;
    const answer = this.answerTo(dialog);
    this.tell(dialog, answer);
    const page = dialog.page();
    const isEndless = this.goesOnWithoutEnd();
    // Its page may have closed meanwhile.
    const answering = answer === undefined ? dialog.dismiss() : dialog.accept(answer);
    await answering.catch(() => undefined);
    if (dialog.type() === 'beforeunload' && answer === undefined) this.tellKept();
    if (page && isEndless) await this.stop(page);
  }

  /** The text of an answer, or nothing to cancel. */
  private answerTo(dialog: Dialog): string | undefined {
    const isCancelled = CANCELLING.has(this.wanted?.trim().toLowerCase() ?? '');
    if (isCancelled && dialog.type() !== 'alert') return undefined;
    return dialog.type() === 'prompt' ? (this.wanted ?? dialog.defaultValue()) : '';
  }

  private tell(dialog: Dialog, answer: string | undefined): void {
    this.told += 1;
    this.session.view.changes.note({ what: 'dialog', role: dialog.type(), name: dialog.message() });
    if (this.told === MOST_TOLD + 1)
      this.session.note('More dialogs followed, and were answered in the same way.');
    if (this.told <= MOST_TOLD) this.session.note(describe(dialog, answer));
  }

  private goesOnWithoutEnd(): boolean {
    const now = performance.now();
    if (now - this.lastShown > AT_ONCE_MS) this.rowBegan = now;
    this.lastShown = now;
    if (now - this.rowBegan < ENDLESS_AFTER_MS) return false;
    this.rowBegan = now;
    return true;
  }

  /** A loop that does nothing but open dialogs cannot be interrupted: then the page has to go. */
  private async stop(page: Page): Promise<void> {
    const stopping = devToolsOf(page).then(stopBusyScript);
    const outcome = await withLimit('script', STOP_LIMIT_MS, stopping).catch(() => 'goes on');
    if (outcome === 'stopped') {
      this.session.note('The page opened one dialog after another, so the script behind them was stopped.');
    }
    if (outcome === 'goes on') {
      this.session.note(`The page ${page.url()} opened dialogs without end, so it was closed.`);
      closePage(page);
    }
  }
}

function describe(dialog: Dialog, answer: string | undefined): string {
  const text = inOneLine(dialog.message()).slice(0, TEXT_LENGTH);
  const outcome = answer === undefined ? 'cancelled' : 'accepted';
  switch (dialog.type()) {
    case 'beforeunload':
      return `The page asked whether to leave it (beforeunload dialog), which was ${outcome}.`;
    case 'prompt': {
      const written = answer === undefined ? '' : ` with the text "${inOneLine(answer)}"`;
      return `The page showed a prompt dialog: "${text}". It was ${outcome}${written}.`;
    }
    default:
      return `The page showed ${dialog.type() === 'alert' ? 'an alert' : 'a confirm'} dialog: "${text}". It was ${outcome}.`;
  }
}
