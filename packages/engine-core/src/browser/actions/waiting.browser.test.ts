/*
 * Checks what counts as a text that people can read, and how waiting for one behaves while a page
 * loads, computes, navigates or paints. A small local server provides the pages, and all tests but
 * the last share one session, so each navigates first. A wait that succeeds gives no error, which
 * is what the helper returns and the tests compare.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { startTestApp } from '../activity/app.fixture.ts';

/**
 * Holds readable texts next to ones that are in the document but cannot be seen. One text arrives
 * after 1.5 seconds. The hash picks an extra behaviour: "busy" blocks the page's thread for 2
 * seconds, and "leaves" goes to another page after 300 ms.
 */
const TEXTS = `<!doctype html><title>Texts</title><style>
  .reader { position: absolute; width: 1px; height: 1px; overflow: hidden }
</style>
<p>Your <b>or<i>der</i></b> is <a href="#">on its way</a></p><table><tr><td>Total</td><td>42 €</td></tr></table>
<button style="text-transform: uppercase">Pay now</button><input placeholder="Street and number"><x-note></x-note>
<iframe srcdoc="Inside the frame"></iframe><select><option>Berlin<option>Lisbon</select>
<p hidden>Hidden away</p><p style="opacity: 0">Faded out</p><p class=reader>For readers</p>
<div style="max-height: 0; overflow: hidden"><p>Rolled up</p></div>
<details><summary>More</summary>Folded up</details><input value="Typed in"><script>'In a script'</script>
<div id=late></div><div id=result></div><p>Booking #AB-20931</p><p>You’re all set…</p>
<script>
  document.querySelector('x-note').attachShadow({ mode: 'open' }).innerHTML = '<p>In the shadow</p>';
  setTimeout(() => { late.textContent = 'Here at last' }, 1500);
  const block = () => { const end = performance.now() + 2000; while (performance.now() < end); };
  if (location.hash === '#busy') setTimeout(() => { block(); result.textContent = 'Computed' }, 300);
  if (location.hash === '#leaves') setTimeout(() => { location.href = '/next?ms=500' }, 300);
</script>`;

/** Its worker counts what a list holds once the list is there. */
const COUNTING = `<!doctype html><title>Counting</title><h1>Budget</h1><p id=shown></p><script>
  const worker = new Worker('/count.js');
  worker.onmessage = () => { shown.textContent = 'Accounts 7' };
  setTimeout(() => { shown.textContent = 'Accounts 0'; worker.postMessage({ id: 1 }) }, 2500);
</script>`;

const stand = openAgentBrowser();
const { act, sessionId } = stand.openSession();
let app: Awaited<ReturnType<typeof startTestApp>>;
beforeAll(async () => {
  // The worker script answers 250 ms after it is asked, so the counting page shows "Accounts 0" at
  // 2.5 seconds and "Accounts 7" about a quarter of a second later.
  app = await startTestApp({
    '/texts': TEXTS,
    '/counting': COUNTING,
    '/count.js': 'onmessage = () => setTimeout(() => postMessage({ id: 1 }), 250)',
  });
});
afterAll(() => app.close());

/**
 * Returns the error message, or undefined when the text was found.
 */
const waitFor = async (textContent: string, timeoutSeconds = 1) =>
  (await act('wait_for_element', { textContent, timeoutSeconds })).metadata?.error;

test('a text is found where people can read it', async () => {
  await act('navigate', { url: `${app.url}/texts` });
  // The button is written "Pay now" and displayed in capitals, and both forms count. "pay now" is
  // neither, so it is among the texts that must fail below.
  const shown = ['Your order is on its way', 'Total 42 €', 'Pay now', 'PAY NOW', 'Street and number'];
  // "Booking number" stands nowhere on the page; the line with "Booking #AB-20931" satisfies it.
  // The last text has a straight apostrophe and three dots where the page has typographic ones.
  for (const text of [
    ...shown,
    'In the shadow',
    'Inside the frame',
    'Berlin',
    'Booking number',
    "You're all set...",
  ]) {
    expect(await waitFor(text), text).toBeUndefined();
  }
  expect(await waitFor('Here at last', 5)).toBeUndefined();
  // Each of these uses up its full second, which is why the test has a longer limit than usual.
  // "Lisbon" is an option that is not selected, and "Typed in" is a field's value.
  for (const text of [
    'Hidden away',
    'Faded out',
    'For readers',
    'Folded up',
    'Rolled up',
    'Typed in',
    'Lisbon',
    'pay now',
  ]) {
    expect(await waitFor(text), text).toContain(`Text "${text}" not found within 1s.`);
  }
}, 90_000);

test('what comes with a text is told with it', async () => {
  await act('navigate', { url: `${app.url}/counting` });
  // The text already matches at "Accounts 0". The snapshot can only hold the 7 if the action lets
  // the page come to rest before it returns.
  const { aiSnapshot } = await act('wait_for_element', { textContent: 'Accounts', timeoutSeconds: 5 });
  expect(aiSnapshot).toContain('Accounts 7');
});

test('nobody reads what lies below a splash screen that never goes', async () => {
  await act('navigate', { url: `${app.url}/texts` });
  const { page } = stand.service.browserOf(sessionId)!;
  // The opaque layer covers the whole window while the texts below stay in the document, so
  // presence alone must not count.
  await page.evaluate(() => {
    const splash = document.createElement('p');
    splash.textContent = 'Loading';
    splash.style.cssText = 'position:fixed;inset:0;margin:0;background:#fff';
    document.body.append(splash);
  });
  expect(await waitFor('Total 42 €')).toContain('not found');
  expect(await waitFor('Loading')).toBeUndefined();
});

test('a text in other letters is not the same, but the agent learns of it', async () => {
  await act('navigate', { url: `${app.url}/texts` });
  const { metadata } = await act('wait_for_element', { textContent: 'Order is on', timeoutSeconds: 1 });
  expect(metadata).toMatchObject({
    error: expect.stringContaining('not found'),
    note: 'The page says "order is on", with other capital letters.',
  });
});

test.each([
  ['is busy', 'busy', 'Computed'],
  ['leads elsewhere', 'leaves', 'The next page'],
])('a page that %s meanwhile does not end the wait', async (_, hash, text) => {
  // Going from one hash to another on the same address would not load the page again, and its
  // script would not run. The blank page in between forces a fresh load.
  await act('navigate', { url: 'about:blank' });
  await act('navigate', { url: `${app.url}/texts#${hash}` });
  // Eight seconds leave room for the 2 seconds of blocking, and for the change of page with its
  // delayed answer.
  expect(await waitFor(text, 8)).toBeUndefined();
});

// Runs in a session of its own. The error must be the one for canvas pages, not the usual "not
// found".
test('on a painted page the error says why the text cannot be found', async () => {
  const drawing = stand.openSession();
  await drawing.act('navigate', { url: '/obstacles/board' });
  const { metadata } = await drawing.act('wait_for_element', { textContent: 'A note', timeoutSeconds: 1 });
  expect(metadata?.error).toContain('is not DOM-visible on this canvas surface');
});
