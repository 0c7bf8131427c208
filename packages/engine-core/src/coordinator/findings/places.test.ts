import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, reportIssue, StoredWorld, say, TESTED } from '../coordinator.fixture.ts';
import { allFine, findingsIn } from './card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

test('who wants the same tested in two places hears of the one where nobody was, until somebody is', async () => {
  const [live, staging] = ['https://www.kite-shop.com', 'https://staging.kite-shop.com'];
  const chat = newCoordinator({
    config: { initialUrl: live },
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_CONTINUATION TEST_AT_0 TEST_AT_1');
      const [, tested] = prompt.split('Recorded deeds:');
      const parts = ['The cart', 'www.kite-shop.com'].map(part => ({ part, takes: '', deeds: [1] }));
      return tested ? callTool('answer', { faults: [], parts }) : undefined;
    },
    explorer: () => TESTED.slice(2),
  });
  const cardOf = async (text: string, place: string) => {
    const agent = { type: 'explorer', label: 'Cart', prompt: 'Test the cart', scope: [place] };
    const data = allFine('Cart', 'Cart on the live site');
    const card = callTool('present_checkpoint', { type: 'findings', title: 'Cart', data });
    chat.script(callTool('spawn_agent', agent), card);
    await chat.runtime.sendMessage(chat.session, text);
    return findingsIn(chat).at(-1)!.data.verdict;
  };
  expect(await cardOf(`Compare the cart here with ${staging}`, staging)).toMatchObject({
    recommendation: 'conditional_ship',
    not_tested: [{ area: 'www.kite-shop.com' }],
  });
  expect(await cardOf('And here?', live)).toMatchObject({ recommendation: 'ship', not_tested: [] });
});

test.each([
  ['NEW_PRODUCT', 'ship'],
  ['SAME_APP_AS_0', 'conditional_ship'],
])('a new chat knows what another one was told of the app at the next port: %s', async (told, headline) => {
  const [hotel, blog] = ['http://localhost:3000', 'http://localhost:4000'];
  const question = (prompt: string) =>
    prompt.includes('exactly one token')
      ? say(`QA_TASK_SPECIFIC ${prompt.includes('TEST_AT_1:') ? `TEST_AT_1 ${told}` : ''}`)
      : undefined;
  const chat = newCoordinator({
    config: { initialUrl: hotel },
    question,
    explorer: () => [TESTED[0]!, reportIssue, ...TESTED.slice(1)],
  });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Posts', prompt: 'Test the posts' }));
  await chat.runtime.sendMessage(chat.session, `Test the posts on ${blog}`);
  // The fake browser shows the same address wherever it is.
  for (const issue of chat.store.issues.values()) issue.url = `${blog}/posts`;

  const store = new StoredWorld({ initialUrl: hotel });
  const { issues, journal } = chat.store;
  store.sessions.set('earlier', { ...chat.session, id: 'earlier' });
  for (const entry of journal) entry.sessionId = 'earlier';
  const next = newCoordinator({ store: Object.assign(store, { issues, journal }), question });
  await next.runtime.sendMessage(next.session, 'Test the rooms');
  expect(findingsIn(next)[0]!.data.verdict.recommendation).toBe(headline);
});
