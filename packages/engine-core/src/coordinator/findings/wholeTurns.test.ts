// Every way in which a turn ends, with an agent that has found a blocker, found nothing, or done nothing: what the user
// is left with. Only one of these may say that nothing speaks against a release.
import type { IssueRecord, SessionConfig } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ChildState } from '../../contracts/coordinator.ts';
import { allTested, faultIn } from '../../evidence/claims/faultsInWords.fixture.ts';
import { pause } from '../../ground/abort.ts';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';
import { isFinding } from '../sending/child/findingCards.ts';
import { allFine, explorer, findingsIn, savedPlan, turnWith } from './card.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * What is given in `more` is spread last and wins, so `{ coverage: undefined }` takes the default
 * coverage away. The question goes along with each status, though it matters only where the agent
 * needs the user.
 */
const report = (status: string, more = {}) =>
  callTool('assistant_v2_report', {
    ...{ status, summary: 'An order can be placed.', question: 'Which card shall I use?' },
    ...{ coverage: [{ area: 'Cart', tested: ['An order can be placed'] }], ...more },
  });
/**
 * The four steps of an agent that tests the cart, by name, so that each test can leave one out,
 * put one between or change their order.
 */
const [note, open, pay, done] = TESTED as [(typeof TESTED)[0], ...typeof TESTED];

/** What the agent has done when the end comes. */
const WORK = {
  'found a blocker': [note!, open!, reportIssue, pay!],
  'found nothing': [note!, open!, pay!],
  'done nothing': [],
};

/**
 * It has to be the title that the reportIssue fixture files, since the tests find the blocker by
 * it on cards, in messages and in rationales.
 */
const TITLE = 'The total is wrong';

type Chat = ReturnType<typeof newCoordinator>;
const refused = new Error('page.goto: net::ERR_CONNECTION_REFUSED at https://shop.test/pay');

/**
 * `last` is what the agent answers once its work is done, and `end` is what happens to the turn at
 * that moment instead. An entry has one or the other, and `config` changes the session.
 */
interface End {
  last?: ReturnType<typeof say>;
  end?: (chat: Chat) => unknown;
  config?: Partial<SessionConfig>;
}

/** How the turn ends then, and the headline on its card in the order of the work above; none when there is no card. */
const ENDS: Record<string, End & { headlines: string[] }> = {
  'comes to its end': { last: done!, headlines: ['do_not_ship', 'ship', 'inconclusive'] },
  'does not list what it has tested': {
    last: report('done', { coverage: undefined }),
    headlines: ['do_not_ship', 'ship', 'inconclusive'],
  },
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
    // atMoment awaits this, so the error comes out where the agent would have had its next
    // thought, as if the call of the model had failed.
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

/**
 * Ten ends times three kinds of work make thirty cases. `place` is the position of the work in
 * WORK, so the headlines of an end must stand in the order of its keys.
 */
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
    // Counts the thoughts of the agent from zero, and so tells whether it is still at its steps or
    // past them.
    let calls = 0;
    let shownAtOnce = false;
    // Resolved as soon as `end` is about to run, because a turn that is killed with its window
    // need not settle by itself.
    const ended = Promise.withResolvers<void>();
    const chat: Chat = newCoordinator({
      config,
      question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
      // The last answer is there five times, in case the agent is asked again after it. Where an
      // end has no answer of its own, the agent says "Not yet." and `end` decides.
      explorer: () => [...steps, ...Array(5).fill(last ?? say('Not yet.'))],
      async atMoment(name) {
        // After four steps, `calls` is 5 only once the agent has had a fifth thought, its last
        // answer. The steps may therefore navigate freely, and only the navigation of "loses the
        // app" is refused.
        if (name === 'navigate' && calls > steps.length) throw refused;
        if (name !== 'explorer') return;
        // Its next thought comes after the issue was filed.
        if (calls === 3) shownAtOnce = chat.store.messages.some(isFinding);
        // The count goes up with each thought, also where `end` is missing, as the check of
        // navigate needs it. With four steps the first four thoughts see 0 to 3 and go on, and the
        // fifth sees 4 and brings the end. With no steps the end comes at the first thought.
        if (calls++ < steps.length || !end) return;
        ended.resolve();
        await end(chat);
      },
    });
    const turn = chat.runtime.sendMessage(chat.session, 'Test that an order can be placed');
    // Either the turn settles, or 300 ms have gone by since its end began. Without the second way
    // a killed turn could hold the test until its time is up.
    await Promise.race([turn, ended.promise.then(() => new Promise(resolve => setTimeout(resolve, 300)))]);

    // One turn leaves at most one card. A second one would land in `more` and fail the next line.
    const [card, ...more] = findingsIn(chat);
    expect(more).toEqual([]);
    // An empty headline in the table means that there must be no card at all, not a card without a
    // recommendation.
    expect(card?.data.verdict.recommendation ?? '').toBe(headline);
    const hasFound = work === 'found a blocker';
    const onCard = card?.data.reported_issues?.map(({ title }) => title) ?? [];
    // A finding can also stand in the chat as a message of its own, and this is where it must be
    // when the turn ends without a card.
    const alone = chat.store.messages.filter(isFinding).map(({ actionArgs }) => actionArgs?.title);
    expect(shownAtOnce).toBe(hasFound);
    // Both places count together. The blocker must be shown exactly once: twice would be a
    // repetition, and none would mean that the user never hears of it.
    expect([...onCard, ...alone].filter(title => title === TITLE)).toEqual(hasFound ? [TITLE] : []);
  },
);

// Both agents hand in the same report with the same plan. The difference is whether they did
// anything in the app, and the mark is left out, not set to false, for the one that did.
test.each([
  ['found nothing', undefined],
  ['done nothing', true],
] as const)('the plan of an agent that has %s is called untried: %s', async (work, isUntried) => {
  const steps = [
    { type: 'action', text: 'Open https://shop.test/cart' },
    { type: 'action', text: 'Click "Pay"' },
    { type: 'verify', text: 'It is paid', criteria: [{ check: '"Thank you" is shown', strict: true }] },
  ];
  const last = report('done', { draftTestCase: { title: 'Pay', steps } });
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
    explorer: () => [...WORK[work], last, last, last],
  });
  await chat.runtime.sendMessage(chat.session, 'Test that an order can be placed');
  const [area] = findingsIn(chat)[0]!.data.tested_areas;
  // The plan must be there in both cases, so being untried marks it but does not drop it.
  expect(area?.draft_steps?.length).toBeGreaterThan(1);
  expect(area?.is_untried).toBe(isUntried);
});

test('two agents under one name have tested two things, and each has its plan', async () => {
  // One step that carries the title, so that a plan mixed up between the agents would show in the
  // titles of the areas.
  const planOf = (title: string) => ({ title, steps: [{ type: 'action', text: `Click "${title}"` }] });
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_RECORDS') : undefined),
    explorer(task) {
      // The word "deletion" stands only in the second assignment. The user writes "delete", so a
      // task that quotes the request does not mix the two agents up.
      const title = task.includes('deletion') ? 'Delete' : 'Rename';
      return [...WORK['found nothing'], report('done', { draftTestCase: planOf(title) })];
    },
  });
  const send = (prompt: string) => callTool('spawn_agent', { type: 'explorer', label: 'Account', prompt });
  // Both agents get the label "Account". Were the areas kept by label alone, the second would
  // overwrite the first along with its plan, so the second is listed as "Account (2)".
  chat.script(send('Test the new name'), send('Test the deletion'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test that people can rename and delete their accounts');
  const areas = findingsIn(chat)[0]!.data.tested_areas;
  expect(areas.map(({ name, draft_title }) => [name, draft_title])).toEqual([
    ['Account', 'Rename'],
    ['Account (2)', 'Delete'],
  ]);
});

// The app is there for the first agent and gone for the second. The blocker of the first must
// survive that, although the turn ends with a question and not with a card.
test('an app that goes down before the next agent leaves a question, and takes no blocker away', async () => {
  let isDown = false;
  const chat = newCoordinator({
    question: prompt => (prompt.endsWith('One moment') ? say('CONVERSATION') : undefined),
    explorer: () => [...WORK['found a blocker'], done!],
    atMoment(name) {
      // While the app is down, each moment fails except those of the lead agent and those whose
      // name has a dot. The lead agent can thus still answer, while the next agent cannot start
      // its work.
      if (isDown && name !== 'lead' && !name.includes('.')) throw refused;
    },
  });
  const send = (label: string) =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test the ${label}` });
  chat.script(send('Checkout'), send('Search'));
  chat.runtime.on('message:added', ({ message }) => {
    // The first message about a completed agent takes the app down, so the checkout is done and
    // the search has yet to begin. Once set, the flag stays until the test resets it.
    isDown ||= message.actionName === 'child_completed';
  });
  await chat.runtime.sendMessage(chat.session, 'Test the checkout and the search');
  expect(chat.store.messages.at(-1)?.text).toContain("I couldn't connect to shop.test");
  // The array must match in length as well, so there is one finding and not a second copy of it.
  expect(chat.store.messages.filter(isFinding)).toMatchObject([{ actionArgs: { title: TITLE } }]);
  // A card would end the work, and the rest of it goes on when the app is back.
  isDown = false;
  await chat.runtime.sendMessage(chat.session, 'One moment');
  // "One moment" is read as conversation. The app being back does not yet make a card, since the
  // search is still to be done.
  expect(findingsIn(chat)).toEqual([]);
});

// The same blocker weighs differently. For "continue" it belongs to the work in hand and forbids
// the release, while for a new request it was found elsewhere and only puts a condition on it.
test.each([
  ['Test the search', 'conditional_ship'],
  ['continue', 'do_not_ship'],
])('after a stop, "%s" ends with %s', async (next, headline) => {
  let isStopped = false;
  let work = '';
  const chat: Chat = newCoordinator({
    question(prompt) {
      // Cuts out what stands between the recorded deeds and the filed issues. The title also
      // stands among the issues, so without the second cut the last expectation would not tell
      // whether it counts as work done.
      if (prompt.includes('"parts"')) work = prompt.split('Recorded deeds:')[1]!.split('Filed issues:')[0]!;
      return prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined;
    },
    // Before the stop the agent files the blocker, and after it another agent tests and meets
    // nothing. The verdict on the second card therefore has to come from what was kept.
    explorer: () => (isStopped ? TESTED : WORK['found a blocker']),
    atMoment(name) {
      // The stop comes at the first thought after the finding was posted. The flag is set before
      // the call, so later thoughts do not stop the second turn.
      if (name !== 'explorer' || isStopped || !chat.store.messages.some(isFinding)) return;
      isStopped = true;
      void chat.runtime.stop('user_stopped');
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  expect(findingsIn(chat)).toEqual([]);
  // The lead agent hands in an empty card. The headline, the rationale and the issue that are
  // expected below must all be filled in from the record.
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Rest', prompt: 'Go on' }),
    callTool('present_checkpoint', { type: 'findings', title: 'Result', data: {} }),
  );
  await chat.runtime.sendMessage(chat.session, next);
  const [card] = findingsIn(chat);
  expect(card?.data.verdict.recommendation).toBe(headline);
  expect(card?.data.verdict.rationale).toContain(TITLE);
  // Exactly one entry, since a blocker kept from before the stop must not be listed a second time.
  expect(card?.data.reported_issues?.map(({ title }) => title)).toEqual([TITLE]);
  // What it is about counts as tested, if that was asked for.
  expect(work.includes(TITLE)).toBe(next === 'continue');
});

/** A small defect, filed or told in words alone. */
const voucher = callTool('report_issue', {
  ...{ title: 'The voucher is not deducted', description: 'SAVE10 is accepted, and the total stays 30.' },
  ...{ severity: 'medium', category: 'logical', confidence: 0.9, reproSteps: ['Enter SAVE10'] },
});
/**
 * The question callbacks below look for "it is not deducted" in the prompt, so this sentence must
 * keep these words. Nothing is filed with it, which makes the judge's answer the sole way to a
 * fault.
 */
const told = report('done', { summary: 'The voucher is accepted, but it is not deducted.' });

// Each row gives the steps of the first agent, the headline after it, and the one after the rest
// was tested. Nothing found is inconclusive while the work is cut short, and becomes "ship" once
// the rest is done. A defect keeps its weight through all three cards.
test.each([
  ['a blocker', [note!, open!, reportIssue, pay!], 'do_not_ship', 'do_not_ship'],
  ['a small defect', [note!, open!, voucher, pay!], 'conditional_ship', 'conditional_ship'],
  ['one in words', [note!, open!, pay!, told], 'conditional_ship', 'conditional_ship'],
  ['nothing', [note!, open!, pay!], 'inconclusive', 'ship'],
])(
  'an agent has found %s in the first part of the work, and another one tests the rest',
  async (...found) => {
    const [, steps, ...headlines] = found;
    let calls = 0;
    const chat = newCoordinator({
      question(prompt) {
        if (prompt.includes('exactly one token')) {
          return say(prompt.includes('topped up') ? 'QA_TASK_CONTINUATION' : 'QA_TASK_SPECIFIC');
        }
        if (!prompt.includes('"faults"')) return undefined;
        const isTold = prompt.includes('it is not deducted');
        // The sentence of the agent becomes a fault whenever it stands in the prompt, and no fault
        // is made up for the other rows.
        const faults = isTold ? [faultIn(prompt, 'not deducted')] : [];
        return callTool('answer', { faults, parts: allTested(prompt) });
      },
      // The first card marks the change. Until it exists the agent takes the steps of the row, and
      // from then on it tests without meeting anything.
      explorer: () => (findingsIn(chat).length > 0 ? [...WORK['found nothing'], done!] : steps),
      atMoment(name) {
        // `calls` goes up only for thoughts of an agent, because && stops at the first false part.
        // After three steps the fourth thought fails, and the equality does not hold again for the
        // later agents. A row that ends with `told` has its report already and is not broken off.
        const isLost = name === 'explorer' && calls++ === steps.length && steps.at(-1) !== told;
        if (isLost) throw new Error('No credit is left');
      },
    });
    await chat.runtime.sendMessage(chat.session, 'Test the cart and the checkout');
    // The work is taken up twice, so that a defect must outlast not just the next card but also
    // the one after it.
    for (const next of ['I have topped up the key, go on', 'continue']) {
      chat.script(callTool('spawn_agent', { type: 'explorer', label: next, prompt: next }), say('Done.'));
      await chat.runtime.sendMessage(chat.session, next);
    }
    const [first, rest] = headlines;
    // Three turns give three cards. The last two have the same headline, so "continue" neither
    // clears nor worsens what the second card has said.
    expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual([first, rest, rest]);
  },
);

// In each row the checkout is not tested, for different reasons. The columns are what the lead
// agent names as not tested, the headline it claims, what the user remarks, and the headline of
// the next card. Only the words of the user, or the lead agent's own claim that it can ship
// without it, keep the gap from the next card.
test.each([
  ['an agent has not got through with', [], 'ship', 'Thanks', 'conditional_ship'],
  ['the user tests by hand', [], 'ship', 'We pay by hand', 'ship'],
  [
    'the lead agent calls reason enough to wait',
    ['checkout'],
    'conditional_ship',
    'Thanks',
    'conditional_ship',
  ],
  ['the lead agent mentions by the way', ['checkout'], 'ship', 'Thanks', 'ship'],
])('what %s stands open on the next card, unless no release waits for it', async (...how) => {
  const [, named, claimed, remark, headline] = how;
  // The question callback reads this variable at each call, so setting it between the turns
  // changes how the next message is understood.
  let label = 'QA_TASK_BROAD';
  const chat = newCoordinator({
    question(prompt, tool) {
      if (prompt.includes('exactly one token')) return say(label);
      if (!tool || !prompt.includes('"parts"')) return undefined;
      // If the user's remark is in the prompt, it is quoted as the reason why the checkout was
      // left out. Otherwise leftOutBy is undefined, and the part stays untested without a reason.
      const [leftOutBy] = /We pay by hand/.exec(prompt) ?? [];
      // All other parts keep their deeds. With an empty list the checkout has nothing that would
      // count as a test of it.
      const parts = allTested(prompt).map(each =>
        each.part === 'checkout' ? { ...each, deeds: [], leftOutBy } : each,
      );
      return callTool(tool, { faults: [], parts });
    },
    // The agent for the checkout opens the page and then reports that it is blocked. So it was
    // sent and has done something, but has not got through.
    explorer: task => (task.includes('See checkout') ? [note!, open!, report('blocked')] : TESTED),
  });
  const look = (label: string) =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `See ${label}` });
  const verdict = (recommendation: string, not_tested: readonly string[]) => ({
    ...{ recommendation, rationale: 'So it is.' },
    not_tested: not_tested.map(area => ({ area, reason: 'It takes a real card.' })),
  });
  // Its parameters are those of `verdict`, so a call reads as a headline and the areas that are
  // said to be untested.
  const present = (...verdictOf: Parameters<typeof verdict>) => {
    const data = { tested_areas: [], verdict: verdict(...verdictOf) };
    return callTool('present_checkpoint', { type: 'findings', title: 'Result', data });
  };
  const surface = { id: 's1', name: 'Home', url: 'https://shop.test/' };
  chat.store.appMap = { surfaces: [surface], entities: [], flows: [] } as never;
  // Where the lead agent names the checkout itself, no agent is sent there. Where it does not, one
  // is sent and gets stuck, while the card still claims "ship".
  chat.script(look('cart'), ...(named.length > 0 ? [] : [look('checkout')]), present(claimed, named));
  await chat.runtime.sendMessage(chat.session, 'Test the shop');
  // The remark is conversation, so it starts no work. The lead agent must remember it until the
  // next card.
  label = 'CONVERSATION';
  await chat.runtime.sendMessage(chat.session, remark);
  label = 'QA_TASK_CONTINUATION';
  chat.script(look('search'), present('ship', []));
  // The last turn tests the search alone, and its card claims "ship" with nothing untested.
  // Whatever is still open must come from the first turn.
  await chat.runtime.sendMessage(chat.session, 'Also the search');
  const [first, second] = findingsIn(chat).map(({ data }) => data.verdict.recommendation);
  // The first headline is the lead agent's own where it named the gap. Where it kept silent about
  // the blocked agent, its "ship" is lowered to "conditional_ship".
  expect([first, second]).toEqual([named.length > 0 ? claimed : 'conditional_ship', headline]);
});

test('a small defect that a later agent only mentions is still there', async () => {
  // The explorer callback returns this variable at the time of the call, so the second agent gets
  // the steps that are set before its turn.
  let steps = [note!, open!, voucher, pay!, done!];
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_SPECIFIC');
      if (!prompt.includes('"faults"')) return undefined;
      // From "(I1) The voucher is not deducted" this takes I1. In the first turn the pattern may
      // find nothing, and then the fault has no issue to refer to.
      const known = /\((I\d+)\) The voucher is not deducted/.exec(prompt)?.[1];
      // The fault is tied to the known issue, as a judge would do who sees that both are the same.
      // This is what keeps the mention from becoming an issue of its own.
      const faults = prompt.includes('it is not deducted')
        ? [{ ...faultIn(prompt, 'it is not deducted'), issues: known }]
        : [];
      return callTool('answer', { faults, parts: [{ part: 'All', takes: '', deeds: [1] }] });
    },
    explorer: () => steps,
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // The second agent files nothing and has the defect in its summary alone.
  steps = [note!, open!, pay!, told];
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test how orders are paid');
  const { verdict, reported_issues } = findingsIn(chat).at(-1)!.data;
  expect(verdict.recommendation).toBe('conditional_ship');
  // The card lists the defect under the title it was filed with, not in the words of the second
  // agent.
  expect(reported_issues).toMatchObject([{ title: 'The voucher is not deducted' }]);
  // A second record would mean that the mention was stored as a new defect beside the one it
  // speaks of.
  expect(chat.store.issues.size).toBe(1);
});

test('what an agent tells after its message was edited counts anew, and the lead agent can close it', async () => {
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_SPECIFIC');
      if (!prompt.includes('"faults"')) return undefined;
      // The judge names the same fault in both turns, with no known issue. The second turn must
      // therefore count it by itself, as what was told before the edit is gone.
      const faults = [faultIn(prompt, 'not deducted')];
      return callTool('answer', { faults, parts: [{ part: 'All', takes: '', deeds: [1] }] });
    },
    explorer: () => [note!, open!, pay!, told],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the voucher');
  // The cut is made at the time of the first message, so the whole chat is taken back. The test
  // then empties the stored messages too, and the next card found is that of the edited message.
  await chat.runtime.truncateBeforeResubmit(chat.session, chat.store.messages[0]!.timestamp);
  chat.store.messages.length = 0;
  await chat.runtime.sendMessage(chat.session, 'Test the voucher SAVE10');
  const [{ data }] = findingsIn(chat) as [ReturnType<typeof findingsIn>[0]];
  expect(data.verdict.recommendation).toBe('conditional_ship');
  // The id has to be in the trace that the lead agent reads, because resolve_issue takes an
  // issue_id. Without it the lead agent could see the defect but not name it to close it.
  expect(JSON.stringify(chat.session.conversationTrace)).toContain(data.reported_issues?.[0]?.id);
});

test('what an agent tells of again and again is none once the user has dismissed it', async () => {
  let label = 'QA_TASK_SPECIFIC';
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say(label);
      if (!prompt.includes('"faults"')) return undefined;
      // The judge does not say that the fault is known, neither before nor after the dismissal.
      // That it is the dismissed one must be recognised without the judge's help.
      return callTool('answer', {
        faults: [faultIn(prompt, 'not deducted')],
        parts: [{ part: 'All', takes: '', deeds: [1] }],
      });
    },
    explorer: () => [note!, open!, pay!, told],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // Takes the first entry of the map. The empty default keeps the destructuring from failing on an
  // empty map, in which case `id` is undefined.
  const [[id, issue] = []] = chat.store.issues;
  // A new record replaces the old one under the same id, with the time of the dismissal, so what
  // the user asks next comes after it.
  chat.store.issues.set(id!, { ...issue!, status: 'dismissed', dismissedAt: Date.now() });
  label = 'QA_TASK_CONTINUATION';
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'And the vouchers');
  // The small defect puts a condition on the first card and leaves the second alone, though the
  // agent has told of it in the same words.
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual([
    'conditional_ship',
    'ship',
  ]);
  // The repeated mention must not come back as a fresh issue, which would get round the dismissal.
  expect(chat.store.issues.size).toBe(1);
});

// The turns below build on one another in one chat, so their order matters: whether the voucher
// counts depends on what the turns before have closed or found again.
test('a small defect counts in each later part of the work, unless its steps were repeated in vain', async () => {
  let [isMet, label, outcome] = [true, 'QA_TASK_SPECIFIC', ''];
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say(label);
      // The judge gives the outcome of the current turn. In the first turn, and where the defect
      // is met, it is an empty answer.
      return prompt.includes('known defect') ? say(outcome) : undefined;
    },
    // `isMet` decides for each turn whether the agent files the voucher between opening the page
    // and paying.
    explorer: () => [note!, open!, ...(isMet ? [voucher] : []), pay!, done!],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // A row holds the message, whether the voucher is met, the judge's word, what is added to the
  // label, and the headline. GONE closes the defect, so the search after it ships even with
  // UNCLEAR. Once met again, it counts until another GONE that holds. A look on a phone closes
  // nothing, and neither does the user's word that it is fixed while the judge is unsure.
  for (const turn of [
    ['Test it again', false, 'GONE', '', 'ship'],
    ['And also the search', false, 'UNCLEAR', '', 'ship'],
    ['Once more, please', true, '', '', 'conditional_ship'],
    ['And now the rest', false, 'UNCLEAR', '', 'conditional_ship'],
    ['The same on a phone', false, 'GONE', ' PHONE_SIZE', 'conditional_ship'],
    ['I fixed it, look again', false, 'UNCLEAR', ' FIXED', 'conditional_ship'],
    ['And the delivery', false, 'UNCLEAR', '', 'conditional_ship'],
    ['Now it is really fixed', false, 'GONE', ' FIXED', 'ship'],
    ['And the orders', false, 'UNCLEAR', '', 'ship'],
  ] as const) {
    const [text, ...situation] = turn;
    // `situation` is the row without its message, so its first two entries are isMet and the
    // outcome. The label and the headline are taken from the row itself.
    [isMet, outcome] = situation;
    label = `QA_TASK_CONTINUATION${turn[3]}`;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: text }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    // The message is part of both sides, so a failure tells which turn of the chain went wrong.
    expect([text, findingsIn(chat).at(-1)?.data.verdict.recommendation]).toEqual([text, turn[4]]);
  }
});

// The rows vary how many blockers the user calls fixed, and whether the judge confirms it. A
// blocker that is claimed as fixed but not confirmed weighs less, one that was not spoken of keeps
// its full weight if the judge is unsure, and "ship" needs both claimed and confirmed.
test.each([
  ['I fixed it, look again', 'UNCLEAR', 'conditional_ship'],
  ['The total is right now, look again', 'UNCLEAR', 'do_not_ship'],
  // Of the other one that is only a word.
  ['The total is right now, look again', 'GONE', 'conditional_ship'],
  // A word in common says nothing.
  ['The sum is right now, look at the orders again', 'GONE', 'conditional_ship'],
  ['I fixed it, look again', 'GONE', 'ship'],
  ['Are they fixed now?', 'GONE', 'ship'],
])('of two blockers "%s" is said, and of both a judge says %s: %s', async (next, outcome, headline) => {
  const twice = callTool('report_issue', {
    ...{ title: 'Orders are charged twice', description: 'One order shows two payments.', severity: 'high' },
    ...{ category: 'logical', confidence: 0.9, reproSteps: ['Click Pay'] },
  });
  // Both blockers are filed by one agent in the first turn. The variable is replaced below, so the
  // second agent meets neither.
  let answers = [...WORK['found a blocker'], twice, done!];
  let label = 'QA_TASK_SPECIFIC';
  const chat = newCoordinator({
    question(prompt, tool) {
      if (prompt.includes('exactly one token')) return say(label);
      // Finds the number of the total in the list of open defects, as their order is not fixed
      // here. If there is no such list, `total` is undefined and is not used.
      const [, total] = /(\d)\. The total is wrong/.exec(prompt) ?? [];
      // Where the user's words contain "right now" just the total is meant, also for "The sum is
      // right now", which shares no word with the title. For the other messages both are meant.
      if (tool && prompt.includes('something is fixed'))
        return callTool(tool, { meant: /words: .*right now/.test(prompt) ? [Number(total)] : [1, 2] });
      return prompt.includes('known defect') ? say(outcome) : undefined;
    },
    explorer: () => answers,
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // "Are they fixed now?" is about all of them and gets ALL_FIXED. The other messages get FIXED,
  // and the question above settles which ones are meant.
  [answers, label] = [TESTED, `QA_TASK_CONTINUATION ${next.includes('they') ? 'ALL_FIXED' : 'FIXED'}`];
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, next);
  const verdicts = findingsIn(chat).map(({ data }) => data.verdict);
  expect(verdicts.map(({ recommendation }) => recommendation)).toEqual(['do_not_ship', headline]);
  // "No longer there" may be said of the total only when the judge has confirmed it. The claim of
  // the user, or the weaker headline that comes from it, is not enough.
  const isGone = verdicts[1]!.rationale.includes(`No longer there: ${TITLE}`);
  expect(isGone).toBe(outcome === 'GONE');
});

// One blocker, and a second agent that does not meet it. The judge's word decides together with
// the situation: NOT_MET and UNCLEAR lower the weight without closing anything, STILL_THERE keeps
// it, and GONE closes it. As a guest even GONE closes nothing.
test.each([
  ['I fixed it, test the cart again', 'QA_TASK_CONTINUATION FIXED', 'GONE', 'ship'],
  ['I fixed it, test the cart again', 'QA_TASK_CONTINUATION FIXED', 'UNCLEAR', 'conditional_ship'],
  ['Is it fixed now?', 'QA_TASK_CONTINUATION FIXED', 'STILL_THERE', 'do_not_ship'],
  ['Test the cart again', 'QA_TASK_SPECIFIC', 'GONE', 'ship'],
  ['And now the delivery', 'QA_TASK_CONTINUATION', 'NOT_MET', 'conditional_ship'],
  // The defect may show only to those who are signed in.
  ['As a guest', 'QA_TASK_CONTINUATION AS_GUEST', 'GONE', 'do_not_ship'],
])('after a blocker, "%s" (%s) and an agent that does not meet it (%s): %s', async (...turn) => {
  const [next, label, outcome, headline] = turn;
  let isMet = true;
  const chat = newCoordinator({
    question(prompt) {
      // isMet also tells the turns apart: while it is true the message is the first one, and then
      // the label of the row applies.
      if (prompt.includes('exactly one token')) return say(isMet ? 'QA_TASK_SPECIFIC' : label);
      return prompt.includes('known defect') ? say(outcome) : undefined;
    },
    explorer: () => [...WORK[isMet ? 'found a blocker' : 'found nothing'], done!],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  isMet = false;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, next);
  const { verdict } = findingsIn(chat).at(-1)!.data;
  expect(verdict.recommendation).toBe(headline);
  // The rationale names the blocker in every row, also in those that end with "ship", so the user
  // learns what has become of it.
  expect(verdict.rationale).toContain(TITLE);
});

test('who only says yes to a second look wants what the question says', async () => {
  // The sentence in front has 13 characters and comes 200 times, so 2600 characters stand before
  // the question proper. If the question were cut to its beginning, what the user says yes to
  // would be lost.
  const question = `${'So it stood. '.repeat(200)}Shall I see whether the total is right by now?`;
  let isMet = true;
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token'))
        return say(isMet ? 'QA_TASK_SPECIFIC' : 'QA_TASK_CONTINUATION');
      // The judge says GONE only if the end of the question and the reply stand side by side in
      // its prompt. With "Yes, please" alone it says NOT_MET, and the second card would not be
      // "ship".
      return prompt.includes('known defect')
        ? say(prompt.includes('right by now?") Yes, please') ? 'GONE' : 'NOT_MET')
        : undefined;
    },
    explorer: () => [...WORK[isMet ? 'found a blocker' : 'found nothing'], done!],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  isMet = false;
  // This turn ends with the question to the user and has no card, so the two cards expected below
  // are those of the first and the third turn.
  chat.script(callTool('ask_user', { question }));
  await chat.runtime.sendMessage(chat.session, 'And now?');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Yes, please');
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual(['do_not_ship', 'ship']);
});

// The judge says GONE in each row, so the place and the user's words make the difference. The same
// kind of page with another order is enough if the user has said that it is fixed. Without that,
// or on another page, the blocker still puts a condition on the release.
test.each([
  ['I fixed it, look again', 'QA_TASK_CONTINUATION FIXED', 'https://shop.test/orders/18', 'ship'],
  // Another order may be right without any change.
  ['Test the orders again', 'QA_TASK_SPECIFIC', 'https://shop.test/orders/18', 'conditional_ship'],
  ['I fixed it, look again', 'QA_TASK_CONTINUATION FIXED', 'https://shop.test/basket', 'conditional_ship'],
])('a blocker at /orders/17, and "%s" (%s) at %s: %s', async (next, label, place, headline) => {
  let url = 'https://shop.test/orders/17';
  const chat = newCoordinator({
    question(prompt) {
      // `url` equals `place` only in the second turn, which makes it the sign for the turn as
      // well. For this no row may use /orders/17 as its place.
      if (prompt.includes('exactly one token')) return say(url === place ? label : 'QA_TASK_SPECIFIC');
      return prompt.includes('known defect') ? say('GONE') : undefined;
    },
    // The agent goes to the current address and files the blocker in the first turn only. The rest
    // of its steps is the same in both.
    explorer: () => [
      note!,
      callTool('navigate', { url, intent: 'See it', screen: 'Orders' }),
      ...(url === place ? [] : [reportIssue]),
      ...[pay!, done!],
    ],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the orders');
  // The test writes the page into the stored issue itself, so that the place does not depend on
  // what the fixture records when an issue is filed.
  const [issue] = chat.store.issues.values();
  chat.store.issues.set(issue!.id, { ...issue!, url });
  // From here on the second look goes to the place of the row, gets the label of the row, and
  // files nothing.
  url = place;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Orders', prompt: 'Order' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, next);
  const headlines = findingsIn(chat).map(({ data }) => data.verdict.recommendation);
  expect(headlines).toEqual(['do_not_ship', headline]);
});

// The columns are the message, the numbers that the judge takes it to mean, the judge's word on
// the defects, the title that gets closed, and the headline. The numbers count the blockers on the
// card, so 2 is the double charge. An empty title means that nothing is closed.
test.each([
  ['The second one is fixed', [2], 'GONE', 'Orders are charged twice', 'conditional_ship'],
  // Where nobody can tell which one is meant, those whom the user has sent for something else close nothing.
  ['I fixed the total', undefined, 'NOT_MET', '', 'do_not_ship'],
  ['I fixed the total', [], 'GONE', TITLE, 'do_not_ship'],
  // Another order may be right without any change.
  ['I fixed the total', [1], 'NOT_MET', TITLE, 'do_not_ship'],
])('of two blockers on a card, and two of other chats, "%s" (%j, %s) closes "%s": %s', async (...turn) => {
  const [next, meant, outcome, closed, headline] = turn;
  const twice = callTool('report_issue', {
    ...{ title: 'Orders are charged twice', description: 'One order shows two payments.', severity: 'high' },
    ...{ category: 'logical', confidence: 0.9, reproSteps: ['Open an order'] },
  });
  // The second look goes to another order than the one where the double charge was seen, which
  // matters where the user did not speak of it.
  const see = (path: string) =>
    callTool('navigate', { url: `https://shop.test/${path}`, intent: 'See it', screen: 'Home' });
  let isLookedAgain = false;
  const chat = newCoordinator({
    question(prompt, tool) {
      if (prompt.includes('exactly one token'))
        return say(isLookedAgain ? 'QA_TASK_CONTINUATION FIXED' : 'QA_TASK_SPECIFIC');
      // Where `meant` is undefined the judge gives words instead of the tool call, so no choice
      // can be read from its answer. An empty list is different: it is a valid answer that names
      // none.
      if (tool && prompt.includes('something is fixed')) return meant ? callTool(tool, { meant }) : say('Hm');
      return prompt.includes('known defect') ? say(outcome) : undefined;
    },
    explorer: () =>
      isLookedAgain
        ? [note!, open!, pay!, see('orders/18'), done!]
        : [note!, open!, reportIssue, twice, done!],
  });
  // Two blockers that this chat has not found. One has a title of its own and must stay open in
  // each row, and the other has the same title as the double charge that is filed here.
  for (const title of ['Nobody can sign in', 'Orders are charged twice']) {
    const record = { id: title, title, severity: 'high', status: 'pending', createdAt: 1, reproSteps: [] };
    chat.store.issues.set(title, record as unknown as IssueRecord);
  }
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // Both records of the double charge get the address, the one from another chat too, so they
  // agree in title and place.
  for (const issue of chat.store.issues.values())
    if (issue.title.includes('twice')) issue.url = 'https://shop.test/orders/17';
  isLookedAgain = true;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, next);
  // The expectation goes by title, so when "Orders are charged twice" is closed, both of its
  // records must be resolved. "Nobody can sign in" equals no closed title and may never be
  // resolved.
  for (const { title, status } of chat.store.issues.values())
    expect([title, status === 'resolved']).toEqual([title, title === closed]);
  expect(findingsIn(chat).at(-1)!.data.verdict.recommendation).toBe(headline);
});

test('"I fixed it" means what is open, and not what was mended before', async () => {
  const voucher = callTool('report_issue', {
    ...{ title: 'The voucher is ignored', description: 'SAVE10 takes nothing off.', severity: 'high' },
    ...{ category: 'logical', confidence: 0.9, reproSteps: ['Enter SAVE10'] },
  });
  let defect = [reportIssue];
  const chat = newCoordinator({
    // If the total still stood in a list beside the voucher, the answer [2] would pick one of two.
    // Since one defect is open in each later turn, no such choice must spoil the result.
    question(prompt, tool) {
      // Only a list of several has a second one.
      if (tool && prompt.includes('something is fixed')) return callTool(tool, { meant: [2] });
      if (prompt.includes('known defect')) return say('GONE');
      if (!prompt.includes('exactly one token')) return undefined;
      // The first card marks the change from the request to the claims that something is fixed.
      return say(findingsIn(chat).length > 0 ? 'QA_TASK_CONTINUATION FIXED' : 'QA_TASK_SPECIFIC');
    },
    explorer: () => [note!, open!, ...defect, pay!, done!],
  });
  const look = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // The loop assigns to the outer variable, which the explorer callback reads. The second agent
  // thus files the voucher, and the third files nothing.
  for (defect of [[voucher], []]) {
    chat.script(look, say('Done.'));
    await chat.runtime.sendMessage(chat.session, 'I fixed it');
  }
  const verdicts = findingsIn(chat).map(({ data }) => data.verdict);
  // The second card still forbids the release, because the voucher is a blocker found anew while
  // the total went away.
  expect(verdicts.map(each => each.recommendation)).toEqual(['do_not_ship', 'do_not_ship', 'ship']);
  // What the user has asked about comes first, whatever else was found.
  expect(verdicts[1]!.rationale).toMatch(/^No longer there: The total is wrong\. .*voucher/);
});

test('a small defect that was found before a stop, and mended since, is no news', async () => {
  // Its severity is medium, so it can put a condition on a release but does not forbid it.
  const small = callTool('report_issue', {
    ...{ title: 'The logo is cut off', description: 'Half of it is missing.', severity: 'medium' },
    ...{ category: 'visual', confidence: 0.9, reproSteps: ['Open the cart'] },
  });
  let isFixed = false;
  let calls = 0;
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token'))
        return say(isFixed ? 'QA_TASK_CONTINUATION FIXED' : 'QA_TASK_SPECIFIC');
      return prompt.includes('known defect') ? say('GONE') : undefined;
    },
    // The defect is filed as the third step, before the agent has paid. After the repair the agent
    // takes the plain steps and files nothing.
    explorer: () => (isFixed ? TESTED : [TESTED[0]!, TESTED[1]!, small, TESTED[2]!]),
    atMoment(name) {
      // The first three thoughts give the note, the opening and the report. The stop comes at the
      // fourth, when the issue is filed but the turn has no card yet.
      if (name === 'explorer' && ++calls === 4) void chat.runtime.stop('user_stopped');
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // Makes sure that the stop has not come too early. Without a stored issue the rest of the test
  // would pass or fail for another reason.
  expect([...chat.store.issues.values()]).toHaveLength(1);
  // Nobody mends it in the same millisecond.
  await pause(2);
  isFixed = true;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'I fixed it, look again');
  const { reported_issues, verdict } = findingsIn(chat).at(-1)!.data;
  // The defect was on no card before, and must not now be listed as a finding. It is mentioned
  // solely as something that is no longer there.
  expect(reported_issues).toEqual([]);
  expect(verdict.rationale).toContain('No longer there: The logo is cut off.');
});

test('who says that it is fixed, and "continue" after the look at it broke off, has not to say so again', async () => {
  let label = 'QA_TASK_SPECIFIC';
  let work = WORK['found a blocker'];
  const chat: Chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say(label);
      // NOT_MET does not close a blocker when the user merely goes on with other work. Here it has
      // to be enough, because the claim that it is fixed still stands from the message before.
      return prompt.includes('known defect') ? say('NOT_MET') : undefined;
    },
    explorer: () => [...work, done!],
    atMoment(name) {
      // Breaks off the second look at its first thought. Emptying `work` keeps the condition from
      // holding again, so the turn is stopped once.
      if (name === 'explorer' && label.includes('FIXED') && work.length > 0) {
        work = [];
        void chat.runtime.stop('user_stopped');
      }
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  label = 'QA_TASK_CONTINUATION FIXED';
  const look = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' });
  // The script has no closing words, since the stop comes before the lead agent would need them.
  chat.script(look);
  await chat.runtime.sendMessage(chat.session, 'I fixed it, look again');
  // "continue" gets a label without FIXED, so the claim must be carried over from the turn that
  // broke off.
  label = 'QA_TASK_CONTINUATION';
  work = WORK['found nothing'];
  chat.script(look, say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'continue');
  // The broken-off turn leaves no card of its own. The "ship" belongs to the third turn.
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual(['do_not_ship', 'ship']);
});

// The second agent works, asks the user, and goes on after the reply with something else. Its card
// must rest on what was done on both sides of the question.
test.each([
  ['has met again', 'do_not_ship'],
  ['has not met', 'ship'],
])('what an agent %s before it asked the user something: %s', async (how, headline) => {
  const unpaid = callTool('report_issue', {
    ...{ title: 'Nobody can pay', description: '"Pay" does nothing.', severity: 'high' },
    ...{ category: 'logical', confidence: 0.9, reproSteps: ['Click "Pay"'] },
  });
  const search = callTool('click_at', { label: 'Search', intent: 'Search', screen: 'Home' });
  const narrow = callTool('switch_layout', { width: 390, height: 844, intent: 'See it', screen: 'Cart' });
  let work = [note!, open!, pay!, unpaid, done!];
  let recorded = '';
  const chat = newCoordinator({
    question(prompt, tool) {
      // Each prompt of this kind overwrites the one before, so what is checked at the end is the
      // record for the last card.
      if (prompt.includes('"parts"')) recorded = prompt.split('Recorded deeds:')[1]!;
      if (prompt.includes('It stands still')) return say('ANSWER');
      if (tool && prompt.includes('something is fixed')) return callTool(tool, { meant: [1, 2] });
      // The judge confirms the repair only if the prompt holds the user's words "look again". They
      // come from the message before the reply "The blue one", so that message has to be handed
      // on.
      if (prompt.includes('known defect')) return say(prompt.includes('look again') ? 'GONE' : 'UNCLEAR');
      if (!prompt.includes('exactly one token')) return undefined;
      return say(findingsIn(chat).length > 0 ? 'QA_TASK_CONTINUATION FIXED' : 'QA_TASK_SPECIFIC');
    },
    explorer: () => work,
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // Paying comes before the question, and in the first row so does the blocker that is met again.
  // The switch to the narrow view is the last deed before the agent asks.
  work = [note!, open!, pay!, ...(how === 'has met again' ? [unpaid] : []), narrow, report('needs_user')];
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }));
  await chat.runtime.sendMessage(chat.session, 'I fixed it, look again, and at the search');
  // After the reply the agent uses the search and is done. It does not pay again, so the look at
  // the repair lies wholly before the question.
  work = [note!, search, done!];
  chat.script(say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'The blue one');
  const headlines = findingsIn(chat).map(({ data }) => data.verdict.recommendation);
  expect(headlines).toEqual(['do_not_ship', headline]);
  // The dot does not match a line break, so all three stand on one line: what was done before the
  // question, the search after it, and the size of the view.
  expect(recorded).toMatch(/Pay.*Search.*view to 390x844/);
});

// The agent does its work, asks, and after the reply reports at once that it is done. Its deeds
// are real but older than the answer, and the reader of the reports has to be told so.
test('whoever reads the reports hears that an agent has done nothing with the reply of the user', async () => {
  let read = '';
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) read = prompt;
      if (prompt.includes('It stands still')) return say('ANSWER');
      return prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined;
    },
    // The task of an agent that goes on contains "replied", and then it has no step but the final
    // report.
    explorer: task => (task.includes('replied') ? [done!] : [note!, open!, pay!, report('needs_user')]),
  });
  await chat.runtime.sendMessage(chat.session, 'Test that an order can be placed');
  await chat.runtime.sendMessage(chat.session, '4242 4242 4242 4242');
  expect(read).toContain('deeds were done before the user had answered');
});

test('what one agent has found on a phone is not gone because the next one sees nothing in a large window', async () => {
  const [narrow, wide] = [390, 1440].map(width =>
    callTool('switch_layout', { width, height: 844, intent: 'See it', screen: 'Cart' }),
  );
  // The blocker is found in the narrow view, and the agent returns to the wide one before it asks.
  // The size at the end of its work is thus not the size in which the defect was seen.
  let work = [note!, narrow!, open!, reportIssue, pay!, wide!, report('needs_user')];
  const chat = newCoordinator({
    config: { screenWidth: 1440, screenHeight: 900 },
    question(prompt) {
      if (prompt.includes('It stands still')) return say('ANSWER');
      // The judge is wrong on purpose in this setting: it says GONE although the second look had
      // only the wide window. The blocker must stay open in spite of that, and of the user's
      // claim.
      if (prompt.includes('known defect')) return say('GONE');
      return prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined;
    },
    explorer: () => work,
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // No switch of the layout, so this part of the work stays at 1440 and cannot show what only a
  // phone shows.
  work = [note!, open!, pay!, done!];
  chat.script(say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'The blue one. And I fixed the total');
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual(['do_not_ship']);
});

// What the user writes during the work can add to the request, replace it, or stop it and start
// anew. Only in the first row is the cart still wanted, and since its test was not finished, its
// card carries a condition.
test.each([
  [['Also the search, please'], 'QA_TASK_SPECIFIC', 'conditional_ship'],
  [['No, I meant the search'], 'QA_TASK_SPECIFIC INSTEAD', 'ship'],
  [['stop', 'Test the search'], 'QA_TASK_SPECIFIC', 'ship'],
])('%j while an agent tests the cart, and only the search is tested', async (texts, label, headline) => {
  let written: Promise<unknown> | undefined;
  const chat: Chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say(label) : undefined),
    async atMoment(name) {
      if (name !== 'explorer' || written) return;
      // Nobody writes in the millisecond in which the agent starts.
      await pause(2);
      // The messages are sent in their order but not awaited here, because this code runs inside
      // the turn that they interrupt. The promise is kept so that the test can wait for it, and it
      // also keeps later thoughts from writing again.
      written = (async () => {
        for (const text of texts) await chat.runtime.sendMessage(chat.session, text);
      })();
    },
  });
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }),
    say('All fine.'),
  );
  // The turn may settle before the messages written during it are dealt with, so `written` is
  // awaited before the cards are read.
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  await written;
  // There is one card for all that was written, not one for each message.
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual([headline]);
});

test.each([
  ['passed', 'ship'],
  ['error', 'conditional_ship'],
  ['failed', 'do_not_ship'],
] as const)(
  'of "run my plans and test the search" the plans have %s before: %s',
  async (status, headline) => {
    // The search starts at 4 and the run of the plan at 2, both after the request at 1. The run
    // thus belongs to the same request, although it came before the present turn.
    const { turn, chat, present, end } = await turnWith([explorer('Search', {}, { startTime: 4 })]);
    turn.asked = [{ text: 'Run my plans and test the search', at: 1 }];
    const run = { ...savedPlan('Run: Cart', status), id: 'child-9', startTime: 2 };
    // The plan is known to the turn only as an earlier run. The card of the lead agent speaks of
    // the search alone, so the result of the plan must be added from here.
    turn.earlierRuns = [run as unknown as ChildState];
    // The run's own id in detectedInRunId ties the issue to the plan that failed. It is stored for
    // that row only, as the other two have found nothing.
    const issue = {
      id: 'i1',
      title: TITLE,
      severity: 'high',
      status: 'pending',
      detectedInRunId: run.run?.id,
    };
    if (status === 'failed') chat.store.issues.set('i1', issue as unknown as IssueRecord);
    await present(allFine('Search'));
    expect(findingsIn(chat)[0]?.data.verdict.recommendation).toBe(headline);
    // Ends the turn that turnWith has left open, once the card was read.
    await end();
  },
);

// The agent pays before it opens the cart, so the opening comes after other work on the same page.
// The record must call that a reload, since the question of the user turns on it.
test('a reload counts as work for who asks what outlasts one', async () => {
  let work = '';
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) work = prompt.split('Recorded deeds:')[1]!;
      return prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined;
    },
    explorer: () => [note!, pay!, open!, done!],
  });
  await chat.runtime.sendMessage(chat.session, 'Does the cart outlast a reload?');
  expect(work).toContain('reload https://shop.test/cart');
});

// No agent is scripted after the first card. A new wish therefore makes the repeated "ship"
// inconclusive, and only "continue" with nothing left to do lets it stand.
test.each([
  ['And check the cart once more', 'QA_TASK_SPECIFIC', 'inconclusive'],
  ['Now as a guest', 'QA_TASK_CONTINUATION', 'inconclusive'],
  // The second of the tests that the lead agent has offered.
  ['2', '', 'inconclusive'],
  // All of it was tested.
  ['continue', '', 'ship'],
])('after a green card nobody carries out "%s", and the lead agent shows the card again', async (...turn) => {
  const [next, label, headline] = turn;
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // Once there is a card the label of the row applies. For "2" and "continue" it is empty, so
      // their meaning must come from elsewhere than this answer.
      return say(findingsIn(chat).length > 0 ? label : 'QA_TASK_SPECIFIC');
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  const [first] = findingsIn(chat);
  // The lead agent copies the areas of the first card and calls them clean, which makes its second
  // card look as good as the first.
  const tested_areas = first!.data.tested_areas.map(({ name }) => ({ name, status: 'clean' }));
  const data = { tested_areas, verdict: { recommendation: 'ship', rationale: 'The cart works.' } };
  const present = callTool('present_checkpoint', { type: 'findings', title: 'Result', data });
  const offer = { id: 'offer', role: 'model', timestamp: Date.now(), text: '1. The search\n2. The login' };
  // The list is put into the chat for the row "2" only, so that the bare number refers to a test
  // that was offered and not to one that was done.
  if (next === '2') chat.store.messages.push(offer as never);
  chat.script(present, present);
  await chat.runtime.sendMessage(chat.session, next);
  const headlines = findingsIn(chat).map(card => card.data.verdict.recommendation);
  expect(headlines).toEqual(['ship', headline]);
});

// After a real test the lead agent claims a repair without sending anybody. The chat must add that
// nobody has tested, whatever the claim leans on.
test('the word of the lead agent alone is no test of the app, and the chat says so', async () => {
  const chat = newCoordinator({
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('fixed') ? 'QA_TASK_CONTINUATION' : 'QA_TASK_SPECIFIC')
        : undefined,
  });
  // Sends a message and gives back the last text in the chat, which is what the user reads at the
  // end of the turn.
  const lastWord = async (text: string) => {
    await chat.runtime.sendMessage(chat.session, text);
    return chat.store.messages.at(-1)?.text;
  };
  await lastWord('Test the cart');
  // Saved plans that ran before are none either.
  const run = { ...savedPlan('Run: Cart', 'passed'), id: 'child-9', status: 'completed', endTime: 2 };
  // The passed run is put among the children that the chat keeps, so it could be taken for a test
  // of this turn. If nothing is unfinished, the optional chaining skips the line.
  chat.runtime.chat.unfinished?.children.push(run as never);
  // Nor does it help to close an issue.
  const close = callTool('resolve_issue', { issue_id: 'i1', reason: 'Fixed' });
  // The first script has the claim alone, and the second closes an issue before it. Both must get
  // the same remark, since neither includes a look at the app.
  for (const answers of [[say('Yes, it is fixed.')], [close, say('Yes, it is fixed.')]]) {
    chat.script(...answers);
    expect(await lastWord('Is it fixed now?')).toContain('No agent has tested anything');
  }
  // A list of what could come next claims nothing about the app. It has to arrive word for word,
  // without the remark.
  const menu = 'What next?\n1. The search\n2. The login';
  chat.script(say(menu));
  expect(await lastWord('And now the rest')).toBe(menu);
});

// Half of the request is tested in each turn. The login may complete the work on the cart, unless
// the user has changed the situation meanwhile, as "As a guest" does.
test.each([
  ['continue', 'ship'],
  ['Also the login, please', 'ship'],
  ['As a guest, please', 'conditional_ship'],
])('after half of a request was tested, "%s" and a test of the rest end with %s', async (next, headline) => {
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_CONTINUATION');
      if (!prompt.includes('"parts"')) return undefined;
      // Cuts each line off where it says that the work was done before the user added something
      // about a guest. The cart then no longer counts as opened, its part has no deeds, and the
      // card carries a condition. For the other two messages nothing is cut.
      const reports = prompt.replace(/, before the user added [^\n]*guest[^\n]*/g, '');
      const parts = ['cart', 'login'].map(part => ({
        part,
        takes: '',
        deeds: reports.includes(`The ${part} opens`) ? [1] : [],
      }));
      return callTool('answer', { faults: [], parts });
    },
    explorer(task) {
      // The area comes from the words "Look at the ..." in the assignment, so each agent reports
      // the one that it was sent to.
      const [, area = ''] = /Look at the (\w+)/.exec(task) ?? [];
      return [
        ...WORK['found nothing'],
        report('done', { coverage: [{ area, tested: [`The ${area} opens`] }] }),
      ];
    },
  });
  for (const [text, area] of [
    ['Test the cart and the login', 'cart'],
    [next, 'login'],
  ] as const) {
    const prompt = `Look at the ${area}`;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: area, prompt }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    // Nobody writes on in the same millisecond.
    await pause(2);
  }
  const headlines = findingsIn(chat).map(({ data }) => data.verdict.recommendation);
  // The first card has a condition because the login is missing. The second depends on whether the
  // cart from the first turn still counts.
  expect(headlines).toEqual(['conditional_ship', headline]);
});

test('the work is held against an attached list as well, and tells in which sizes the app was seen', async () => {
  // Collects each prompt in which the work is held against the request. The checks look at the
  // last one, which belongs to the turn that has just ended.
  const read: string[] = [];
  const chat = newCoordinator({
    deps: {
      attachmentStorageService: { read: async () => ({ content: '1. Pay by card\n2. Refund' }) } as never,
    },
    question(prompt) {
      if (prompt.includes('"parts"')) read.push(prompt);
      return prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined;
    },
    explorer: () => [
      ...WORK['found nothing'],
      callTool('switch_layout', { width: 390, height: 844, intent: 'See it on a phone', screen: 'Cart' }),
      done!,
    ],
  });
  const list = { id: 'f', originalName: 'cases.txt', mimeType: 'text/plain', sizeBytes: 9, category: 'text' };
  const files = [{ ...list, r2Key: 'f' }] as never;
  await chat.runtime.sendMessage(chat.session, 'Test the cases in the list, also on a phone', files);
  // The s flag lets the dot cross line breaks. The file's name, its content, the deeds and the
  // phone size must follow in this order within one prompt.
  expect(read.at(-1)).toMatch(/cases\.txt.*2\. Refund.*Recorded deeds:.*view to 390x844/s);
  const send = callTool('spawn_agent', { type: 'explorer', label: 'Next', prompt: 'Test it' });
  // "continue" goes on with the list, so its content has to be in the next prompt too. The search
  // is a new request, and the list must not be held against it.
  for (const [text, isMeant] of [
    ['continue', true],
    ['Now the search', false],
  ] as const) {
    chat.script(send, say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    expect(read.at(-1)?.includes('2. Refund')).toBe(isMeant);
  }
});

// What the first agents did must still be known from their deeds, since their reports list no
// tested areas, and even when many messages lie between.
test('a later card knows of an agent that gave no coverage what it has done, also after a week', async () => {
  const read: string[] = [];
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_CONTINUATION');
      if (prompt.includes('"parts"')) read.push(prompt);
      return undefined;
    },
    // With `coverage: undefined` nothing says what was tested. The steps in the app are the only
    // trace of it.
    explorer: () => [...WORK['found nothing'], report('done', { coverage: undefined })],
  });
  for (const [text, label] of [
    ['Test the cart and the login', 'Cart'],
    ['Also the search', 'Search'],
  ] as const) {
    chat.script(callTool('spawn_agent', { type: 'explorer', label, prompt: label }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
  }
  const remarks = Array.from({ length: 200 }, (_, index) => {
    // The 200 remarks differ by a thousandth of a millisecond, so they keep their order and all
    // lie within 0.2 ms. The pause after them puts the next message behind the last one.
    const timestamp = Date.now() + index / 1000;
    return { id: `r${index}`, sessionId: 'chat', role: 'model' as const, timestamp, text: 'A word.' };
  });
  chat.store.messages.push(...remarks);
  await pause(2);
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Orders', prompt: 'Orders' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Also the orders');
  // One prompt for each of the three turns. Without this check `read.at(-1)` could be the prompt
  // of an earlier turn, and the next line would prove nothing about the later card.
  expect(read).toHaveLength(3);
  // The deeds on the cart must appear in the last prompt with the size and the browser, marked as
  // done before something that came later.
  expect(read.at(-1)).toMatch(/Recorded deeds:.*Cart, at 1280x720 in Chromium, before .*Pay/s);
});
