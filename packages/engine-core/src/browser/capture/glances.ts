import { setTimeout as pause } from 'node:timers/promises';
import type { Frame, Page } from 'playwright-core';
import type { LineBreak } from '../../inPage/capture/lineBreaks.ts';
import type { Glance } from '../../inPage/captureTools.ts';
import { askPage } from '../pageTools.ts';
import type { KnownPasswords } from './maskPasswords.ts';
import type { SessionView } from './sessionView.ts';

/** A page that answers at all does so within a few milliseconds. The picture must not wait for all others. */
const ANSWER_MS = 100;
const FRAMES_ANSWER_MS = 20;

/** What the documents of a page tell of one moment, while they hold still for its picture. */
export class Glances {
  readonly byFrame = new Map<Frame, Glance>();
  private isOver = false;
  private readonly page: Page;

  private constructor(page: Page) {
    this.page = page;
  }

  static async at(page: Page, view: SessionView): Promise<Glances> {
    const glances = new Glances(page);
    const answers = page.frames().map(async frame => {
      const glance = await askPage(frame, 'glance', view.click).catch(() => undefined);
      if (!glance) return;
      // A late answer still counts: the document has already forgotten what it tells.
      view.news.hear(glance);
      glances.byFrame.set(frame, glance);
      if (glances.isOver) letGoOn(frame, glance);
    });
    await Promise.race([answers[0], pause(ANSWER_MS)]);
    if (answers.length > 1) await Promise.race([Promise.all(answers), pause(FRAMES_ANSWER_MS)]);
    return glances;
  }

  /** Frames that are busy, or wait for a server. */
  get silentFrames(): Frame[] {
    return this.page.frames().filter(frame => !this.byFrame.has(frame));
  }

  get main(): Glance | undefined {
    return this.byFrame.get(this.page.mainFrame());
  }

  /** What stands in password fields, and which documents have told. */
  get secrets(): KnownPasswords {
    const passwords = [...this.byFrame.values()].flatMap(({ secrets }) => secrets);
    if (this.silentFrames.length === 0) return { passwords, toldBy: 'all' };
    return { passwords, toldBy: this.main ? 'main document' : 'some frames' };
  }

  get lineBreaks(): LineBreak[] {
    return [...this.byFrame.values()].flatMap(({ lineBreaks }) => lineBreaks);
  }

  get silentScripts(): string[] {
    return [...this.byFrame.values()].flatMap(({ silentScripts }) => silentScripts);
  }

  get coversTexts(): boolean {
    return [...this.byFrame.values()].some(({ coversTexts }) => coversTexts);
  }

  get hasEditorText(): boolean {
    return [...this.byFrame.values()].some(({ hasEditorText }) => hasEditorText);
  }

  /** Nothing on the page has another place in the next frame. */
  get isStill(): boolean {
    return this.silentFrames.length === 0 && [...this.byFrame.values()].every(({ isMoving }) => !isMoving);
  }

  /** The share of the viewport that canvases cover, those in frames included. */
  async canvasShare(): Promise<number> {
    const { width, height } = this.page.viewportSize() ?? { width: 1, height: 1 };
    const shares = [...this.byFrame].map(async ([frame, { canvasShare }]) => {
      if (canvasShare === 0 || frame === this.page.mainFrame()) return canvasShare;
      const box = await frame.frameElement().then(element => element.boundingBox());
      if (!box) return 0;
      const visibleWidth = Math.min(box.x + box.width, width) - Math.max(box.x, 0);
      const visibleHeight = Math.min(box.y + box.height, height) - Math.max(box.y, 0);
      const isVisible = visibleWidth > 0 && visibleHeight > 0;
      return isVisible ? (canvasShare * visibleWidth * visibleHeight) / (width * height) : 0;
    });
    const known = await Promise.all(shares.map(share => share.catch(() => 0)));
    return known.reduce((sum, share) => sum + share, 0);
  }

  letGoOn(): void {
    this.isOver = true;
    for (const [frame, glance] of this.byFrame) letGoOn(frame, glance);
  }
}

/** Nobody waits for it: whatever is asked of the page next comes after it. */
function letGoOn(frame: Frame, { isHeld }: Glance): void {
  if (isHeld) askPage(frame, 'goOn').catch(() => {});
}
