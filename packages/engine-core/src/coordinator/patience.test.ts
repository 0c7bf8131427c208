import { expect, test } from 'vitest';
import { Patience } from './patience.ts';

class Browser {
  seed?: () => void;
  #pages = ['/cart'];
  readonly never = new Promise<string>(() => {});
  allowsLocalFileUrls = () => true;
  pages = async () => this.#pages;
  async wait(): Promise<string> {
    return this.never;
  }
}

test('services work as before, until the patience with them is lost', async () => {
  const patience = new Patience();
  const browser = new Browser();
  // A proxy set directly on a frozen object may not return wrapped methods in place of its own, so
  // this fails if the wrapper does that.
  Object.freeze(browser);
  const meta = { os: 'Linux' };
  const limited = patience.limit({ browserService: browser, meta, ask: async () => browser.never });
  const { browserService } = limited;
  expect(limited.meta).toBe(meta);
  expect(browserService.allowsLocalFileUrls()).toBe(true);
  expect(browserService.seed).toBeUndefined();
  expect(await browserService.pages()).toEqual(['/cart']);

  const waiting = [browserService.wait(), limited.ask()];
  patience.lose();
  for (const work of waiting) await expect(work).rejects.toThrow('aborted');
  // New calls throw at once instead of returning a rejected promise, hence no `rejects` here.
  expect(() => browserService.pages()).toThrow('aborted');
  patience.renew();
  expect(await browserService.pages()).toEqual(['/cart']);
});
