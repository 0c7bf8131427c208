/*
 * Sends messages through whole chats with scripted models and inspects the classification prompt
 * that results. The `question` stub is both tap and model: it knows the prompt by its opening
 * sentence, records it and replies with a label, and returns undefined for other prompts. The
 * first test checks which passages stay out; the others leave earlier words unfinished in two ways
 * and expect the INSTEAD passage for the message that follows.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, StoredWorld, say } from '../coordinator.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

async function askedAbout(text: string, before?: string): Promise<string> {
  const asked: string[] = [];
  const store = new StoredWorld();
  // Nobody has answered it.
  if (before) store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text: before });
  const chat = newCoordinator({
    store,
    question(prompt) {
      if (!prompt.includes("Classify the user's latest message")) return undefined;
      asked.push(prompt);
      return say('QA_TASK_SPECIFIC');
    },
  });
  await chat.runtime.sendMessage(chat.session, text);
  // The earlier message is put into the store and never sent, so the first recorded prompt is the
  // one about `text`.
  return asked[0]!;
}

test('whoever reads a message is asked only about what is there', async () => {
  const absent = /INSTEAD|GO_AHEAD|TAKES_BACK|just before|was said before|note of the user/;
  expect(await askedAbout('Test the cart')).not.toMatch(absent);
  const later = await askedAbout('No, the search', 'Test the cart');
  expect(later).toContain('INSTEAD: what the user wrote just before');
  expect(later).not.toMatch(/GO_AHEAD|TAKES_BACK/);
});

test('what agents were stopped at can be taken back, also when the lead agent has shown what it is', async () => {
  const asked: string[] = [];
  let next: Promise<void> | undefined;
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes("Classify the user's latest message")) return undefined;
      asked.push(prompt);
      // `next` is set once an agent runs, so the first message counts as QA_RECORDS and the second
      // as taking back.
      return say(next ? 'QA_TASK_SPECIFIC INSTEAD' : 'QA_RECORDS');
    },
    async atMoment(name) {
      // Without the check of `next`, an agent of the second message would send it again.
      if (name !== 'explorer' || next) return;
      next = chat.runtime.sendMessage(chat.session, 'No, the search');
      // Never settles, so the first message's agent cannot finish its work before the second
      // message is read.
      await new Promise(() => {});
    },
  });
  const area = { name: 'Cart', url: 'https://shop.test/', reason: '', requires_auth: false, risk: 'high' };
  const data = { areas: [area], needs: [], initial_plans: [{ area: 'Cart', url: area.url, focus: ['Pay'] }] };
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Shop', data }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test my shop');
  await next;
  expect(asked.at(-1)).toContain('INSTEAD: what the user wrote just before');
  expect(chat.runtime.turn.goal).toBe('No, the search');
});

test('what the lead agent has asked back about can be taken back', async () => {
  const asked: string[] = [];
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes("Classify the user's latest message")) return undefined;
      asked.push(prompt);
      // The prompt is pushed before this check: length 1 gives the plain label, length 2 adds
      // INSTEAD.
      return say(asked.length > 1 ? 'QA_TASK_SPECIFIC INSTEAD' : 'QA_TASK_SPECIFIC');
    },
  });
  const result = { id: 'm', sessionId: 'chat', timestamp: 1, text: 'The search works.' };
  chat.store.messages.push({ ...result, role: 'model', actionName: 'task_result' });
  chat.script(say('Do you have a card number?'));
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  await chat.runtime.sendMessage(chat.session, 'No, the search');
  expect(asked.at(-1)).toContain('INSTEAD: what the user wrote just before');
});
