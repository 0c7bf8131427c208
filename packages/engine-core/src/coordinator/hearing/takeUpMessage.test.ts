import type { ChatMessage, SessionConfig, SessionPauseState } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { newCoordinator } from '../coordinator.fixture.ts';
import { takeUpMessage, taskBehind } from './takeUpMessage.ts';

beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());

const SHOP = 'https://shop.test/';
const NO_TARGET = { initialUrl: 'about:blank' };

interface Given extends Pick<SessionConfig, 'platform' | 'replacedUrl'> {
  initialUrl?: string;
  pauseState?: SessionPauseState;
  /** The lead agent's own question is open. */
  question?: string;
  /** What a model has told of the message. */
  password?: { login: string; secret: string };
  /** A child waits for the reply. */
}

async function take(
  text: string,
  { initialUrl = SHOP, replacedUrl, platform, pauseState, question, password }: Given = {},
) {
  const chat = newCoordinator({ config: { initialUrl, replacedUrl, platform } });
  const session = { ...chat.session, pauseState };
  const asked = { role: 'model', actionName: 'ask_user', text: question } as ChatMessage;
  if (question) chat.runtime.turn.messages = [asked];
  if (password) {
    const accounts = [{ ...password, start: text.indexOf(password.secret), isValid: true }];
    chat.runtime.chat.judgedMessages.set(text, { id: 'm', accounts });
  }
  const request = await takeUpMessage(chat.runtime, session, { text, attachments: [] });
  expect(chat.session.config.initialUrl, 'in the store').toBe(session.config.initialUrl);
  const { serverSignIn } = chat.runtime.chat;
  return {
    url: session.config.initialUrl,
    request,
    store: chat.store,
    pauseState: session.pauseState,
    serverSignIn,
  };
}

test.each<[string, string[], Given?]>([
  ['Test https://shop.test/reset-password.', ['https://shop.test/reset-password']],
  ['https://staging.shop.test/app', ['https://staging.shop.test/app']],
  ['Enter https://my-blog.com in the profile form', ['https://my-blog.com']],
  ['The search should work like on google.com', []],
  ['Look into README.md', []],
  ['localhost:3000', ['http://localhost:3000'], NO_TARGET],
  ['Test my Next.js shop', [], NO_TARGET],
  ['Test https://google.com', ['https://google.com'], NO_TARGET],
  ['Test https://own.test', ['https://own.test'], { initialUrl: 'https://google.com' }],
  // Replies.
  ['https://shop.test/admin', [], { question: 'Where is the admin area?' }],
  ['https://staging.test', ['https://staging.test'], { question: 'Which address?' }],
  ['3001', ['http://localhost:3001'], { question: 'On which port does it run?' }],
  ["It's 4711", [], { question: 'Which code did you get?' }],
  ['https://shop.test/admin', [], { platform: 'mobile' }],
])('"%s" may want a test at %j', async (text, addresses, given) => {
  const { request, url } = await take(text, given);
  expect(request.otherAddresses).toEqual(addresses);
  // Whether it does only the sense of the message tells.
  expect(url).toBe(given?.initialUrl ?? SHOP);
});

const pauseState: SessionPauseState = {
  reason: 'awaiting_url_correction',
  host: 'shop.tst',
  raw: 'ERR_NAME_NOT_RESOLVED',
  originalUserText: 'Test the cart on https://shop.tst/cart',
  pausedAt: 1,
};

test.each([
  ['https://shop.test/cart', 'Test the cart on https://shop.test/cart'],
  ['shop.test/cart', 'Test the cart on https://shop.test/cart'],
  ['https://preview:brot2024@shop.test/cart', 'Test the cart on https://shop.test/cart'],
  // More than that is a wish of its own.
  ['https://shop.test, but only the coupon', undefined],
  ['What can you do?', undefined],
])('after a wrong address, "%s" takes up the task: %s', async (text, task) => {
  const { request, pauseState: left } = await take(text, { initialUrl: 'https://shop.tst/cart', pauseState });
  expect(left).toBeUndefined();
  expect(request).toMatchObject(task ? { text: task, isRepeated: true } : { text });
  expect(request.isRepeated ?? false).toBe(task !== undefined);
});

test('of an address that was typed without "http://", nothing wrong stays in the task either', () => {
  const wrong = { ...pauseState, host: 'localhost:3000', originalUserText: 'Test localhost:3000, no orders' };
  const task = 'Test localhost:3001, no orders\n\nhttp://localhost:3001';
  expect(taskBehind(wrong, 'http://localhost:3001')).toBe(task);
});

test.each([
  ['its own', SHOP, 'https://shop.test:8080'],
  ['another', 'http://localhost:3000', SHOP],
])('the corrected address becomes the default of the project in place of %s', async (...place) => {
  const [, initialUrl, defaultUrl] = place;
  const { store } = await take('shop.test:8080', { pauseState, initialUrl, replacedUrl: SHOP });
  expect(store.project.defaultUrl).toBe(defaultUrl);
});

test('the sign-in that the server wants is no account of the app', async () => {
  const asking = { ...pauseState, raw: 'net::ERR_INVALID_AUTH_CREDENTIALS at https://shop.tst/cart' };
  const question = 'shop.tst asks for a user name and a password before it shows any page. Send me both.';
  const password = { login: 'preview', secret: 'kettle-7' };
  const given = { initialUrl: 'https://shop.tst/cart', pauseState: asking, question, password };
  const { request, store, serverSignIn } = await take('preview / kettle-7', given);
  expect(serverSignIn).toMatchObject(password);
  expect([...store.credentials]).toEqual([]);
  expect(request.text).not.toContain('kettle-7');
});

test('a sign-in within an address is kept for the server there', async () => {
  const text = 'Test http://preview:s%26cret@staging.test:8080/menu, not https://shop.test/@anna';
  const { store, request } = await take(text);
  const signIn = { origin: 'http://staging.test:8080', username: 'preview', password: 's&cret' };
  expect(store.siteSignIn).toEqual(signIn);
  expect(request.text).toContain('Test http://staging.test:8080/menu,');
});

test('what the user wants holds no password', async () => {
  const password = { login: 'anna@shop.test', secret: 'hunter2!x' };
  const { request, store } = await take('Sign in as user: anna@shop.test password: hunter2!x', { password });
  expect(request.text).not.toContain('hunter2');
  expect(store.credentials.get('anna@shop.test')?.secret).toBe('hunter2!x');
});
