import { expect, test } from 'vitest';
import { shownAddress } from './secretPlace.ts';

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
