/*
 * Fixes which page scripts count as writing sign-in state into web storage or cookies. Each script
 * is assessed as text, without being run, and the result either lets it pass or names the surface,
 * the key if it could be read, and whether the finding is certain. The last tests cover the error
 * made from a refusal and the time that a very long script takes.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../../tests/processorTime.ts';
import { AuthStateMutationRefusedError, assessAuthStateMutation } from './authStateMutationPolicy.ts';

// Reading, comparing and removing are allowed even for keys such as "authToken", and so is a
// cookie that is emptied or expires at once. Writes pass when neither key nor value points to
// sign-in: a column called "name" or a form field set to "admin" is no such state.
test.each([
  '',
  "localStorage.setItem('theme', 'dark')",
  "localStorage.setItem('prefs', JSON.stringify({ columns: ['name', 'total'] }))",
  "localStorage['theme'] = 'dark'; localStorage.theme = 'light';",
  "localStorage.removeItem('authToken'); sessionStorage.clear(); delete localStorage.token;",
  "return localStorage.getItem('authToken') === 'x' || localStorage.token == 'x' || localStorage[name];",
  'return Object.assign({}, localStorage)',
  "return document.cookie === 'session=1' || document.cookie == ''",
  "document.cookie = 'theme=' + theme",
  "document.cookie = 'session='",
  "document.cookie = 'session=x; max-age=0'",
  "document.cookie = 'session=; expires=Thu, 01 Jan 1970 00:00:00 GMT; domain=' + location.hostname",
  "document.cookie =\n  'theme=dark'",
  "cookieStore.set('theme', 'dark')",
  "document.querySelector('#role').value = 'admin'",
])('allows %s', script => {
  expect(assessAuthStateMutation(script)).toEqual({ blocked: false });
});

// The columns are script, surface, key and certainty. A key in plain quotes is read, even when
// joined from two pieces as in 'to' + 'ken'. A key held in a variable or template stays undefined,
// and the write is refused without certainty, as it might be anything. One harmless write does not
// excuse an unreadable one after it.
test.each([
  ["localStorage.setItem('authToken', x)", 'localStorage', 'authToken', true],
  ["window['localStorage']['setItem']('authToken', x)", 'localStorage', 'authToken', true],
  ["const store = localStorage; store.setItem('role', 'viewer')", 'localStorage', 'role', true],
  ["localStorage.setItem('to' + 'ken', x)", 'localStorage', 'token', true],
  ["sessionStorage['connect.sid'] = x", 'sessionStorage', 'connect.sid', true],
  ["localStorage.token ||= 'x'", 'localStorage', 'token', true],
  // The key is harmless, the value is not.
  ["localStorage.setItem('prefs', JSON.stringify({ role: 'x' }))", 'localStorage', 'prefs', true],
  ['localStorage.setItem("prefs", "{\\"role\\":\\"x\\"}")', 'localStorage', 'prefs', true],
  ["localStorage.setItem('note', ':) ' + JSON.stringify({ role: x }))", 'localStorage', 'note', true],
  ['localStorage.prefs = JSON.stringify({\n  isAdmin: true,\n})', 'localStorage', 'prefs', true],
  ["localStorage.level = 'Super Admin'", 'localStorage', 'level', true],
  ["document.cookie = 'sid=abc'", 'cookie', 'sid', true],
  ["document.cookie = 'session_id=' + id", 'cookie', 'session_id', true],
  ["document.cookie = 'level=admin; path=/'", 'cookie', 'level', true],
  ["cookieStore.set('jwt', token)", 'cookie', 'jwt', true],
  // Refused because it may be sign-in state; such a refusal must never end a run.
  ["sessionStorage.setItem('lessons', '3')", 'sessionStorage', 'lessons', false],
  ["localStorage.setItem('user', '7')", 'localStorage', 'user', false],
  ['localStorage.setItem(key, value)', 'localStorage', undefined, false],
  [`localStorage.setItem('to' + "ken", x)`, 'localStorage', undefined, false],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the script under test holds the template.
  ['localStorage.setItem(`${prefix}x`, value)', 'localStorage', undefined, false],
  ["localStorage['theme'] = 'dark'; localStorage[key] = value", 'localStorage', undefined, false],
  ['Object.assign(localStorage, saved)', 'localStorage', undefined, false],
  ["document.cookie = 'to' + name", 'cookie', undefined, false],
  ['document.cookie = value', 'cookie', undefined, false],
  ["cookieStore.set({ name: 'theme', value: 'dark' })", 'cookie', undefined, false],
])('refuses %s', (script, surface, key, certain) => {
  // `toEqual` treats an undefined key like an absent one, so these cases do not settle whether the
  // property is there.
  expect(assessAuthStateMutation(script)).toEqual({
    blocked: true,
    surface,
    key,
    certain,
    reason: expect.any(String),
  });
});

test('the refusal names what was written and why', () => {
  const assessment = assessAuthStateMutation("localStorage.setItem('authToken', 'x')");
  // The error takes only a refusal. `expect.fail()` throws if the script was allowed, which also
  // narrows the type for the constructor.
  const error = new AuthStateMutationRefusedError(assessment.blocked ? assessment : expect.fail());
  expect(error).toMatchObject({
    name: 'AuthStateMutationRefusedError',
    surface: 'localStorage',
    key: 'authToken',
  });
  expect(error.message).toContain(
    '(localStorage key "authToken" carries authentication, identity, or authorization state)',
  );
});

test('a huge script is read in no time', () => {
  // A million characters, half letters and half spaces, appear twice in the script: once inside a
  // quoted value and once straight after `role`. Long runs like these are where a pattern that
  // backtracks would take far more than linear time.
  const filler = 'x'.repeat(500_000) + ' '.repeat(500_000);
  const script = `localStorage.setItem('page', '${filler}'); localStorage.note = role${filler}`;
  // The verdict is checked inside the measured call, so a quick but wrong answer fails as well.
  // `role` followed by the letters is one long identifier, not the word "role", and so the script
  // is allowed.
  const time = processorTime(() => expect(assessAuthStateMutation(script)).toEqual({ blocked: false }));
  expect(time).toBeLessThan(1000);
});
