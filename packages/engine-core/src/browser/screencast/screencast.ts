import type { CDPSession, Page } from 'playwright-core';
import type { ScreencastFrame } from '../../contracts/browserService.ts';
import { draw } from '../capture/picture.ts';
import { withLimit } from '../limits.ts';

type FrameCallback = (frame: ScreencastFrame) => void;
type Log = (msg: string, data: Record<string, unknown>) => void;

const QUALITY = 40;
const EVERY_NTH_FRAME = 5;
const LONGEST_SILENCE_MS = 10_000;
const CHECK_EVERY_MS = 5_000;
const ANSWER_LIMIT_MS = 5_000;

/** Moving pictures of the page that a session shows, for people to watch. It goes on when the page changes. */
export class Screencast {
  private readonly log: Log;
  private readonly callbacks = new Set<FrameCallback>();
  private startedAt: number | undefined;
  private page: Page | undefined;
  private devTools: CDPSession | undefined;
  private lastFrameAt = 0;
  private watchdog: NodeJS.Timeout | undefined;

  constructor(log: Log) {
    this.log = log;
  }

  /** Returns a function that removes exactly this callback. */
  subscribe(callback: FrameCallback): () => void {
    // Two subscribers may hand in the same function.
    const own: FrameCallback = frame => callback(frame);
    this.callbacks.add(own);
    return () => void this.callbacks.delete(own);
  }

  async start(page: Page): Promise<void> {
    if (this.startedAt !== undefined) return;
    this.startedAt = performance.now();
    this.watchdog = setInterval(() => {
      if (performance.now() - this.lastFrameAt >= LONGEST_SILENCE_MS) void this.film(this.page);
    }, CHECK_EVERY_MS);
    await this.film(page);
  }

  /** Call it after every action: few of them change the page often enough for a frame of its own. */
  async follow(page: Page): Promise<void> {
    if (this.startedAt === undefined) return;
    if (page === this.page && this.devTools)
      await this.sendStill(this.devTools).catch(() => {}); // The next one comes.
    else await this.film(page);
  }

  async stop(): Promise<void> {
    if (this.startedAt === undefined) return;
    this.startedAt = undefined;
    this.callbacks.clear();
    clearInterval(this.watchdog);
    await this.film(undefined);
  }

  /** Starts anew, with a still: the browser sends nothing while the page does not move. */
  private async film(page: Page | undefined): Promise<void> {
    this.page = page;
    this.lastFrameAt = performance.now();
    const { devTools: before } = this;
    this.devTools = undefined;
    try {
      await before?.detach().catch(() => {}); // Its page may be gone.
      if (page && !page.isClosed()) await withLimit('screencast', ANSWER_LIMIT_MS, this.open(page));
    } catch (error) {
      this.log('the screencast did not start', { error: (error as Error).message });
    }
  }

  private async open(page: Page): Promise<void> {
    const devTools = await page.context().newCDPSession(page);
    if (page !== this.page) return devTools.detach();
    this.devTools = devTools;
    devTools.on('Page.screencastFrame', ({ data, sessionId }) => {
      if (devTools !== this.devTools) return;
      this.deliver(data);
      devTools.send('Page.screencastFrameAck', { sessionId }).catch(() => {
        if (devTools === this.devTools) void this.film(page);
      });
    });
    const { width, height } = page.viewportSize() ?? { width: 1280, height: 720 };
    await devTools.send('Page.startScreencast', {
      format: 'jpeg',
      quality: QUALITY,
      everyNthFrame: EVERY_NTH_FRAME,
      maxWidth: width,
      maxHeight: height,
    });
    await this.sendStill(devTools);
  }

  private async sendStill(devTools: CDPSession): Promise<void> {
    const still = { format: 'jpeg', quality: QUALITY, optimizeForSpeed: true } as const;
    const data = await withLimit('screencast', ANSWER_LIMIT_MS, draw(devTools, still));
    if (devTools === this.devTools) this.deliver(data);
  }

  private deliver(data: string): void {
    if (this.startedAt === undefined) return;
    this.lastFrameAt = performance.now();
    const frame = { data, timestamp: Math.round(this.lastFrameAt - this.startedAt) };
    for (const callback of this.callbacks) callback(frame);
  }
}
