/*
 * Sends messages through a coordinator whose model is faked, and checks which ones get a fixed
 * reply instead of a turn. What a send returns is the action name of the last stored message, or
 * else the statuses since it began. Sends share one chat, so their order matters: overrides and
 * loop counts carry over.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { newCoordinator, say } from '../coordinator.fixture.ts';

beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());

const newChat = (initialUrl?: string) => {
  const chat = newCoordinator({
    config: initialUrl ? { initialUrl } : {},
    question(prompt) {
      const text = prompt.split('Message:\n').at(-1)!;
      // Texts with other beginnings count as talk. SAME_AGAIN is answered only if the prompt
      // contains it, and not to "mit", which stands for a new wish.
      if (!/^(?:run|noch|mit)/.test(text)) return say('CONVERSATION');
      const isAsked = prompt.includes('SAME_AGAIN');
      return say(
        isAsked && !text.startsWith('mit') ? 'QA_TASK_CONTINUATION SAME_AGAIN' : 'QA_TASK_CONTINUATION',
      );
    },
  });
  const statuses: string[] = [];
  chat.runtime.on('session:status-changed', ({ status }) => statuses.push(status));
  const send = async (text: string) => {
    statuses.length = 0;
    await chat.runtime.sendMessage(chat.session, text);
    return chat.store.messages.at(-1)?.actionName ?? statuses.join();
  };
  return { ...chat, send };
};
const WORKED = 'running,idle';

test('a site that is nobody’s app is not tested until the user insists', async () => {
  const chat = newChat('https://www.google.com/');
  expect(await chat.send('Test the search')).toBe('generic_target_skipped');
  expect(await chat.send('please do not run anyway')).toBe('generic_target_skipped');
  expect(chat.requests).toEqual([]);
  expect(chat.store.session.conversationTrace).toHaveLength(5);
  expect(await chat.send(' Run anyway ')).toBe(WORKED);
  expect(await chat.send('What did you find?')).toBe(WORKED);

  const corrected = newChat('https://www.google.com/');
  // Another address in the message bypasses the skip, without any override.
  expect(await corrected.send('Sorry, https://shop.test/')).toBe(WORKED);
});

test('after two runs in circles the user decides whether to go on', async () => {
  const chat = newChat();
  const block = () => chat.runtime.onLoopForceBlock(chat.session, 'Structural loop: 40 actions');
  block();
  // Lacks the "Structural loop:" prefix, so the count stays at 1, below the threshold of 2.
  chat.runtime.onLoopForceBlock(chat.session, 'Repeated action "click"');
  expect(await chat.send('noch einmal')).toBe(WORKED);
  block();
  expect(await chat.send('noch einmal, bitte')).toBe('exploration_blocked');
  // Nothing of it is repeated.
  expect(await chat.send('mit einer anderen Karte')).toBe(WORKED);
  expect(await chat.send('What did you find?')).toBe(WORKED);
  // Quotes and full stop are stripped before matching. The count falls from 2 to 0, so the request
  // blocked above goes through next.
  expect(await chat.send('"Continue anyway."')).toBe(WORKED);
  expect(await chat.send('noch einmal')).toBe(WORKED);
});
