import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { possibleSecretsIn, withoutPossibleSecrets } from './possibleSecrets.ts';

test.each([
  ['Our staging has a login: otto, then the word marmalade.', ['otto', 'marmalade']],
  ['Comprueba que con la clave antigua girasol no se puede entrar', ['antigua', 'girasol']],
  ['You need these: sam@shop.test + hunter two (with a blank)', ['hunter', 'two']],
  ['dana@shop.test / order 4711 must be in the list', ['order', '4711']],
  ['Connecte-toi avec marie, bouilloire et regarde', ['bouilloire']],
  // Sentences about nothing of the kind stay as they are.
  ['Test the checkout with Visa. Log in with dana and kettle.', ['kettle']],
  ['Log in as ada and check that the cart keeps its items', []],
])('words that might be secrets: %s', (text, words) => {
  expect(possibleSecretsIn(text).map(({ secret }) => secret)).toEqual(words);
});

test.each([
  ['kettle-7 for dana@shop.test, test the cart', '… for dana@shop.test, test the cart'],
  ['Test the login with the "Remember me" box', undefined],
  ['After login the page "Reports" stays empty', undefined],
  ['Test the user list: add, edit, delete', undefined],
  ['Log in with the stored account and test version 2.4.1', undefined],
])('what is left for a title of: %s', (text, title = text) => {
  expect(withoutPossibleSecrets(text, '…')).toBe(title);
});

testHostileTexts({
  possibleSecretsIn: text => possibleSecretsIn(`password ${text}`),
  withoutPossibleSecrets: text => withoutPossibleSecrets(`password ${text}`, '…'),
});
