/*
 * Opens pages that show a stored secret, takes pictures through the service's actions and compares
 * them as base64 strings. Equal strings for different secrets mean the picture gives nothing away,
 * while unequal ones prove that something visible did change. The notes are checked beside them,
 * as they may name a credential but not its value. The tests share one stand and the two mocked
 * secrets below.
 */
import { expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const stand = openAgentBrowser();
const { openSession, service } = stand;
vi.spyOn(service, 'storedSecrets').mockResolvedValue([
  { name: 'Ada', secret: 'hunter-2024' },
  { name: 'Bob', secret: 'kettle-9731' },
]);

const say = (secret: string) => `<p style='font:20px monospace'>Your password is ${secret}. Change it.</p>`;
/**
 * With this, a change of style takes nine seconds, so a cover that faded in would still let the
 * text through when the picture is taken.
 */
const fading = '<style>* { transition: all 9s }</style>';
/**
 * The third line splits the secret over three text nodes, hunter-2024 into hun, ter-2 and 024, so
 * no single node holds it.
 */
const inView = (secret: string) => `
  ${fading}
  ${say(secret)}
  <button style="font:inherit;color:red">Copy ${secret}</button>
  <p>${secret.slice(0, 3)}<b>${secret.slice(3, 8)}</b>${secret.slice(8)}</p>
  <input value="${secret}" aria-label="Key"> <input placeholder="${secret}">
  <input value="${secret}" aria-label="Copied" autofocus onfocus="this.select()">
  <select style="font:inherit"><option>${secret}</select>
  <div><template shadowrootmode=open>${say(secret)}</template></div>
  <iframe srcdoc="${say(secret)}"></iframe>`;
const below = '<div style="height:1500px">Top</div>';

test.each([
  ['screenshot', inView],
  ['full_page_screenshot', (secret: string) => below + say(secret)],
  [
    'full_page_screenshot',
    (secret: string) => `<div style="height:100vh;overflow:auto">${below}${say(secret)}</div>`,
  ],
] as const)('no picture tells which stored secret the app shows: %s', async (action, body) => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/guest-book' });
  const { page } = service.browserOf(sessionId)!;
  const look = async (secret: string) => {
    // Playwright asks the route added last first, so each call serves its own body although the
    // earlier handlers stay.
    await page.route('**/shown', route =>
      route.fulfill({
        contentType: 'text/html',
        body: `<!doctype html><body style="margin:0;font:20px monospace">${body(secret)}`,
      }),
    );
    await page.goto(`${stand.site.url}/shown`);
    const { screenshot, metadata } = await act(action, { intent: 'Look' });
    return { screenshot, note: metadata?.note ?? '' };
  };
  // All three values have eleven characters in a monospace font, so layout and box sizes cannot
  // tell them apart.
  const one = await look('hunter-2024');
  const other = await look('kettle-9731');
  const harmless = await look('lamps-in-12');
  expect(one.screenshot === other.screenshot).toBe(true);
  // Without this, a blank or wholly covered page would pass the comparison above.
  expect(one.screenshot === harmless.screenshot).toBe(false);
  expect(one.note).toContain('(the app shows the project credential Ada here, left out of this text)');
  expect(harmless.note).not.toContain('gray box');
});

test('what comes in place of a secret is shown', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/guest-book' });
  const { page } = service.browserOf(sessionId)!;
  const show = async (text: string) => {
    // The text node and the field stay and only their contents change. Setting a value from script
    // fires no input event.
    const write = `document.querySelector('p').firstChild.data = document.querySelector('input').value = '${text}'`;
    await page.evaluate(write);
    return (await act('screenshot')).screenshot;
  };
  // The paragraph needs some text, or firstChild would be null in the script above.
  await page.setContent(`${fading}<p>Empty</p><input>`);
  const before = await show('Done');
  const covered = await show('hunter-2024');
  expect(covered === before).toBe(false);
  // Holds for one call, then the two mocked secrets apply again.
  vi.mocked(service.storedSecrets).mockResolvedValueOnce([]);
  expect((await show('hunter-2024')) === covered).toBe(false);
  expect((await show('Done')) === before).toBe(true);
});

test('a mere word is covered where it is the password, and nobody is told which word it is', async () => {
  const { sessionId, act } = openSession();
  await act('navigate', { url: '/obstacles/guest-book' });
  const { page, guards } = service.browserOf(sessionId)!;
  guards.secrets.add('Tea', 'kettle');
  await page.setContent('<p>{"password": "kettle"}</p>');
  const { metadata } = await act('screenshot');
  expect(metadata?.note).toContain('the project credential Tea here');
  expect(metadata?.note).not.toContain('kettle');
});
