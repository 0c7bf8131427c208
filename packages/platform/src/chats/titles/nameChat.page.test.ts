import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startPlatform } from '../../lifeCycle/startPlatform.ts';
import { llmService } from '../../llm/llmService.ts';
import { DEFAULT_SESSION_CONFIG } from '../../projects/chatSessionConfig.ts';
import { chatRepo } from '../../records/index.ts';
import { nameChat } from './nameChat.ts';

beforeAll(async () => {
  await startPlatform();
});
afterEach(() => vi.restoreAllMocks());

const FIRST = 'please look whether the cart keeps its items';
const QUICK = 'Please look whether the cart keeps';

/** Names a new chat, and lets the model answer when `meanwhile` is over. */
async function name(answer: string, meanwhile?: (sessionId: string) => Promise<unknown>) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const session = await chatRepo.createSession(`p_${crypto.randomUUID()}`, DEFAULT_SESSION_CONFIG);
  const answered = Promise.withResolvers<void>();
  vi.spyOn(llmService, 'generateText').mockImplementation(async () => {
    await answered.promise;
    return { text: answer, toolCalls: [], usage: {}, responseMessages: [] } as never;
  });
  const onNamed = vi.fn();
  await nameChat(session, FIRST, onNamed);
  expect((await chatRepo.getSession(session.id))?.title).toBe(QUICK);
  await meanwhile?.(session.id);
  answered.resolve();
  return async () => (await chatRepo.getSession(session.id))?.title;
}

test('a chat is named at once, and by its subject when the model has found it', async () => {
  const title = await name(' Cart contents\n');
  await expect.poll(title).toBe('Cart contents');
});

test.each([
  ['an answer too long for a title', 'word '.repeat(13), undefined, QUICK],
  [
    'the name that the user has given meanwhile',
    'Cart contents',
    (id: string) => chatRepo.updateSessionTitle(id, 'Mine'),
    'Mine',
  ],
])('%s changes nothing', async (_case, answer, meanwhile, expected) => {
  const title = await name(answer, meanwhile);
  // Long enough for the late title to be stored, if it were.
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(await title()).toBe(expected);
});

test.each([
  ['sign in as dana, password kettle, and test the cart', 'Sign in as •••, password •••,'],
  // No rule knows this way to tell one.
  ['kettle-7 for dana@shop.test 👍 test the cart', '••• for dana@shop.test 👍 test the'],
])('a password gets neither into the title nor to the model that looks for one: %s', async (text, title) => {
  const session = await chatRepo.createSession(`p_${crypto.randomUUID()}`, DEFAULT_SESSION_CONFIG);
  const ask = vi.spyOn(llmService, 'generateText').mockRejectedValue(new Error('No model'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await nameChat(session, text, () => {});
  expect((await chatRepo.getSession(session.id))?.title).toBe(title);
  const passwords = [{ start: text.indexOf('kettle'), length: /kettle\S*\b/.exec(text)![0].length }];
  await chatRepo.addMessage({ id: 'm', sessionId: session.id, role: 'user', timestamp: 1, text, passwords });
  await expect.poll(() => ask.mock.calls.length, { timeout: 5000 }).toBeGreaterThan(0);
  expect(JSON.stringify(ask.mock.calls)).toContain('test the cart');
  expect(JSON.stringify(ask.mock.calls)).not.toContain('kettle');
});

test('a word that might have been a password comes back into the title when it is none', async () => {
  const text = 'Test the login with the "Magnet me" box';
  const session = await chatRepo.createSession(`p_${crypto.randomUUID()}`, DEFAULT_SESSION_CONFIG);
  vi.spyOn(llmService, 'generateText').mockRejectedValue(new Error('No model'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await nameChat(session, text, () => {});
  const title = async () => (await chatRepo.getSession(session.id))?.title;
  expect(await title()).toBe('Test the login with the "•••"');
  const message = { id: 'm', sessionId: session.id, role: 'user', timestamp: 1, text } as const;
  await chatRepo.addMessage({ ...message, passwords: [] });
  await expect.poll(title, { timeout: 5000 }).toBe('Test the login with the "Magnet');
});
