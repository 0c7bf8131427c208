// What other chats of the project have found, and what the user has said of it there.
import type { IssueRecord, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { AgentDependencies, ChildState } from '../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { faultIn } from '../../evidence/claims/faultsInWords.fixture.ts';
import { pause } from '../../ground/abort.ts';
import { shownVerdict } from '../chat/shownVerdict.ts';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';
import { allFine, explorer, findingsIn, savedPlan, turnWith } from './card.fixture.ts';
import { lookAgain } from './resolving.ts';

// Runs coordinator turns against a fixture chat whose store is filled by hand, and checks the card
// of findings that comes out. The usual path is to put issues, plans or runs into `chat.store`,
// let `turnWith` run the agents, call `present` with a favourable verdict, call `end`, and read
// the card through `findingsIn`. What has to be known before the agents start goes in before
// `turnWith`; what changes while they work is set between `turnWith` and `present`. Times are
// often small made-up numbers such as 1, 2 and 5, and only their order counts. Cards of one chat
// add up, so a test with several turns reads the last one with `at(-1)`. Logging is muted for all
// of it.
vi.spyOn(console, 'log').mockImplementation(() => {});

/**
 * Found in the session `other`, so it is foreign to the chat under test. `createdAt: 1` puts it
 * before the start of a turn that runs on the real clock, which matters because `knownBefore`
 * keeps only older issues and `outcomeSince` answers `unclear` for newer ones. Tests spread it and
 * override single fields, so changing a field here shifts many of them.
 */
const known: IssueRecord = {
  ...{ id: 'known', projectId: 'p1', status: 'confirmed', title: 'The wishlist forgets its products' },
  ...{ description: 'After a reload the list is empty.', severity: 'high', category: 'logical' },
  ...{ confidence: 1, reproSteps: ['Add a lamp', 'Reload'], hasScreenshot: false },
  ...{
    url: 'https://shop.test/wishlist',
    detectedAt: 1,
    detectedInSessionId: 'other',
    createdAt: 1,
    updatedAt: 1,
  },
};

/** Of the card after a test that finds nothing. */
async function cleanCard(area: string, ...issues: Partial<IssueRecord>[]) {
  // The issues go into the store before the turn exists, so they count as found earlier and not as
  // found by its agent.
  const chat = newCoordinator();
  for (const [index, more] of issues.entries()) {
    // `more` is spread last and so wins over `known` and over the numbered id. The first issue
    // becomes `known-0`, which the table below relies on.
    const issue = { ...known, id: `known-${index}`, ...more };
    chat.store.issues.set(issue.id, issue);
  }
  const { end, present } = await turnWith([explorer(area)], chat);
  await present(allFine(area));
  await end();
  return findingsIn(chat)[0]!.data;
}

/**
 * The title has to follow the phrase directly, so a card that only mentions the issue elsewhere in
 * its rationale does not match.
 */
const NAMED = expect.stringContaining(`not shown to be fixed: ${known.title}`);
const HELD = { recommendation: 'conditional_ship', rationale: NAMED };

// The last column goes to `toMatchObject`, so it may hold matchers for parts of the text. An empty
// third column means `known` as it stands: confirmed and of high severity. `All fine.` is the
// unchanged rationale of the presented verdict, so those rows also prove that the issue is not
// mentioned at all, while the row with the other application ships but must still name it.
test.each<[string, string, Partial<IssueRecord>, object]>([
  ['a blocker', 'Search', {}, HELD],
  ['a blocker of the tested area', 'Wishlist', {}, HELD],
  [
    'a blocker of the staging server',
    'Wishlist',
    { url: 'https://staging.shop.test/wishlist' },
    { ...HELD, rationale: expect.stringContaining(`${known.title} (at staging.shop.test)`) },
  ],
  [
    'a blocker of another application',
    'Search',
    { url: 'https://blog.example/' },
    { recommendation: 'ship', rationale: expect.stringContaining(`another application: ${known.title}`) },
  ],
  ['a small issue', 'Search', { severity: 'low' }, { recommendation: 'ship', rationale: 'All fine.' }],
  ['what nobody has judged', 'Search', { status: 'draft' }, HELD],
  [
    'what no judge has weighed',
    'Search',
    { status: 'draft', evidence: { capturedAt: 1, actions: [], isUnweighed: true } },
    HELD,
  ],
  ['what is mended', 'Search', { status: 'resolved' }, { recommendation: 'ship', rationale: 'All fine.' }],
])('%s that another chat has found, beside a clean test', async (_, area, more, verdict) => {
  const data = await cleanCard(area, more);
  expect(data.verdict).toMatchObject(verdict);
  // What holds the card back can be judged on it, and then does so no more.
  const isHeld = data.verdict.recommendation !== 'ship';
  // `toMatchObject` compares the length of arrays, so the empty list proves that nothing was
  // carried over. That includes the issue of the other application, which is told of in the
  // rationale but is not on the card to be judged.
  expect(data.reported_issues).toMatchObject(isHeld ? [{ id: 'known-0', carriedForward: true }] : []);
  expect(shownVerdict(data, () => true).recommendation).toBe('ship');
});

/**
 * Only the title differs from `known`; description and steps are the same. No id is given, so one
 * comes from the fixture, and a card that shows the id `known` proves that the two were joined.
 */
const metAgain = reportedIssue('The wishlist forgets products', {
  ...{ description: 'After a reload the list is empty.', repro_steps: ['Add a lamp', 'Reload'] },
  severity: 'high',
});

// Met by an agent of this very turn, the issue gives `do_not_ship`, where one that is merely
// carried over gives `conditional_ship`. The card takes over the stored id and the decision made
// in the other chat, so the user need not judge it twice.
test('what another chat has confirmed is the same issue here, in whatever words', async () => {
  const chat = newCoordinator();
  chat.store.issues.set(known.id, known);
  const { end, present } = await turnWith([explorer('Wishlist', { issues: [metAgain] })], chat);
  await present(allFine('Wishlist'));
  await end();
  expect(findingsIn(chat)[0]).toMatchObject({
    issueDecisions: { known: 'confirmed' },
    data: { reported_issues: [{ id: 'known' }], verdict: { recommendation: 'do_not_ship' } },
  });
  // An issue that stands on the card as found must not be told a second time as one left open. The
  // field may be absent, hence the fallback to an empty text.
  expect(findingsIn(chat)[0]!.data.verdict.other_concerns ?? '').not.toContain('Still open');
});

test('what this chat calls a small issue holds a release back once another chat has met it as a blocker', async () => {
  const small = { ...metAgain, severity: 'medium' } as const;
  // Without a chat of its own to work in, `turnWith` makes one and returns it. That same chat is
  // passed to the second turn, so both cards belong to one conversation.
  const { chat, ...first } = await turnWith([explorer('Wishlist', { issues: [small] })]);
  await first.present(allFine('Wishlist'));
  await first.end();
  // Stored only after the first card is done, so that card knew the issue as medium alone. The
  // second one has to replace its own record by the stored one: a single entry, with the id
  // `known` and the severity `high`.
  chat.store.issues.set(known.id, known);
  const { end, present } = await turnWith([explorer('Search')], chat);
  await present(allFine('Search'));
  await end();
  expect(findingsIn(chat).at(-1)!.data.verdict.recommendation).toBe('conditional_ship');
  expect(findingsIn(chat).at(-1)!.data.reported_issues).toMatchObject([{ id: 'known', severity: 'high' }]);
});

test.each([
  ['resolved', 'conditional_ship'],
  ['dismissed', 'ship'],
] as const)(
  'what is %s in another chat is settled in all, and when it is met after that: %s',
  async (status, metAfterwards) => {
    const { chat, ...first } = await turnWith([explorer('Wishlist', { issues: [metAgain] })]);
    await first.present(allFine('Wishlist'));
    await first.end();
    // Taken after the first card is finished and moved on by one millisecond, so a judgement at
    // this time is later than the meeting in the first turn even if the clock has not ticked.
    const now = Date.now() + 1;
    // Both times are set whatever the status is, so one helper serves both rows.
    const judge = (at: number) =>
      chat.store.issues.set(known.id, { ...known, status, resolvedAt: at, dismissedAt: at });
    const verdicts: string[] = [];
    // At 1 the judgement is older than the meeting in this chat, at `now` it is younger. A mended
    // issue that was met afterwards is open again, so `resolved` gives `conditional_ship` and then
    // `ship`. A dismissal outlasts later meetings, so `dismissed` gives `ship` both times.
    for (const at of [1, now]) {
      judge(at);
      const { end, present } = await turnWith([explorer('Search')], chat);
      await present(allFine('Search'));
      await end();
      verdicts.push(findingsIn(chat).at(-1)!.data.verdict.recommendation);
    }
    expect(verdicts).toEqual([metAfterwards, 'ship']);
  },
);

test.each([
  ['failed', 'passed', 'ship'],
  ['failed', 'failed', 'conditional_ship'],
  ['passed', 'failed', 'conditional_ship'],
] as const)(
  'a saved plan that knows a blocker has %s here, and since then it has %s on its own page: %s',
  async (...run) => {
    const [here, status, headline] = run;
    const chat = newCoordinator();
    chat.store.plans.set('p', { id: 'p', title: 'Wishlist', steps: [] } as unknown as TestPlanRecord);
    // Ties the issue to step 1 of the run `first`. `hasFailedForIt` looks up exactly that step:
    // only if it failed there does a later pass of the plan count as `gone`. Without the link the
    // pass would prove nothing about this issue.
    const place = { relatedTestPlanId: 'p', detectedInRunId: 'first', relatedStepIndex: 1 };
    chat.store.issues.set(known.id, { ...known, status: 'pending', ...place });
    const runOf = (id: string, outcome: typeof status, createdAt: number) => {
      const stepResults = [{ stepIndex: 1, status: outcome }];
      const record = { id, testPlanId: 'p', sessionId: 'page', status: outcome, createdAt, stepResults };
      chat.store.runs.set(id, record as TestPlanV2Run);
    };
    // The order is run `first` at 0, the issue at 1, the run in this chat from 2 to 3, and the run
    // `later` at 5. In the first row the chat's run failed, so `hasOwnPlanPassed` looks for a run
    // elsewhere since 3, the larger of `updatedAt` 1 and `endTime` 3. It finds the pass at 5, and
    // the issue is resolved.
    runOf('first', 'failed', 0);
    runOf('later', status, 5);
    const { turn, end, present } = await turnWith([explorer('Search')], chat);
    const earlier = { ...savedPlan('Run: Wishlist', here), planId: 'p', startTime: 2, endTime: 3 };
    turn.earlierRuns = [earlier as ChildState];
    await present(allFine('Search'));
    await end();
    const { recommendation, rationale } = findingsIn(chat)[0]!.data.verdict;
    expect(recommendation).toBe(headline);
    // The last run decides, not the one in this chat: in the third row the plan passed here and is
    // still listed as failed, because it failed at 5.
    expect(rationale.includes('Saved plans failed')).toBe(status === 'failed');
    expect(chat.store.issues.get(known.id)?.status).toBe(status === 'passed' ? 'resolved' : 'pending');
  },
);

test.each([
  ['on staging', 'staging.shop.test', {}],
  ['in the size of a phone', 'shop.test', { layout: 'mobile' }],
])('a plan that fails on production is not mended because it passes %s', async (_, host, size) => {
  const chat = newCoordinator();
  const { plans, runs, issues } = chat.store;
  plans.set('p', { id: 'p', title: 'Wishlist', steps: [] } as unknown as TestPlanRecord);
  // The status doubles as the id of the run, so `detectedInRunId: 'failed'` below points to the
  // run on production. Each call must therefore use another status, or it would overwrite the
  // earlier run.
  const runAt = (host: string, status: 'passed' | 'failed', createdAt: number, more: object) => {
    const run = { id: status, testPlanId: 'p', sessionId: 'other:child-1', status, createdAt };
    const stepResults = [{ stepIndex: 1, status }];
    runs.set(status, { ...run, ...more, place: `https://${host}`, stepResults } as TestPlanV2Run);
  };
  // The failure at 1 is on production in the size of a big laptop. The pass at 5 is later, but on
  // another host or in another size, and `hasOwnPlanPassed` asks for the same place and the same
  // size before it lets a pass close the issue.
  runAt('shop.test', 'failed', 1, { layout: 'big_laptop' });
  runAt(host, 'passed', 5, size);
  const place = { relatedTestPlanId: 'p', detectedInRunId: 'failed', relatedStepIndex: 1 };
  issues.set(known.id, { ...known, status: 'pending', ...place });
  const { end, present } = await turnWith([explorer('Search')], chat);
  await present(allFine('Search'));
  await end();
  // Both halves are checked: the issue stays pending in the store, and the plan itself is still
  // named as failing on the card.
  expect(issues.get(known.id)?.status).toBe('pending');
  const { recommendation, rationale } = findingsIn(chat)[0]!.data.verdict;
  expect([recommendation, rationale]).toEqual([
    'conditional_ship',
    expect.stringContaining('this result: Wishlist.'),
  ]);
});

test.each(['https://pr-2.shop.test/', 'https://shop.test/'])(
  'what has failed on a preview that is gone, and passed on the next, says nothing against %s',
  async initialUrl => {
    const chat = newCoordinator({ config: { initialUrl } });
    const { plans, runs } = chat.store;
    plans.set('p', { id: 'p', title: 'Wishlist', steps: [] } as unknown as TestPlanRecord);
    // The index gives both the number of the preview and the time: `pr-1` fails at 1 and `pr-2`
    // passes at 2. No issue is stored, so the verdict hangs on these two runs alone.
    for (const [index, status] of (['failed', 'passed'] as const).entries()) {
      const run = { id: status, testPlanId: 'p', sessionId: 'page', status, createdAt: index + 1 };
      runs.set(status, { ...run, place: `https://pr-${index + 1}.shop.test` } as TestPlanV2Run);
    }
    const { end, present } = await turnWith([explorer('Search')], chat);
    await present(allFine('Search'));
    await end();
    expect(findingsIn(chat)[0]!.data.verdict.recommendation).toBe('ship');
  },
);

test('what a plan has failed for is gone when it passes, also when its agent has only told of it', async () => {
  const chat = newCoordinator({
    question(prompt, tool) {
      // Finds the label the prompt gives to the sentence, so from `(S2) The total is off` it takes
      // `S2`. Any prompt without that sentence yields `undefined`, and this function then gives no
      // answer of its own.
      const [, sentence] = /\((S\d+)\) The total is off/.exec(prompt) ?? [];
      const parts = [{ part: 'All', takes: 'To use it', deeds: [1] }];
      return tool && sentence
        ? callTool(tool, { faults: [{ sentence, severity: 'high', issues: '' }], parts })
        : undefined;
    },
  });
  const runOf = (id: string, status: 'passed' | 'failed', createdAt: number) => {
    const record = { id, testPlanId: 'p', sessionId: 'page', status, createdAt };
    chat.store.runs.set(id, { ...record, stepResults: [{ stepIndex: 1, status }] } as TestPlanV2Run);
  };
  runOf('first', 'failed', 1);
  // The run brings a summary and no filed issue, so the defect can enter the store only through
  // the sentence that the model marks as a fault. The id `first` leads back to the stored run,
  // whose step 1 failed.
  const run = { id: 'first', status: 'failed', summary: 'The total is off.' } as const;
  const failed = { ...savedPlan('Run: Wishlist', 'failed'), planId: 'p', run };
  const first = await turnWith([explorer('Search'), failed], chat);
  await first.present(allFine('Search'));
  await first.end();
  expect([...chat.store.issues.values()]).toMatchObject([{ title: 'The total is off', status: 'pending' }]);
  // Nobody does both in one millisecond.
  await pause(2);
  // Must be later than the last change of the filed issue and the end of the failed run, since
  // `hasOwnPlanPassed` accepts a pass elsewhere only after both.
  runOf('second', 'passed', Date.now() + 1);
  const next = await turnWith([explorer('Search')], chat);
  await next.present(allFine('Search'));
  await next.end();
  expect(findingsIn(chat).at(-1)?.data.verdict.recommendation).toBe('ship');
});

test('what a run has met beside its steps is not gone because they pass and something else was fixed', async () => {
  const chat = newCoordinator({
    // The judge never says that the issue is gone, so nothing but the records could close it.
    question: prompt => (prompt.includes('known defect') ? say('UNCLEAR') : undefined),
  });
  const place = { relatedTestPlanId: 'p', detectedInRunId: 'first', relatedStepIndex: 1 };
  chat.store.issues.set(known.id, { ...known, status: 'pending', ...place });
  // `entries()` yields the index first, so the runs are made at 1 and 2. Step 1 passed in both,
  // also in the run that reported the issue. `hasFailedForIt` is therefore false, and the later
  // pass does not speak about this issue.
  for (const [createdAt, id] of ['first', 'later'].entries()) {
    const run = { id, testPlanId: 'p', sessionId: 'page', status: 'passed', createdAt: createdAt + 1 };
    const stepResults = [{ stepIndex: 1, status: 'passed' }];
    chat.store.runs.set(id, { ...run, stepResults } as TestPlanV2Run);
  }
  const { turn, end, present } = await turnWith([explorer('Search')], chat);
  // Even when the turn follows a fix, an issue that no one has looked at again stays open.
  turn.isAfterFix = true;
  await present(allFine('Search'));
  await end();
  expect(findingsIn(chat)[0]!.data.verdict).toMatchObject(HELD);
});

test.each([
  ['something else is tested', explorer('Search'), 'conditional_ship'],
  [
    'it has passed in the chat',
    { ...savedPlan('Run: Wishlist', 'passed'), ...{ planId: 'p', startTime: 2 } },
    'ship',
  ],
])('a saved plan has failed on its own page, and %s: %s', async (_, child, headline) => {
  const chat = newCoordinator();
  const { plans, runs } = chat.store;
  plans.set('p', { id: 'p', title: 'Wishlist', steps: [] } as unknown as TestPlanRecord);
  // Failed at 1 with no issue stored, so it is the plan itself that holds the release back. In the
  // second row the chat's own run starts at 2, is the newer one and replaces that result.
  const run = { id: 'r', testPlanId: 'p', sessionId: 'page', status: 'failed', createdAt: 1 };
  runs.set('r', run as TestPlanV2Run);
  const { end, present } = await turnWith([child], chat);
  await present(allFine(child.label));
  await end();
  const { verdict, failing_plans } = findingsIn(chat)[0]!.data;
  const { recommendation, rationale } = verdict;
  expect(recommendation).toBe(headline);
  // The plan must be named exactly when it holds the card back.
  expect(rationale.includes('last run before this result: Wishlist.')).toBe(headline !== 'ship');
  // The card may be read after the plan has passed.
  expect(failing_plans).toEqual(
    headline === 'ship'
      ? undefined
      : {
          ids: ['p'],
          home: 'https://shop.test/',
          once_they_pass: expect.objectContaining({ recommendation: 'ship' }),
        },
  );
});

test.each([
  ['https://shop.test/', 'do_not_ship'],
  // "Also test the blog"
  ['https://blog.example/', 'ship'],
])(
  'the work began with a saved plan that found a blocker in the shop, and goes on at %s: %s',
  async (...at) => {
    const [initialUrl, headline] = at;
    const chat = newCoordinator({ config: { initialUrl } });
    // Pending, and tied to the run `r1` that passed all the same: a plan can pass and still report
    // a blocker met on the way.
    chat.store.issues.set(known.id, { ...known, status: 'pending', detectedInRunId: 'r1' });
    const { turn, end, present } = await turnWith([explorer('Search')], chat);
    const run = { id: 'r1', status: 'passed', startUrl: 'https://shop.test/' };
    // The request at 1 comes before the run that starts at 2, so the run belongs to the work that
    // this card sums up. That makes its find count as one of this work in the shop, while on the
    // blog it is only told of.
    turn.asked = [{ text: 'Run my plan', at: 1 }];
    turn.earlierRuns = [
      { ...savedPlan('Run: Wishlist', 'passed'), run, startTime: 2, endTime: 3 } as ChildState,
    ];
    await present(allFine('Search'));
    await end();
    const { recommendation, rationale } = findingsIn(chat)[0]!.data.verdict;
    expect(recommendation).toBe(headline);
    expect(rationale).toContain(known.title);
  },
);

// The time of a dismissal carries meaning beside the status: 1 stands for a decision by the user,
// which holds when the defect is met again, and 0 for one taken by an agent, which does not. A
// mended issue that is met after its `resolvedAt` counts as found anew.
test.each([
  ['the user has dismissed', { status: 'dismissed', dismissedAt: 1 }, 'ship'],
  // Its agent was wrong about that moment.
  ['an agent has taken back', { status: 'dismissed', dismissedAt: 0 }, 'do_not_ship'],
  ['was mended', { status: 'resolved', resolvedAt: 1 }, 'do_not_ship'],
] as const)('what %s is met again, in other words', async (_, fate, headline) => {
  const chat = newCoordinator();
  chat.store.issues.set(known.id, { ...known, ...fate });
  const { end, present } = await turnWith([explorer('Wishlist', { issues: [metAgain] })], chat);
  await present(allFine('Wishlist'));
  await end();
  const { recommendation, rationale } = findingsIn(chat)[0]!.data.verdict;
  expect(recommendation).toBe(headline);
  // Even what the user has dismissed is still told, and in the words of the agent that has just
  // met it.
  expect(rationale).toContain(metAgain.title);
});

test.each([
  ['After a reload the list is empty', 'ship'],
  ['The server answers 500', 'conditional_ship'],
])('whoever only tells of a dismissed defect says "%s"', async (says, headline) => {
  // It knows no more of the defect than it is told.
  const question = (prompt: string) => {
    if (!prompt.includes('"faults"')) return undefined;
    // Only the part after the heading is searched, because the sentence also stands in the agent's
    // summary earlier on. The first sentence is the description of `known`, so the fault is
    // matched to `I1` and ships; the second is not listed, so it counts as a new fault and gives
    // `conditional_ship`.
    const isKnown = prompt.split('Filed issues:')[1]!.includes(says);
    const fault = { ...faultIn(prompt, says), issues: isKnown ? 'I1' : '' };
    return callTool('return_answer', { faults: [fault], parts: [{ part: 'All', deeds: [1] }] });
  };
  const chat = newCoordinator({ question });
  chat.store.issues.set(known.id, { ...known, status: 'dismissed', dismissedAt: 1 });
  const { end, present } = await turnWith([explorer('Wishlist', { summary: `${says}.` })], chat);
  await present(allFine('Wishlist'));
  await end();
  expect(findingsIn(chat)[0]!.data.verdict.recommendation).toBe(headline);
});

// The dismissal is at 5. A question asked at 6 can ask for the defect again, and the judge decides
// whether it does. One asked at 4 came before the dismissal, so the third row ships although the
// judge would say `YES`.
test.each([
  ['Does the wishlist keep its products?', 6, 'YES', 'do_not_ship'],
  ['Test all lists', 6, 'NO', 'ship'],
  ['What was dismissed since', 4, 'YES', 'ship'],
])('a dismissed defect is met again, and the user wants: "%s"', async (text, at, answer, headline) => {
  const question = (prompt: string) => {
    if (prompt.includes('The dismissed defect:')) return say(answer);
    if (!prompt.includes('"faults"')) return undefined;
    const fault = { ...faultIn(prompt, 'No, they are lost'), issues: 'I1' };
    return callTool('return_answer', { faults: [fault], parts: [{ part: 'All', deeds: [1] }] });
  };
  const chat = newCoordinator({ question });
  chat.store.issues.set(known.id, { ...known, status: 'dismissed', dismissedAt: 5 });
  const { turn, end, present } = await turnWith([explorer('Lists', { summary: 'No, they are lost.' })], chat);
  turn.asked = [{ text, at }];
  await present(allFine('Lists'));
  await end();
  const { reported_issues, verdict } = findingsIn(chat)[0]!.data;
  expect(verdict).toMatchObject({
    recommendation: headline,
    rationale: expect.stringContaining(known.title),
  });
  // The dismissed issue returns to the card only where the user asked for it. Its title is in the
  // rationale in all three rows.
  expect(reported_issues).toMatchObject(headline === 'ship' ? [] : [{ id: known.id }]);
});

test.each(['dismissed', 'resolved'] as const)(
  'an endpoint fails for an empty cart, which is %s, and for all who pay by card',
  async status => {
    const [method, url] = ['POST', 'https://shop.test/api/orders'];
    // Both issues share this failed request as evidence. One failing endpoint is not enough to
    // make them one defect: if they were joined, the settled state of the empty cart would hide
    // that nobody can pay.
    const recentWrites = [{ method, url, status: 500, durationMs: 9 }];
    const action = { timestamp: 0, toolName: 'click_at', events: { recentWrites } };
    const evidence = { capturedAt: 0, actions: [action] };
    const chat = newCoordinator();
    const empty = { title: 'An empty cart ends in an error', description: 'The server answers 500.' };
    // The mend lies a second ahead, so it is later than the new meeting. Were the two taken for
    // one issue, the card would ship under either status.
    const settled = { status, resolvedAt: Date.now() + 1000, dismissedAt: 1 };
    chat.store.issues.set(known.id, { ...known, ...empty, ...settled, evidence });
    const pay = reportedIssue('Nobody can pay by card', {
      ...{ description: 'After "Pay" the server answers 500.', severity: 'high', evidence },
    });
    const { end, present } = await turnWith([explorer('Checkout', { issues: [pay] })], chat);
    await present(allFine('Checkout'));
    await end();
    expect(findingsIn(chat)[0]!.data.verdict.recommendation).toBe('do_not_ship');
  },
);

test.each([
  ['https://staging.shop.test/pay', 'do_not_ship'],
  ['https://www.shop.test/pay', 'ship'],
])('what is meant to be so at %s is met in the shop itself, filed or told: %s', async (url, headline) => {
  const title = 'Nobody can pay';
  for (const issues of [[reportedIssue(title, { severity: 'high', url: 'https://shop.test/pay' })], []]) {
    const question = (prompt: string) => {
      if (!prompt.includes('"faults"')) return undefined;
      const isKnown = prompt.split('Filed issues:')[1]!.includes(title);
      const fault = { ...faultIn(prompt, title), severity: 'high', issues: isKnown ? 'I1' : '' };
      return callTool('return_answer', { faults: [fault], parts: [{ part: 'All', deeds: [1] }] });
    };
    const chat = newCoordinator({ question });
    chat.store.issues.set('known', { ...known, title, url, status: 'dismissed', dismissedAt: 1 });
    const pay = explorer('Checkout', {
      issues,
      summary: `${title}.`,
      visitedUrls: ['https://shop.test/pay'],
    });
    const { end, present } = await turnWith([pay], chat);
    await present(allFine('Checkout'));
    await end();
    const { recommendation } = findingsIn(chat)[0]!.data.verdict;
    // What nobody has compared with the pages is half an alarm.
    expect(recommendation).toBe(issues.length === 0 && headline !== 'ship' ? 'conditional_ship' : headline);
  }
});

test.each([
  ['again since', 3, ['second']],
  ['by two agents before', 1, []],
])('what was mended before there was a card, and was met %s', async (_, capturedAt, onCard) => {
  // The time of the evidence decides, not the order of the agents. With the mend at 2, a sighting
  // at 3 is new and puts `second` on the card, while one at 1 is older than the mend and is
  // settled along with `first`.
  const met = (id: string, capturedAt: number) =>
    reportedIssue('Wrong total', { id, evidence: { capturedAt, actions: [] } });
  const { chat, end, present } = await turnWith([
    explorer('Cart', { issues: [met('first', 1)] }),
    explorer('Total', { issues: [met('second', capturedAt)] }),
  ]);
  const first = chat.store.issues.get('first')!;
  // Resolved after both agents are done and before `present`, so no card has shown the issue yet.
  chat.store.issues.set('first', { ...first, status: 'resolved', resolvedAt: 2 });
  await present(allFine('Cart', 'Total'));
  await end();
  const [card] = findingsIn(chat);
  expect(card?.data.reported_issues?.map(({ id }) => id)).toEqual(onCard);
});

test('whoever takes a dismissal back on one card finds the issue open on the next', async () => {
  const { chat, ...first } = await turnWith([explorer('Wishlist', { issues: [metAgain] })]);
  await first.present(allFine('Wishlist'));
  await first.end();
  // On the first card it stays dismissed.
  const card = chat.store.messages.findLast(({ actionName }) => actionName === 'present_checkpoint')!;
  // Leaves the old decision on the first card while the store is set back to pending. The next
  // card has to follow the store, so the issue is listed again and no decision is inherited.
  Object.assign(card.actionArgs!, { issueDecisions: { [metAgain.id]: 'dismissed' } });
  const issue = chat.store.issues.get(metAgain.id)!;
  chat.store.issues.set(metAgain.id, { ...issue, status: 'pending' });
  const { end, present } = await turnWith([explorer('Search')], chat);
  await present(allFine('Search'));
  await end();
  const { data, issueDecisions = {} } = findingsIn(chat).at(-1)!;
  expect(data.reported_issues).toMatchObject([{ id: metAgain.id }]);
  expect(issueDecisions).toEqual({});
});

test.each([
  ['Run: Search', 0],
  ['Run: Wishlist', 1],
])('of a defect whose page "%s" has passed, a judge is asked %i times', async (label, times) => {
  let asked = 0;
  const question = (prompt: string) => {
    if (!prompt.includes('known defect')) return undefined;
    asked += 1;
    return say('UNCLEAR');
  };
  const chat = newCoordinator({ question });
  const first = await turnWith([explorer('Wishlist', { issues: [{ ...metAgain, id: known.id }] })], chat);
  // Replaces the record made by the first turn with one that is old, foreign and not yet judged,
  // under the same id.
  chat.store.issues.set(known.id, { ...known, status: 'draft' });
  await first.present(allFine('Wishlist'));
  await first.end();
  const { end } = await turnWith([savedPlan(label, 'passed')], chat);
  const step = { id: 'step', sessionId: chat.session.id, role: 'system', timestamp: 1 } as const;
  // The step shows the agent on the issue's page in both rows, so only the label differs. A plan
  // run is taken as a witness when its names share a word with the issue (`isAbout`): `Wishlist`
  // does, `Search` does not, so the judge is not even asked.
  chat.store.messages.push({ ...step, url: known.url, childAgent: { id: 'child-1' } as never });
  await lookAgain(chat.runtime, chat.session);
  await end();
  expect(asked).toBe(times);
});

test.each([
  ['The total lacks the tax', 'cart', 'The invoice total lacks the tax', 'invoice'],
  ['The first hour cannot be booked', 'calendar', 'The last hour cannot be booked', 'calendar'],
  ['Save does nothing', 'profile', 'Save does nothing', 'billing'],
])('"%s" (%s) is mended, and "%s" (%s) still holds the release back', async (...defects) => {
  // Splits the row into two pairs of title and page. The index becomes part of the ids `found-0`
  // and `found-1` and matches the areas `Part 0` and `Part 1`.
  const found = [defects.slice(0, 2), defects.slice(2)].map(([title = '', page = ''], place) => {
    const actions = [{ timestamp: 0, toolName: 'click_at', url: `https://shop.test/${page}` }];
    const description = `What the ${page} shows is wrong after a click.`;
    const evidence = { capturedAt: 0, actions };
    return reportedIssue(title, { id: `found-${place}`, severity: 'high', description, evidence });
  });
  const agents = found.map((issue, place) => explorer(`Part ${place}`, { issues: [issue] }));
  const { chat, ...first } = await turnWith(agents);
  await first.present(allFine('Part 0', 'Part 1'));
  await first.end();
  // Only the first defect is mended. The rows make the second one look alike, by a similar title,
  // by the same page, or by the very same title on another page, and it must not be closed along
  // with the first.
  Object.assign(chat.store.issues.get('found-0')!, { status: 'resolved', resolvedAt: Date.now() + 1 });
  const { end, present } = await turnWith([explorer('Search')], chat);
  await present(allFine('Search'));
  await end();
  const { verdict, reported_issues } = findingsIn(chat).at(-1)!.data;
  expect(verdict.recommendation).toBe('conditional_ship');
  expect(reported_issues?.map(({ id }) => id)).toEqual(['found-1']);
});

test.each([
  ['that the user has deleted counts no more', true, 'ship'],
  ['of a store that cannot be read still counts', false, 'conditional_ship'],
])('an issue %s in its own chat', async (_, isReadable, headline) => {
  const { chat, ...first } = await turnWith([explorer('Wishlist', { issues: [metAgain] })]);
  await first.present(allFine('Wishlist'));
  await first.end();
  const { issuesRepo } = chat.runtime.baseDeps;
  // In one case the record itself is removed; in the other it stays and only `list` answers with
  // nothing. An empty answer must not be read as a deletion, or an unreadable store would clear a
  // blocker.
  if (isReadable) chat.store.issues.delete(metAgain.id);
  else vi.spyOn(issuesRepo, 'list').mockResolvedValue([]);
  const { end, present } = await turnWith([explorer('Search')], chat);
  await present(allFine('Search'));
  await end();
  const verdicts = findingsIn(chat).map(({ data }) => data.verdict.recommendation);
  expect(verdicts).toEqual(['do_not_ship', headline]);
});

test.each([
  ['https://staging.shop.test/search', 'do_not_ship'],
  ['https://shop.test/wishlist', 'conditional_ship'],
])('found on staging by the first part of the work, whose second part is done at %s: %s', async (...part) => {
  const [url, headline] = part;
  const chat = newCoordinator();
  const issues = [metAgain];
  for (const result of [
    { visitedUrls: ['https://staging.shop.test/wishlist'], issues },
    { visitedUrls: [url] },
  ]) {
    const { turn, end, present } = await turnWith([explorer('Wishlist', result)], chat);
    // Both turns carry the same request at the same time, which makes them two parts of one piece
    // of work. Going on at staging, the find there still gives `do_not_ship`; with the second part
    // on production it only holds the release back on condition.
    turn.asked = [{ text: 'Test the wishlist and the search', at: 1 }];
    await present(allFine('Wishlist'));
    await end();
  }
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual(['do_not_ship', headline]);
});

test.each(['dismissed', 'confirmed'] as const)(
  'a doubt that was %s in one chat is another one in the next',
  async status => {
    const looped = { status: 'blocked', blockKind: 'loop', summary: 'Went in circles.' } as const;
    const issues = new Map<string, IssueRecord>();
    const cards = [];
    for (const [chatId, area] of Object.entries({ one: 'Cart', two: 'Search' })) {
      const chat = newCoordinator();
      // Hands the judged doubt of the first chat to the second, as a shared project store would.
      for (const [id, issue] of issues) chat.store.issues.set(id, issue);
      const { end, present } = await turnWith([explorer(area, looped)], chat);
      // Gives each chat its own id before the card is made. If both doubts came out with one id,
      // the map would end with a single entry and the second card would take over the decision of
      // the first.
      Object.assign(chat.session, { id: chatId });
      await present(allFine(area));
      await end();
      const [card] = findingsIn(chat);
      cards.push(card!);
      const [{ id, title, description }] = card!.data.reported_issues as [ReportedIssue];
      issues.set(id, { ...known, id, title, description, status, reproSteps: ['Went in circles.'] });
    }
    expect(issues.size).toBe(2);
    expect(cards[1]).toMatchObject({ data: { verdict: { recommendation: 'inconclusive' } } });
    expect(cards[1]!.issueDecisions).toBeUndefined();
  },
);

test('issues that nobody can read speak against a release, and are no empty list', async () => {
  const issuesRepo: AgentDependencies['issuesRepo'] = {
    // Fails only for callers that insist on a real reading; the others get an empty list. Whoever
    // makes a card must therefore ask with `mustBeRead`, or a lost store looks like a project
    // without issues.
    list: (_, { mustBeRead } = {}) =>
      mustBeRead ? Promise.reject(new Error('The disk is gone')) : Promise.resolve([]),
    upsert: async () => {},
    change: async () => null,
    decide: async () => {},
  };
  const question = (prompt: string) =>
    prompt.includes('exactly one token') ? say('CONVERSATION ASKS_FOR_VERDICT') : undefined;
  const chat = newCoordinator({ deps: { issuesRepo }, question });
  const { end, present } = await turnWith([explorer('Search')], chat);
  await present(allFine('Search'));
  await end();
  const told = expect.stringContaining('What earlier tests have found could not be read.');
  expect(findingsIn(chat)[0]!.data.verdict).toMatchObject({
    recommendation: 'conditional_ship',
    rationale: told,
  });
  chat.script(say('Yes.'));
  await chat.runtime.sendMessage(chat.session, 'Can we ship?');
  // The scripted reply is a bare `Yes.`, and the message that reaches the user must carry the
  // warning nevertheless.
  expect(chat.store.messages.at(-1)?.text).toEqual(told);
});

test.each([
  ['here', 'chat:child-1', 1],
  ['in another chat', 'another:child-1', 0],
])(
  'an issue that is dismissed %s while agents work can be taken back on the card of its own chat',
  async (_, detectedInSessionId, listed) => {
    const { chat, end, present } = await turnWith([explorer('Wishlist', { issues: [metAgain] })]);
    const { issues } = chat.store;
    const [[id, issue] = []] = issues;
    const dismissed = { status: 'dismissed', dismissedAt: Date.now() } as const;
    // Dismissed after the agents are done and before the card is made. The prefix of the session
    // id tells whose issue it is: `chat:` is this conversation.
    issues.set(id!, { ...issue!, ...dismissed, detectedInSessionId });
    // The model speaks of what the user sees.
    expect(await present(allFine('Wishlist'))).toMatchObject({
      shown: { verdict: { recommendation: 'ship' }, issues: [] },
    });
    await end();
    const { data, issueDecisions } = findingsIn(chat)[0]!;
    expect(data.reported_issues).toHaveLength(listed);
    expect(issueDecisions).toEqual(listed ? { [id!]: 'dismissed' } : undefined);
    // The stored verdict leaves the decision out and keeps `do_not_ship`, with the dismissal
    // beside it in `issueDecisions`. What is shown applies both and ships, and taking the
    // dismissal back brings the stored verdict out again. An issue of another chat is not listed,
    // so here there is nothing to take back.
    expect(data.verdict.recommendation).toBe(listed ? 'do_not_ship' : 'ship');
  },
);
