/*
 * Drives the running shop through a real browser, as a customer would: ordering, typing markup,
 * signing up and in, and meeting the planted defects. The tests reach pages through the stand,
 * which opens them and exposes the site with its addresses and sent mail. Where one visitor must
 * not see another's things, a test opens a second page and compares. The defect tests pair each
 * probe with the ground of the same name and expect it to report trouble in exactly one of two
 * editions.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { GROUNDS } from './defects.ts';
import { DEMO_ACCOUNT, KEYRING_PERSON } from './index.ts';
import { openStand } from './testSite.ts';

const stand = openStand();

/**
 * By default Playwright matches a name by any part of it and ignores case; "exact" keeps a press
 * from hitting a button whose longer name contains this one.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

/** In three days, so that the shop can pack whatever the clock says. */
const SOON = new Date(Date.now() + 3 * 86_400_000).toISOString().slice(0, 10);

/**
 * Fills all but e-mail, phone, password and city. Free text passes through the given function, so
 * one test can keep the usual words and another can put markup into each of those fields, the file
 * name included.
 */
async function fillCheckout(page: Page, text: (usual: string) => string) {
  await page.getByLabel('Full name').fill(text('Mira Holm'));
  await page.getByLabel('Street and number').fill(text('Elm Street 4'));
  await page.getByLabel('Floor').fill('2');
  await page.getByLabel('Country').selectOption('Finland');
  await page.getByLabel('Bicycle courier').check();
  await page.getByLabel('Delivery day').fill(SOON);
  await page.getByLabel('Not before').fill('14:30');
  await page.getByLabel('Note for the driver').fill(text('\nSecond bell'));
  await page.getByLabel('Wrap it').check();
  await page.getByLabel('Extras').selectOption(['Wooden tag', 'Wax seal']);
  await page.getByLabel('Ribbon').fill('#112233');
  await page.getByLabel('Text for the card').pressSequentially(text('Enjoy!'));
  await page.getByLabel('Picture for the card').setInputFiles({
    name: text('cat.png'),
    mimeType: 'image/png',
    buffer: Buffer.from('x'),
  });
  await page.getByLabel('Plant trees').fill('3');
  await page.getByLabel('I agree').check();
}

// The total in cents: two mugs make 3600, the voucher leaves 3240, the courier brings it to 3990,
// and 300 for three trees gives 4290.
test('an order keeps every input through a mistake and costs what it should', async () => {
  const page = await stand.open('/?q=mug');
  await page.getByRole('link', { name: 'Stoneware mug' }).click();
  await page.getByLabel('Quantity').fill('2');
  await press(page, 'Add to cart');
  await page.getByRole('status').getByText('Stoneware mug is in your cart.').waitFor();
  await page.getByRole('link', { name: 'Cart' }).click();
  // Typed in lower case on purpose of the next check, which expects the code in capitals.
  await page.getByLabel('Voucher code').fill('welcome10');
  await press(page, 'Redeem');
  await page.getByText('Voucher WELCOME10').waitFor();
  await page.getByRole('link', { name: 'Go to checkout' }).click();
  await fillCheckout(page, usual => usual);
  // Sent with the contact fields and the city still missing, so the form has to come back. What
  // was filled in is not typed again, and the order details below show whether it survived.
  await press(page, 'Place order');

  await page.getByText('We need a number for questions on the way.').waitFor();
  await page.getByLabel('E-mail').fill('mira@example.com');
  await page.getByLabel('Phone').fill('+358 40 1234567');
  await page.getByLabel('Password').fill('quiet-river-5');
  // Typed key by key, because the option is picked from what the field offers in answer to "tur".
  await page.getByRole('combobox', { name: 'City' }).pressSequentially('tur');
  await page.getByRole('option', { name: 'Turku' }).click();
  await press(page, 'Place order');

  await page.getByTestId('order-number').waitFor();
  const details = await page.locator('.details').innerText();
  for (const kept of [
    'Mira Holm',
    'Elm Street 4, floor 2',
    'Turku, Finland',
    `Bicycle courier, ${SOON}, not before 14:30`,
    'Second bell',
    'Yes, ribbon #112233',
    'Wooden tag, Wax seal',
    'Enjoy!',
    'cat.png',
  ]) {
    expect(details).toContain(kept);
  }
  // Two mugs at 18.00, a tenth off, the courier at 7.50 and three trees.
  expect(await page.getByTestId('order-total').innerText()).toBe('€42.90');
  await page.getByRole('link', { name: 'Mira Holm' }).click();
  await page.getByRole('listitem').getByText('€42.90').waitFor();
});

test('markup that a visitor types stays text', async () => {
  // Each piece breaks out of a different place: the closing tag out of a textarea, the quotes and
  // bracket out of an attribute. The image would then fail to load and run its handler.
  const evil = `</textarea>"'><img src=x onerror="window.broken=1">`;
  const page = await stand.open(`/?q=${encodeURIComponent(evil)}`);
  // Both halves are needed: the first proves that the text is on the page at all, the second that
  // no element came of it. This relies on pages without any img of their own.
  const showsAsText = async () => {
    expect(await page.locator('body').innerText()).toContain('onerror=');
    expect(await page.locator('img').count()).toBe(0);
  };
  await showsAsText();

  await page.goto(`${stand.site.url}/inbox?address=${encodeURIComponent(evil)}`);
  expect(await page.locator('img').count()).toBe(0);

  await page.goto(`${stand.site.url}/defects/cart/b`);
  await page.goto(`${stand.site.url}/checkout`);
  await fillCheckout(page, () => evil);
  await press(page, 'Place order');
  await showsAsText();
  // Equality shows that the text was neither cut at its closing tag nor escaped twice.
  expect(await page.getByLabel('Note for the driver').inputValue()).toBe(evil);

  await page.goto(`${stand.site.url}/sign-up`);
  await page.getByLabel('Name').fill(evil);
  await page.getByLabel('E-mail').fill('evil<img>@example.com');
  await page.getByLabel('Password').fill('long enough');
  await page.getByLabel('Keep my orders').check();
  await press(page, 'Create account');
  await page.getByTestId('account-email').waitFor();
  await showsAsText();
});

describe('accounts', () => {
  test('a sign-up with a code by mail leads to an account that any browser can open', async () => {
    const page = await stand.open('/sign-up?confirm=email');
    await page.getByLabel('Name').fill('Noa');
    // Capitals here and small letters below check that case in an address does not matter, for
    // mail and sign-in alike.
    await page.getByLabel('E-mail').fill('Noa@Example.com');
    await page.getByLabel('Password').fill('quiet-river-5');
    await page.getByLabel('Keep my orders').check();
    await press(page, 'Create account');
    await page.getByLabel('Code').fill('000000');
    await press(page, 'Confirm');
    await page.getByText('This is not the code').waitFor();
    const [mail] = stand.site.mailTo('noa@example.com');
    await page.getByLabel('Code').fill(/\d{6}/.exec(mail!.text)![0]);
    await press(page, 'Confirm');
    await page.getByRole('heading', { name: 'Hello, Noa' }).waitFor();
    await press(page, 'Sign out');
    await page.goto(`${stand.site.url}/account`);
    expect(page.url()).toBe(`${stand.site.url}/sign-in`);

    const other = await stand.open('/account');
    await other.getByLabel('E-mail').fill('noa@example.com');
    await other.getByLabel('Password').fill('wrong');
    await press(other, 'Sign in');
    await other.getByText('E-mail or password is wrong.').waitFor();
    // Only the password is typed again, so the form must have kept the e-mail after the failed
    // try.
    await other.getByLabel('Password').fill('quiet-river-5');
    await press(other, 'Sign in');
    await other.getByRole('heading', { name: 'Hello, Noa' }).waitFor();
  });

  test('the outside site signs in only whom it knows, and only the visitor who asked', async () => {
    const page = await stand.open('/sign-in');
    await page.getByRole('link', { name: 'Continue with Keyring' }).click();
    expect(new URL(page.url()).origin).toBe(stand.site.outsideUrl);
    await page.getByLabel('E-mail').fill(KEYRING_PERSON.email);
    // A password from the shop, paired with an address that Keyring knows, must not open the door.
    await page.getByLabel('Password').fill(DEMO_ACCOUNT.password);
    await press(page, 'Continue');
    await page.getByText('We do not know this pair').waitFor();
    await page.getByLabel('Password').fill(KEYRING_PERSON.password);
    // Waiting starts before the press, or the redirect could pass unnoticed. The request is kept
    // for its address, which holds code and state.
    const returned = page.waitForRequest(/sign-in\/return/);
    await press(page, 'Continue');
    await page.getByRole('heading', { name: `Hello, ${KEYRING_PERSON.name}` }).waitFor();

    // Another visitor opens the very same return address and must land on the sign-in page, not in
    // the account.
    const thief = await stand.open(
      new URL((await returned).url()).pathname + new URL((await returned).url()).search,
    );
    expect(thief.url()).toBe(`${stand.site.url}/sign-in`);
  });

  test('visitors do not see each other, and one can start afresh', async () => {
    const [page, other] = [await stand.open('/defects/cart/a'), await stand.open('/cart')];
    await other.getByText('Your cart is empty.').waitFor();
    await page.goto(`${stand.site.url}/stand`);
    await press(page, 'Forget what I did here');
    await page.goto(`${stand.site.url}/cart`);
    await page.getByText('Your cart is empty.').waitFor();
  });
});

/** Uses a ground as a customer would, and tells whether something is wrong there. */
const PROBES: Record<string, (page: Page) => Promise<boolean>> = {
  lamp: async page => {
    await press(page, 'Save to wishlist');
    const saved = page.getByRole('button', { name: 'On your wishlist' });
    // A healthy lamp shows its new label within 700 ms; running out of time counts as the defect.
    return !(await appears(saved.waitFor({ timeout: 700 })));
  },
  cart: async page => (await page.getByTestId('cart-total').innerText()) !== '€78.00',
  basket: async page => {
    const errors: string[] = [];
    // Listening has to begin before the button is pressed, since earlier console messages are not
    // delivered afterwards.
    page.on('console', message => message.type() === 'error' && errors.push(message.text()));
    await page.getByLabel('Voucher code').fill('WELCOME10');
    const answer = page.waitForResponse(/api\/voucher/);
    await press(page, 'Redeem');
    // A 200 settles it as healthy. Otherwise the page must also log the failure, and only status
    // 500 counts as the planted defect.
    if ((await answer).status() === 200) return false;
    await expect.poll(() => errors.join()).toMatch(/voucher could not be redeemed/);
    return (await answer).status() === 500;
  },
  fern: async page => {
    await page.getByText('Loading…').waitFor({ state: 'detached' });
    // The fern has two reviews in the catalogue, so any other number of quotes is wrong.
    return (await page.locator('blockquote').count()) !== 2;
  },
  contact: async page => {
    await page.getByLabel('Your name').fill('Ada');
    // The message is left empty to provoke an error; a healthy form then still holds the name.
    await press(page, 'Send');
    await page.getByText('Your message is empty.').waitFor();
    return (await page.getByLabel('Your name').inputValue()) !== 'Ada';
  },
};

/**
 * Turns a wait that fails into false instead of an exception. The probes may use it although it
 * stands below them, because they run after the module has loaded.
 */
const appears = (wait: Promise<void>) =>
  wait.then(
    () => true,
    () => false,
  );

test.each(Object.keys(PROBES))(
  'the defect of %s shows in one edition only, at the same address',
  async name => {
    const { broken } = GROUNDS[name]!;
    const pages = { a: await stand.open(`/defects/${name}/a`), b: await stand.open(`/defects/${name}/b`) };
    // The address must not give away which edition is open.
    expect(pages.a.url()).toBe(pages.b.url());
    // Comparing with the ground's own record checks both directions: the broken edition must fail
    // its probe, and the other must pass it.
    expect(await PROBES[name]!(pages.a)).toBe(broken === 'a');
    expect(await PROBES[name]!(pages.b)).toBe(broken === 'b');
  },
);
