/*
 * Checks that pages which discovery found but the presented scope left out appear as not tested in
 * the findings card. Each test plays a whole conversation: the scripted explorer reports the
 * pages, a scripted checkpoint presents fewer of them, and the card is read after the run. The
 * question handler tells the model calls apart by words in their prompts, so a change of those
 * prompts can break these tests.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { DiscoveredArea } from '../../contracts/explorer.ts';
import { callTool, newCoordinator, say, TESTED } from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';

// Keeps the coordinator's console output out of the test report.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * The controls decide whether a page can count as forgotten: page('Terms') has none, so its
 * absence from the scope is not reported.
 */
const page = (name: string, ...interactive: string[]): DiscoveredArea => ({
  ...{ name, url: `https://shop.test/${name.toLowerCase()}`, description: name },
  ...{ interactive, requires_auth: false },
});
const cart = page('Cart', 'Pay');

const search = page('Search', 'Find');

// The third column is what the judging model says about Search; undefined means that it must not
// be asked about that page.
test.each([
  ['is told', [cart, search], {}, ['Search']],
  ['counts if it was tested with another one', [cart, search], { deeds: [1] }, []],
  ['counts if the user does not want it', [cart, search], { leftOutBy: 'but not the search' }, []],
  ['counts if it is never to be tested', [cart, search], { leftOutBy: 'never touch the search' }, []],
  ['is nothing without controls', [cart, page('Terms')], undefined, []],
])(
  'a page that the scope of the whole app has forgotten %s',
  async (_how, discoveredAreas, judged, untested) => {
    const report = { status: 'done', summary: 'The pages are mapped.', discoveredAreas };
    const parts = [{ part: 'The shop', takes: 'To buy', deeds: [1] }];
    // The values of the case come last and override the empty deeds, so { deeds: [1] } makes
    // Search a part that was tested.
    const search = { part: 'Search', takes: 'To search', deeds: [], ...judged };
    const chat = newCoordinator({
      question(prompt, tool) {
        if (prompt.includes('exactly one token')) return say('QA_TASK_BROAD');
        if (!tool || !prompt.includes('"parts"')) return undefined;
        // A forgotten page has to be put before the judge by name.
        expect(prompt.includes('- Search')).toBe(judged !== undefined);
        return callTool(tool, { faults: [], parts: judged ? [...parts, search] : parts });
      },
      // The task with 'Click every' is the discovery and gets the map of pages; other tasks get a
      // finished test.
      explorer: task => (task.includes('Click every') ? [callTool('assistant_v2_report', report)] : TESTED),
    });
    const note = { id: 'n', projectId: 'p', createdAt: 1, updatedAt: 1, source: 'user' as const };
    // This note and the message below are the same in every case. Search is still listed in the
    // first one, so the page is excused by the judge's leftOutBy, not by the wording alone.
    chat.store.memory.push({ ...note, text: 'https://shop.test – never touch the search' });
    const data = { areas: [{ ...cart, risk: 'high' }] };
    chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data }));
    await chat.runtime.sendMessage(chat.session, 'Test the shop, but not the search');
    const [card] = findingsIn(chat);
    expect(card?.data.verdict.not_tested.map(({ area }) => area)).toEqual(untested);
    // One forgotten page is enough to turn 'ship' into 'conditional_ship'.
    expect(card?.data.verdict.recommendation).toBe(untested.length > 0 ? 'conditional_ship' : 'ship');
  },
);

test('whoever writes on in the middle of the test still reads of it', async () => {
  const report = { status: 'done', summary: 'The pages are mapped.', discoveredAreas: [cart, search] };
  // Set by the first test run after discovery. It stops the session just once and makes the next
  // message count as a continuation.
  let isStopped = false;
  const chat = newCoordinator({
    question(prompt, tool) {
      if (prompt.includes('exactly one token'))
        return say(isStopped ? 'QA_TASK_CONTINUATION' : 'QA_TASK_BROAD');
      const parts = [{ part: 'The shop', takes: 'To buy', deeds: [1] }];
      return tool && prompt.includes('"parts"') ? callTool(tool, { faults: [], parts }) : undefined;
    },
    explorer(task) {
      if (task.includes('Click every')) return [callTool('assistant_v2_report', report)];
      // Not awaited, because the stop comes from within the very run that it ends.
      if (!isStopped) void chat.runtime.stop('user_stopped');
      isStopped = true;
      return TESTED;
    },
  });
  const data = { areas: [{ ...cart, risk: 'high' }] };
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data }));
  await chat.runtime.sendMessage(chat.session, 'Test the shop');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' }));
  await chat.runtime.sendMessage(chat.session, 'As a guest, please');
  const card = findingsIn(chat).at(-1);
  // The second message asks only about the cart, yet the page forgotten by the first scope is
  // still reported.
  expect(card?.data.verdict.not_tested.map(({ area }) => area)).toEqual(['Search']);
});

// Approving everything leaves the forgotten page open. Naming areas is a choice by the user, so
// neither Search nor the deselected Returns is reported.
test.each([
  ['Approved. Testing all areas.', ['Search']],
  ['Approved. Test only these areas: Cart.', []],
])('after a look at the scope, "%s" leaves untested: %j', async (approval, untested) => {
  const discoveredAreas = [cart, search, page('Returns', 'Send')];
  const report = { status: 'done', summary: 'The pages are mapped.', discoveredAreas };
  const chat = newCoordinator({
    question(prompt, tool) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_PREVIEW');
      const parts = [{ part: 'The shop', takes: 'To buy', deeds: [1] }];
      return tool && prompt.includes('"parts"') ? callTool(tool, { faults: [], parts }) : undefined;
    },
    explorer: task => (task.includes('Click every') ? [callTool('assistant_v2_report', report)] : TESTED),
  });
  // Discovery found three pages and the scope shows two, so Search is the forgotten one.
  const areas = [cart, page('Returns', 'Send')].map(area => ({ ...area, risk: 'high' }));
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  // The first message only previews the scope; the approval that follows starts the tests.
  await chat.runtime.sendMessage(chat.session, 'Show me what you would test in the shop');
  await chat.runtime.sendMessage(chat.session, approval);
  const card = findingsIn(chat).at(-1);
  expect(card?.data.verdict.not_tested.map(({ area }) => area)).toEqual(untested);
});
