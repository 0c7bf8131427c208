/*
 * Runs nameChat against the app's own chat repository and store, replacing just the model, the
 * engine's fetch or the desktop bridge. A chat begins with an unread message, so its provisional
 * title can be seen before a title is stored. Saving that message again with a list of passwords
 * lets the waiting loop in nameChat go on. Since nameChat returns before that work is done, stored
 * titles are polled, and the spies are then searched for the secrets.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startPlatform } from '../../lifeCycle/startPlatform.ts';
import { llmAccessService } from '../../llm/llmAccess.ts';
import { llmService } from '../../llm/llmService.ts';
import { DEFAULT_SESSION_CONFIG } from '../../projects/chatSessionConfig.ts';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { provisionalTitlesAtom } from './chatTitles.ts';
import { nameChat } from './nameChat.ts';

beforeAll(async () => {
  await startPlatform();
});
// With `void` the hook returns nothing; Vitest would call a returned function, such as the spy, as
// a cleanup.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => {
  vi.restoreAllMocks();
  // Restoring mocks does not undo stubGlobal, so `desktopAPI` would stay for later tests.
  vi.unstubAllGlobals();
});

const FIRST = 'please look whether the cart keeps its items';
/**
 * The first six words of FIRST with a capital letter: 34 characters, so the limit of 48 cuts
 * nothing.
 */
const QUICK = 'Please look whether the cart keeps';

/** A new chat with its first message, which nobody has read yet. */
async function begin(text: string) {
  // A project of its own for each chat, or uniqueChatTitle would add " (2)" to a title that an
  // earlier test has stored.
  const { id: sessionId } = await chatRepo.createSession(`p_${crypto.randomUUID()}`, DEFAULT_SESSION_CONFIG);
  const message = { id: crypto.randomUUID(), sessionId, role: 'user', timestamp: 1, text } as const;
  await chatRepo.addMessage(message);
  nameChat((await chatRepo.getSession(sessionId))!, text, () => {});
  return {
    sessionId,
    shown: () => appStore.get(provisionalTitlesAtom)[sessionId],
    stored: async () => (await chatRepo.getSession(sessionId))?.title,
    /** The lead agent knows its passwords. */
    read: (...secrets: string[]) => {
      // For "marmalade" in "take kbauer and marmalade" this gives start 16 and length 9. Without
      // secrets the list is empty, which still counts as read.
      const passwords = secrets.map(secret => ({ start: text.lastIndexOf(secret), length: secret.length }));
      return chatRepo.addMessage({ ...message, passwords });
    },
  };
}

/** Lets the model answer when `meanwhile` is over. */
async function name(answer: string, meanwhile?: (sessionId: string) => Promise<unknown>) {
  // Holds the model back until the quick title is stored, so that `meanwhile` falls between the
  // two renames.
  const answered = Promise.withResolvers<void>();
  vi.spyOn(llmService, 'generateText').mockImplementation(async () => {
    await answered.promise;
    return { text: answer, toolCalls: [], usage: {}, responseMessages: [] } as never;
  });
  const chat = await begin(FIRST);
  expect(chat.shown()).toBe(QUICK);
  await chat.read();
  await expect.poll(chat.stored, { timeout: 5000 }).toBe(QUICK);
  await meanwhile?.(chat.sessionId);
  answered.resolve();
  // Hands over the reader, not a value, because the subject is stored some time after the answer.
  return chat.stored;
}

test('a chat is named at once, and by its subject when the model has found it', async () => {
  const title = await name(' Cart contents\n');
  await expect.poll(title).toBe('Cart contents');
});

// The first answer has 64 characters when trimmed, over the limit of 60. In the second case
// changeTitle finds "Mine" where it expects the quick title, and gives up.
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

test('a chat whose first message stayed unread has its title when the same words are sent again', async () => {
  vi.spyOn(llmService, 'generateText').mockRejectedValue(new Error('No model'));
  const { sessionId, stored } = await begin(FIRST);
  // Has another id than the first message: the loop finds it by its role, its equal text and its
  // password list.
  const again = { id: crypto.randomUUID(), sessionId, role: 'user', timestamp: 2, text: FIRST } as const;
  await chatRepo.addMessage({ ...again, passwords: [] });
  await expect.poll(stored, { timeout: 5000 }).toBe(QUICK);
});

// In the first row nothing marks the password, so it shows on this screen until the message is
// read; in the second it is hidden at once.
test.each([
  ['take kbauer and marmalade', 'marmalade', 'Take kbauer and marmalade', 'Take kbauer and •••'],
  ['Kettle-7 for dana@shop.test 👍 test it', 'Kettle-7', '••• for dana@shop.test 👍 test it'],
])(
  'a password is in no stored title, and not with the model that looks for one: %s',
  async (text, secret, shown, stored = shown) => {
    const ask = vi.spyOn(llmService, 'generateText').mockRejectedValue(new Error('No model'));
    const update = vi.spyOn(chatRepo, 'updateSessionTitle');
    const chat = await begin(text);
    expect(chat.shown()).toBe(shown);
    await chat.read(secret);
    await expect.poll(chat.stored, { timeout: 5000 }).toBe(stored);
    // The model is asked after the title is stored. Without this wait the search below could pass
    // on an empty list of calls.
    await expect.poll(() => ask.mock.calls.length, { timeout: 5000 }).toBeGreaterThan(0);
    expect(JSON.stringify([ask.mock.calls, update.mock.calls])).not.toContain(secret);
  },
);

test('a stored password is in no title, also where the sentence does not say what it is', async () => {
  const update = vi.spyOn(chatRepo, 'updateSessionTitle');
  const findProjectSecrets = async () => [{ name: 'dana', secret: 'Kettle-7' }];
  vi.stubGlobal('desktopAPI', { secrets: { findProjectSecrets } });
  const chat = await begin('Does Kettle-7 work?');
  await chat.read();
  await expect.poll(chat.stored, { timeout: 5000 }).toBe('Does ••• work?');
  expect(JSON.stringify(update.mock.calls)).not.toContain('Kettle-7');
});

test('an engine elsewhere does not tell which words are passwords, and only the subject that it finds is stored', async () => {
  // Makes nameChat go on without waiting for passwords, so `read` is not called here, and sends
  // the question for a subject through fetch.
  vi.spyOn(llmAccessService, 'othersPay', 'get').mockReturnValue(true);
  const ask = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(async () => Response.json({ title: 'Invoices' }));
  const update = vi.spyOn(chatRepo, 'updateSessionTitle');
  const chat = await begin('take kbauer and marmalade, or ben with password kettle');
  await chatRepo.addMessage({
    id: 'answer',
    sessionId: chat.sessionId,
    role: 'model',
    timestamp: 2,
    text: 'Done.',
  });
  await expect.poll(chat.stored, { timeout: 5000 }).toBe('Invoices');
  expect(JSON.stringify(update.mock.calls)).not.toContain('marmalade');
  expect(JSON.stringify(ask.mock.calls)).not.toContain('kettle');
});
