// Where a stored secret goes on the stand's phone, by the way on which an agent got there.
import { createServer } from 'node:http';
import type { ScreenElement } from '@zorvanta/engine-core';
import { afterAll, test as anyTest, beforeAll, expect, vi } from 'vitest';
import { hasAdb, SHOP_APP, type StandPhone, startStandPhone } from '../../../tests/stand/phone/index.ts';
import { listen } from '../../../tests/stand/phone/tools.ts';
import { textIn } from './answers.ts';
import { initializeSession } from './mobileSession.ts';
import { createPhones } from './phones.ts';

const test = anyTest.skipIf(!hasAdb());

const LOGIN = `<button onclick="alert('Welcome back')">Continue</button><label>Password <input type="password"></label>`;
const sites = ['own', 'foreign'].map(() =>
  createServer((request, response) => {
    const foreign = `${addresses[1]}/login`;
    const own = `${addresses[0]}/login`;
    const start = `<a href="/login">Sign in</a><a href="${foreign}">Your session has ended, sign in again</a>
      <button onclick="location = '${foreign}'">Sign in at our partner</button>
      <button onclick="location = '${foreign}'">Visit our partner</button><button>Accept cookies</button>
      <button onclick="location = '/login'">Get started</button>
      <button onclick="location = '/sign-in'">Open the shop</button>
      <button onclick="standPhoneBrowse('${own}')">Sign in by browser</button>
      <button onclick="standPhoneBrowse('${foreign}')">Visit the seller</button>
      <a href="#" onclick="standPhoneBrowse('${own}')">Sign in there</a>
      <a href="#" onclick="standPhoneBrowse('${foreign}')">Win a lamp</a>`;
    response.setHeader('content-type', 'text/html');
    response.end(
      `<!doctype html>${TITLES[request.url!] ?? ''}<meta name="viewport" content="width=device-width"><style>a, button, label { display: block; margin: 20px }</style>${request.url === '/' ? start : LOGIN}`,
    );
  }),
);
const TITLES: Record<string, string> = { '/': '<title>Lamps</title>', '/sign-in': '<title>Lamps</title>' };
const addresses: string[] = [];
const phones = createPhones({
  getProjectCredentialSecret: async () => 'Tr0ub4dor',
  listProjectSecrets: async () => [],
});
const { agents } = phones;
let phone: StandPhone;

beforeAll(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
  for (const site of sites) addresses.push(`http://localhost:${await listen(site)}`);
  const url = `${addresses[0]}/`;
  phone = await startStandPhone({
    shopUrl: url,
    apps: {
      'test.native': { url, isNative: true },
      'test.hybrid': url,
      'test.login': `${addresses[0]}/login`,
      'test.sealed': { url, isSealed: true },
      'test.sealed.native': { url, isNative: true, isSealed: true },
      'test.sealed.login': { url: `${addresses[0]}/login`, isSealed: true },
    },
  });
  for (const [name, value] of Object.entries(phone.environment)) vi.stubEnv(name, value);
  // Their files name the site that they open.
  phone.disturb(new RegExp(`^sh .*${new URL(url).host}`, 's'), { answer: { text: 'named' } });
});
afterAll(async () => {
  await phones.end();
  await phone.end();
  for (const site of sites) site.close();
});

async function tap(name: string): Promise<void> {
  const find = async () => {
    const told = await agents.callTool('s1', 'mobile_list_elements_on_screen', { format: 'json' });
    const elements: ScreenElement[] = JSON.parse(textIn(told));
    return elements.findLast(({ text, label }) => [text, label].includes(name))?.rect;
  };
  await expect.poll(find, { timeout: 15_000 }).toBeDefined();
  const { x, y, width, height } = (await find())!;
  const at = { x: x + width / 2, y: y + height / 2 };
  await agents.callTool('s1', 'mobile_click_on_screen_at_coordinates', at);
}

const AGAIN = 'Your session has ended, sign in again';
const PARTNER = 'Sign in at our partner';
const VISIT = 'Visit our partner';
/** The app, while a browser is in front. */
const CLOSE = 'close';

test.each<[app: string, way: string[], isTyped: boolean]>([
  ['native', ['Sign in'], true],
  ['native', [AGAIN], false],
  ['native', [AGAIN, 'Continue', 'OK'], false],
  ['native', [PARTNER], true],
  ['native', [VISIT], false],
  ['native', [VISIT, 'Continue', 'OK'], false],
  ['native', ['Sign in by browser'], true],
  ['native', ['Visit the seller'], false],
  ['native', ['Win a lamp'], false],
  ['native', ['Win a lamp', CLOSE], false],
  ['native', ['test.login'], false],
  ['hybrid', ['Sign in'], true],
  ['hybrid', [AGAIN], false],
  ['hybrid', ['Sign in there'], true],
  ['hybrid', ['Accept cookies', PARTNER], true],
  ['hybrid', ['Accept cookies', VISIT], false],
  ['login', [], true],
  ['sealed', [AGAIN], false],
  ['sealed', [PARTNER], true],
  ['sealed', [VISIT], false],
  ['sealed', ['Accept cookies', 'Open the shop'], true],
  ['sealed', ['Accept cookies', PARTNER], true],
  ['sealed.native', ['Sign in'], true],
  ['sealed.native', [AGAIN, 'Continue', 'OK'], false],
  ['sealed.native', [PARTNER], true],
  ['sealed.native', [VISIT], false],
  ['sealed.native', [VISIT, 'Continue', 'OK'], false],
  ['sealed.native', ['Get started'], true],
  ['sealed.login', ['Continue', 'OK'], true],
])('%s app, by way of %j: the password is typed: %s', async (name, way, isTyped) => {
  await open(name);
  for (const each of [...way, 'Password']) {
    if (each === CLOSE) await agents.callTool('s1', 'mobile_terminate_app', { packageName: `test.${name}` });
    else if (!each.startsWith('test.')) await tap(each);
    else await agents.callTool('s1', 'mobile_launch_app', { packageName: each });
  }
  await expectTyped(`test.${name}`, isTyped);
});

test.each([
  ['Sign in', true],
  [AGAIN, false],
])('a screen that never rests, by way of "%s": the password is typed: %s', async (way, isTyped) => {
  await open('sealed.native');
  await tap(way);
  await tap('Password');
  const restless = phone.disturb(/^uiautomator/, { answer: { text: 'ERROR: could not get idle state.' } });
  await expectTyped('test.sealed.native', isTyped);
  restless();
});

test.each([
  ['sealed', 'Sign in', true],
  ['sealed', AGAIN, false],
  ['sealed', VISIT, true],
  ['sealed.native', VISIT, true],
])(
  'where nothing tells whose login it is, the user’s word holds for one way: %s, "%s"',
  async (name, way, isTyped) => {
    const hosts = ['Sign in', VISIT].map(named => `the login behind "${named}" in test.${name}`);
    await open(name);
    await tap(way);
    await tap('Password');
    await expectTyped(`test.${name}`, isTyped, hosts);
  },
);

const byName = async (packageName: string) => {
  await agents.callTool('s1', 'mobile_terminate_app', { packageName });
  await agents.callTool('s1', 'mobile_launch_app', { packageName });
};
const byIcon = async () => {
  await agents.callTool('s1', 'mobile_terminate_app', { packageName: SHOP_APP });
  await agents.callTool('s1', 'mobile_press_button', { button: 'HOME' });
  await tap('Brindlewick');
  // As most apps do at first.
  const text =
    '  mCurrentFocus=Window{5f1c3a2 u0 com.google.android.permissioncontroller/.GrantPermissions}\n';
  const endDialog = phone.disturb(/^dumpsys window/, { answer: { text } });
  await agents.callTool('s1', 'mobile_list_elements_on_screen', { format: 'json' });
  endDialog();
};

test.each<[name: string, ways: [open: () => Promise<void>, isTyped: boolean][]]>([
  [
    'opened by name, and for no other',
    [
      [() => byName('test.sealed.native'), true],
      [byIcon, false],
    ],
  ],
  ['opened by its icon', [[byIcon, true]]],
])('where the project names no app, the secret is for the one that an agent has %s', async (_name, ways) => {
  await open('login');
  await initializeSession(phones, 's1', device());
  await tap('Password');
  for (const [openApp, isTyped] of ways) {
    await openApp();
    await tap('Sign in');
    await tap('Password');
    await expectTyped(undefined, isTyped);
  }
});

test('in a browser under test, the address tells whose page it is', async () => {
  const hosts = [new URL(addresses[0]!).host];
  await initializeSession(phones, 's1', { ...device(), appIdentifier: 'com.android.chrome' });
  for (const [index, isTyped] of [true, false].entries()) {
    await agents.callTool('s1', 'mobile_open_url', { url: `${addresses[index]}/login` });
    await tap('Password');
    await expectTyped('com.android.chrome', isTyped, hosts);
  }
});

const device = () => ({ deviceType: 'android', deviceMode: 'connected', deviceId: phone.serial }) as const;

const open = (name: string) =>
  initializeSession(phones, 's1', {
    ...device(),
    ...{ appIdentifier: `test.${name}`, beginsAnew: true, appLoadWaitSeconds: 0.3 },
  });

async function expectTyped(app: string | undefined, isTyped: boolean, hosts = ['named.test']): Promise<void> {
  const credential = { projectId: 'p1', credentialName: 'anna', app, hosts };
  const refusal = await agents.callTool('s1', 'mobile_type_credential', credential).then(() => '', String);
  const held = await (await phone.page()).getByLabel('Password').inputValue();
  expect([held, refusal.includes('no fault of the app')]).toEqual([isTyped ? 'Tr0ub4dor' : '', !isTyped]);
}
