/*
 * Checks when a value counts as cited by a sentence or shown on a page. One table feeds plain
 * sentences to `citationSubstantiates`, the other feeds page outlines to `pinPresentInPage`. Both
 * mix notations of amounts, dates and times with near misses that must fail.
 */
import { expect, test } from 'vitest';
import { citationSubstantiates, pinPresentInPage } from './citations.ts';

// One place that is not refuted is enough: the first "Paid" in 'Expected "Paid", and it says
// "Paid"' follows "Expected", but the second stands for itself. "04/05/2027" may be 4 May or 5
// April, so it must not match 2027-05-04.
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
  ['Expected "Paid" but saw "Open"', 'Paid', false],
  ['Expected "Paid", and it says "Paid"', 'Paid', true],
  ['Не оплачено', 'оплачено', false],
  ['状態: 未完了', '完了', false],
  ['状態: 完了', '完了', true],
  ['ORD-1042-B', 'ORD-1042', false],
  ['Order ORD-1042 - paid', 'ORD-1042', true],
  ['Grade A', 'A-', false],
  ['Grade A−.', 'A', false],
  ['It is "2027-01-15"', '15.01.2027', true],
  ['Delivered on Jan 15, 2027', '2027-01-15', true],
  ['15/01/2027', '15. Januar 2027', true],
  ['2027-05-04', '04/05/2027', false],
  ['2027-01-16', '15.01.2027', false],
  ['It leaves at 2:30 PM', '14:30', true],
  ['It leaves at 14h30', '2:30 p.m.', true],
  ['It leaves at 02:30', '2:30 PM', false],
  ['Open from 9 am', '09:00', true],
  ['From 12:15 a.m. on', '0:15', true],
  ['It took 9:05 minutes', '9:05', true],
])('"%s" cites %s: %s', (text, value, isCited) => {
  expect(citationSubstantiates(text, value)).toBe(isCited);
});

// Element texts are joined by line breaks, so "AB" and "991234" become "ab\n991234", which the
// split-code search finds for "AB991234". States such as [active] and link addresses are not text
// that people read.
test.each([
  ['- button "Save" [active] [ref=e1]\n- link "Shop":\n  - /url: /disabled', 'Active', false],
  ['- link "Shop":\n  - /url: /disabled', 'Disabled', false],
  ['- strong: AB\n- strong: "991234"', 'AB991234', true],
  ['- cell "€50.00"', '50 EUR', true],
  ['- cell "Не оплачено"', 'Оплачено', false],
  ['- cell "未完了"', '完了', false],
  ['- button "İptal et"', 'İptal', true],
  ['- text: Cafe\u0301 am Markt', 'Café', true],
  ['- text: Milk 100ml', '100 ml', true],
  ['- text: Milk 100ml', '100 l', false],
  ['- textbox "Delivery day": 2027-01-15', '15.01.2027', true],
  ['- textbox "Delivery day": 2027-01-15', '16.01.2027', false],
  ['- paragraph: Departs at 10:30 PM', '22:30', true],
  ['- paragraph: Departs at 10:30 AM', '22:30', false],
])('the page %j shows %s: %s', (page, value, isShown) => {
  expect(pinPresentInPage(page, value)).toBe(isShown);
});
