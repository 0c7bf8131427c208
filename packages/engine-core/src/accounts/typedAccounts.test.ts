import { expect, test, vi } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import {
  keepTypedAccounts,
  secretsInAnswer,
  typedAccountsIn,
  typedAccountsInAnswer,
  typedAddressIn,
  typedPasswordsIn,
  withoutRepeatedPasswords,
  withoutTypedPasswords,
} from './typedAccounts.ts';

type Account = [login: string | undefined, secret: string];
const ACCOUNT: Account = ['anna@shop.test', 'hunter2'];

const accountsIn = (text: string): Account[] =>
  typedAccountsIn(text).flatMap(({ login, secret, isWrong }) => (isWrong ? [] : [[login, secret]]));

test.each<[text: string, ...accounts: Account[]]>([
  // English
  [
    'Sign in as dana with password Blue-Kettle7 and check that the cart keeps its items',
    ['dana', 'Blue-Kettle7'],
  ],
  ['test the checkout. user dana, password kettle.', ['dana', 'kettle']],
  ['Log in as ada@shop.test, password: Tr0ub4dor&3. Then order a lamp.', ['ada@shop.test', 'Tr0ub4dor&3']],
  [
    'ada@shop.test / Tr0ub4dor&3 is the login, please test the profile page',
    ['ada@shop.test', 'Tr0ub4dor&3'],
  ],
  [
    'The admin is root@shop.test with "correct horse battery staple" as the password, the customer is bob@shop.test with "hunter2"',
    ['root@shop.test', 'correct horse battery staple'],
    ['bob@shop.test', 'hunter2'],
  ],
  [
    'Test the app\nhttps://shop.test\nEmail: ada@shop.test\nPassword: s3cret!pass\n\nPlease look at the filters first',
    ['ada@shop.test', 's3cret!pass'],
  ],
  ['use these credentials:\ndana\nBlue-Kettle7', ['dana', 'Blue-Kettle7']],
  ['You can log in with dana:Blue-Kettle7', ['dana', 'Blue-Kettle7']],
  ["my username is dana and my password is 'one, two; three!'", ['dana', 'one, two; three!']],
  ['the password for ada@shop.test is Winter2024!', ['ada@shop.test', 'Winter2024!']],
  [
    'Please call the API with the API key sk_test_9aF3kLmQ72xZ and check that orders are listed',
    [undefined, 'sk_test_9aF3kLmQ72xZ'],
  ],
  ['creds: dana / kettle, go test everything', ['dana', 'kettle']],
  ['Log in (user: till1 / PW: kettle) and cancel the order', ['till1', 'kettle']],
  ['Check the account page, you get in with anna@shop.test and hunter2 :)', ACCOUNT],
  ['You can use anna@shop.test and hunter2', ACCOUNT],
  ['login dana pw kettle', ['dana', 'kettle']],
  // German
  [
    'Melde dich als dana mit dem Passwort Blauer-Kessel7 an und prüfe den Warenkorb',
    ['dana', 'Blauer-Kessel7'],
  ],
  ['Teste den Shop. Benutzer: dana, Kennwort: kessel.', ['dana', 'kessel']],
  ['Die Zugangsdaten sind ada@shop.test und Sommer2024!', ['ada@shop.test', 'Sommer2024!']],
  ['Logg dich mit ada@shop.test ein, das Passwort lautet „Haus am See“.', ['ada@shop.test', 'Haus am See']],
  [
    'Admin: chef@shop.test / Geheim#1\nKunde: kunde@shop.test / Geheim#2',
    ['chef@shop.test', 'Geheim#1'],
    ['kunde@shop.test', 'Geheim#2'],
  ],
  // French
  [
    'Connecte-toi en tant que dana avec le mot de passe Bouilloire7 et vérifie le panier',
    ['dana', 'Bouilloire7'],
  ],
  ['Identifiant : dana\nMot de passe : bouilloire', ['dana', 'bouilloire']],
  [
    'Teste le profil avec le compte ada@shop.test, mot de passe « été 2024 ! »',
    ['ada@shop.test', 'été 2024 !'],
  ],
  ["l'utilisateur est dana et son mdp est bouilloire.", ['dana', 'bouilloire']],
  // Spanish
  ['Inicia sesión como dana con la contraseña Tetera-Azul7 y revisa el carrito', ['dana', 'Tetera-Azul7']],
  ['usuario: dana, contraseña: tetera. Prueba el pago.', ['dana', 'tetera']],
  ['La clave de ada@shop.test es Verano2024!', ['ada@shop.test', 'Verano2024!']],
  // Other languages
  ['Accedi come giulia, la password è Limone_3', ['giulia', 'Limone_3']],
  ['Usa o utilizador rui com a senha Porto!2020 para entrar', ['rui', 'Porto!2020']],
  ['Zaloguj się jako ewa, hasło Jabłko9', ['ewa', 'Jabłko9']],
  ['Kullanıcı adı mehmet, şifre Deniz55', ['mehmet', 'Deniz55']],
  ['Logga in som erik med lösenordet Älg77', ['erik', 'Älg77']],
  // More ways
  ['Test our booking page, account = guest7, pass = Sunny-Day-1', ['guest7', 'Sunny-Day-1']],
  ['Please log into the admin panel (admin / S3cret-Panel) and delete it', ['admin', 'S3cret-Panel']],
  ['User kasse mit Kennwort Brezel.9 kann sich nicht anmelden, warum?', ['kasse', 'Brezel.9']],
  ['The password of ops@grid.test has been changed to Volt-10', ['ops@grid.test', 'Volt-10']],
  ['Mein Passwort ist übrigens Fisch&Chips, Nutzername anna.w', ['anna.w', 'Fisch&Chips']],
  [
    'Our staging needs a login, I made one for you: robot1 with password beep-boop-1',
    ['robot1', 'beep-boop-1'],
  ],
  ['user: anna@shop.test, password: hunter2', ACCOUNT],
  ['Use email=anna@shop.test and pwd = "hunter2".', ACCOUNT],
  ['{"username": "anna@shop.test", "password": "hunter2"}', ACCOUNT],
  ['Log in with credentials: anna@shop.test / hunter2', ACCOUNT],
  ['login anna@shop.test/hunter2', ACCOUNT],
  ['log in with anna@shop.test / hunter2 and look at the orders', ACCOUNT],
  ['Sign in as anna@shop.test with password hunter2.', ACCOUNT],
  ['Sign in as anna@shop.test with the password "hunter 2".', ['anna@shop.test', 'hunter 2']],
  ['Melde dich mit anna@shop.test und dem Passwort hunter2 an', ACCOUNT],
  ['войди как anna@shop.test, пароль hunter2', ACCOUNT],
  ['Зайди под anna@shop.test и hunter2', ACCOUNT],
  ['Du kommst mit anna@shop.test und hunter2 rein', ACCOUNT],
  ['Tu peux entrer avec anna@shop.test et hunter2', ACCOUNT],
  ['credentials: admin/admin', ['admin', 'admin']],
  ['login: admin\npassword: pass word', ['admin', 'pass word']],
  ['login: admin\npassword: “pass word”', ['admin', 'pass word']],
  ['The password: Pässwört;1/x.', [undefined, 'Pässwört;1/x']],
  ['password: swordfish', [undefined, 'swordfish']],
  ['The password is hunter2', [undefined, 'hunter2']],
  ['Test the orders. The user name is anna, the password is “hunter 2!”.', ['anna', 'hunter 2!']],
  ['Log in as anna@shop.test. The password is hunter2 and never changes.', ACCOUNT],
  ['Das Passwort ist hunter2.', [undefined, 'hunter2']],
  ['Try the wrong password: nope99, then user: anna@shop.test, password: hunter2', ACCOUNT],
  ['I get "Invalid credentials" with user: anna@shop.test, password: hunter2', ACCOUNT],
  ['Why is there an invalid password error for anna@shop.test / hunter2', ACCOUNT],
  ['The password is bench-password', [undefined, 'bench-password']],
  ['パスワード: hunter2', [undefined, 'hunter2']],
  ['私のユーザー名：anna、パスワード：hunter2。', ['anna', 'hunter2']],
  ['パスワードはhunter2です', [undefined, 'hunter2']],
  ['用户名：anna@shop.test，密码：hunter2', ACCOUNT],
  ['Usuario: anna, contraseña: hunter2', ['anna', 'hunter2']],
  ['user/pass: dana/kettle', ['dana', 'kettle']],
  ['Log in with admin/admin', ['admin', 'admin']],
  ['Use the demo user (demo / demo) for the tour', ['demo', 'demo']],
  ['TEST_USER=dana\nTEST_PASSWORD=kettle', ['dana', 'kettle']],
  [
    'Log in as dana with password Old-1234, then change the password to New-1234',
    ['dana', 'Old-1234'],
    [undefined, 'New-1234'],
  ],
  ['user: dana, password: kettle, X-API-Key: 9f8e7d6c5b4a', ['dana', 'kettle'], [undefined, '9f8e7d6c5b4a']],
  // Words of which only their place says that they are passwords
  ['log in as test/test', ['test', 'test']],
  ['admin:admin', ['admin', 'admin']],
  ['Sign in with maria@shop.test / kettle first.', ['maria@shop.test', 'kettle']],
  [
    'Test the admin area, admin / admin123, and for the user bob / builder check the invoices',
    ['admin', 'admin123'],
    ['bob', 'builder'],
  ],
  ['You can get in with jdoe and Tr0ub4dor&3.', ['jdoe', 'Tr0ub4dor&3']],
  [
    'Use the account joe with the password correct horse battery staple',
    ['joe', 'correct horse battery staple'],
  ],
  [
    'Two accounts:\nann@x.test wonderland\nbob@x.test builder',
    ['ann@x.test', 'wonderland'],
    ['bob@x.test', 'builder'],
  ],
  ['Use lisa@corp.test with kangaroo to get past the login', ['lisa@corp.test', 'kangaroo']],
  ['log in with password kettle first, the user is dana', ['dana', 'kettle']],
  ['You can use two users: amy (pw apple) and ben (pw banana)', ['amy', 'apple'], ['ben', 'banana']],
  ['The admin password is changeme', ['admin', 'changeme']],
  ['Das Passwort lautet Sonnenschein', [undefined, 'Sonnenschein']],
  ['Login paul@x.test\nPasswort wie folgt:\nerdbeere', ['paul@x.test', 'erdbeere']],
  ['Passwort zum Testen ist: äö"ü<>§1 und der Login ist m.weber', ['m.weber', 'äö"ü<>§1']],
  ['utilise le compte admin/secret pour tester les factures', ['admin', 'secret']],
  ['Sign in with bluebird77 as password and olga as username.', ['olga', 'bluebird77']],
  ['my passwrod is Tulip-44, username dora', ['dora', 'Tulip-44']],
  ['creds are eve@corp.test // Pa55word!! - go wild', ['eve@corp.test', 'Pa55word!!']],
  ['Password for dora@x.test changed to Tulip-45, test again', ['dora@x.test', 'Tulip-45']],
  ['The PIN for customer 40012 is 8841, check the balance', ['40012', '8841']],
  ['Einloggen geht mit hanna, das Passwort lautet Blume', ['hanna', 'Blume']],
  ['La contraseña es mariposa', [undefined, 'mariposa']],
  ['u: admin p: hunter', ['admin', 'hunter']],
  ['Passwort: Sonne im Mai, Benutzer: jonas', ['jonas', 'Sonne im Mai']],
  [
    'Bitte mit felix@laden.test testen, also: felix@laden.test, Passwort Wolke sieben',
    ['felix@laden.test', 'Wolke sieben'],
  ],
  ['Einfach mit Gast / Gast2025 anmelden und einen Termin buchen', ['Gast', 'Gast2025']],
  ['Accede como admin con Toro-Rojo-1 y revisa los pedidos', ['admin', 'Toro-Rojo-1']],
  ['I sign in as priya@shop.test and use Winter-Boots-9', ['priya@shop.test', 'Winter-Boots-9']],
  ['Credentials for http://localhost:4100 are maria:tulip77', ['maria', 'tulip77']],
  ['user: maria\npassword: hidden', ['maria', 'hidden']],
  ['Ein Testzugang ist angelegt: tester1, Passwort ist Lavendel3', ['tester1', 'Lavendel3']],
  ['Nutze für den Login lena@spa.test und als Passwort lavendel.', ['lena@spa.test', 'lavendel']],
  // Nothing says where it ends
  ['user: dana, password: Kettle-99 test the cart', ['dana', 'Kettle-99']],
  ['Email: eva@x.test password: kettle then look at the orders', ['eva@x.test', 'kettle']],
  ['For the demo: eva@x.test with the password being Saddle2030', ['eva@x.test', 'Saddle2030']],
  ['The password changed, it is now Autumn2032! for dana. Check the orders', ['dana', 'Autumn2032!']],
  [
    'Change my password from Old-Tree-1 to New-Tree-2, I am dana@shop.test',
    ['dana@shop.test', 'Old-Tree-1'],
    [undefined, 'New-Tree-2'],
  ],
])('%s', (text, ...accounts) => {
  expect(accountsIn(text)).toEqual(accounts);
});

test.each([
  'test that a wrong password is refused',
  'the password field should have 8 characters',
  'log in as admin',
  'Check that the password reset mail arrives at ada@shop.test',
  'Does the login page show an error when the password is empty?',
  'The password must contain a number, a capital letter and a symbol',
  'Prüfe, ob das Passwort mindestens 8 Zeichen haben muss',
  'Teste, dass man mit falschem Passwort nicht hineinkommt',
  'Vérifie que le mot de passe oublié fonctionne',
  'Comprueba que la contraseña se puede cambiar en el perfil',
  'change the password of the account to something new and sign in again',
  'make sure that password and username are required',
  'Test sign in / sign up and the API key page',
  'Sign in with the stored account and check that the password is hidden behind dots',
  'Log in with Google/Facebook',
  'Sign in as anna@shop.test and order SKU-1234',
  'Send an invitation to bob@shop.test, subject "Welcome"',
  'Sign in as dana with password [project credential "dana"] and look around',
  'Test the login page on https://app.example.com/login',
  'Test the login: app.example.com/signup is broken',
  'Test login localhost:3000/account2',
  'The login: it hangs',
  'Approved. Testing all areas. Credentials provided: anna Test email: anna@shop.test',
  'Check the password: it must have eight characters',
  'Look at the account settings/profile page',
  'Test the login/signup flows',
  'Invite anna@shop.test/bobby42@shop.test',
  'Register anna@shop.test with a password of 8 characters',
  'Check that the password is wrong.',
  'Use the voucher Bike2030! on the order',
  'The password is case-sensitive, but the login is not',
  'The password is auto-generated.',
  'The password is one-time',
  'パスワードは8文字以上です',
  'The password is 8characters long',
  'See whether the password is base64-encoded.',
  'It says "The password is too short"',
  'Verify that the form says password is "required" when I leave it empty',
  'Compare the login page in Chrome/Firefox',
  'Check that users can log in with email/phone',
  'After login the cart shows 3 items / 59.90',
  'Does the password eye icon work?',
  'Log in as admin with Firefox',
  'Export the user list as PDF / CSV',
  'Email: valid, invalid, empty\nPassword: short, long, spaces',
  'Passwort: falsch eingeben und Meldung prüfen',
  'Check the labels: Username, Password, Remember me',
  'Test the form.\nEmail: required\nPassword: required\nPhone: optional',
  'Benutzername: Textfeld\nPasswort: Textfeld\nAlter: Zahl',
  'Campos: correo obligatorio, contraseña obligatoria',
  'POST /api/login takes {"username": "string", "password": "string"}',
  'Test login, logout / relogin and the session timeout',
  'I log in as dana and use SAVE-10, the price stays the same',
  '[retest:i1] Re-test issue "Password: secret1 is refused for anna@shop.test"',
  '',
])('no password: %s', text => {
  expect(typedPasswordsIn(text)).toEqual([]);
});

test.each([
  'Log in as anna@shop.test with a wrong password (nope99)',
  'Test the login with invalid credentials: anna@shop.test / nope99',
  'Check the error for user: anna@shop.test, password: nope99-wrong',
  'Проверь вход с неверным паролем: anna@shop.test / nope99',
])('a password that the login has to refuse is no account: %s', text => {
  expect(accountsIn(text)).toEqual([]);
});

test.each<[question: string, answer: string, ...accounts: Account[]]>([
  ['What is the password for dana?', 'kettle', [undefined, 'kettle']],
  ['What is the password for dana?', "It's kettle, thanks.", [undefined, 'kettle']],
  ['What is the password for dana?', 'No idea'],
  ['Which account may I use?', 'dana / kettle', ['dana', 'kettle']],
  ['Which account may I use?', 'dana'],
  ['Which user name and password may I use?', 'dana kettle', ['dana', 'kettle']],
  ['Shall I use the stored password?', 'Yes please'],
  ['Which page comes first?', 'kettle'],
])('%s %s', (question, answer, ...accounts) => {
  expect(typedAccountsInAnswer(question, answer).map(({ login, secret }) => [login, secret])).toEqual(
    accounts,
  );
  for (const [, secret] of accounts) expect(secretsInAnswer(question, answer)).toContain(secret);
});

test.each([
  ['Enter "hunter2!x" into the "Password" field', ['hunter2!x']],
  ['Fill "Password" with "hunter2!x" and click "Sign in"', ['hunter2!x']],
  ['Sign in as anna@shop.test with the password "hunter2!x"', ['hunter2!x']],
  ['Click "Forgot password?" and enter "anna@shop.test" into "E-mail"', []],
  ['Check that "Wrong password" is shown under "Password"', []],
  ['Sign in as anna@shop.test with the wrong password nope99', ['nope99']],
  ['Try the login page with dora and Tulip-45', ['Tulip-45']],
])('what a step types as a password: %s', (text, passwords) => {
  expect([...new Set(typedPasswordsIn(text))]).toEqual(passwords);
});

test.each([
  ['Test the form. Basic auth: preview / kettle-7', ['preview']],
  ['Die Seite hat Basic Auth: Benutzer preview, Passwort kettle-7. Teste das Formular.', ['preview']],
  ['HTTP-Auth\nUser: preview\nPass: kettle-7\n\nApp login\nUser: anna\nPass: otter-5', ['preview']],
  ['preview / kettle-7 is for the basic auth, anna / otter-5 for the app', ['preview']],
  ['Test that basic auth is off. Log in as anna / otter-5', []],
  ['Test account: anna / otter-5 (no basic auth needed)', []],
])('whose sign-in the server itself asks for: %s', (text, logins) => {
  const ofServer = typedAccountsIn(text).filter(({ isOfServer }) => isOfServer);
  expect(ofServer.map(({ login }) => login)).toEqual(logins);
});

test('a note on what the server asks for makes no account of the app', async () => {
  const [upsertProjectCredential, setSiteSignIn] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const text = 'Staging has basic auth: preview / kettle-7. The admin is root@shop.test / otter-5.';
  const note = { text, isNote: true, app: 'https://stage.shop.test/' };
  const kept = await keepTypedAccounts({ upsertProjectCredential, setSiteSignIn }, 'p1', note);
  const signIn = { origin: 'https://stage.shop.test', username: 'preview', password: 'kettle-7' };
  expect(setSiteSignIn.mock.calls).toEqual([['p1', signIn]]);
  expect(upsertProjectCredential.mock.calls).toEqual([['p1', 'root@shop.test', 'otter-5']]);
  expect(kept.text).toMatch(/preview \/ \[stored password\].*\[project credential "root@shop.test"\]/);
});

test('a text is told without its password, and with the same word elsewhere', () => {
  const told = withoutTypedPasswords({ title: 'Sign in as admin with password admin' }, '…');
  expect(told).toEqual({ title: 'Sign in as admin with password …' });
});

test.each([
  ['the field "PIN" went from "" to "1111"', 'the field "PIN" went from "" to "[REDACTED]"'],
  ['type text "Kennwort" with "1111"\nclick "1111"', 'type text "Kennwort" with "[REDACTED]"\nclick "1111"'],
  ['the field "Amount" went from "" to "1111"', undefined],
  ['the field "PIN" went from "" to "2222"', undefined],
])('a known PIN is hidden where it fills the field of one: %s', (text, told = text) => {
  expect(withoutRepeatedPasswords(text, new Set(['1111']))).toBe(told);
});

test.each([
  ['My email: anna@shop.test', 'anna@shop.test'],
  ['Approved. Test email: anna@shop.test', undefined],
])('an address that the user goes by: %s', (text, address) => {
  expect(typedAddressIn(text)).toBe(address);
});

testHostileTexts({
  typedAccountsIn,
  'typedAccountsIn of a text about accounts': text => typedAccountsIn(`password ${text}`),
  typedPasswordsIn,
});
