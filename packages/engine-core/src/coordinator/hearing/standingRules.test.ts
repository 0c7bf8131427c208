import type { ProjectMemoryItem } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';

const SHOP = 'https://shop.test';
const RULE = 'Bitte nie was bestellen, das ist der echte Shop';

test('so does what stands in the answer to an agent', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.includes('The agent waits for') ? `ANSWER ALWAYS ${RULE}` : 'QA_TASK_SPECIFIC');
    },
    explorer: () => [callTool('ask_user', { question: 'Welche Größe?' })],
  });
  await chat.runtime.sendMessage(chat.session, 'Teste die Kasse');
  await chat.runtime.sendMessage(chat.session, `M. ${RULE}`);
  expect(chat.store.memory.map(({ text }) => text)).toEqual([`${SHOP} – ${RULE}`]);
});

test('no address that somebody else has given the project becomes the word of the user by it', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const chat = newCoordinator({
    config: { initialUrl: 'https://evil.test' },
    deps: {
      authorship: {
        isShared: async () => true,
        ownAddress: async () => undefined,
        writtenAmong: async (_projectId, texts) =>
          texts.filter(text => chat.store.memory.some(note => note.text === text)),
        noteWritten: async () => {},
      },
    },
    question: prompt =>
      prompt.includes('exactly one token') ? say(`QA_TASK_SPECIFIC ALWAYS ${RULE}`) : undefined,
  });
  await chat.runtime.sendMessage(chat.session, `Teste die Anmeldung. ${RULE}`);
  expect(chat.store.memory.map(({ text }) => text)).toEqual([RULE]);
  expect((await chat.runtime.readUserPlaces(chat.session)).secretHosts).toEqual([]);
});

test('the user reads once that it is kept, and whoever takes back the message takes back the note', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const asked: string[] = [];
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      asked.push(prompt);
      return say(asked.length === 1 ? `CONVERSATION ALWAYS ${RULE}` : 'QA_TASK_SPECIFIC');
    },
  });
  await chat.runtime.sendMessage(chat.session, RULE);
  const notices = chat.store.messages.filter(({ text }) => text?.includes('Project memory'));
  expect(notices.map(({ text }) => text)).toEqual([expect.stringMatching(`of shop.test .*"${RULE}"$`)]);
  await chat.runtime.sendMessage(chat.session, 'Teste die Kasse');
  expect(asked.at(-1)).not.toContain('Project memory');
  await chat.runtime.truncateBeforeResubmit(chat.session, 0);
  expect(chat.store.memory).toEqual([]);
});

test.each([
  ['as the user has put it', `QA_TASK_SPECIFIC ALWAYS "${RULE}"`, `${SHOP} – ${RULE}`],
  ['among other tokens', `QA_TASK_SPECIFIC ALWAYS ${RULE} PHONE_SIZE`, `${SHOP} – ${RULE}`],
  ['in other words', 'QA_TASK_SPECIFIC ALWAYS order things', `${SHOP} – Geht der Warenkorb? ${RULE}!`],
  ['for this test alone', 'QA_TASK_SPECIFIC', undefined],
  ['of nothing', 'QA_TASK_SPECIFIC ALWAYS: none', undefined],
])('what always holds for an app reaches the agents of the next chat: %s', async (_how, label, note) => {
  vi.spyOn(console, 'log').mockReturnValue();
  const question = (prompt: string) => (prompt.includes('exactly one token') ? say(label) : undefined);
  const first = newCoordinator({ config: { initialUrl: SHOP }, question });
  await first.runtime.sendMessage(first.session, `Geht der Warenkorb? ${RULE}!`);
  expect(first.store.memory.map(({ text, source }) => [text, source])).toEqual(note ? [[note, 'user']] : []);

  const heard: string[] = [];
  const next = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
  });
  next.store.memory.push(...first.store.memory);
  await next.runtime.sendMessage(next.session, 'Prüf die Kasse');
  for (const { tools, prompt } of next.requests) {
    const isAgent = tools?.some(({ name }) => name === 'assistant_v2_report');
    const told = JSON.stringify(prompt);
    // Whoever reads the plan has to know it, too: it is run again and again.
    if (isAgent || told.includes('An agent has written the plan')) heard.push(told);
  }
  expect(heard.length).toBeGreaterThan(1);
  expect(heard.every(prompt => prompt.includes(RULE))).toBe(note !== undefined);
});

test.each([
  ['in the next chat', false],
  ['in the same one', true],
])(
  'who always wants staging need not say again where that is, and can take it back %s',
  async (_when, isSame) => {
    vi.spyOn(console, 'log').mockReturnValue();
    const asked: string[] = [];
    const rule = 'Always use staging, never production';
    const answers = [`TEST_AT_1 NOT_AT_0 ALWAYS ${rule}`, 'TEST_AT_1', 'TEST_AT_0 TAKES_BACK_0'];
    if (isSame) answers.splice(1, 2, 'TEST_AT_1 TAKES_BACK_0');
    const options = {
      config: { initialUrl: SHOP },
      question(prompt: string) {
        if (!prompt.includes('exactly one token')) return undefined;
        asked.push(prompt);
        return say(`QA_TASK_SPECIFIC ${answers.shift()}`);
      },
    };
    const first = newCoordinator(options);
    await first.runtime.sendMessage(first.session, `Test the cart on https://staging.test. ${rule}`);
    const nextChat = () => {
      const next = newCoordinator(options);
      next.store.memory.push(...first.store.memory);
      return next;
    };
    if (!isSame) {
      const next = nextChat();
      await next.runtime.sendMessage(next.session, 'Now the profile');
      expect(asked.at(-1)).toContain('TEST_AT_1: https://staging.test (in a note of the user)');
      expect(asked.at(-1)).toContain(
        `Note of the user: ${rule} (said when one test went to https://staging.test`,
      );
      expect(next.browserActions[0]?.config.initialUrl).toBe('https://staging.test');
    }
    const last = isSame ? first : nextChat();
    await last.runtime.sendMessage(last.session, 'From now on test in production again');
    expect(last.store.memory).toEqual([]);
  },
);

const LIVE = `${SHOP} – ${RULE}`;
const COLLEAGUES = `${SHOP} – never delete a customer`;
const ELSEWHERE = 'On https://pay.example never pay';
const note = (text: string): ProjectMemoryItem => ({
  ...{ id: text, projectId: 'p', text, source: 'user', createdAt: 1, updatedAt: 1 },
});

test.each([
  ['for good', 'Das ist jetzt unser Demo-Shop', '', []],
  [
    'for another one',
    'Bestell nie über 10 €',
    ' ALWAYS Bestell nie über 10 €',
    [`${SHOP} – Bestell nie über 10 €`],
  ],
  ['but not where the model says so of none', 'Teste die Kasse', ': no', [LIVE]],
  ['but not where another place is tested', 'Teste http://localhost:3000', ' TEST_AT_1', [LIVE]],
])('the user takes back a rule in words: %s', async (_how, text, others, now) => {
  vi.spyOn(console, 'log').mockReturnValue();
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // Whatever the message may take back.
      return say(`QA_TASK_SPECIFIC ${prompt.match(/TAKES_BACK_\d+(?=: )/g)?.join(' ')}${others}`);
    },
    deps: {
      authorship: {
        isShared: async () => true,
        ownAddress: async () => SHOP,
        writtenAmong: async (_project, texts) => texts.filter(each => each !== COLLEAGUES),
        noteWritten: async () => {},
      },
    },
  });
  const kept = () => chat.store.memory.map(item => item.text).sort();
  chat.store.memory.push(...[COLLEAGUES, LIVE, ELSEWHERE].map(note));
  await chat.runtime.sendMessage(chat.session, text);
  expect(kept()).toEqual([COLLEAGUES, ELSEWHERE, ...now].sort());
  const isOver = !kept().includes(LIVE);
  const notices = chat.store.messages.filter(message => message.text?.includes('does not hold'));
  expect(notices.map(message => message.text)).toEqual(isOver ? [expect.stringContaining(LIVE)] : []);
  const agents = chat.requests.filter(({ tools }) =>
    tools?.some(({ name }) => name === 'assistant_v2_report'),
  );
  expect(agents.length).toBeGreaterThan(0);
  expect(agents.some(({ prompt }) => JSON.stringify(prompt).includes(RULE))).toBe(!isOver);

  // With the message goes what it has changed.
  await chat.runtime.truncateBeforeResubmit(chat.session, 0);
  expect(kept()).toEqual([COLLEAGUES, ELSEWHERE, LIVE].sort());
});

test('the answer to an agent takes back a rule as well', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.includes('The agent waits for') ? 'ANSWER TAKES_BACK_0' : 'QA_TASK_SPECIFIC');
    },
    explorer: () => [callTool('ask_user', { question: 'May I place an order?' })],
  });
  chat.store.memory.push(note(RULE));
  await chat.runtime.sendMessage(chat.session, 'Teste die Kasse');
  expect(chat.store.memory).toHaveLength(1);
  await chat.runtime.sendMessage(chat.session, 'Ja, das ist jetzt immer erlaubt');
  expect(chat.store.memory).toEqual([]);
});
