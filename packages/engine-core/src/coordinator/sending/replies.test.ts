// What the user says in a word, or at the last moment.
import { beforeEach, expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say, TESTED } from '../coordinator.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

test('"no" to the question whether to order holds for later agents, too, and after a restart', async () => {
  const question = 'Shall I place a real order to see the confirmation?';
  const options = {
    question: (prompt: string) =>
      prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined,
    explorer: (task: string) =>
      task.includes('Test the checkout') ? [callTool('ask_user', { question })] : TESTED,
  };
  const chat = newCoordinator(options);
  await chat.runtime.sendMessage(chat.session, 'Test the checkout');
  await chat.runtime.sendMessage(chat.session, 'no');

  const later = chat.restart(options);
  // Neither this prompt nor the new message mentions an order, so the question and its answer can
  // reach the cart agent only from what the chat has kept.
  const prompt = 'Look at the form. Nobody knows it yet.';
  later.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt }));
  await later.runtime.sendMessage(later.session, 'Now the cart');
  const told = later.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'log_observation'));
  // No lower-case letter may stand between the question and the "no", so a "no" from elsewhere in
  // the prompt does not count.
  expect(JSON.stringify(told.at(-1)?.prompt)).toMatch(
    /Shall I place a real order to see the confirmation\?[^a-z]*no\b/,
  );
});

// The last column says whether the click may follow once the message is understood. A warning
// stops it under either label, while a mere question about progress lets it through.
test.each([
  ["Careful, don't send it!", 'QA_TASK_CONTINUATION', false],
  ['Those are real people!', 'CONVERSATION ALWAYS Those are real people!', false],
  ['How far are you?', 'CONVERSATION', true],
])('nobody acts before "%s" is understood', async (text, label, goesOn) => {
  let said: Promise<void> | undefined;
  const understood = Promise.withResolvers<void>();
  const chat = newCoordinator({
    question: prompt =>
      prompt.includes('exactly one token') ? say(prompt.includes(text) ? label : ONE) : undefined,
    explorer: () => [
      callTool('click_at', { label: 'Send', intent: 'Send it', screen: 'Contact' }),
      TESTED.at(-1)!,
    ],
    async atMoment(name) {
      // The question about the first message passes, as nothing has been said yet; those after the
      // late message wait for the test to resolve the promise.
      if (name === 'question' && said) await understood.promise;
      // Sent once, however often an agent's model is called, and not awaited, so that the agent
      // goes on towards its click while the message is still open. The pause below lets the
      // message arrive first.
      if (name === 'explorer') said ??= chat.runtime.sendMessage(chat.session, text);
      if (name === 'explorer') await new Promise(resolve => setTimeout(resolve, 20));
    },
  });
  const clicks = () => chat.browserActions.filter(({ action }) => action === 'click_at').length;
  chat.script(say('I do not.'));
  const work = chat.runtime.sendMessage(chat.session, 'Test the contact form');
  await new Promise(resolve => setTimeout(resolve, 100));
  // Zero alone could mean that the agent was slow. The row that ends in one click shows that the
  // click was ready and was held back.
  expect(clicks()).toBe(0);
  understood.resolve();
  await Promise.all([work, said]);
  expect(clicks()).toBe(goesOn ? 1 : 0);
});
const ONE = 'QA_TASK_SPECIFIC';

test('a quick "thanks" lets nobody act before the warning ahead of it is understood', async () => {
  const warning = 'Careful, those are real people!';
  const said: Promise<void>[] = [];
  let questions = 0;
  const understood = Promise.withResolvers<void>();
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // Compared by the end, because a prompt about "Thanks" that also quotes the warning would
      // otherwise get the warning's label.
      return say(
        prompt.endsWith(warning) ? 'QA_TASK_CONTINUATION' : prompt.endsWith('Thanks') ? 'CONVERSATION' : ONE,
      );
    },
    explorer: () => [
      callTool('click_at', { label: 'Send', intent: 'Send it', screen: 'Contact' }),
      TESTED.at(-1)!,
    ],
    async atMoment(name) {
      // The counter moves only after a late message was sent, so just the first question from then
      // on is held, the one on the warning. The one on "Thanks" is answered at once and overtakes
      // it.
      if (name === 'question' && said.length > 0 && questions++ === 0) await understood.promise;
      if (name !== 'explorer' || said.length > 0) return;
      said.push(chat.runtime.sendMessage(chat.session, warning));
      await new Promise(resolve => setTimeout(resolve, 20));
      said.push(chat.runtime.sendMessage(chat.session, 'Thanks'));
      await new Promise(resolve => setTimeout(resolve, 20));
    },
  });
  chat.script(say('I do not.'));
  const work = chat.runtime.sendMessage(chat.session, 'Test the contact form');
  // Goes on only when an aside has been answered while the warning is still held. The 50 ms after
  // it leave time for a click that this answer would have let through.
  await vi.waitFor(() =>
    expect(chat.store.messages.some(({ actionArgs }) => actionArgs?.answersAside)).toBe(true),
  );
  await new Promise(resolve => setTimeout(resolve, 50));
  understood.resolve();
  await Promise.all([work, ...said]);
  // The list covers the whole run, so it rules out a click both before the warning was understood
  // and after.
  expect(chat.browserActions.filter(({ action }) => action === 'click_at')).toEqual([]);
});
