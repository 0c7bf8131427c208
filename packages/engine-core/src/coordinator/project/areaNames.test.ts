/*
 * Pins down when two area names count as one, which of several names fits best, and whether an
 * issue's text may concern an area. Pairs of names go through one graded comparison, from equal
 * keys down to shared words, while an issue's text needs only a single telling word in common with
 * a name.
 */
import { expect, test } from 'vitest';
import { areaNamesMatch, hasAnyTokenMatch, matchesOfArea } from './areaNames.ts';

test.each([
  ['Smoke: Checkout', 'checkout', true],
  ['Pricing & Plans', 'Plans and pricing', true],
  ['Sign in', 'Sign up & Sign in', true],
  ['Sign in', 'Sign up', false],
  ['Log in', 'Log out', false],
  ['User settings', 'Account settings', false],
  ['Checkout page', 'Login page', false],
  ['Blog', 'Log', false],
  ['Log-in', 'Login', true],
  ['Home', 'Homepage', true],
  ['Payment', 'Payments', true],
  ['Accounts', 'Accounting', false],
  ['Plan A', 'Plan B', false],
  ['Step 1', 'Step 2', false],
  ['Оформление заказа', 'Заказ: оформление заказа', true],
  ['Корзина', 'Профиль', false],
  ['ログイン', 'ログイン画面', true],
  ['ログイン画面', '検索画面', false],
  ['Bestellübersicht', 'BESTELLÜBERSICHT', true],
  ['', 'Home', false],
])('%s is the area %s: %s', (one, other, expected) => {
  expect(areaNamesMatch(one, other)).toBe(expected);
  // The comparison counts shared words from the first name's side, so both orders are checked.
  expect(areaNamesMatch(other, one)).toBe(expected);
});

test('an area gives way to none that only sounds like it', () => {
  const named = (names: string[]) => matchesOfArea(names, 'settings', name => name);
  // "Settings" scores 3 and "User settings" 2, and only the highest group comes back.
  expect(named(['User settings', 'Settings', 'Home'])).toEqual(['Settings']);
  expect(named(['User settings', 'Home'])).toEqual(['User settings']);
});

test.each([
  ['Cart total ignores the quantity', ['Shopping cart'], true],
  ['В корзине неверная сумма', ['Корзина'], true],
  ['カートの合計が間違っている', ['カート'], true],
  ['The search page is slow', ['Login page'], false],
  ['', ['Login'], false],
])('the issue "%s" concerns %j: %s', (text, areas, expected) => {
  expect(hasAnyTokenMatch(text, areas)).toBe(expected);
});
