import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { possibleSecretsIn, withoutPossibleSecrets } from './possibleSecrets.ts';

test.each([
  ['Our staging has a login: otto, then the word marmalade.', ['otto', 'marmalade']],
  ['Comprueba que con la clave antigua girasol no se puede entrar', ['antigua', 'girasol']],
  ['You need these: sam@shop.test + hunter two (with a blank)', ['hunter', 'two', 'blank']],
  ['dana@shop.test / order 4711 must be in the list', ['order', '4711']],
  ['Connecte-toi avec marie, bouilloire et regarde', ['marie', 'bouilloire']],
  ['DB_URL=postgres://shop:kettle@db.test/shop\nSTRIPE_KEY=sk_test_4eC39H', ['kettle', 'sk_test_4eC39H']],
  ['Send Authorization: Basic b3R0bzptYXJtYWxhZGU= with it', ['Basic', 'b3R0bzptYXJtYWxhZGU=']],
  ['Otto / marmalade', ['marmalade']],
  ['It runs on port 5173. Sign in as otto with 4711', ['otto', '4711']],
  // Whoever has to understand a sentence reads the words that most people use, and those about nothing of the kind.
  ['Test the checkout with Visa. Log in with dana and kettle.', ['dana', 'kettle']],
  ['Log in as ada and check that the cart keeps its items', ['ada']],
  ['Our new tester has the word kettle. Sign in as her.', ['kettle']],
  ['Anna comes in with saffron, and then the login page is empty', ['Anna', 'saffron']],
  // Who is named may have one, whatever words tell it.
  ['Test the bookings. Olaf needs marmalade to start his day there.', ['marmalade']],
  ['Thomas passe avec framboise, regarde ses commandes', ['framboise']],
  ['Zoe opens the portal by 4711 or "purple rain"', ['4711', 'purple rain']],
  // Some of its words are common.
  ['The back office has a password: head over heels', ['head', 'over', 'heels']],
  ['The pass phrase for Ivo is correct horse battery', ['Ivo', 'correct', 'horse', 'battery']],
  ['La directrice, Mme Roux, ouvre tout avec parapluie', ['Roux', 'parapluie']],
  ['You are reviewer7. Approve an article. The phrase is "green boats".', ['reviewer7', 'green boats']],
  ['Assign the task to Peter and check that it moves', []],
  ['Add a croissant and two espressos to the cart', []],
  ['[retest:i1] Re-test issue "The PIN 1234 of Olaf is refused" as dana / kettle', ['dana', 'kettle']],
])('words that might be secrets: %s', (text, words) => {
  expect(possibleSecretsIn(text).map(({ secret }) => secret)).toEqual(words);
});

test.each([
  ['sorry, liquorice', ['liquorice']],
  ['no, purple-snow', ['purple-snow']],
  ['great, thanks! Now the check-in, please', []],
])('what may correct a password: %s', (text, words) => {
  const found = possibleSecretsIn(text, '', { isAboutAccount: () => true, goesOn: true });
  expect(found.map(({ secret }) => secret)).toEqual(words);
});

test.each([
  ['kettle-7 for dana@shop.test, test the cart', '… for dana@shop.test, test the cart'],
  ['Anmelden mit hans@shop.test und regenbogen', 'Anmelden mit hans@shop.test und …'],
  ['Test https://ann:kettle@shop.test/cart', 'Test https://shop.test/cart'],
  ['Log in and open kite-shop.com', undefined],
  ['Test the 10% voucher on 2024-05-01 with the check-out 2.4', undefined],
])('what is left for a title of: %s', (text, title = text) => {
  expect(withoutPossibleSecrets(text, '…')).toBe(title);
});

testHostileTexts({
  possibleSecretsIn: text => possibleSecretsIn(`password ${text}`),
  withoutPossibleSecrets: text => withoutPossibleSecrets(`password ${text}`, '…'),
});
