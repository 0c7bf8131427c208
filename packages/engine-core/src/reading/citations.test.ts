import { expect, test } from 'vitest';
import { citationSubstantiates, pinPresentInPage } from './citations.ts';

test.each([
  ['Total: 1.250,00 €', '€1,250', true],
  ['The total is $50.00', '€50.00', false],
  ['12,50 €', '50', false],
  ['Due 12/05/2025', '5', false],
  ['Due 12/05/2025.', '12/05/2025', true],
  ['Order 1041 is on its way.', 'order 1041', true],
  ['Order 1042', 'Order 1041', false],
  ['The banner says Saved.', 'Saved', true],
  ['Unsaved', 'Saved', false],
  ['Grade A', 'A-', false],
  ['Grade A−.', 'A', false],
])('"%s" cites %s: %s', (text, value, isCited) => {
  expect(citationSubstantiates(text, value)).toBe(isCited);
});

test.each([
  ['- button "Save" [active] [ref=e1]\n- link "Shop":\n  - /url: /disabled', 'Active', false],
  ['- link "Shop":\n  - /url: /disabled', 'Disabled', false],
  ['- strong: AB\n- strong: "991234"', 'AB991234', true],
  ['- cell "€50.00"', '50 EUR', true],
  ['- button "İptal et"', 'İptal', true],
  ['- text: Cafe\u0301 am Markt', 'Café', true],
])('the page %j shows %s: %s', (page, value, isShown) => {
  expect(pinPresentInPage(page, value)).toBe(isShown);
});
