/*
 * Checks how a findings card's verdict depends on where things were tested: the host, the port,
 * the layout and the chat. A test sets up a chat with scripted model answers or stored runs, plays
 * one or more turns, and then reads the verdict, the places or the status of the stored issues.
 * Model questions are told apart by phrases in the prompt, so rewording a prompt can leave one of
 * them without its scripted answer. Turns build on each other, as a later card is judged with what
 * earlier ones left in the chat's store.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, reportIssue, StoredWorld, say, TESTED } from '../coordinator.fixture.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';
import { allFine, explorer, findingsIn, turnWith } from './card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

test('who wants the same tested in two places hears of the one where nobody was, until somebody is', async () => {
  // These two share a registrable domain, so the domain alone could not show that one of them was
  // left out. The gap has to come from comparing the sites themselves.
  const [live, staging] = ['https://www.kite-shop.com', 'https://staging.kite-shop.com'];
  const chat = newCoordinator({
    config: { initialUrl: live },
    question(prompt) {
      // Both addresses are named as wanted, in both turns. With only one place to test there would
      // be nothing to leave out.
      if (prompt.includes('exactly one token')) return say('QA_TASK_CONTINUATION TEST_AT_0 TEST_AT_1');
      const [, tested] = prompt.split('Recorded deeds:');
      // The answer ties both parts, the live host too, to deed 1. So the gap expected in the first
      // card cannot come from this answer, and must come from comparing addresses.
      const parts = ['The cart', 'www.kite-shop.com'].map(part => ({ part, takes: '', deeds: [1] }));
      return tested ? callTool('answer', { faults: [], parts }) : undefined;
    },
    // Without the first two steps, among them the one that other tests here replace with a
    // navigation, the agent is placed by the scope it was sent with.
    explorer: () => TESTED.slice(2),
  });
  const cardOf = async (text: string, place: string) => {
    const agent = { type: 'explorer', label: 'Cart', prompt: 'Test the cart', scope: [place] };
    const data = allFine('Cart', 'Cart on the live site');
    const card = callTool('present_checkpoint', { type: 'findings', title: 'Cart', data });
    // The lead's replies are queued before the message is sent, as the turn that it starts uses
    // them up: first the agent, then its card.
    chat.script(callTool('spawn_agent', agent), card);
    await chat.runtime.sendMessage(chat.session, text);
    return findingsIn(chat).at(-1)!.data.verdict;
  };
  expect(await cardOf(`Compare the cart here with ${staging}`, staging)).toMatchObject({
    recommendation: 'conditional_ship',
    not_tested: [{ area: 'www.kite-shop.com' }],
  });
  // This turn sends an agent to the live site alone. Staging still counts as tested, through the
  // work of the turn before, so no gap takes the place of the first.
  expect(await cardOf('And here?', live)).toMatchObject({ recommendation: 'ship', not_tested: [] });
});

test('a guest who comes no further than a sign-in page elsewhere leaves no blocker of the app behind', async () => {
  const chat = newCoordinator();
  const blocker = reportedIssue('The total is wrong', { severity: 'high' });
  // Each agent gets a turn of its own in one chat, and the first turn ends before the second
  // starts. The blocker is therefore an earlier one by the time the guest's card is made.
  for (const agent of [
    explorer('Cart', { visitedUrls: ['https://shop.test/cart'], issues: [blocker] }),
    explorer('As a guest', { visitedUrls: ['https://login.keyring.test/authorize'] }),
  ]) {
    const { turn, end, present } = await turnWith([agent], chat);
    turn.asked = [{ text: 'Test the cart, also as a guest', at: 1 }];
    await present(allFine(agent.label));
    await end();
  }
  // The guest visited nothing on the app's domain, so `placesOf` gives the address it started from
  // as well as the page it saw. Without that first entry the second card would be about the
  // sign-in host alone, and the blocker would seem to belong elsewhere.
  const { places, verdict } = findingsIn(chat)[1]!.data;
  expect(places).toEqual(['shop.test', 'login.keyring.test']);
  expect(verdict.recommendation).toBe('do_not_ship');
});

// Ports play no part in `domainOf`, so both apps count as `localhost` there. Only what the first
// chat was told can keep the blog's issue out of the hotel's verdict: a new product gives "ship",
// the same app "conditional_ship".
test.each([
  ['NEW_PRODUCT', 'ship'],
  ['SAME_APP_AS_0', 'conditional_ship'],
])('a new chat knows what another one was told of the app at the next port: %s', async (told, headline) => {
  const [hotel, blog] = ['http://localhost:3000', 'http://localhost:4000'];
  // The relation between the two apps is told only where a second address is on offer. The second
  // chat names none, so it must learn it from the first one.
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
  // `readProducts` passes over journal entries of the chat that asks. The first chat is stored
  // under another id, and its entries are moved to that id, so that the second one finds them and
  // can load the session with its tested places.
  store.sessions.set('earlier', { ...chat.session, id: 'earlier' });
  for (const entry of journal) entry.sessionId = 'earlier';
  const next = newCoordinator({ store: Object.assign(store, { issues, journal }), question });
  await next.runtime.sendMessage(next.session, 'Test the rooms');
  expect(findingsIn(next)[0]!.data.verdict.recommendation).toBe(headline);
});

// An issue is resolved only if the user speaks of a fix and the old address counts as a former
// place of the same app. Port 3000 with "FIXED" meets both, "FIXED NEW_PRODUCT" denies the second,
// and an empty answer lacks the first.
test.each([
  ['FIXED SAME_APP_AS_0', 3000, 'resolved'],
  // Many models leave out which app that is.
  ['FIXED', 3000, 'resolved'],
  ['FIXED NEW_PRODUCT', 3000, 'draft'],
  ['', 3000, 'draft'],
  // Another app, where this chat has never been.
  ['FIXED', 4000, 'draft'],
])('the tests move to another port (%s), and what was found at port %i is %s', async (told, port, status) => {
  const [before, now] = ['http://localhost:3000', 'http://localhost:3001'];
  const see = (url: string) => callTool('navigate', { url: `${url}/cart`, intent: 'See it', screen: 'Home' });
  const chat = newCoordinator({
    config: { initialUrl: before },
    question(prompt) {
      if (prompt.includes('known defect')) return say('GONE');
      if (!prompt.includes('exactly one token')) return undefined;
      // Only the second message contains "And at", so the first turn is a plain task and the move
      // is told in the second.
      return say(prompt.includes('And at') ? `QA_TASK_CONTINUATION TEST_AT_1 ${told}` : 'QA_TASK_SPECIFIC');
    },
    // A card already shown marks the second turn. From then on the agent opens the new port and
    // reports nothing, so that the old issue can be found gone.
    explorer: () =>
      findingsIn(chat).length > 0
        ? [TESTED[0]!, see(now), ...TESTED.slice(2)]
        : [TESTED[0]!, see(before), reportIssue, ...TESTED.slice(2)],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // The stored address decides which port the issue belongs to. It has to be set between the
  // turns, before the second one looks for the defect.
  for (const issue of chat.store.issues.values()) issue.url = `http://localhost:${port}/cart`;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, `And at ${now}?`);
  // The whole list is compared, so a second copy of the issue, made on the way to the new port,
  // would fail the test too.
  expect(Array.from(chat.store.issues.values(), issue => issue.status)).toEqual([status]);
});

// A later pass outweighs the failure in the same layout at the same address, or on `shop.test`
// after a failure on its preview. A pass in another layout, or on staging after a failure on
// `shop.test`, leaves it standing.
test.each([
  ['https://shop.test/', 'mobile', 'https://shop.test/', 'big_laptop', 'conditional_ship'],
  ['https://shop.test/', 'mobile', 'https://shop.test/', 'mobile', 'ship'],
  ['https://shop.test/', 'big_laptop', 'https://staging.shop.test/', 'big_laptop', 'conditional_ship'],
  ['https://preview.shop.test/', 'big_laptop', 'https://shop.test/', 'big_laptop', 'ship'],
] as const)(
  'a plan that has failed in another chat at %s (%s) and has passed here at %s (%s): %s',
  async (failedAt, failedIn, passedAt, passedIn, headline) => {
    const chat = newCoordinator({
      question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
    });
    const { plans, runs, session } = chat.store;
    const plan = { id: 'p', projectId: 'p1', title: 'Pay', createdAt: 1, updatedAt: 1 };
    plans.set('p', { ...plan, steps: [{ type: 'setup', text: 'Open https://shop.test/' }] });
    const record = { testPlanId: 'p', projectId: 'p1', stepResults: [], updatedAt: 1 };
    // The failure is the older run, 5 against 10, and belongs to another chat's session. If it
    // were the newer one, the pass could not answer it in any row.
    const failed = { id: 'r0', sessionId: 'other:child-1', status: 'failed', createdAt: 5 } as const;
    const passed = { id: 'r1', sessionId: 'chat:child-1', status: 'passed', createdAt: 10 } as const;
    runs.set('r0', { ...record, ...failed, place: failedAt, layout: failedIn });
    runs.set('r1', { ...record, ...passed, place: passedAt, layout: passedIn });
    const run = { id: 'r1', status: 'passed', startUrl: passedAt } as const;
    const child = {
      id: 'child-1',
      planId: 'p',
      label: 'Run: Pay',
      type: 'runner',
      status: 'completed',
    } as const;
    // The pass reaches this chat as work carried over from before, under the same run id as in the
    // store. The message that follows is about something else, so the verdict rests on these runs.
    session.unfinishedWork = {
      children: [{ ...child, background: false, startTime: 10, endTime: 11, run }],
    };
    await chat.runtime.sendMessage(session, 'Test the search');
    expect(findingsIn(chat)[0]?.data.verdict.recommendation).toBe(headline);
  },
);

test('a pass on production says nothing to whoever tests on staging, where the plan has failed', async () => {
  const [production, staging] = ['https://shop.test/', 'https://staging.shop.test/'];
  const chat = newCoordinator({
    config: { initialUrl: staging },
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
  });
  const { plans, runs, session } = chat.store;
  const plan = { id: 'p', projectId: 'p1', title: 'Pay', createdAt: 1, updatedAt: 1 };
  // The plan's own step names production, while the failed run was made on staging. Each run's
  // `place` has to count here, not the address written in the plan.
  plans.set('p', { ...plan, steps: [{ type: 'setup', text: `Open ${production}` }] });
  const record = { testPlanId: 'p', projectId: 'p1', sessionId: 'page', stepResults: [], updatedAt: 1 };
  runs.set('r0', { ...record, id: 'r0', status: 'failed', createdAt: 5, place: staging });
  // The newer run is the pass, so going by time alone would clear the failure. It is kept because
  // the pass was made at another place than the one this chat tests.
  runs.set('r1', { ...record, id: 'r1', status: 'passed', createdAt: 10, place: production });
  await chat.runtime.sendMessage(session, 'Test the search');
  expect(findingsIn(chat)[0]?.data.verdict.recommendation).toBe('conditional_ship');
});

test.each(['https://staging.shop.test', 'http://localhost:3000'])(
  'found on %s and called fixed: that production never had it shows no fix',
  async found => {
    const production = 'https://shop.test';
    const chat = newCoordinator({
      config: { initialUrl: found },
      question(prompt) {
        // The model calls the defect gone, and the user calls it fixed. Even both together must
        // not resolve it, since the look was taken on production and the defect was found
        // elsewhere.
        if (prompt.includes('has a known defect')) return say('GONE');
        if (!prompt.includes('exactly one token')) return undefined;
        const isFixed = prompt.includes('I fixed the total');
        return say(isFixed ? 'QA_TASK_SPECIFIC FIXED TEST_AT_1 SAME_APP_AS_0' : 'QA_TASK_SPECIFIC');
      },
      explorer() {
        const isFirst = findingsIn(chat).length === 0;
        const url = `${isFirst ? found : production}/cart`;
        // `with` and `toSpliced` return copies, so the shared `TESTED` steps stay as they are for
        // the other tests.
        const steps = TESTED.with(1, callTool('navigate', { url, intent: 'See it', screen: 'Home' }));
        return isFirst ? steps.toSpliced(2, 0, reportIssue) : steps;
      },
    });
    await chat.runtime.sendMessage(chat.session, 'Test the cart');
    // The fake browser shows the same address wherever it is.
    for (const issue of chat.store.issues.values()) issue.url = `${found}/cart`;
    chat.script(
      callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }),
      say('Done.'),
    );
    await chat.runtime.sendMessage(chat.session, `I fixed the total. Does ${production} have it too?`);
    // The second card is about production alone, yet it still lists the issue and holds back a
    // plain "ship".
    expect(findingsIn(chat)[1]?.data).toMatchObject({
      places: ['shop.test'],
      verdict: { recommendation: 'conditional_ship' },
      reported_issues: [{ title: 'The total is wrong' }],
    });
  },
);
