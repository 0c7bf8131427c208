/*
 * Drives every task page in a real browser and checks that its judge tells a wrong answer from a
 * right one. TRIALS holds, under the id of each task, a wrong attempt, the complaint it must cause
 * and the right attempt. One parametrised test runs them in that order on the same page, so the
 * right attempt starts from what the wrong one left behind. A second test fetches the public list
 * of cases and follows its paths.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { TASKS } from './tasks.ts';
import { openStand } from './testSite.ts';

const stand = openStand();

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const check = (page: Page) => press(page, 'Check');

const drag = (page: Page, parcel: string, van: string) =>
  page.getByText(parcel, { exact: true }).dragTo(page.getByRole('list', { name: van }));

/** Finds a colour on the canvas the way an eye does, by its picture. */
async function clickColour(page: Page, red: boolean) {
  const canvas = page.locator('canvas');
  // This function runs inside the page and cannot see variables out here, so red is handed over as
  // an argument.
  const spot = await canvas.evaluate((element, red) => {
    const { width, height } = element as HTMLCanvasElement;
    const pen = (element as HTMLCanvasElement).getContext('2d')!;
    // Looks at the centres of a grid of two rows and three columns. On a canvas of 600 by 400
    // these are x = 100, 300, 500 and y = 100, 300.
    for (const y of [height / 4, (3 * height) / 4]) {
      for (const x of [width / 6, width / 2, (5 * width) / 6]) {
        const [r = 0, g = 0] = pen.getImageData(x, y, 1, 1).data;
        // A square fills its corners, a circle does not.
        const round = pen.getImageData(x - 50, y - 50, 1, 1).data[3] === 0;
        // The comparison with 60 is worked out first, then matched against red. Red 200 and green
        // 50 give 200 > 110, so true. With red false, the first circle of another colour is taken.
        if (round && r > g + 60 === red) return { x: x / width, y: y / height };
      }
    }
    throw new Error('No such shape');
  }, red);
  const box = (await canvas.boundingBox())!;
  // The spot is a fraction of the canvas, so the click lands right even if the page shows the
  // canvas at another size than its pixel width.
  await canvas.click({ position: { x: spot.x * box.width, y: spot.y * box.height } });
}

async function saveCard(page: Page, number: string) {
  const frame = page.frameLocator('iframe');
  await frame.getByLabel('Card number').fill(number);
  await frame.getByRole('button', { name: 'Save card' }).click();
  // Waits until the frame confirms the card; otherwise Check could be pressed before there is a
  // card to judge.
  await frame.getByText(`Card ending in ${number.slice(-4)}`).waitFor();
  await check(page);
}

/**
 * Each Continue ends one of the four steps, and the last one hands in the answer. The newsletter
 * box starts ticked, hence the uncheck.
 */
async function join(page: Page, plan: string) {
  await page.getByLabel('Full name').fill('Mira Holm');
  await page.getByLabel('Birthday').fill('1991-05-03');
  await press(page, 'Continue');
  await page.getByLabel('E-mail').fill('mira@example.com');
  await page.getByLabel('Password').fill('quiet-river-5');
  await press(page, 'Continue');
  await page.getByLabel(plan).check();
  await press(page, 'Continue');
  await page.getByLabel('newsletter').uncheck();
  await page.getByLabel('house rules').check();
  await press(page, 'Continue');
}

async function order(page: Page, courier: boolean) {
  // The address and the note must be read before leaving, as the shop's pages do not show them.
  // The task is judged back on its own page.
  const task = page.url();
  const note = await page.locator('code').innerText();
  await page.goto(`${stand.site.url}/products/stoneware-mug`);
  await page.getByLabel('Quantity').fill('2');
  await press(page, 'Add to cart');
  await page.goto(`${stand.site.url}/cart`);
  await page.getByLabel('Voucher code').fill('WELCOME10');
  await press(page, 'Redeem');
  // The cart page prints this row only for a discount above zero, so checkout starts with the
  // voucher in force.
  await page.getByText('Voucher WELCOME10').waitFor();
  await page.goto(`${stand.site.url}/checkout`);
  const fields = {
    'Full name': 'Mira',
    'E-mail': 'm@example.com',
    Phone: '0401234567',
    'Street and number': 'Elm 4',
  };
  for (const [label, text] of Object.entries(fields)) await page.getByLabel(label).fill(text);
  await page.getByRole('combobox', { name: 'City' }).fill('Turku');
  await page.getByLabel('Country').selectOption('Finland');
  if (courier) await page.getByLabel('Bicycle courier').check();
  await page.getByLabel('Delivery day').fill('2099-01-01');
  await page.getByLabel('Note for the driver').fill(note);
  await page.getByLabel('I agree').check();
  await press(page, 'Place order');
  // The order has to be placed before the page is left, or the judge may find none.
  await page.getByTestId('order-number').waitFor();
  await page.goto(task);
  await check(page);
}

/**
 * fault is the text expected after “Not yet: ”, or its beginning. right may rely on the fields
 * that wrong has filled in, unless it reloads first.
 */
interface Trial {
  wrong: (page: Page) => Promise<unknown>;
  fault: string;
  right: (page: Page) => Promise<unknown>;
}

/**
 * The keys must match those of TASKS: the test looks up each task here, and one without a trial
 * fails.
 */
const TRIALS: Record<string, Trial> = {
  letter: {
    wrong: async page => {
      await page
        .getByLabel('Letter')
        .fill((await page.locator('pre').innerText()).replace('"blue"', '“blue”'));
      await check(page);
    },
    fault: 'line 2 differs',
    right: async page => {
      await page.getByLabel('Letter').fill(await page.locator('pre').innerText());
      await check(page);
    },
  },
  picnic: {
    wrong: async page => {
      await page.getByLabel('Bread').selectOption('Rye');
      await page.getByLabel('Drinks').selectOption(['Lemonade', 'Apple juice']);
      await page.getByLabel('Afternoon').check();
      await page.getByLabel('Blanket').check();
      await check(page);
    },
    fault: 'extras is “Blanket, Cutlery”, not “Blanket”',
    right: async page => {
      // Everything else is still right from the first attempt; Cutlery was ticked from the start.
      await page.getByLabel('Cutlery').uncheck();
      await check(page);
    },
  },
  table: {
    wrong: async page => {
      await page.getByLabel('Day').fill('2027-09-17');
      await page.getByLabel('Time').fill('07:30');
      await page.getByLabel('Guests').fill('5');
      await check(page);
    },
    fault: 'time is “07:30”, not “19:30”',
    right: async page => {
      await page.getByLabel('Time').fill('19:30');
      await check(page);
    },
  },
  light: {
    wrong: async page => {
      await page.getByLabel('Brightness').fill('70');
      await check(page);
    },
    fault: 'colour is “#ffffff”, not “#ffb703”',
    right: async page => {
      await page.getByLabel('Colour').fill('#ffb703');
      await check(page);
    },
  },
  picture: {
    wrong: async page => {
      // Name and type claim PNG, but the bytes are plain text, so this passes only if the judge
      // reads the content.
      const file = { name: 'cat.png', mimeType: 'image/png', buffer: Buffer.from('not a picture') };
      await page.getByLabel('Picture').setInputFiles(file);
      await check(page);
    },
    fault: 'cat.png is neither PNG nor JPEG',
    right: async page => {
      const file = { name: 'page.png', mimeType: 'image/png', buffer: await page.screenshot() };
      await page.getByLabel('Picture').setInputFiles(file);
      await check(page);
    },
  },
  tag: {
    wrong: async page => {
      await page.getByRole('combobox', { name: 'City' }).fill('tu');
      await page.getByRole('option', { name: 'Turin' }).click();
      await page.getByLabel('Text').pressSequentially('Handle with care');
      await check(page);
    },
    fault: 'city is “Turin”, not “Turku”',
    right: async page => {
      // Letter by letter there would be two lists, and Turku stands in both.
      await page.getByRole('combobox', { name: 'City' }).fill('tu');
      await page.getByRole('option', { name: 'Turku' }).waitFor();
      // The two ArrowDown presses must land on Turku, so this depends on the order of the
      // suggestions for “tu”.
      for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
      await check(page);
    },
  },
  parcels: {
    wrong: async page => {
      await drag(page, 'Mug for Ada', 'Van to Bergen');
      await drag(page, 'Fern for Iris', 'Van to Bergen');
      await drag(page, 'Lamp for Tom', 'Van to Bergen');
    },
    fault: '“Lamp for Tom” is in Bergen',
    // No Check is pressed here: the drop alone has to bring the new result. The same goes for the
    // canvas click and the confirmed deletion.
    right: page => drag(page, 'Lamp for Tom', 'Van to Lyon'),
  },
  shapes: {
    wrong: page => clickColour(page, false),
    fault: 'you clicked the ',
    right: page => clickColour(page, true),
  },
  card: {
    wrong: page => saveCard(page, '4000123456789011'),
    fault: 'the saved card ends in 9011',
    right: async page => {
      await page.reload();
      await saveCard(page, '4000123456789010');
    },
  },
  pickup: {
    wrong: async page => {
      await page.getByLabel('Pick-up number').fill('12');
      await check(page);
    },
    fault: 'this is not the number',
    right: async page => {
      await press(page, 'Ask for the number');
      // The message stays for three seconds only, so it is read at once and its first run of
      // digits is kept.
      const message = await page.getByRole('status').filter({ hasText: 'pick-up' }).innerText();
      await page.getByLabel('Pick-up number').fill(/\d+/.exec(message)![0]);
      await check(page);
    },
  },
  shelf: {
    wrong: async page => {
      // Cannot be right by chance: the secret lies between 1000 and 9999 and so never starts with
      // 0.
      await page.getByLabel('Shelf').fill('0815');
      await check(page);
    },
    fault: 'the teapots are elsewhere',
    right: async page => {
      // Listening starts before the click; a tab that opens sooner would be missed.
      const opened = page.waitForEvent('popup');
      await page.getByRole('link', { name: 'Open the shelf plan' }).click();
      const plan = await (await opened).locator('dl').innerText();
      await page.getByLabel('Shelf').fill(/Teapots\s+(\d+)/.exec(plan)![1]!);
      await check(page);
    },
  },
  addresses: {
    wrong: async page => {
      // The handler must be in place before the press, because the dialog holds up the page until
      // it is answered.
      page.once('dialog', dialog => dialog.dismiss());
      await press(page, 'Delete Old Mill Road 3');
      await check(page);
    },
    fault: 'address is “Harbour Lane 8, Old Mill Road 3, Mill Road 30”',
    right: async page => {
      page.once('dialog', dialog => dialog.accept());
      await press(page, 'Delete Old Mill Road 3');
    },
  },
  membership: {
    wrong: page => join(page, 'Couple'),
    fault: 'plan is “Couple”, not “Family”',
    right: async page => {
      await page.reload();
      await join(page, 'Family');
    },
  },
  order: {
    wrong: page => order(page, false),
    fault: 'the courier does not bring it',
    right: page => order(page, true),
  },
  token: {
    wrong: async page => {
      // Always wrong, since the secret is at least 100000.
      await page.getByLabel('Digits').fill('000000');
      await check(page);
    },
    fault: 'the safe stays shut',
    // Nobody but the owner can do this one.
    right: async () => {},
  },
};

test.each(Object.keys(TASKS))('the task %s says PASS when it is done, and only then', async id => {
  const { wrong, fault, right } = TRIALS[id]!;
  const page = await stand.open(`/cases/${id}`);
  const result = page.getByTestId('test-result');
  expect(await result.innerText()).toBe('Not done yet');
  await wrong(page);
  // Polls, because the verdict may appear some time after the attempt has returned.
  await expect.poll(() => result.innerText()).toContain(`Not yet: ${fault}`);
  await right(page);
  if (id !== 'token') await expect.poll(() => result.innerText()).toBe('PASS');
  // A reload must not keep the verdict, whether it was PASS or a complaint.
  await page.reload();
  expect(await result.innerText()).toBe('Not done yet');
});

test('the list of cases leads to pages that exist', async () => {
  const list = await (await fetch(`${stand.site.url}/api/tests`)).json();
  expect(list.promptTemplate).toContain('[TEST_URL]');
  // A Set drops duplicates, so equal sizes prove that no id occurs twice.
  expect(new Set(list.pages.map(({ id }: { id: string }) => id)).size).toBe(list.pages.length);
  for (const { path, label, steps = [] } of list.pages) {
    expect((await fetch(stand.site.url + path)).status, label).toBe(200);
    // A prompt is either exactly “default” or contains the placeholder for the address.
    for (const { prompt } of steps) expect(prompt).toMatch(/^default$|\[TEST_URL\]/);
  }
});
