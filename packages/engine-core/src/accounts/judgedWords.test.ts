/*
 * Checks `judgedAccountsIn` with fake models whose answers are set by each test, so what is tried
 * is how told words are matched to the text, and not how well a model judges. A fake mostly calls
 * the first tool that it is offered with a list of secrets; the code then looks for each one in
 * the message and gives back its true place, word and login. Words that look odd reach the model
 * as numbered gaps, so an answer may say "⟨1⟩" where the result must say "Kettle-7". The later
 * tests cover the ways in which an answer fails: none at all, an empty one, or one that quotes
 * what is not there.
 */
import { expect, test } from 'vitest';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { callTool, say, textOf } from '../runtime/runtime.fixture.ts';
import { judgedAccountsIn } from './judgedWords.ts';

/**
 * Gives the same list however often it is asked. A row that names "swordfish" is therefore asked a
 * second time, repeats itself, and the word must still be dropped.
 */
const answering = (...secrets: object[]) =>
  fakeModel(async ({ tools }) => modelAnswer(callTool(tools![0]!.name, { secrets })));

/** In the text, each password that is to be found stands between brackets. */
test.each<[marked: string, ...secrets: [secret: string, whose?: string, before?: string][]]>([
  ['Take kbauer and [marmalade]', ['marmalade', 'kbauer']],
  ['Test it. The credentials are guest and [guest]', ['guest', 'guest']],
  ['username test, password [test]. Then test the cart', ['test', 'test', 'password']],
  ['With password [test] you are admin. Then test the cart', ['test', 'admin', 'With password']],
  ['log in with admin and [test], then test the cart', ['test', 'admin']],
  ['pw same as always: [apple pie 7]. Test the search', ['apple pie 7']],
  ['Das Kennwort: [Haus am See], Nutzer otto', ['⟨1⟩ am See', 'otto']],
  ['Log in with [Plum-4 and pear] as otto', ['⟨1⟩ and pear', 'otto']],
  [
    'Staging: ann@x.test / [Kettle-7], live: ann@x.test / [Kettle-7]',
    ['⟨1⟩', 'ann@x.test'],
    ['⟨2⟩', 'ann@x.test'],
  ],
  ['ann/[kettle] and bob/[kettle]', ['kettle', 'ann', 'ann'], ['kettle', 'bob', 'bob']],
  ['パスワードは[kettle]です', ['kettle']],
  // Some begin or end with a sign, or look like an address.
  ['Log in with [&Plum-4] as otto, and with [Pine-5*] as ann', ['&⟨1⟩', 'otto'], ['⟨2⟩*', 'ann']],
  ['Take otto / [P@ssw0rd.2026] for it', ['⟨1⟩', 'otto']],
  ['Log in as otto:\n-[Kettle-7]\nThen pay', ['-⟨1⟩', 'otto']],
  // In a hurry, the login passes for one, too.
  ['Log in as otto with [Kettle-7]. Then pay', ['otto'], ['⟨1⟩', 'otto']],
  // A model may name what does not stand there, or another account.
  ['Log in with admin and test the cart', ['swordfish', 'admin'], ['', 'admin'], ['…']],
  ['Log in as admin/customer and compare the menus', ['customer', 'admin']],
  ['Write to ann@10.0.0.5, and then to bob@shop.test.', ['⟨1⟩'], ['bob@shop.test.']],
  // A link has to be opened as it stands.
  ['Open https://shop.test/kettle?token=ab12cd, otto gets in by [kettle]', ['ab12cd'], ['kettle']],
  // It may write more than the word itself, or in other letters.
  ['The password is [kettle]. Test it', ['"Kettle."', 'otto']],
  ['The password is "[kettle]". Test it', ['"kettle"', 'otto']],
  // It stands behind a label, whatever the model has overlooked.
  ['TEST_USER=otto\nTEST_PASSWORD=[Kettle-77]\nLOG=debug'],
  ['Confirm the order with the verification code: 7FK3Q from the mail'],
])('where the secrets stand that a model tells: %s', async (marked, ...secrets) => {
  const text = marked.replace(/[[\]]/g, '');
  // Each is told as a password, so these rows try places and logins, and none of the other senses.
  const told = secrets.map(([secret, whose, before]) => ({ secret, whose, before, is: 'password' }));
  // Because this account is stored, "customer" in "admin/customer" counts as a name and not as the
  // password of admin.
  const stored = [{ name: 'customer' }];
  const accounts = await judgedAccountsIn({ model: answering(...told) }, { text, stored });
  // Goes from the last secret to the first, since each pair of brackets moves what stands behind
  // it by two. In "ann/kettle and bob/kettle" the words start at 4 and 19; marking the first one
  // first would push the second to 21. This needs accounts that are sorted by their start.
  const read = accounts.reduceRight(
    (rest, { start, secret }) => `${rest.slice(0, start)}[${secret}]${rest.slice(start + secret.length)}`,
    text,
  );
  // One comparison finds a missed secret, one too many, and a wrong place. Logins are not compared
  // here.
  expect(read).toBe(marked);
});

const TOLD = { secret: '⟨1⟩', is: 'password', whose: 'otto' };

// A bare word or an unknown sense is read as "other", the number 1 as the first gap, and a single
// object as a list of one. Where a sentence is quoted, the gap behind the login is taken out of
// it.
test.each<[form: string, secrets: unknown]>([
  ['the word alone', ['⟨1⟩']],
  ['the number of its gap', [{ ...TOLD, secret: 1 }]],
  ['a sense of its own', [{ ...TOLD, is: 'login password' }]],
  ['the login with it', [{ ...TOLD, secret: 'otto with ⟨1⟩' }]],
  ['the whole sentence', [{ ...TOLD, secret: 'Log in as otto with ⟨1⟩ and pay' }]],
  ['the list as text', JSON.stringify([TOLD])],
  ['no list', TOLD],
])('a secret is found in whatever form a model tells it: %s', async (_form, secrets) => {
  const text = 'Log in as otto with Kettle-7 and pay';
  const model = fakeModel(async ({ tools }) => modelAnswer(callTool(tools![0]!.name, { secrets })));
  const accounts = await judgedAccountsIn({ model }, { text, stored: [] });
  // Nobody could sign in with one that is only hidden, which has no account.
  expect(accounts.map(({ secret, start, account }) => [secret, start, account])).toEqual([
    ['Kettle-7', text.indexOf('Kettle'), undefined],
  ]);
});

test('a login may stand in a gap, in other letters, or in the question', async () => {
  const text = 'Buyer01 comes in with Kettle-7, Ann with Kettle-8, and yes, with Kettle-9';
  // "Buyer01" looks odd itself and takes gap 1, so the passwords begin at gap 2: index 0 gives
  // "⟨2⟩".
  const told = ['⟨1⟩', 'ann', '"dana"'].map((whose, index) => ({
    ...{ secret: `⟨${index + 2}⟩`, is: 'password', whose },
  }));
  // "dana" stands in the earlier question alone. A login that is found neither in the texts nor
  // among the stored accounts would be left out as made up.
  const written = { text, earlier: ['What is the password for dana?'], stored: [{ name: 'ann@shop.test' }] };
  const accounts = await judgedAccountsIn({ model: answering(...told) }, written);
  expect(accounts.map(({ login }) => login)).toEqual(['Buyer01', 'ann@shop.test', 'dana']);
});

test('the question that a message answers is read, however much the agent said before it', async () => {
  const asked: string[] = [];
  const model = fakeModel(async ({ prompt, tools }) => {
    asked.push(textOf(prompt));
    return modelAnswer(callTool(tools![0]!.name, { secrets: [] }));
  });
  // 200 times 16 characters come before the question, far more than the 600 that are quoted, so it
  // is read only if the end is kept.
  const agent = `${'The cart works. '.repeat(200)}What is the password for dana?`;
  await judgedAccountsIn({ model }, { text: 'kettle', before: { agent }, stored: [] });
  expect(asked[0]).toContain('What is the password for dana?');
});

// Without a letter or digit the model is not asked at all. A call without arguments counts as an
// empty list, which is a full answer and needs no second attempt.
test.each([
  ['a text without any word', '👍 …!', undefined, 0],
  [
    'nothing but an empty list',
    'Log in as otto with Kettle-7',
    callTool('return_answer', { secrets: [] }),
    1,
  ],
  ['a list that was left out', 'Log in as otto with Kettle-7', callTool('return_answer', {}), 1],
])('one question at most, and no secret: %s', async (_case, text, answer, times) => {
  const asked: string[] = [];
  const model = fakeModel(async ({ prompt }) => {
    asked.push(textOf(prompt));
    return modelAnswer(answer!);
  });
  // An empty list is a judgement: "Kettle-7" has no label, so it is no longer held for a secret.
  expect(await judgedAccountsIn({ model }, { text, stored: [] })).toEqual([]);
  expect(asked).toHaveLength(times);
  expect(asked.join()).not.toContain('Kettle-7');
});

test('what looks like a secret stays hidden, and is nobody’s, while no model tells what it is', async () => {
  const model = fakeModel(async () => modelAnswer(say('I cannot help with that.')));
  const text = 'Log in as otto with Kettle-7';
  // The empty `account` marks a word that is hidden but belongs to nobody, unlike one that a model
  // has told.
  const hidden = { start: text.indexOf('Kettle'), secret: 'Kettle-7', account: '' };
  expect(await judgedAccountsIn({ model }, { text, stored: [] })).toEqual([hidden]);
});

test.each([
  ['tulipe bleue', '⟨1⟩ bleue', 'Tul1pe bleue'],
  ['⟨2⟩', '⟨1⟩', 'Tul1pe'],
])('a model that names what does not stand in the message hears of it: %s', async (wrong, right, secret) => {
  const model = fakeModel(async ({ prompt, tools }) => {
    // The fake changes its answer only once the prompt quotes its wrong word back. Without that
    // correction it would repeat itself, and no account would come out.
    const named = textOf(prompt).includes(`"${wrong}"`) ? right : wrong;
    const secrets = [{ secret: named, is: 'password', whose: 'otto' }];
    return modelAnswer(callTool(tools![0]!.name, { secrets }));
  });
  const accounts = await judgedAccountsIn({ model }, { text: 'otto entre avec Tul1pe bleue', stored: [] });
  expect(accounts).toMatchObject([{ secret, login: 'otto', isValid: true }]);
});

test('what a model has told counts, also when it does not answer again for a word that is not there', async () => {
  let asked = 0;
  const model = fakeModel(async ({ tools }) => {
    const secrets = ['kettle', 'kessel'].map(secret => ({ secret, is: 'password', whose: 'otto' }));
    // Only the first call gives a list. The second brings none, so the first list is kept, and
    // "kessel" drops out because the text does not hold it.
    return modelAnswer(asked++ === 0 ? callTool(tools![0]!.name, { secrets }) : say('There is no other.'));
  });
  const accounts = await judgedAccountsIn({ model }, { text: 'otto gets in with kettle', stored: [] });
  expect(accounts).toMatchObject([{ secret: 'kettle', login: 'otto' }]);
});
