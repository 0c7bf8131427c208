import { type Browser, type BrowserContext, type BrowserContextOptions, chromium } from 'playwright-core';
import { TimeLimitError, withLimit } from '../limits.ts';
import { limitDriverMemory, mendCalls } from './driverFaults.ts';
import { launchOptions } from './launchOptions.ts';
import { buildStealthUserAgent } from './stealth.ts';

const CONTEXT_LIMIT_MS = 20_000;

interface RunningBrowser {
  browser: Browser;
  userAgent: string;
}

/** A Chromium that sessions share. It starts with the first of them, and anew after it has ended for any reason. */
export class BrowserProcess {
  private running: Promise<RunningBrowser> | undefined;
  private readonly findExecutable: () => Promise<string>;
  private readonly headless: boolean;
  private readonly environment: Record<string, string> | undefined;

  constructor(
    findExecutable: () => Promise<string>,
    headless: boolean,
    environment?: Record<string, string>,
  ) {
    this.findExecutable = findExecutable;
    this.headless = headless;
    this.environment = environment;
  }

  async newContext(options: BrowserContextOptions, attempts = 2): Promise<BrowserContext> {
    const running = this.start();
    const { browser, userAgent } = await running;
    try {
      const opening = browser.newContext({ ...options, userAgent });
      const context = await withLimit('new browser context', CONTEXT_LIMIT_MS, opening);
      if (!this.headless) context.once('close', () => void this.closeUnlessUsed());
      return context;
    } catch (error) {
      const isGone = !browser.isConnected() || error instanceof TimeLimitError;
      if (!isGone || attempts === 1) throw error;
      // It ended a moment ago, or has stopped answering for good. Another session may have noticed first.
      if (this.running === running) void this.close();
      return this.newContext(options, attempts - 1);
    }
  }

  /** On some systems a browser without a window would stay among the user's running programs. */
  private async closeUnlessUsed(): Promise<void> {
    const running = await this.running?.catch(() => undefined);
    if (running?.browser.contexts().length === 0) await this.close();
  }

  /** Never throws. */
  async close(): Promise<void> {
    const { running } = this;
    this.running = undefined;
    const started = await running?.catch(() => undefined);
    await started?.browser.close().catch(() => undefined);
  }

  private start(): Promise<RunningBrowser> {
    if (this.running) return this.running;
    const running = this.launch();
    const forget = () => {
      if (this.running === running) this.running = undefined;
    };
    running.then(({ browser }) => browser.on('disconnected', forget), forget);
    this.running = running;
    return running;
  }

  private async launch(): Promise<RunningBrowser> {
    limitDriverMemory();
    const browser = await chromium.launch(
      launchOptions(await this.findExecutable(), this.headless, this.environment),
    );
    await mendCalls(browser);
    const devTools = await browser.newBrowserCDPSession();
    const { userAgent } = await devTools.send('Browser.getVersion');
    await devTools.detach();
    return { browser, userAgent: buildStealthUserAgent(userAgent) };
  }
}
