/*
 * Checks whether an account stored for one product gets into the prompt of an agent that tests
 * another app. Each chat starts with a credential and a journal entry from another session that
 * names both the account and its site, which is how the code learns where the account belongs. The
 * stub answers two questions, the classification and whose accounts they are, and the agent's
 * request is found by its report tool.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';

const GIVEN = 'Test https://bakery.test/, login boss@bakery.test / [project credential "boss@bakery.test"]';

// An undefined answer means that the model must not be asked: staging shares the domain
// bakery.test, and "localhost" has no dot, which ends the check early.
test.each([
  ['https://florist.test/', '1', false],
  ['https://florist.test/', '0', true],
  // Nobody has to tell.
  ['https://staging.bakery.test/', undefined, true],
  ['http://localhost:3000/', undefined, true],
])(
  'an agent at %s hears of the bakery’s account, as the model says %s: %s',
  async (initialUrl, answer, isTold) => {
    vi.spyOn(console, 'log').mockReturnValue();
    const asked: string[] = [];
    const chat = newCoordinator({
      config: { initialUrl },
      question(prompt) {
        if (prompt.includes('exactly one token')) return say('QA_TASK_SPECIFIC');
        if (!prompt.includes('for another product')) return undefined;
        asked.push(prompt);
        return say(answer ?? '1');
      },
    });
    chat.store.credentials.set('boss@bakery.test', { login: 'boss@bakery.test', secret: 'kettle-77' });
    chat.store.journal.push({ id: 'j', projectId: 'p', sessionId: 'other', goal: GIVEN } as never);
    await chat.runtime.sendMessage(chat.session, 'Can I open the orders?');
    const agent = chat.requests.find(({ tools }) =>
      tools?.some(({ name }) => name === 'assistant_v2_report'),
    );
    expect(JSON.stringify(agent!.prompt).includes('boss@bakery.test')).toBe(isTold);
    expect(asked.length).toBe(answer === undefined ? 0 : 1);
  },
);

test('who says that an account is for this app, too, is heard', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const chat = newCoordinator({
    config: { initialUrl: 'https://bakery-preview.example/' },
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_SPECIFIC');
      if (!prompt.includes('for another product')) return undefined;
      // This reply holds both numbers, and a 0 outweighs the rest, so no account counts as
      // foreign.
      return say(prompt.includes('Use the account') ? '0, as 1 is for the same one' : '1');
    },
  });
  chat.store.credentials.set('boss@bakery.test', { login: 'boss@bakery.test', secret: 'kettle-77' });
  chat.store.journal.push({ id: 'j', projectId: 'p', sessionId: 'other', goal: GIVEN } as never);
  // The third message says nothing of accounts and must keep the second one's outcome; asked
  // again, the stub would reply "1" and the account would be gone.
  for (const [text, isTold] of [
    ['Can I open the orders?', false],
    ['Use the account of the boss', true],
    ['And the invoices?', true],
  ] as const) {
    chat.requests.length = 0;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: text }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    const agent = chat.requests.find(({ tools }) =>
      tools?.some(({ name }) => name === 'assistant_v2_report'),
    );
    expect([text, JSON.stringify(agent?.prompt).includes('boss@bakery.test')]).toEqual([text, isTold]);
  }
});
