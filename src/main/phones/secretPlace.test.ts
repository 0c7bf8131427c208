import { expect, test } from 'vitest';
import { refuseField, shownAddress } from './secretPlace.ts';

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
