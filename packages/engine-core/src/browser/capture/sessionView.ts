import { BrowserUnobservableError } from '../../errors/blockErrors.ts';
import type { ClickMark } from '../../inPage/capture/clickMark.ts';
import { ChangeLog } from './changeLog.ts';
import { KnownOutlines } from './knownOutlines.ts';
import { PageNews } from './pageNews.ts';

const MOST_FRAMELESS_PICTURES = 3;

/** What the agent has seen of its session, so that the next answer can tell what has changed since. */
export class SessionView {
  readonly outlines = new KnownOutlines();
  readonly news = new PageNews();
  readonly changes = new ChangeLog();
  /** Where the last click went. */
  click: ClickMark | undefined;
  private framelessPictures = 0;

  /** The next picture without a frame ends the agent's turn. */
  get isLastChance(): boolean {
    return this.framelessPictures === MOST_FRAMELESS_PICTURES - 1;
  }

  notePicture(): void {
    this.framelessPictures = 0;
  }

  /** The page's scripts answer, but the browser draws nothing. Throws once that is no accident any more. */
  noteFramelessPicture(url: string): void {
    this.framelessPictures += 1;
    const consecutiveCaptures = this.framelessPictures;
    if (consecutiveCaptures >= MOST_FRAMELESS_PICTURES)
      throw new BrowserUnobservableError({ url, consecutiveCaptures, limit: MOST_FRAMELESS_PICTURES });
  }
}
