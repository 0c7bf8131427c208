/*
 * Checks how a new chat finds the task of an earlier one, and at which address it repeats it. The
 * tests fill the journal and the stored sessions first, since the coordinator reads both while it
 * handles the message. Then they script the spawn, send one message, and look at the goal of the
 * turn or at the first browser action.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';

test('"same as yesterday" finds the task of yesterday also behind a busy morning', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_CONTINUATION');
      // Matches only if the list shows the first and the last words of the goal, which is 456
      // characters long, on one line although it has a line break.
      const number = /^(\d+)\. \((.*)\) Test the cart.* Test the returns$/m.exec(prompt);
      // Some models repeat what they mean.
      return number ? say(`${number[1]} (${number[2]})`) : undefined;
    },
  });
  const findings = { summary: 'Fine.', scenarios: [], issues: [], areas: [] };
  // Its chat had begun with something else.
  const task = `Test the cart with ${'one more mug, '.repeat(30)}\nTest the returns`;
  const [now, day] = [Date.now(), 86_400_000];
  for (let place = 0; place < 30; place += 1) {
    const entry = { id: `${place}`, sessionId: `chat ${place}`, findings };
    const isOld = place === 20;
    const goal = isOld ? task : `Test page ${place}`;
    // The other 29 tasks are at most 29 milliseconds old, so a list of only the latest few would
    // miss the one that is meant.
    chat.store.journal.push({ ...entry, goal, timestamp: isOld ? now - day : now - place } as never);
  }
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'It', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Same as yesterday');
  expect(chat.runtime.turn.goal).toBe(`${task}\nSame as yesterday`);
});

// A move holds the address that the chat left at that time. A task of 2 comes before the move at
// 3, and so ran on staging; one of 4 has no later move and takes the chat's last address.
test.each([
  { timestamp: 2, last: 'http://localhost:3000', place: 'https://staging.shop.test' },
  { timestamp: 4, last: 'http://localhost:3000', place: 'http://localhost:3000' },
  // The same app, which has only got another port.
  { timestamp: 2, last: 'https://staging.shop.test:8443', place: 'https://staging.shop.test:8443' },
])('what a chat tested before it went on to $last is repeated at $place', async entry => {
  vi.spyOn(console, 'log').mockReturnValue();
  const { timestamp, last, place } = entry;
  const chat = newCoordinator({
    question: prompt =>
      prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION TEST_AT_0') : undefined,
  });
  const { initialUrl } = chat.session.config;
  const staging = { initialUrl: 'https://staging.shop.test', replacedUrl: initialUrl };
  const moves = [
    { at: 1, initialUrl },
    { at: 3, ...staging },
  ];
  // The last address has to stand behind the spread, which would otherwise put staging back.
  const config = { ...chat.session.config, ...staging, initialUrl: last };
  const unfinishedWork = { children: [], moves };
  chat.store.sessions.set('yesterday', { ...chat.session, id: 'yesterday', config, unfinishedWork });
  const findings = { summary: 'Fine.', scenarios: [], issues: [], areas: [] };
  const task = { id: 'j', sessionId: 'yesterday', goal: 'Now the search', timestamp, findings };
  chat.store.journal.push(task as never);
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'It', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'The search from yesterday again, see https://tickets.test/4');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(place);
});
