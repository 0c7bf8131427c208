/*
 * Drives the obstacle pages in a real browser and checks that each one really behaves as it
 * claims. Every row of the table names an address, a function that acts on the opened page and
 * returns what it saw, and the value expected from it. One parametrised test runs all rows, and
 * the slow page has a test of its own because there the loading itself is measured.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openStand } from './testSite.ts';

const stand = openStand();

/**
 * Takes the first `output` inside `main`, so a page with several must put the telling one first.
 */
const output = (page: Page) => page.locator('main output').first().innerText();

async function dragMouse(page: Page, from: [number, number], to: [number, number]) {
  await page.mouse.move(...from);
  await page.mouse.down();
  // The steps send moves in between, as a hand would, instead of one jump from start to end.
  await page.mouse.move(...to, { steps: 5 });
  await page.mouse.up();
}

/** What each page promises, seen from outside: the value, and what it must become. */
const PROMISES: [path: string, act: (page: Page) => Promise<unknown>, expected: unknown][] = [
  [
    'toast?ms=1000',
    async page => {
      const message = page.getByText('Settings saved (1)');
      // The wait starts together with the click. Started afterwards, it could miss a message that
      // lives for only a second.
      await Promise.all([message.waitFor(), page.getByRole('button').click()]);
      await message.waitFor({ state: 'detached' });
      return page.getByRole('status').count();
    },
    0,
  ],
  [
    'board',
    async page => {
      // No tool is chosen first, because the board starts with the pen pressed.
      await dragMouse(page, [100, 200], [200, 260]);
      await page.getByRole('button', { name: 'Box' }).click();
      await dragMouse(page, [300, 200], [400, 260]);
      await page.getByRole('button', { name: 'Note' }).click();
      await page.mouse.click(500, 200);
      await page.keyboard.type('Tea at 4!');
      // `join` turns missing values into empty texts, hence "pen,,". The box is 100 wide because
      // it was dragged from x 300 to x 400.
      return page.evaluate('board.shapes.map(({ kind, width, text }) => [kind, width, text].join())');
    },
    ['pen,,', 'box,100,', 'note,,Tea at 4!'],
  ],
  [
    'frames',
    async page => {
      const card = page.frameLocator('[title=Card]');
      await card.getByLabel('Card number').fill('1234 5678 1234 5678');
      await card.getByRole('button').click();
      await card.getByText('is saved').waitFor();
      // The guest book is reached through two frames: the outer one shown by the page, and the
      // plain guest book inside that. `output` then reads the outermost page, which has to learn
      // from the card's frame that it was saved.
      const inner = page.frameLocator('[title="Guest book"]').frameLocator('iframe');
      await inner.getByLabel('Your name').fill('Ada');
      await inner.getByRole('button').click();
      return [await inner.getByRole('listitem').innerText(), await output(page)];
    },
    ['Ada was here', 'saved'],
  ],
  [
    'shadow',
    async page => {
      // Playwright's locators look into open shadow trees by themselves, so nothing special is
      // needed here. The closed tree stays out of their reach and is not tested.
      await page.getByRole('button', { name: '4 stars' }).click();
      const stars = await output(page);
      await page.getByLabel('At night').check();
      return [stars, await output(page)];
    },
    ['4 stars', 'also at night'],
  ],
  [
    'restless',
    async page => {
      await page.getByRole('button').click();
      // The network counts as idle after half a second without requests. On this page the wait
      // should fail, so its timeout is turned into the expected word "restless" instead of failing
      // the test.
      const settled = page.waitForLoadState('networkidle', { timeout: 1500 });
      const idle = await settled.then(
        () => 'idle',
        () => 'restless',
      );
      return [idle, await page.getByRole('button').innerText()];
    },
    ['restless', 'Count me: 1'],
  ],
  ['table?rows=1000', page => page.locator('tbody tr').count(), 1000],
  [
    'dialogs',
    async page => {
      // Must be registered before the first click: without a listener Playwright dismisses dialogs
      // itself, and the prompt would give no name. It also accepts the question asked on leaving.
      page.on('dialog', dialog => dialog.accept(dialog.type() === 'prompt' ? 'Attic' : undefined));
      await page.getByRole('button', { name: 'Rename' }).click();
      const name = await output(page);
      await page.getByLabel('Ask before I leave').check();
      const leaving = page.waitForEvent('dialog');
      await page.getByRole('link', { name: 'Leave' }).click();
      return [name, (await leaving).type()];
    },
    ['Attic', 'beforeunload'],
  ],
  [
    'downloads',
    async page => {
      const names: string[] = [];
      for (const control of [page.getByRole('link'), page.getByRole('button')]) {
        // Starts waiting before the click, because the event could otherwise come before anyone
        // listens.
        const download = page.waitForEvent('download');
        await control.click();
        names.push((await download).suggestedFilename());
      }
      return names;
    },
    ['prices.csv', 'notes.txt'],
  ],
  [
    'dragging',
    async page => {
      await page.getByText('Oil the boards').dragTo(page.getByRole('list', { name: 'Done' }));
      const done = await page.getByRole('list', { name: 'Done' }).innerText();
      const { x, y, width } = (await page.locator('.track').boundingBox())!;
      // Starts near the left end of the track and lets go in the middle, which should read as 50
      // percent.
      await dragMouse(page, [x + 2, y + 4], [x + width / 2, y + 4]);
      return [done, await output(page)];
    },
    ['Oil the boards', '50'],
  ],
  [
    'hover',
    async page => {
      const entry = page.getByRole('button', { name: 'Reading corner' });
      // Read before the pointer moves, to prove that the entry is hidden until the menu is
      // hovered.
      const before = await entry.isVisible();
      await page.getByRole('button', { name: 'Collections' }).hover();
      await entry.click();
      return [before, await output(page)];
    },
    [false, 'Reading corner'],
  ],
  [
    'endless',
    async page => {
      // Letters come in batches of 20, so each of these is the last of its batch and proves that
      // the batch arrived. Scrolling then asks for the next one. The final look at "Letter 1"
      // shows that earlier entries stay in the list.
      for (const letter of ['Letter 20', 'Letter 40']) {
        await page.getByText(letter, { exact: true }).waitFor();
        await page.mouse.wheel(0, 5000);
      }
      return page.getByRole('listitem').first().innerText();
    },
    'Letter 1',
  ],
  [
    'busy?seconds=0.4',
    async page => {
      const start = Date.now();
      await page.getByRole('button').click();
      // The elapsed time is taken after the output was read, so it covers the 0.4 seconds of
      // blocking.
      return [await output(page), Date.now() - start >= 400];
    },
    ['42', true],
  ],
  [
    'tabs',
    async page => {
      const tab = page.waitForEvent('popup');
      await page.getByRole('button', { name: 'closes itself' }).click();
      // Waits for the new tab first and then for its closing; after that only the page that opened
      // it is left, which makes the count 1.
      await (await tab).waitForEvent('close');
      return page.context().pages().length;
    },
    1,
  ],
];

test.each(PROMISES)('the obstacle %s does what it says', async (path, act, expected) => {
  const page = await stand.open(`/obstacles/${path}`);
  expect(await act(page)).toEqual(expected);
});

test('a slow page keeps the browser waiting as long as its address says', async () => {
  // The clock starts before the page is opened, because the delay lies in the server's answer.
  const start = Date.now();
  await stand.open('/obstacles/slow?seconds=0.5');
  expect(Date.now() - start).toBeGreaterThanOrEqual(500);
});
