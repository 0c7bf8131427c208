import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import type { Adb } from './adb.ts';
import { refuseField, refuseOnPhone, shownAddress } from './secretPlace.ts';
import { Trail } from './trail.ts';

const BAR = 'resource-id="com.android.chrome:id/url_bar" class="android.widget.EditText"';
const page = (inside: string) => `<node text="Shop" class="android.webkit.WebView">${inside}</node>`;

test.each([
  [`<node text="sso.test/login?a=1&amp;b=2" ${BAR} />`, 'https://sso.test/login?a=1&b=2'],
  [`${page('<node text="Hi" />')}<node text="http://sso.test" ${BAR}></node>`, 'http://sso.test'],
  [page(`<node text="shop.test" ${BAR} />`), undefined],
  [page(`<node class="android.view.View"><node text="shop.test" ${BAR}></node></node>`), undefined],
])('the address is what the browser says, and no part of the page: %s', (dump, address) => {
  expect(shownAddress(`<hierarchy><node class="android.widget.FrameLayout">${dump}</node></hierarchy>`)).toBe(
    address,
  );
});

const APP_LINKS = `  com.shop:
    ID: 01234567-89ab-cdef-0123-456789abcdef
    Signatures: [AB:CD]
    Domain verification state:
      www.shop.test: verified
      *.shop.example: none
    User 0:
      Verification link handling allowed: true`;

/** As the phone would find it. */
const APP_FILE = String.raw`pm() { echo package:/data/base.apk; }; unzip() { printf 'aHttps://SSO.partner.test/oauth\0storage.test\0b'; };`;

test.each([
  ['sso.partner.test/login', true],
  ['storage.test/sso', false],
  ['partner.test', false],
  ['sso.partner.tes', false],
  ['login.shop.test/a', true],
  ['shop.example', true],
  ['named.test', true],
  ['myshop.test', false],
  ['shop.test.evil.test', false],
])('behind a link a secret is for the domains of the app and of the user: %s', async (address, isMeant) => {
  const ask = async (_: string, [program, option, script, ...rest]: string[]) =>
    program === 'sh' ? String(execFileSync('sh', [option!, `${APP_FILE}${script}`, ...rest])) : APP_LINKS;
  const adb = { ask } as Partial<Record<keyof Adb, unknown>> as Adb;
  const dump = `<hierarchy><node text="${address}" ${BAR} />${page(PASSWORD)}</hierarchy>`;
  const phone = { deviceId: 'R5CT', avdName: null, platform: 'android' } as const;
  const options = {
    ...{ adb, findAppInFront: async () => 'com.android.chrome' },
    devices: { findProcess: async () => '' },
    iphones: { isDriven: () => false },
  };
  const place = { app: 'com.shop', hosts: ['named.test'] };
  expect((await refuseOnPhone(options, phone, place, { dump, fields: [] })) === undefined).toBe(isMeant);
});

test('a browser under test that has just begun may show anybody’s page', async () => {
  const app = 'com.android.chrome';
  const trail = new Trail(app);
  trail.own = ['https://evil.test/'];
  const phone = { deviceId: 'R5CT', avdName: null, platform: 'android', trail } as const;
  const options = {
    adb: { ask: async () => '' } as Partial<Adb> as Adb,
    findAppInFront: async () => app,
    devices: { findProcess: async () => '' },
    iphones: { isDriven: () => false },
  };
  const refusalAt = (address: string) => {
    const dump = `<hierarchy><node text="${address}" ${BAR} />${page(PASSWORD)}</hierarchy>`;
    return refuseOnPhone(options, phone, { app, hosts: ['shop.test'] }, { dump, fields: [] });
  };
  expect([await refusalAt('shop.test/login'), await refusalAt('evil.test/login')]).toEqual([
    undefined,
    expect.stringContaining('evil.test'),
  ]);
});

const MAIN_VIEW =
  'com.getcapacitor.CapacitorWebView{5a1d4e0 VFEDHVC.. ........ 0,0-720,1520 #7f0a1 app:id/webview}';
const OTHER_VIEW = 'android.webkit.WebView{77bd0c1 VFEDHVC.. ........ 0,0-720,1520}';

test.each<[page: string, server: object, views: string[], id: string, isTyped: boolean]>([
  ['of the app', {}, [MAIN_VIEW], 'webview', true],
  [
    'of the app, which lets in its partner',
    { allowNavigation: ['*.sso.test'] },
    [MAIN_VIEW],
    'webview',
    true,
  ],
  ['of anybody, as the app lets all in', { allowNavigation: ['*'] }, [MAIN_VIEW], 'webview', false],
  ['in a browser within the app', {}, [MAIN_VIEW], 'browser', false],
  ['in a second view', {}, [MAIN_VIEW, OTHER_VIEW], 'webview', false],
  ['of an app that is made in another way', {}, [OTHER_VIEW], 'webview', false],
])(
  'behind a link in a released app whose pages tell no address: a page %s',
  async (_, server, views, id, isTyped) => {
    const ask = async (_: string, [program, option, script, ...rest]: string[]) => {
      if (program === 'dumpsys')
        return `  ACTIVITY com.shop/.Main 7f3 pid=2\n    View Hierarchy:\n${views.join('\n')}`;
      const tools = `pm() { echo package:/data/base.apk; }; unzip() { [ "$2" = /data/base.apk ] && printf '%s' '${JSON.stringify({ server })}'; };`;
      return program === 'sh' ? String(execFileSync('sh', [option!, `${tools}${script}`, ...rest])) : '';
    };
    const trail = new Trail('com.shop');
    trail.see(
      [
        {
          type: 'android.view.View',
          inPage: true,
          clickable: true,
          rect: { x: 0, y: 0, width: 9, height: 9 },
        },
      ],
      'com.shop',
    );
    const answers = {
      isRunning: async () => true,
      showsPage: async () => true,
      readAddresses: async () => [],
    };
    await trail.follow('mobile_click_on_screen_at_coordinates', { x: 1, y: 1 }, answers);
    const options = {
      adb: { ask } as Partial<Record<keyof Adb, unknown>> as Adb,
      findAppInFront: async () => 'com.shop',
      devices: { findProcess: async () => '' },
      iphones: { isDriven: () => false },
    };
    const phone = { deviceId: 'R5CT', avdName: null, platform: 'android', trail } as const;
    const dump = `<hierarchy><node resource-id="com.shop:id/${id}" class="android.webkit.WebView">${page(PASSWORD)}</node></hierarchy>`;
    const refusal = await refuseOnPhone(options, phone, { hosts: ['shop.test'] }, { dump });
    expect(refusal === undefined).toBe(isTyped);
  },
);

const input = (attributes: string) =>
  `<node class="android.widget.EditText" password="false" ${attributes} />`;
const PASSWORD = '<node class="android.widget.EditText" password="true" />';

test.each([
  ['a message', input('focused="true" hint="Message" resource-id="app:id/composer"'), true],
  ['what it holds', input('focused="true" text="Tr0ub4dor"'), true],
  ['a name before a password', input('focused="true" hint="E-mail"') + PASSWORD, true],
  ['the name of the secret', input('focused="true" hint="Anna"') + PASSWORD, false],
  ['no name', input('focused="true" resource-id="app:id/input_2"'), false],
  ['a password that is shown', input('focused="true" text="old" resource-id="app:id/user_password"'), false],
])('whether a secret is kept from a field that tells %s', (_, dump, isRefused) => {
  const refusal = refuseField({ dump, fields: [] }, { name: 'anna', secret: 'Tr0ub4dor' });
  expect(refusal !== undefined).toBe(isRefused);
  expect(refusal ?? '').not.toContain('Tr0ub4dor');
});
