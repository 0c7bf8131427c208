/*
 * Pins duplicate detection at the default threshold of 0.5: three shared words out of six distinct
 * ones (3 / 6) are just enough, two out of six are not, and texts without words never match.
 */
import { expect, test } from 'vitest';
import { isDuplicateMemory } from './memoryDedup.ts';

test.each([
  ['Log in with the TEST account!', 'log in with the test account', true],
  ['alpha beta gamma delta', 'alpha beta gamma epsilon zeta', true],
  ['alpha beta gamma delta', 'alpha beta epsilon zeta', false],
  ['Кнопка Save открывает корзину', 'После Save страница закрывается', false],
  ['Кнопка Save открывает корзину', 'кнопка save открывает корзину.', true],
  ['?!', '?!', false],
])('%s and %s say the same: %s', (proposed, existing, same) => {
  expect(isDuplicateMemory(proposed, ['something else', existing])).toBe(same);
});
