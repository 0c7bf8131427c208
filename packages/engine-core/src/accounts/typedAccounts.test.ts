/*
 * Pins how typed passwords are stored and hidden, using mocks that supply just a few of the secret
 * service's methods. Methods left out count as an empty store, because the code calls them
 * optionally. The first two tests check the exact arguments handed to the service; the last two
 * need no service and check plain text functions.
 */
import { expect, test, vi } from 'vitest';
import { codesIn, keepTypedAccount, keepTypedAccounts, withoutRepeatedPasswords } from './typedAccounts.ts';

test('a note on what the server asks for makes no account of the app', async () => {
  const [upsertProjectCredential, setSiteSignIn] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const text = 'Staging has basic auth: preview / kettle-7. The admin is root@shop.test / otter-5.';
  // Passwords are cut out by position, last one first, so each start must index this very text and
  // the list must run in ascending order.
  const judged = [
    { login: 'preview', secret: 'kettle-7', isValid: true, isOfServer: true },
    { login: 'root@shop.test', secret: 'otter-5', isValid: true },
  ].map(account => ({ ...account, start: text.indexOf(account.secret) }));
  const note = { text, isNote: true, app: 'https://stage.shop.test/', judged };
  const kept = await keepTypedAccounts({ upsertProjectCredential, setSiteSignIn }, 'p1', note);
  const signIn = { origin: 'https://stage.shop.test', username: 'preview', password: 'kettle-7' };
  expect(setSiteSignIn.mock.calls).toEqual([['p1', signIn]]);
  expect(upsertProjectCredential.mock.calls).toEqual([['p1', 'root@shop.test', 'otter-5', undefined]]);
  expect(kept.text).toMatch(/preview \/ \[stored password\].*\[project credential "root@shop.test"\]/);
});

test('a corrected password takes the place of the old one, also where two colleagues have listed the account', async () => {
  const upsertProjectCredential = vi.fn(async () => {});
  // Both entries bear one name, so the login is not ambiguous; two different names sharing it
  // would bar the replacement.
  const listProjectCredentials = async () => [{ name: 'ada' }, { name: 'ada' }];
  const account = { start: 0, login: 'ada', secret: 'Kettle-8', isValid: true };
  await keepTypedAccount({ upsertProjectCredential, listProjectCredentials }, 'p1', account);
  // No stored name is found for the new password, so the fourth argument is the next free name.
  expect(upsertProjectCredential.mock.calls).toEqual([['p1', 'ada', 'Kettle-8', 'ada (2)']]);
});

// A row with undefined expects its text back unchanged. Lines are judged singly, so the click
// keeps its "1111".
test.each([
  ['the field "PIN" went from "" to "1111"', 'the field "PIN" went from "" to "[REDACTED]"'],
  ['type text "Kennwort" with "1111"\nclick "1111"', 'type text "Kennwort" with "[REDACTED]"\nclick "1111"'],
  ['the field "Amount" went from "" to "1111"', undefined],
  ['the field "PIN" went from "" to "2222"', undefined],
])('a known PIN is hidden where it fills the field of one: %s', (text, told = text) => {
  expect(withoutRepeatedPasswords(text, new Set(['1111']))).toBe(told);
});

// A row without codes expects an empty list: "12" has digits, but its question names no code.
test.each<[question: string, answer: string, ...codes: string[]]>([
  ['Which code came by SMS?', 'It is 839201', '839201'],
  ['Which code came by SMS?', 'None came'],
  ['How many lamps?', '12'],
])('%s %s', (question, answer, ...codes) => {
  expect(codesIn(question, answer)).toEqual(codes);
});
