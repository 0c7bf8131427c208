import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say, TESTED } from '../coordinator.fixture.ts';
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
