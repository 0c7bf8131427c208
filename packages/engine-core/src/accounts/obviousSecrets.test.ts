import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { obviousSecretsIn, overlap } from './obviousSecrets.ts';
import { WORDINGS } from './typedPasswords.fixture.ts';

test.each<[text: string, ...secrets: string[]]>([
  // By their shape
  ['Sign in as dana@shop.test with Tr0ub4dor&3, then pay', 'Tr0ub4dor&3'],
  ['Log in (dana / Kettle7) and look around', 'Kettle7'],
  ['Log in as dana with <P@ssw0rd>', '<P@ssw0rd>'],
  ["Sign in as dana with password gT'5%k,9X:p(2|zL, then test the cart", "gT'5%k,9X:p(2|zL"],
  ['Use gT"5%k<9X for it', 'gT"5%k<9X'],
  ['Logins: ivo:Pine-15,eva:Fern,16', 'Pine-15'],
  ['name,email,password\nAnn Ray,ann@ray.test,Pine-15\nBo Ray,bo@ray.test,Pi$ne', 'Pine-15', 'Pi$ne'],
  ['DB_URL=postgres://shop:kettle@db.test/shop\nSTRIPE_KEY=sk_test_4eC39H', 'kettle', 'sk_test_4eC39H'],
  ['Open https://admin:P@kettle-9@shop.test/cart', 'P@kettle-9'],
  // Behind a label, whatever they look like
  ['user: otto, password: kettle. Test the cart', 'kettle'],
  ['Benutzer: otto\nKennwort: „Haus am See“', 'Haus am See'],
  ['{"url":"http://localhost:3000","user":"otto","password":"one, two"}', 'one, two'],
  ["curl -d 'user=otto&password=kettle' https://shop.test/login", 'kettle'],
  ['<user><password>kettle</password></user>', 'kettle'],
  ['*User*: `otto`\n*Password*: `kettle`', 'kettle'],
  ['User: otto\u200b\nPassword: kettle\u200b\nTest the cart', 'kettle'],
  ['PIN: 4711, order 4712', '4711'],
  ['ユーザー名：anna、パスワード：hunter。', 'hunter'],
  // With signs of its own, where nothing is asked
  ['ann@shop.test\nKettle7?\n\notto, Maple8*', 'Kettle7?', 'Maple8*'],
  ['Admin: ann@shop.test / Kettle7*\nMot de passe : &Pluie3?', 'Kettle7*', '&Pluie3?'],
  ['*Password: Kettle-7*\nGeht otto / Pine-15?', 'Kettle-7', 'Pine-15'],
  ['Kettle-7?', 'Kettle-7'],
  ['Can you log in with\nann@shop.test / Kettle-7?', 'Kettle-7'],
  ['-ann@shop.test\n-Kettle-7\n\n**Otto: otto@shop.test\nPassword: Pine-15**', 'Kettle-7', 'Pine-15'],
  // Nobody could read these
  ['Test the 10% voucher on 2024-05-01 at 10:30am with the check-out 2.4, and add 3x "8-character" names'],
  ['Open https://shop.test/a7?b=c8, localhost:3000/x9 and invoice2.pdf, then write to ann.k7@shop.test'],
  ['From: Ann Ray <ann@ray.test>\nCc: bo@ray.test<mailto:bo@ray.test>'],
  ['Email: required\nPassword: required\nPhone: optional'],
  ['Log in as dana, password: see above'],
  ['Test zoom and pan on iPhone / iPad, sign-up/sign-in and first_name. "Wrong password" must show!'],
])('what anybody takes for a secret: %s', (text, ...secrets) => {
  expect(obviousSecretsIn(text).map(({ secret }) => secret)).toEqual(secrets);
});

test.each(WORDINGS)('no gap in the place of a password reaches beyond it: %s', (text, ...secrets) => {
  for (const secret of secrets) {
    const place = { start: text.lastIndexOf(secret), secret };
    for (const gap of obviousSecretsIn(text).filter(each => overlap(each, place)))
      expect(secret).toContain(gap.secret);
  }
});

testHostileTexts({ obviousSecretsIn: text => obviousSecretsIn(`password: ${text}`) });
