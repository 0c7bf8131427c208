// What other chats of the project have found, and what the user has said of it there.
import type { IssueRecord, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { shownVerdict } from '../chat/shownVerdict.ts';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';
import { allFine, explorer, findingsIn, savedPlan, turnWith } from './card.fixture.ts';
import { lookAgain } from './resolving.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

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
  const chat = newCoordinator();
  for (const [index, more] of issues.entries()) {
    const issue = { ...known, id: `known-${index}`, ...more };
    chat.store.issues.set(issue.id, issue);
  }
  const { end, present } = await turnWith([explorer(area)], chat);
  await present(allFine(area));
  await end();
  return findingsIn(chat)[0]!.data;
}

const NAMED = expect.stringContaining(`not shown to be fixed: ${known.title}`);
const HELD = { recommendation: 'conditional_ship', rationale: NAMED };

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
  expect(data.reported_issues).toMatchObject(isHeld ? [{ id: 'known-0', carriedForward: true }] : []);
  expect(shownVerdict(data, () => true).recommendation).toBe('ship');
});

const metAgain = reportedIssue('The wishlist forgets products', {
  ...{ description: 'After a reload the list is empty.', repro_steps: ['Add a lamp', 'Reload'] },
  severity: 'high',
});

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
  expect(findingsIn(chat)[0]!.data.verdict.other_concerns ?? '').not.toContain('Still open');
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
    const now = Date.now() + 1;
    const judge = (at: number) =>
      chat.store.issues.set(known.id, { ...known, status, resolvedAt: at, dismissedAt: at });
    const verdicts: string[] = [];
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
    const place = { relatedTestPlanId: 'p', detectedInRunId: 'first', relatedStepIndex: 1 };
    chat.store.issues.set(known.id, { ...known, status: 'pending', ...place });
    const runOf = (id: string, outcome: typeof status, createdAt: number) => {
      const stepResults = [{ stepIndex: 1, status: outcome }];
      const record = { id, testPlanId: 'p', sessionId: 'page', status: outcome, createdAt, stepResults };
      chat.store.runs.set(id, record as TestPlanV2Run);
    };
    runOf('first', 'failed', 0);
    runOf('later', status, 5);
    const { turn, end, present } = await turnWith([explorer('Search')], chat);
    const earlier = { ...savedPlan('Run: Wishlist', here), planId: 'p', startTime: 2, endTime: 3 };
    turn.earlierRuns = [earlier as ChildState];
    await present(allFine('Search'));
    await end();
    const { recommendation, rationale } = findingsIn(chat)[0]!.data.verdict;
    expect(recommendation).toBe(headline);
    expect(rationale.includes('Saved plans failed')).toBe(status === 'failed');
    expect(chat.store.issues.get(known.id)?.status).toBe(status === 'passed' ? 'resolved' : 'pending');
  },
);

test('what a plan has failed for is gone when it passes, also when its agent has only told of it', async () => {
  const chat = newCoordinator({
    question(prompt, tool) {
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
  const run = { id: 'first', status: 'failed', summary: 'The total is off.' } as const;
  const failed = { ...savedPlan('Run: Wishlist', 'failed'), planId: 'p', run };
  const first = await turnWith([explorer('Search'), failed], chat);
  await first.present(allFine('Search'));
  await first.end();
  expect([...chat.store.issues.values()]).toMatchObject([{ title: 'The total is off', status: 'pending' }]);
  runOf('second', 'passed', Date.now() + 1);
  const next = await turnWith([explorer('Search')], chat);
  await next.present(allFine('Search'));
  await next.end();
  expect(findingsIn(chat).at(-1)?.data.verdict.recommendation).toBe('ship');
});

test.each([
  ['something else is tested', explorer('Search'), 'conditional_ship'],
  ['it has passed in the chat', { ...savedPlan('Run: Wishlist', 'passed'), planId: 'p' }, 'ship'],
])('a saved plan has failed on its own page, and %s: %s', async (_, child, headline) => {
  const chat = newCoordinator();
  const { plans, runs } = chat.store;
  plans.set('p', { id: 'p', title: 'Wishlist', steps: [] } as unknown as TestPlanRecord);
  const run = { id: 'r', testPlanId: 'p', sessionId: 'page', status: 'failed', createdAt: 1 };
  runs.set('r', run as TestPlanV2Run);
  const { end, present } = await turnWith([child], chat);
  await present(allFine(child.label));
  await end();
  const { recommendation, rationale } = findingsIn(chat)[0]!.data.verdict;
  expect(recommendation).toBe(headline);
  expect(rationale.includes('have not passed since: Wishlist.')).toBe(headline !== 'ship');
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
    chat.store.issues.set(known.id, { ...known, status: 'pending', detectedInRunId: 'r1' });
    const { turn, end, present } = await turnWith([explorer('Search')], chat);
    const run = { id: 'r1', status: 'passed', startUrl: 'https://shop.test/' };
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
  expect(rationale).toContain(metAgain.title);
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
  chat.store.issues.set(known.id, { ...known, status: 'draft' });
  await first.present(allFine('Wishlist'));
  await first.end();
  const { end } = await turnWith([savedPlan(label, 'passed')], chat);
  const step = { id: 'step', sessionId: chat.session.id, role: 'system', timestamp: 1 } as const;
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
      for (const [id, issue] of issues) chat.store.issues.set(id, issue);
      const { end, present } = await turnWith([explorer(area, looped)], chat);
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
