/*
 * Crawls the running site with four browser pages and collects everything that goes wrong on the
 * way. Each visited page adds its unseen links to a shared queue, until the queue is empty. Faults
 * are gathered rather than thrown, so one run reports them all.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openStand } from './testSite.ts';

const stand = openStand();

test('no page has a dead link, an error in its console or an outside address', {
  timeout: 120_000,
}, async () => {
  // Starting points. They skip the check against `skipped`, which is why the busy page can be
  // listed here with zero seconds.
  const waiting = ['/', '/stand', '/sign-up/code', '/obstacles/busy?seconds=0'];
  const seen = new Set(waiting);
  const faults: string[] = [];
  const ours = [stand.site.url, stand.site.outsideUrl];
  // These take their time, close themselves, or break the shop on purpose.
  const skipped = /^\/(obstacles\/(slow|rogue|busy|downloads)|defects\/.)/;

  const openVisitor = async () => {
    // Edition b of this ground is the sound one, and opening it puts goods in the cart, so the
    // cart has something to show.
    const page = await stand.open('/defects/cart/b');
    const note = (what: unknown) => faults.push(`${page.url()}: ${what}`);
    page.on('console', message => message.type() === 'error' && note(message.text()));
    page.on('pageerror', note);
    page.on('response', answer => answer.status() >= 400 && note(`${answer.status()} ${answer.url()}`));
    page.on('request', request => ours.includes(new URL(request.url()).origin) || note(request.url()));
    return page;
  };
  const visit = async (page: Page, path: string) => {
    await page.goto(stand.site.url + path);
    const links = await page
      .locator('a[href]')
      .evaluateAll(all => all.map(link => (link as HTMLAnchorElement).href));
    for (const link of links.map(href => new URL(href))) {
      // Leaves out the fragment, so links that differ only after the # count as one page.
      const next = link.pathname + link.search;
      if (!ours.includes(link.origin)) faults.push(`${path} links to ${link}`);
      if (seen.has(next) || skipped.test(next)) continue;
      // Marked when queued, not when visited, so that two pages loading side by side do not queue
      // the same address twice.
      seen.add(next);
      waiting.push(next);
    }
  };
  const visitors = [await openVisitor(), await openVisitor(), await openVisitor(), await openVisitor()];
  while (waiting.length > 0) {
    // Takes at most four addresses, one for each browser page. The whole batch must finish before
    // the next, since a browser page can load only one address at a time.
    const next = waiting.splice(0, visitors.length);
    await Promise.all(next.map((path, index) => visit(visitors[index]!, path)));
  }
  expect(faults).toEqual([]);
  // Guards against a crawl that ends early and finds no faults merely because it saw little.
  expect([...seen]).toEqual(expect.arrayContaining(['/checkout', '/products/oak-stool', '/cases/order']));
});
