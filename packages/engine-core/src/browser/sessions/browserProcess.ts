import { type Browser, chromium } from 'playwright-core';

/** The Chromium that all ordinary sessions share. */
export class BrowserProcess {
  private browser: Promise<Browser> | undefined;
  private readonly findExecutable: () => Promise<string>;

  constructor(findExecutable: () => Promise<string>) {
    this.findExecutable = findExecutable;
  }

  async running(headless: boolean): Promise<Browser> {
    this.browser ??= this.findExecutable().then(executablePath =>
      chromium.launch({ executablePath, headless }),
    );
    return this.browser;
  }

  async close(): Promise<void> {
    const browser = await this.browser?.catch(() => undefined);
    this.browser = undefined;
    await browser?.close();
  }
}
