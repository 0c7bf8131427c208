import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { processorTime } from '../../../../tests/processorTime.ts';
import { fakeBrowser, startAgent } from './agent.fixture.ts';
import { withoutNamedSecrets } from './namedSecrets.ts';

const SECRET = 'hunter"2!x';
const IN_JSON = JSON.stringify(SECRET).slice(1, -1);

const consoles = (['log', 'warn', 'error', 'info'] as const).map(method => vi.spyOn(console, method));
beforeEach(() => {
  for (const method of consoles) method.mockImplementation(() => {});
});
afterEach(() => {
  vi.clearAllMocks();
});

const passwordField = { metadata: { inputType: 'password' } };
const script = `const field = document.querySelector('input[type="password"]'); field.value = '${SECRET}'; field.value`;

/** Every way in which an agent can hand over a credential that it knows, and what the page answers. */
const WAYS: [string, Record<string, unknown>, object?][] = [
  [
    'type_text_at',
    { label: 'Password', text: SECRET, intent: `Enter the password ${SECRET}` },
    passwordField,
  ],
  ['type_text_at', { ref: 'e5', text: SECRET }, passwordField],
  ['type_text_at', { ref: 'e5', text: SECRET, intent: 'Fill in the form' }, { metadata: { error: 'No e5' } }],
  ['set_focused_input_value', { value: SECRET }, passwordField],
  [
    'type_text_at',
    { label: 'API key', text: 'ghp_0123456789abcdefghij' },
    { metadata: { inputType: 'text' } },
  ],
  [
    'run_js',
    { code: script },
    { metadata: { jsResult: { value: JSON.stringify(SECRET), truncated: false } } },
  ],
  ['run_js', { code: `localStorage.setItem("authToken", '${SECRET}')` }],
  [
    'http_request',
    { url: 'https://shop.test/login', body: JSON.stringify({ name: 'Ann', password: SECRET }) },
  ],
  ['http_request', { url: 'https://shop.test/login', headers: { Authorization: `Bearer ${SECRET}` } }],
  ['navigate', { url: 'https://ann:hunter22@shop.test/' }, { url: 'https://ann:hunter22@shop.test/' }],
  ['navigate', { url: 'https://shop.test/?access_token=hunter22&page=2' }],
];

test.each(WAYS)('%s %o leaves no secret behind, whether it succeeds or fails', async (name, args, page) => {
  const works = fakeBrowser(page);
  const fails = fakeBrowser();
  fails.browser.invoke = async request => {
    throw new Error(`Could not do it with ${JSON.stringify(request.args)}`);
  };
  for (const { browser } of [works, fails]) {
    const { act, events, sinkEvents, errors } = startAgent({ browser });
    const { message } = await act(name, args);
    const logged = consoles.flatMap(method => method.mock.calls);
    const emitted = JSON.stringify([events, sinkEvents, errors, message, logged]);
    for (const secret of [SECRET, IN_JSON, JSON.stringify(IN_JSON).slice(1, -1), 'hunter', 'ghp_'])
      expect(emitted).not.toContain(secret);
  }
  // The page gets what the agent wrote; a script that grants access is refused.
  if (works.requests[0]) expect(works.requests[0].args).toEqual(args);
});

test('a password stays hidden in later steps, and where the page shows it in its field', async () => {
  const { browser, page } = fakeBrowser(passwordField);
  const { act, sinkEvents, events } = startAgent({ browser });
  await act('type_text_at', { text: SECRET });
  page.metadata = {};
  page.aiSnapshot = `- textbox "Password" [ref=e5]: ${SECRET}`;
  const { message } = await act('click_at', { label: 'Show', intent: `See whether ${SECRET} stands there` });
  expect(message?.actionArgs?.intent).toBe('See whether [REDACTED] stands there');
  expect(JSON.stringify([message, sinkEvents, events])).not.toContain('hunter');
});

test.each([
  ['text', 'Note for Ada'],
  ['password', '[REDACTED]'],
])(
  'what was meant for a field that is gone is told as the next field of type %s has it',
  async (inputType, told) => {
    const { browser, page } = fakeBrowser({ metadata: { error: 'Ref e5 is gone' } });
    const { act } = startAgent({ browser });
    const args = { ref: 'e5', text: 'Note for Ada' };
    expect((await act('type_text_at', args)).message?.actionArgs?.text).toBe('[REDACTED]');
    page.metadata = { inputType };
    expect((await act('type_text_at', { ...args, ref: 'e9' })).message?.actionArgs?.text).toBe(told);
    page.aiSnapshot = '- paragraph: Note for Ada';
    expect((await act('click_at', { label: 'Save' })).message?.a11ySnapshotText).toBe(`- paragraph: ${told}`);
  },
);

test('a password that is a word of the page is hidden in its field and nowhere else', async () => {
  const outline = ['- heading "Change password"', '- textbox "New password":', '  - text: password'];
  const { browser, page } = fakeBrowser({ ...passwordField, aiSnapshot: outline.join('\n') });
  const { act } = startAgent({ browser });
  const typed = await act('type_text_at', {
    label: 'New password',
    text: 'password',
    intent: 'Enter a password',
  });
  expect(typed.message).toMatchObject({
    actionArgs: { text: '[REDACTED]', intent: 'Enter a password', label: 'New password' },
    a11ySnapshotText: [...outline.slice(0, 2), '  - text: [REDACTED]'].join('\n'),
  });
  page.url = 'https://shop.test/change-password';
  const { message } = await act('navigate', { url: page.url });
  expect(message).toMatchObject({ url: page.url, actionArgs: { url: page.url } });
});

test('long texts are searched for secrets at once', () => {
  const text = ['password="', "token: '", '://a:', '"', '\\"', 'password', ' '].map(part =>
    part.repeat(20_000),
  );
  expect(processorTime(() => withoutNamedSecrets(text))).toBeLessThan(1000);
});

test('ordinary texts stay as they are', async () => {
  const { browser } = fakeBrowser({ metadata: { inputType: 'text' }, aiSnapshot: '- heading "Password"' });
  const { act } = startAgent({ browser });
  const args = { text: 'password reset', intent: 'Search the help for password reset' };
  const { message } = await act('type_text_at', args);
  expect(message).toMatchObject({ actionArgs: args, a11ySnapshotText: '- heading "Password"' });
  const named = await act('type_project_credential_at', { credentialName: 'Shop admin' });
  expect(named.message?.actionArgs?.credentialName).toBe('Shop admin');
});
