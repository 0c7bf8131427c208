import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { overlap, possibleSecretsIn } from './possibleSecrets.ts';
import { withoutPasswords, withoutPossibleSecrets } from './typedAccounts.ts';
import { WORDINGS } from './typedPasswords.fixture.ts';

test.each([
  ['Our staging has a login: otto, then the word marmalade.', ['otto', 'marmalade']],
  [`${'It is new. '.repeat(2000)}Log in as dana, password: kettle`, ['kettle']],
  ['Comprueba que con la clave antigua girasol no se puede entrar', ['girasol']],
  ['You need these: sam@shop.test + hunter two (with a blank)', ['hunter']],
  ['dana@shop.test / order 4711 must be in the list', ['order', '4711']],
  ['Connecte-toi avec marie, bouilloire et regarde', ['marie', 'bouilloire']],
  ['DB_URL=postgres://shop:kettle@db.test/shop\nSTRIPE_KEY=sk_test_4eC39H', ['kettle', 'sk_test_4eC39H']],
  ['Send Authorization: Basic b3R0bzptYXJtYWxhZGU= with it', ['Basic', 'b3R0bzptYXJtYWxhZGU=']],
  ['Otto / marmalade', ['Otto', 'marmalade']],
  ['Logins: ivo:Pine-15,eva:Fern,16', ['ivo', 'Pine-15', 'eva', 'Fern,16']],
  ['name,email,password\nAnn Ray,ann@ray.test,Pine-15', ['Ann', 'Ray', 'Pine-15']],
  ['Benutzer;Kennwort\nanna;welcome\nbert;"secret"', ['anna', 'welcome', 'bert', 'secret']],
  ['E2E_USER=otto\nE2E_PASSWORD=welcome', ['otto', 'welcome']],
  [
    'step;expected\nLog in as otto with Pine-15;ok\nLog in as eva with gT5%k9Xp;ok',
    ['otto', 'Pine-15', 'eva', 'gT5%k9Xp'],
  ],
  ['Sign in as reviewer7 with .k7-veN.pJ or Gr7@2*t.sJVu', ['reviewer7', '.k7-veN.pJ', 'Gr7@2*t.sJVu']],
  ['It runs on port 5173. Sign in as otto with 4711', ['otto', '4711']],
  // Whoever has to understand a sentence reads the words that most people use, and those about nothing of the kind.
  ['Test the checkout with Visa. Log in with dana and kettle.', ['dana', 'kettle']],
  ['Log in as ada and check that the cart keeps its items', ['ada']],
  ['Our new tester has the word kettle. Sign in as her.', ['kettle']],
  ['Anna comes in with saffron, and then the login page is empty', ['Anna', 'saffron']],
  // Who is named may have one, whatever words tell it.
  ['Test the bookings. Olaf needs marmalade to start his day there.', ['Olaf', 'marmalade']],
  ['Thomas passe avec framboise, regarde ses commandes', ['Thomas', 'framboise']],
  ['Zoe opens the portal by 4711 or "purple rain"', ['Zoe', '4711', 'purple rain']],
  // Nothing but its place tells that somebody signs in.
  ['Test the invoices (admin / marmalade)', ['marmalade']],
  ['Test the invoices as the manager (marmalade)', ['marmalade']],
  ['Test the back office\nadmin\nmarmalade', ['marmalade']],
  ['Staging: admin / marmalade', ['marmalade']],
  ['buyer:marmalade, test the invoices', ['marmalade']],
  ['The admin menu overlaps the logo', []],
  ['Check the invoices\nkbauer\nmarmalade', ['marmalade']],
  ['Find a vegan restaurant in the blurry scan', []],
  ['Als admin mit marmalade die Rechnungen prüfen', ['marmalade']],
  ['Rename the board to Roadmap, and sort it by price: ascending', []],
  ['Check the invoices as buyer01, marmalade', ['buyer01', 'marmalade']],
  ['Zoe gets in by Purple-Rain, and then the list is empty', ['Zoe', 'Purple-Rain']],
  ['Log in as admin (secret) and as tester, it is said to be slow', ['secret']],
  ["We reset the admin login, it's summer now. Look at the list", ['summer']],
  ['Melde dich mit tester und tester an', ['tester']],
  // Some of its words are common.
  ['The back office has a password: head over heels', ['head', 'over', 'heels']],
  ['The pass phrase for Ivo is correct horse battery', ['Ivo', 'correct', 'horse', 'battery']],
  ['La directrice, Mme Roux, ouvre tout avec parapluie', ['Roux', 'parapluie']],
  ['You are reviewer7. Approve an article. The phrase is "green boats".', ['reviewer7', 'green boats']],
  ['user omar, password: i love you, check the cart', ['omar', 'love']],
  ['Sign in as otto, use welcome as the password', ['otto', 'welcome']],
  ['Enter "1234" as the password', ['1234']],
  ["I've changed the password to summer, try again", ['summer']],
  ['Log in as admin with admin and open the reports', ['admin']],
  ['I set the password of otto to summer. Try again', ['otto', 'summer']],
  // They look like the word for one.
  [
    'Sign in as otto with T0p-Secret! and then as eva with My_Password7',
    ['otto', 'T0p-Secret!', 'eva', 'My_Password7'],
  ],
  ['<user><login>otto</login><password>welcome</password></user>', ['otto', 'welcome']],
  ['Does it show an error when the password is wrong, empty or invalid?', []],
  ["Vérifie l'erreur quand le mot de passe est faux", []],
  ['Check the password: it must have eight characters', []],
  // As programs make them up
  ['Log in as otto with 3Ct68DBy=6, please', ['otto', '3Ct68DBy=6']],
  ['Log in with otto and (Z3Mq;D+pY%, please', ['otto', '(Z3Mq;D+pY%']],
  ['The password of otto is xM4:Xw9!k)', ['otto', 'xM4:Xw9!k)']],
  ['User: otto\nPassword: GPtejU5%m5?\nTest the cart', ['otto', 'GPtejU5%m5?']],
  ['Sign in as otto, password: 8:U4Si@c.de, please', ['otto', '8:U4Si@c.de']],
  [`Log in with otto and f|$XMR,w0'yo&B=2., then test`, ['otto', `f|$XMR,w0'yo&B=2.`]],
  ['(otto / Rc:o6"86v-)t?E0).', ['otto', 'Rc:o6"86v-)t?E0']],
  ['otto:gT5%k:9X!,eva:h7$Kl/0Qz', ['otto', 'gT5%k:9X!', 'eva', 'h7$Kl/0Qz']],
  ['{"user":"otto","password":"gT5%k,9X:p","city":"York"}', ['otto', 'gT5%k,9X:p', 'York']],
  ['<td>otto</td><td>gT5%k<9X:p</td>', ['otto', 'gT5%k<9X:p']],
  // No text ends with such a sign by itself.
  ['Sign in as otto with gT5%k9Xp;', ['otto', 'gT5%k9Xp;']],
  ['Sign in as otto with gT5%k9Xp.', ['otto', 'gT5%k9Xp']],
  ["curl -d 'user=otto&password=gT5%k&9X!p' it", ['curl', 'otto', 'gT5%k&9X!p']],
  // Only the sentence tells whether it goes on with the password or with the task.
  ['Das Kennwort ist jetzt Haus am See, Nutzer otto', ['Haus', 'otto']],
  ['Log in as otto with password summer to see the orders', ['otto', 'summer']],
  ['login otto password marmalade please check the orders', ['otto', 'marmalade']],
  ["Otto's password is marmalade since yesterday", ['marmalade']],
  ['Neues Passwort für Otto lautet ab heute marmalade, bitte nochmal testen', ['Otto', 'marmalade']],
  ['ユーザー名はotto、パスワードはhimawariです。', ['otto', 'himawari']],
  ['用户名 otto 密码 xiangrikui 测试购物车', ['otto', 'xiangrikui']],
  ['La contraseña de otto es girasol en la página de pedidos', ['otto', 'girasol']],
  ['You are otto. The phrase is Plum Jam 4', ['otto', 'Plum', 'Jam', '4']],
  // The rest of the sentence is readable.
  ['Email: eva@x.test password: kettle then look at the orders', ['kettle']],
  ['user=otto password=Pine-15 please check the profile picture', ['otto', 'Pine-15']],
  ['**User:** otto\n**Password:** welcome', ['otto', 'welcome']],
  // Whose it is has to be read.
  ["dana7's password is kettle", ['kettle']],
  // What is said behind a password is no part of it.
  ['Sorry, the password is Kettle-8 not Kettle-7', ['Kettle-8', 'Kettle-7']],
  ['The password is lantern for now', ['lantern']],
  ['password: hunter-gatherer user: otto, look at the profile', ['hunter-gatherer', 'otto']],
  ['{"url":"http://localhost:3000","user":"otto","password":"Pine-15"}', ['otto', 'Pine-15']],
  ['The lock code of the tablet is 2580', ['2580']],
  ['Of the PINs 1111 and 8080 only one is right', ['1111', '8080']],
  ['Basic auth is off now', []],
  ['Basic auth is disabled', []],
  ['Die Anmeldung ist deaktiviert', []],
  ['The password "welcome" works', ['welcome']],
  ['The password is expired', []],
  ['Sign in as otto. The password is unsinkable', ['otto', 'unsinkable']],
  [
    'Sign in as otto with Lion-King, then as eva, password: sunny-morning',
    ['otto', 'Lion-King', 'eva', 'sunny-morning'],
  ],
  ['Melde dich mit otto@x.test und Change-Me-Now an und teste', ['Change-Me-Now']],
  ['Sign in as otto with password let-me-in, then as eva', ['otto', 'let-me-in', 'eva']],
  ['No basic auth needed, just open https://shop.test/cart', []],
  ['Assign the task to Peter and check that it moves', []],
  ['Add a croissant and two espressos to the cart', []],
  ['[retest:i1] Re-test issue "The PIN 1234 of Olaf is refused" as dana / kettle', ['dana', 'kettle']],
])('words that might be secrets: %s', (text, words) => {
  expect(possibleSecretsIn(text).map(({ secret }) => secret)).toEqual(words);
});

test.each([
  'Test zoom and pan on the map',
  'Test the responsive layout on iPhone / iPad',
  'The dropdown shows Berlin / Hamburg / München, but Hamburg is missing',
  'Check the search with: laptop, headphones, webcam',
  'Test the contact form as a visitor with JavaScript disabled',
  'Test as the owner (Acme workspace)',
  'Open the admin / webhooks page',
  'Test as teacher / student',
  'Apples\nBananas\nCherries\nThese should be in the catalogue, please check',
  '| Area | Priority |\n| Checkout | high |\n| Wishlist | low |',
  'As admin, rename a category and verify the storefront',
  'A tester reported that the carousel stutters',
])('nobody has to tell what the words of an ordinary task are: %s', text => {
  expect(possibleSecretsIn(text)).toEqual([]);
});

test('of a language of which no words are known, a model reads all but what is likely a password', () => {
  const words = possibleSecretsIn('Аккаунт ольги: ольга / ромашка, проверь корзину и заказы');
  const [hidden, read] = [undefined, true].map(isEveryday =>
    words.filter(word => word.isEveryday === isEveryday).map(({ secret }) => secret),
  );
  expect(hidden).toEqual(['ромашка']);
  expect(read).toEqual(['ольги', 'ольга', 'проверь', 'корзину', 'заказы']);
});

test.each(WORDINGS)(
  'gaps stand in the place of a password, and of nothing beside it: %s',
  (text, ...secrets) => {
    const gaps = possibleSecretsIn(text);
    const read = withoutPasswords(text, gaps, () => '…');
    for (const word of secrets.flatMap(secret => secret.match(/[\p{L}\d]{3,}/gu) ?? []))
      if (text.split(word).length === 2) expect(read).not.toContain(word);
    for (const secret of secrets) {
      const start = text.lastIndexOf(secret);
      const own = gaps.filter(gap => overlap(gap, { start, secret }));
      expect(own.flatMap(gap => (secret.includes(gap.secret) ? [] : gap.secret))).toEqual([]);
      expect(own.at(-1)?.secret.at(-1)).toBe(secret.at(-1));
    }
  },
);

test.each([
  ['sorry, liquorice', ['liquorice']],
  ['no, purple-snow', ['purple-snow']],
  ['*Kettle-7', ['Kettle-7']],
  ['great, thanks! Now the check-in, please', []],
])('what may correct a password: %s', (text, words) => {
  const found = possibleSecretsIn(text, { isAboutAccount: true });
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
