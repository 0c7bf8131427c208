/*
 * Checks that ids made from texts stay readable, and carry a hash of the text where letters would
 * be lost or cut off.
 */
import { expect, test } from 'vitest';
import { stableIssueIdFromText, toStableSurfaceId } from './stableIds.ts';

test('ids stay readable, and different texts never share one', () => {
  expect(toStableSurfaceId('Sign Up', '/signup')).toBe('surface_signup_sign_up');
  expect(toStableSurfaceId('')).toBe('surface_scope_area');
  expect(stableIssueIdFromText('x', ' Pay -- now! ')).toBe('x_pay_now');
  expect(toStableSurfaceId('Корзина', 'https://a.example/cart/')).toBe(
    toStableSurfaceId(' корзина', 'a.example/cart'),
  );
  // 132 characters, beyond the limits of 72 and 96, so the final A or B is cut off and only the
  // hash tells them apart.
  const long = 'a very long story about a button '.repeat(4);
  const texts = [
    'Кнопка «Купить»',
    'Кнопка «Найти»',
    '支払い',
    '検索',
    'Menü 1',
    'Men 1',
    `${long}A`,
    `${long}B`,
  ];
  expect(new Set(texts.map(text => stableIssueIdFromText('x', text))).size).toBe(texts.length);
  expect(new Set(texts.map(text => toStableSurfaceId(text, 'https://a.example/'))).size).toBe(texts.length);
});
