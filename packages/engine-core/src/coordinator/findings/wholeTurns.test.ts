// Every way in which a turn ends, with an agent that has found a blocker, found nothing, or done nothing: what the user
// is left with. Only one of these may say that nothing speaks against a release.
import type { SessionConfig } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';
import { isFinding } from '../sending/child/findingCards.ts';
import { findingsIn } from './card.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const report = (status: string, more = {}) =>
  callTool('assistant_v2_report', {
    ...{ status, summary: 'An order can be placed.', question: 'Which card shall I use?' },
    ...{ coverage: [{ area: 'Cart', tested: ['An order can be placed'] }], ...more },
  });
const [note, open, pay, done] = TESTED as [(typeof TESTED)[0], ...typeof TESTED];

/** What the agent has done when the end comes. */
const WORK = {
  'found a blocker': [note!, open!, reportIssue, pay!],
  'found nothing': [note!, open!, pay!],
  'done nothing': [],
};

const TITLE = 'The total is wrong';

type Chat = ReturnType<typeof newCoordinator>;
const refused = new Error('page.goto: net::ERR_CONNECTION_REFUSED at https://shop.test/pay');

interface End {
  last?: ReturnType<typeof say>;
  end?: (chat: Chat) => unknown;
  config?: Partial<SessionConfig>;
}

/** How the turn ends then, and the headline on its card in the order of the work above; none when there is no card. */
const ENDS: Record<string, End & { headlines: string[] }> = {
  'comes to its end': { last: done!, headlines: ['do_not_ship', 'ship', 'inconclusive'] },
  'ends without a report': {
    last: say('All is well.'),
    headlines: ['do_not_ship', 'inconclusive', 'inconclusive'],
  },
  'cannot go on': { last: report('blocked'), headlines: ['do_not_ship', 'inconclusive', 'inconclusive'] },
  'asks the user': { last: report('needs_user'), headlines: ['', '', ''] },
  'asks, and nobody is there to answer': {
    last: report('needs_user'),
    config: { autoApprove: true },
    headlines: ['do_not_ship', 'inconclusive', 'inconclusive'],
  },
  'is stopped': { end: chat => void chat.runtime.stop('user_stopped'), headlines: ['', '', ''] },
  'is killed with its window': { end: chat => chat.restart(), headlines: ['', '', ''] },
  'loses its model': {
    end() {
      throw new Error('The model does not answer');
    },
    headlines: ['do_not_ship', 'inconclusive', 'inconclusive'],
  },
  'loses the app': {
    last: callTool('navigate', { url: 'https://shop.test/pay', intent: 'Pay', screen: 'Cart' }),
    headlines: ['do_not_ship', 'inconclusive', 'inconclusive'],
  },
};

const CASES = Object.entries(ENDS).flatMap(([how, { headlines, ...end }]) =>
  Object.entries(WORK).map(([work, steps], place) => ({
    how,
    work,
    steps,
    ...end,
    headline: headlines[place]!,
  })),
);

test.each(CASES)(
  'an agent has $work and $how: "$headline"',
  async ({ work, steps, last, end, config, headline }) => {
    let calls = 0;
    let shownAtOnce = false;
    const ended = Promise.withResolvers<void>();
    const chat: Chat = newCoordinator({
      config,
      question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
      explorer: () => [...steps, ...Array(5).fill(last ?? say('Not yet.'))],
      async atMoment(name) {
        if (name === 'navigate' && calls > steps.length) throw refused;
        if (name !== 'explorer') return;
        // Its next thought comes after the issue was filed.
        if (calls === 3) shownAtOnce = chat.store.messages.some(isFinding);
        if (calls++ < steps.length || !end) return;
        ended.resolve();
        await end(chat);
      },
    });
    const turn = chat.runtime.sendMessage(chat.session, 'Test that an order can be placed');
    await Promise.race([turn, ended.promise.then(() => new Promise(resolve => setTimeout(resolve, 300)))]);

    const [card, ...more] = findingsIn(chat);
    expect(more).toEqual([]);
    expect(card?.data.verdict.recommendation ?? '').toBe(headline);
    const hasFound = work === 'found a blocker';
    const onCard = card?.data.reported_issues?.map(({ title }) => title) ?? [];
    const alone = chat.store.messages.filter(isFinding).map(({ actionArgs }) => actionArgs?.title);
    expect(shownAtOnce).toBe(hasFound);
    expect([...onCard, ...alone].filter(title => title === TITLE)).toEqual(hasFound ? [TITLE] : []);
  },
);

test('an app that goes down before the next agent leaves a question, and takes no blocker away', async () => {
  let isDown = false;
  const chat = newCoordinator({
    explorer: () => [...WORK['found a blocker'], done!],
    atMoment(name) {
      if (isDown && name !== 'lead' && !name.includes('.')) throw refused;
    },
  });
  const send = (label: string) =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test the ${label}` });
  chat.script(send('Checkout'), send('Search'));
  chat.runtime.on('message:added', ({ message }) => {
    isDown ||= message.actionName === 'child_completed';
  });
  await chat.runtime.sendMessage(chat.session, 'Test the checkout and the search');
  expect(chat.store.messages.at(-1)?.text).toContain("I couldn't connect to shop.test");
  expect(chat.store.messages.filter(isFinding)).toMatchObject([{ actionArgs: { title: TITLE } }]);
});

test.each([
  ['Test the search', 'ship_with_known_risks', []],
  ['continue', 'do_not_ship', [TITLE]],
])('after a stop, "%s" ends with %s', async (next, headline, issues) => {
  let isStopped = false;
  const chat: Chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
    explorer: () => (isStopped ? TESTED : WORK['found a blocker']),
    atMoment(name) {
      if (name !== 'explorer' || isStopped || !chat.store.messages.some(isFinding)) return;
      isStopped = true;
      void chat.runtime.stop('user_stopped');
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  expect(findingsIn(chat)).toEqual([]);
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Rest', prompt: 'Go on' }),
    callTool('present_checkpoint', { type: 'findings', title: 'Result', data: {} }),
  );
  await chat.runtime.sendMessage(chat.session, next);
  const [card] = findingsIn(chat);
  expect(card?.data.verdict.recommendation).toBe(headline);
  expect(card?.data.verdict.rationale).toContain(TITLE);
  expect(card?.data.reported_issues?.map(({ title }) => title)).toEqual(issues);
});

test('an order to test that nobody carries out does not bring the last green card again', async () => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  const [first] = findingsIn(chat);
  const tested_areas = first!.data.tested_areas.map(({ name }) => ({ name, status: 'clean' }));
  const data = { tested_areas, verdict: { recommendation: 'ship', rationale: 'The cart works.' } };
  const present = callTool('present_checkpoint', { type: 'findings', title: 'Result', data });
  chat.script(present, present);
  await chat.runtime.sendMessage(chat.session, 'And check the cart once more');
  const headlines = findingsIn(chat).map(card => card.data.verdict.recommendation);
  expect(headlines).toEqual(['ship', 'inconclusive']);
});
