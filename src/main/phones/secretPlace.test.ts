import { expect, test } from 'vitest';
import type { Adb } from './adb.ts';
import { refuseField, refuseOnPhone, shownAddress } from './secretPlace.ts';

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

test.each([
  ['login.shop.test/a', true],
  ['shop.example', true],
  ['named.test', true],
  ['myshop.test', false],
  ['shop.test.evil.test', false],
])('behind a link a secret is for the domains of the app and of the user: %s', async (address, isMeant) => {
  const adb = {
    ask: async () => APP_LINKS,
    onDevice: async () => ({ stdout: `<hierarchy><node text="${address}" ${BAR} /></hierarchy>` }),
  } as Partial<Record<keyof Adb, unknown>> as Adb;
  const phone = { deviceId: 'R5CT', avdName: null, platform: 'android' } as const;
  const findAppInFront = async () => 'com.android.chrome';
  const place = { app: 'com.shop', hosts: ['named.test'] };
  expect((await refuseOnPhone({ adb, findAppInFront }, phone, place)) === undefined).toBe(isMeant);
});

const input = (attributes: string) =>
  `<node class="android.widget.EditText" password="false" ${attributes} />`;
const PASSWORD = '<node class="android.widget.EditText" password="true" />';

test.each([
  ['a message', input('focused="true" hint="Message" resource-id="app:id/composer"'), true],
  ['what it holds', input('focused="true" text="Tr0ub4dor"'), true],
  ['a name beside a password', input('focused="true" hint="Staff"') + PASSWORD, false],
  ['no name', input('focused="true" resource-id="app:id/input_2"'), false],
  ['a password that is shown', input('focused="true" text="old" resource-id="app:id/user_password"'), false],
])('whether a secret is kept from a field that tells %s', (_, dump, isRefused) => {
  const refusal = refuseField(dump, { name: 'anna', secret: 'Tr0ub4dor' });
  expect(refusal !== undefined).toBe(isRefused);
  expect(refusal ?? '').not.toContain('Tr0ub4dor');
});
