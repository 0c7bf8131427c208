import { expect, test } from 'vitest';
import { gradeCheck } from './demoChecks.ts';

const PAGE = `- banner [ref=f1e2]:
  - link "Cart 5" [ref=f1e10] → /cart
- main [ref=f1e13]:
  - heading "Your cart" [level=1]
  - row "Stoneware mug | €18.00 | 3" [ref=f1e20]
  - term: Total
  - definition: €145.00
  - button "Say \\"hello\\"" [ref=f1e34]`;

test.each<[string, string | undefined, boolean]>([
  ['"Stoneware mug" is on the page', undefined, true],
  ['The page shows "your cart"', undefined, true],
  ['"Total €145.00" is shown', undefined, true],
  ['"Free shipping" is on the page', undefined, false],
  ['"Free shipping" is not on the page', undefined, true],
  ['"Stoneware mug" is not on the page', undefined, false],
  ['"Stoneware mug" is missing', undefined, false],
  ['"Stoneware mug" is listed, but "Brass lamp" is not', undefined, true],
  ['"Stoneware mug" and "Brass lamp" are not listed', undefined, false],
  ['"Brass lamp" and "Fern" are not listed', undefined, true],
  ['The total', '€145.00', true],
  ['The total', '€45.00', false],
  ['The total', '€145', false],
  ['There is one mug', '1', false],
  ['There are three mugs', '3', true],
  ['The mug is there', undefined, false],
])('a page with a mug is told apart: %s → %s', (text, expected, passed) => {
  expect(gradeCheck({ text, expected, isStrict: true }, PAGE)).toMatchObject({ passed });
});
