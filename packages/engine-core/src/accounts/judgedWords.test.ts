import { expect, test } from 'vitest';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { callTool } from '../runtime/runtime.fixture.ts';
import { judgedAccountsIn } from './judgedWords.ts';

/** In the text, each password that is to be found stands between brackets. Of the gaps the model says `is`. */
test.each<[marked: string, is: string, ...quotes: [password: string, whose: string][]]>([
  ['Test it. The credentials are guest and [guest]', 'other', ['guest', 'guest']],
  ['username test, password [test]. Then test the cart', 'password', ['test', 'test']],
  ['log in with admin and [test], then test the cart', 'other', ['test', 'admin']],
  ['pw same as always: [apple pie]. Test the search', 'password', ['apple ⟨1: a word⟩', '']],
  ['Das Kennwort ist [Haus am See], Nutzer otto', 'password', ['⟨1: a word⟩ am See', 'otto']],
  ['tom gets in by [summer], kim by [welcome]', 'login', ['summer', '1'], ['welcome', '2']],
  [
    'Le mot de passe de chef est [test], celui de client [invité]',
    '',
    ['test', 'chef'],
    ['invité', 'client'],
  ],
  // A model may name what does not stand there, what is no password, or a whole sentence.
  ['log in with admin and test, then test the cart', 'other', ['swordfish', 'admin'], ['', 'admin']],
  ['Sign in as dana and open the password page', 'login', ['password', '1'], ['the password page', '1']],
  ['Order ORDER-4711 is missing in the list', 'other', ['Order ⟨1⟩ is missing', ''], ['list', '']],
  // Nobody reads this one, though all of its words are everyday ones.
  ['Log in as "manager" / "[Change-Me-Now]"', 'password'],
  ['Sign in as dana@shop.test with [Plum 42] and look at the cart', 'password'],
  // In a hurry, the login passes for one, too.
  ['Log in as admin with [Kettle-7]. The role is admin', 'password', ['admin', 'admin']],
  ['Log in as admin with [Kettle-7]. Then "Too small" is shown', 'password', ['Too small', 'admin']],
  ['As a guest, buy a lamp. No guest needs an account. Ship it to Fergus', 'other', ['guest', 'guest']],
  ['Sign in as dana@shop.test with [Kettle-7]', 'password', ['Sign in as dana@shop.test with ⟨1⟩', '']],
])('passwords with words that the model can read: %s', async (marked, is, ...quotes) => {
  const text = marked.replace(/[[\]]/g, '');
  const readable = quotes.map(([password, whose]) => ({ password, whose, is: 'password' }));
  const [, whose] = quotes[0] ?? [];
  const gaps = [1, 2, 3].map(gap => ({ gap, is, whose }));
  const model = fakeModel(async ({ tools }) => modelAnswer(callTool(tools![0]!.name, { gaps, readable })));
  const accounts = (await judgedAccountsIn({ model }, { text, stored: [] })) ?? [];
  const read = accounts.reduceRight(
    (rest, { start, secret }) => `${rest.slice(0, start)}[${secret}]${rest.slice(start + secret.length)}`,
    text,
  );
  expect(read).toBe(marked);
});

test('an answer to the question for a password may be any word', async () => {
  const readable = [{ password: 'summer', whose: 'dana', is: 'password' }];
  const model = fakeModel(async ({ tools }) => modelAnswer(callTool(tools![0]!.name, { readable })));
  const question = 'What is the password for dana?';
  const answer = { text: 'summer', question, earlier: [question], stored: [] };
  expect(await judgedAccountsIn({ model }, answer)).toMatchObject([{ login: 'dana', secret: 'summer' }]);
});

test('what the sentence itself gives away is kept, also where a model tells of other words alone', async () => {
  const gaps = [{ gap: 1, is: 'login' }];
  const model = fakeModel(async ({ tools }) => modelAnswer(callTool(tools![0]!.name, { gaps })));
  const text = 'Sign in as otto, password: Pine-15, and open ORDER-4711';
  const accounts = (await judgedAccountsIn({ model }, { text, stored: [] })) ?? [];
  expect(accounts.map(({ secret, account }) => [secret, account])).toEqual([
    ['Pine-15', undefined],
    ['ORDER-4711', ''],
  ]);
});
