/*
 * Checks that the card shown to the user follows from what the agents brought back, and not from
 * what the model claims about it. A test fills a turn with ended children through turnWith, hands
 * the model's claims to present, and reads the resulting card from the chat's stored messages with
 * findingsIn. Tests that span several turns pass the same chat on, so messages and stored issues
 * carry over, and between turns they write fates such as confirmed or resolved straight into the
 * store or onto the earlier card. Where the model's own questions matter, a stub passed to
 * newCoordinator answers them.
 */
import { expect, test, vi } from 'vitest';
import type { FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { faultIn } from '../../evidence/claims/faultsInWords.fixture.ts';
import { pause } from '../../ground/abort.ts';
import { keepChildResult } from '../chat/unfinishedWork.ts';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { DEFERRED, NEEDS_CREDENTIALS } from '../scoping/leftOut.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';
import { allFine, type Ended, explorer, findingsIn, savedPlan, turnWith } from './card.fixture.ts';

// Nothing here restores the spy, so console.log stays silent for the whole file.
vi.spyOn(console, 'log').mockImplementation(() => {});

const typo = reportedIssue('Typo in the footer');
/**
 * Severity is what sets the two issues apart: against a claim that all is fine, this one makes the
 * card say do_not_ship, while the typo alone gives conditional_ship.
 */
const wrongTotal = reportedIssue('The total is wrong', { severity: 'high' });
/**
 * Same id, title and severity as wrongTotal, so the mark on the evidence alone accounts for the
 * milder verdict: conditional_ship, even where the model itself says do_not_ship.
 */
const unweighed = {
  ...wrongTotal,
  evidence: { capturedAt: 0, actions: [], isUnweighed: true as const },
};
/**
 * An agent that ends with neither a reported status nor an observation has tested nothing: its
 * area is expected as blocked, with the reason that it did not say what it had checked.
 */
const unseen = { reportedStatus: undefined, observationCount: 0 } as const;
const looped = { status: 'blocked', blockKind: 'loop', summary: 'Went in circles.' } as const;
const stopped = { status: 'interrupted', summary: 'Stopped by user' } as const;
const needsLogin = { reportedStatus: 'blocked', summary: 'A login is needed.' } as const;
/**
 * The wording of the check comes back on the card, in the reason 'The check "The order is listed"
 * did not pass.'
 */
const conflict = { check: 'The order is listed', toolName: 'wait_for_text', error: 'not found', at: 0 };
/**
 * This and lostModel describe the child's state, the third argument of explorer, while crashed is
 * a result and goes in as the second. Search gets crashed and timedOut together, and the reason
 * expected on the card is that of the state: 'Timed out after 600s'.
 */
const timedOut = { status: 'timed_out', error: 'Timed out after 600s' } as const;
const lostModel = { status: 'failed', error: 'The model does not answer' } as const;
const crashed = { status: 'error', summary: 'The model does not answer' } as const;

interface Case {
  children: Ended[];
  /** What the model presents. */
  claims?: unknown;
  /** Approved areas that nobody was sent to. */
  unsent?: Record<string, string>;
  /**
   * The verdict expected on the card, which often differs from the one in the claims.
   */
  verdict: FindingsVerdict['recommendation'];
  /**
   * From the name of an area to its status. A row that leaves an area out expects the card to
   * leave it out as well.
   */
  areas: Record<string, string>;
  /**
   * Each entry is written as 'area: reason' and the order counts. A row without this field expects
   * a card with no gaps.
   */
  notTested?: string[];
  /**
   * Titles in the order of the card, so a row can show that the severe issue moves ahead of a
   * small one that was found first. Left out, it means that no issue may be listed.
   */
  issues?: string[];
}

// Several rows differ from a neighbour in one point, and that point is the rule. A looped try
// followed by a good one gives ship; the same two in reverse give conditional_ship and the gap
// 'Cart: Not finished: Went in circles.' Two looped agents give inconclusive, but if one of them
// found a medium issue first, the card says conditional_ship and Cart is partial instead of
// blocked. When the model calls the one tested area 'Shopping basket', the card keeps the agent's
// label, Cart; an area 'Checkout' claimed beside Cart becomes a gap, as no agent was there.
test.each<[string, Case]>([
  [
    'a clean run',
    { children: [explorer('Cart')], claims: allFine('Cart'), verdict: 'ship', areas: { Cart: 'clean' } },
  ],
  [
    'one area that goes by two names',
    {
      children: [explorer('Cart'), explorer('Search')],
      claims: {
        ...allFine(),
        tested_areas: [
          { name: 'Cart', status: 'clean' },
          { name: 'Cart area', status: 'issues_found' },
          { name: 'Search', status: 'clean' },
        ],
      },
      verdict: 'ship',
      areas: { Cart: 'issues_found', Search: 'clean' },
    },
  ],
  [
    'four areas of which one was tested',
    {
      children: [
        explorer('Cart'),
        explorer('Search', { ...crashed, issues: [typo] }, timedOut),
        explorer('Login', crashed, lostModel),
        explorer('Orders', needsLogin),
      ],
      claims: allFine('Cart', 'Search', 'Login', 'Orders'),
      verdict: 'conditional_ship',
      areas: { Cart: 'clean', Search: 'partial', Login: 'blocked', Orders: 'blocked' },
      notTested: [
        'Search: Timed out after 600s',
        'Login: Not finished: The model does not answer',
        'Orders: Not finished: A login is needed.',
      ],
      issues: [typo.title],
    },
  ],
  [
    'a severe issue that the model passes over',
    {
      children: [explorer('Cart', { issues: [wrongTotal] }), explorer('Search')],
      claims: allFine('Cart', 'Search'),
      verdict: 'do_not_ship',
      areas: { Cart: 'issues_found', Search: 'clean' },
      issues: [wrongTotal.title],
    },
  ],
  [
    'a severe issue that nobody has compared with the pages, and that the model believes',
    {
      children: [explorer('Cart', { issues: [unweighed] })],
      claims: { ...allFine('Cart'), verdict: { recommendation: 'do_not_ship', rationale: 'It is broken.' } },
      verdict: 'conditional_ship',
      areas: { Cart: 'issues_found' },
      issues: [wrongTotal.title],
    },
  ],
  [
    'a small issue found before a severe one',
    {
      children: [explorer('Cart', { issues: [typo] }), explorer('Search', { issues: [wrongTotal] })],
      claims: allFine('Cart', 'Search'),
      verdict: 'do_not_ship',
      areas: { Cart: 'issues_found', Search: 'issues_found' },
      issues: [wrongTotal.title, typo.title],
    },
  ],
  [
    'an agent that has used nothing of the app',
    {
      children: [explorer('Cart'), explorer('Search', { deeds: undefined })],
      claims: allFine('Cart', 'Search'),
      verdict: 'conditional_ship',
      areas: { Cart: 'clean', Search: 'blocked' },
      notTested: ['Search: The agent did nothing in the app.'],
    },
  ],
  [
    'areas and issues that the model leaves out',
    {
      children: [explorer('Cart', { issues: [typo] }), explorer('Search')],
      claims: [],
      verdict: 'conditional_ship',
      areas: { Cart: 'issues_found', Search: 'clean' },
      issues: [typo.title],
    },
  ],
  [
    'an area that only the model has tested',
    {
      children: [explorer('Cart')],
      claims: JSON.stringify(allFine('Cart', 'Checkout')),
      verdict: 'conditional_ship',
      areas: { Cart: 'clean' },
      notTested: ['Checkout: No agent tested this area.'],
    },
  ],
  [
    "the model's own name for an area",
    {
      children: [explorer('Cart')],
      claims: allFine('Shopping basket'),
      verdict: 'ship',
      areas: { Cart: 'clean' },
    },
  ],
  [
    'one agent for two areas',
    {
      children: [
        explorer('Whole shop', {
          coverage: [
            { area: 'Cart', tested: ['Adds'] },
            { area: 'Search', tested: ['Finds'] },
          ],
        }),
      ],
      claims: allFine('Cart', 'Search'),
      verdict: 'ship',
      areas: { Cart: 'clean', Search: 'clean' },
    },
  ],
  [
    'approved areas without an agent',
    {
      children: [explorer('Cart')],
      claims: allFine('Cart', 'Orders'),
      unsent: { Orders: NEEDS_CREDENTIALS, Imprint: DEFERRED },
      verdict: 'conditional_ship',
      areas: { Cart: 'clean' },
      notTested: [`Orders: ${NEEDS_CREDENTIALS}`, `Imprint: ${DEFERRED}`],
    },
  ],
  [
    'less risky areas left for later',
    {
      children: [explorer('Cart')],
      claims: allFine('Cart'),
      unsent: { Imprint: DEFERRED },
      verdict: 'conditional_ship',
      areas: { Cart: 'clean' },
      notTested: [`Imprint: ${DEFERRED}`],
    },
  ],
  [
    'a second try that succeeds',
    {
      children: [explorer('Cart', looped), explorer('Cart')],
      claims: allFine('Cart'),
      verdict: 'ship',
      areas: { Cart: 'clean' },
    },
  ],
  [
    'a second try that fails',
    {
      children: [explorer('Cart'), explorer('Cart', looped)],
      claims: allFine('Cart'),
      verdict: 'conditional_ship',
      areas: { Cart: 'clean' },
      notTested: [`Cart: Not finished: ${looped.summary}`],
    },
  ],
  [
    'a saved plan that passed, and an agent that went in circles',
    {
      children: [savedPlan('Login', 'passed'), explorer('Cart', looped)],
      claims: allFine('Login', 'Cart'),
      verdict: 'conditional_ship',
      areas: { Login: 'clean', Cart: 'blocked' },
      notTested: [`Cart: Not finished: ${looped.summary}`],
      issues: ['Cart was not tested to its end'],
    },
  ],
  [
    'agents that went in circles',
    {
      children: [explorer('Cart', looped), explorer('Search', looped)],
      claims: allFine('Cart'),
      verdict: 'inconclusive',
      areas: { Cart: 'blocked', Search: 'blocked' },
      notTested: ['Cart: Not finished: Went in circles.', 'Search: Not finished: Went in circles.'],
      issues: ['Cart was not tested to its end', 'Search was not tested to its end'],
    },
  ],
  [
    'agents that went in circles, one of them after it had found something small',
    {
      children: [
        explorer('Cart', { ...looped, issues: [{ ...wrongTotal, severity: 'medium' }] }),
        explorer('Search', looped),
      ],
      claims: allFine('Cart'),
      verdict: 'conditional_ship',
      areas: { Cart: 'partial', Search: 'blocked' },
      notTested: ['Cart: Not finished: Went in circles.', 'Search: Not finished: Went in circles.'],
      issues: ['Search was not tested to its end', wrongTotal.title],
    },
  ],
  [
    'a task in place of one that the user stopped',
    {
      children: [explorer('Search', stopped, { isEarlier: true, status: 'interrupted' }), explorer('Cart')],
      claims: allFine('Cart'),
      verdict: 'ship',
      areas: { Cart: 'clean' },
    },
  ],
  [
    'an outside service that failed',
    {
      children: [explorer('Cart', { issues: [{ ...wrongTotal, category: 'environment' }] })],
      claims: allFine('Cart'),
      verdict: 'conditional_ship',
      areas: { Cart: 'issues_found' },
      issues: [wrongTotal.title],
    },
  ],
  [
    'agents that ended without looking',
    {
      children: [explorer('Cart', unseen), explorer('Search', unseen)],
      claims: allFine('Cart', 'Search'),
      verdict: 'inconclusive',
      areas: { Cart: 'blocked', Search: 'blocked' },
      notTested: [
        'Cart: The agent did not say what it had checked.',
        'Search: The agent did not say what it had checked.',
      ],
    },
  ],
  [
    'work called done against a failed check',
    {
      children: [explorer('Orders', { verificationConflict: conflict })],
      claims: allFine('Orders'),
      verdict: 'do_not_ship',
      areas: { Orders: 'partial' },
      notTested: ['Orders: The check "The order is listed" did not pass.'],
      issues: ['A check of Orders failed, and nobody has cleared that up'],
    },
  ],
  [
    'saved plans, one of which failed',
    {
      children: [savedPlan('Login', 'passed'), savedPlan('Payment', 'failed')],
      claims: allFine('Login', 'Payment'),
      verdict: 'conditional_ship',
      areas: { Login: 'clean', Payment: 'issues_found' },
    },
  ],
  [
    'a verdict that is none',
    {
      children: [explorer('Cart'), explorer('Search')],
      claims: { tested_areas: ['Cart', 'Search'], verdict: { recommendation: 'all green!' } },
      verdict: 'ship',
      areas: { Cart: 'clean', Search: 'clean' },
    },
  ],
  [
    'findings that are written as text',
    {
      children: [explorer('Cart')],
      claims: {
        tested_areas: JSON.stringify([{ name: 'Cart', status: 'issues_found' }]),
        verdict: 'Conditional ship',
        suggestions: 'Test it on a phone',
      },
      verdict: 'conditional_ship',
      areas: { Cart: 'issues_found' },
    },
  ],
  [
    'a warning that only the model sees a reason for',
    {
      children: [explorer('Cart')],
      claims: { ...allFine('Cart'), verdict: { recommendation: 'conditional_ship', rationale: 'Careful.' } },
      verdict: 'conditional_ship',
      areas: { Cart: 'clean' },
    },
  ],
  [
    'discovery and one test',
    {
      children: [
        explorer('Discovery', { ...looped }, { intent: { area: { isDiscovery: true } } as never }),
        explorer('Cart'),
      ],
      claims: allFine('Cart'),
      verdict: 'ship',
      areas: { Cart: 'clean' },
    },
  ],
])(
  'the card after %s',
  async (_, { children, claims, unsent = {}, verdict, areas, notTested = [], issues = [] }) => {
    const { chat, turn, end, present } = await turnWith(children);
    // Has to happen before the card is presented: these reasons, such as DEFERRED, are expected
    // word for word among the gaps, even though no child exists for the area.
    for (const [area, reason] of Object.entries(unsent)) turn.untestedAreas.set(area, reason);
    const answer = await present(claims);
    // One call must leave exactly one card, so whatever follows the first has to be an empty list.
    const [card, ...more] = findingsIn(chat);
    expect(more).toEqual([]);
    const { data } = card!;
    // The model is told the verdict of the card and not its own claim back, which is how it learns
    // that the two differ.
    expect(answer).toMatchObject({ status: 'awaiting_curation', shown: { verdict: data.verdict } });
    expect(data.verdict.recommendation).toBe(verdict);
    // The wording is left open here; it is enough that the rationale holds at least one word
    // character, also in rows whose claims give no reason.
    expect(data.verdict.rationale).toMatch(/\w/);
    // Turning the list into an object drops its order, and of two areas with one name the last
    // would win, so this compares names and statuses but not places.
    expect(Object.fromEntries(data.tested_areas.map(area => [area.name, area.status]))).toEqual(areas);
    expect(data.verdict.not_tested.map(({ area, reason }) => `${area}: ${reason}`)).toEqual(notTested);
    expect(data.reported_issues?.map(({ title }) => title)).toEqual(issues);
    await end();
    // An empty list matches only an empty list here: once a card has told of the results, none may
    // stay behind as unfinished work for a later turn.
    expect(chat.session.unfinishedWork).toMatchObject({ children: [] });
  },
);

test('findings of tests that nobody made are sent back, and shown for what they are when the model insists', async () => {
  // No children at all, so whatever the model says of Cart has no agent behind it.
  const { chat, end, present } = await turnWith([]);
  // The first attempt is refused and must leave no card. The second, with the same claims, gets
  // through, but as inconclusive, with no tested area and with Cart moved to the gaps.
  expect(await present(allFine('Cart'))).toMatchObject({ status: 'error' });
  expect(findingsIn(chat)).toEqual([]);
  await present(allFine('Cart'));
  expect(findingsIn(chat)).toMatchObject([
    {
      data: { tested_areas: [], verdict: { recommendation: 'inconclusive', not_tested: [{ area: 'Cart' }] } },
    },
  ]);
  await end();
});

test('findings wait for agents that are still at work, and what was said before counts for nothing', async () => {
  // The second child overrides the defaults of turnWith: it is still running, and its endTime is
  // cleared, as the default of 2 would say that it had ended.
  const { chat, turn, end, present } = await turnWith([
    explorer('Cart'),
    { label: 'Search', status: 'running', endTime: undefined },
  ]);
  // Stands for the work of Search. The test decides when it ends, so it can look at the
  // presentation while that is still waiting.
  const work = Promise.withResolvers<void>();
  void turn.childWork.track(work.promise);
  const presented = present({ verdict: { recommendation: 'do_not_ship', rationale: 'I fear the worst.' } });
  // An answer from present would win the race and be defined. Undefined means that the 100 ms ran
  // out first, so the findings were still being held back.
  expect(await Promise.race([presented, pause(100)])).toBeUndefined();
  // Search must be finished before the work is resolved, because the waiting presentation goes on
  // from there and reads the child. The last argument wins over what explorer sets, so status and
  // endTime are certain.
  Object.assign(turn.childStates.get('child-2')!, explorer('Search'), { status: 'completed', endTime: 3 });
  work.resolve();
  await presented;
  // The model said do_not_ship while Search was running. Both agents then came back without a
  // problem, so the verdict is ship and the early fear has no effect.
  expect(findingsIn(chat)).toMatchObject([
    { data: { tested_areas: [{ name: 'Cart' }, { name: 'Search' }], verdict: { recommendation: 'ship' } } },
  ]);
  await end();
});

test('a fault or a gap that an agent tells of in words alone stands in the way of a release', async () => {
  // The fault stands in the summary alone, as no issue is filed, and both gaps stand in the
  // coverage of an area that the model goes on to call clean.
  const summary = 'The cart works. The discount code SAVE10 is not applied.';
  const coverage = [{ area: 'Cart', tested: ['Adds'], notTested: ['Dark mode', 'Gift wrapping'] }];
  const chat = newCoordinator({
    // Answers as the model that reads the reports. The deeds of Cart come as the text '[1]' and
    // still count, while 99 points to nothing, so Gift wrapping ends up untested.
    question: (prompt, tool = '') =>
      callTool(tool, {
        parts: [
          { part: 'Cart', takes: 'To add things', deeds: '[1]' },
          // Nothing of that number was recorded.
          { part: 'Gift wrapping', takes: 'To choose a paper', deeds: [99] },
        ],
        faults: [faultIn(prompt, 'SAVE10')],
      }),
  });
  const { end, present } = await turnWith([explorer('Cart', { summary, coverage })], chat);
  await present(allFine('Cart'));
  const { verdict, tested_areas } = findingsIn(chat)[0]!.data;
  // Fault and gap both reach the rationale, in that order. Dark mode does not become a gap of the
  // verdict, since the stub does not name it among the parts of the request.
  expect(verdict).toMatchObject({
    recommendation: 'conditional_ship',
    rationale: expect.stringMatching(/SAVE10 is not applied.*not tested: Gift wrapping\./),
    not_tested: [{ area: 'Gift wrapping' }],
  });
  // The agent's own list of what it left out is kept whole, so Dark mode can still be read beside
  // the area.
  expect(tested_areas[0]?.coverage_not_tested).toEqual(['Dark mode', 'Gift wrapping']);
  await end();
});

test('nobody has compared the work with the request who names no part of it', async () => {
  // The reply is well formed but its list of parts is empty. Without a part there is nothing to
  // hold the agent's deeds against, so a clean run counts as inconclusive instead of ship.
  const question = (_: string, tool = '') => callTool(tool, { faults: [], parts: [] });
  const { chat, end, present } = await turnWith([explorer('Cart')], newCoordinator({ question }));
  await present(allFine('Cart'));
  expect(findingsIn(chat)[0]!.data.verdict.recommendation).toBe('inconclusive');
  await end();
});

test('a fault that an agent tells of in words alone is filed for it, and stays known after other work', async () => {
  const fault = 'The discount code SAVE10 is not applied';
  // Finds the fault in the text of the prompt, and names Cart as the one part, covered by deed 1,
  // so that no gap affects the card.
  const question = (prompt: string, tool = '') =>
    callTool(tool, { faults: [faultIn(prompt, 'SAVE10')], parts: [{ part: 'Cart', takes: '', deeds: [1] }] });
  // Keeps the id of typo and changes the title, so the agent files one small issue of its own
  // beside the fault that it merely mentions.
  const small = { ...typo, title: 'Typo in the cart' };
  const summary = `The cart works. ${fault}.`;
  // The configured width is 1440, but the agent moves to a view of 390x844. The issue that is
  // filed on its behalf has to carry the layout it worked in, which is mobile.
  const { chat, end, present } = await turnWith(
    [explorer('Cart', { issues: [small], summary, moves: ['change the view to 390x844'] })],
    newCoordinator({ question, config: { screenWidth: 1440 } }),
  );
  await present(allFine('Cart'));
  await end();
  // Looked up by title, because its id is made on the way and the test does not know it.
  const filed = [...chat.store.issues.values()].find(({ title }) => title === fault);
  expect(filed?.evidence).toMatchObject({ isUnweighed: true, layout: 'mobile' });
  const titlesIn = (place: number) =>
    findingsIn(chat)
      .at(place)
      ?.data.reported_issues?.map(({ title }) => title);
  // Both are on the first card, the agent's own issue ahead of the one taken from its words, and
  // Cart is issues_found although the model called it clean.
  expect(titlesIn(0)).toEqual([small.title, fault]);
  expect(findingsIn(chat)[0]?.data.tested_areas).toMatchObject([{ name: 'Cart', status: 'issues_found' }]);
  // Its agent tells of it again, and there is still one.
  const next = await turnWith([explorer('Cart', { summary })], chat);
  await next.present(allFine('Cart'));
  // Other issues may be on the second card too, so the filter looks at this title alone. One hit
  // means that the repeated fault was matched with the filed one.
  expect(titlesIn(1)?.filter(title => title === fault)).toEqual([fault]);
  // Two records after two turns: the second mention has filed nothing new. Sorting makes the
  // result independent of the order of the store.
  expect([...chat.store.issues.values()].map(({ title }) => title).sort()).toEqual([fault, small.title]);
  await next.end();
});

test('where the lead agent gives no reason, the card tells what each agent says of its area', async () => {
  const { chat, end, present } = await turnWith([
    explorer('Cart', { summary: 'Adds up to 6.' }),
    explorer('Search', { summary: 'Finds mugs.' }),
  ]);
  // An empty verdict has neither a recommendation nor a reason. The card works out ship from the
  // two clean agents and builds the rationale from their summaries, each led by its label.
  await present({ tested_areas: [], verdict: {} });
  expect(findingsIn(chat)[0]!.data.verdict).toMatchObject({
    recommendation: 'ship',
    rationale: 'Cart: Adds up to 6. Search: Finds mugs.',
  });
  await end();
});

test('agents that got stuck clear no app: it may have crashed beneath them', async () => {
  const { chat, end, present } = await turnWith([explorer('Payment', looped)]);
  await present(allFine('Payment'));
  // Compared in full, so it also shows that the agent's own summary, 'Went in circles.', is passed
  // on to the user and that the model's 'All fine.' is not.
  expect(findingsIn(chat)[0]?.data.verdict.rationale).toBe(
    'The agents got stuck before they could test anything to its end. Not finished: Went in circles.',
  );
  await end();
});

test('the few clicks of an agent that was stopped early are no plan to save', async () => {
  const clicks = [{ type: 'action' as const, text: 'Open the cart' }];
  const check = { type: 'verify' as const, text: 'The total is shown' };
  // Both agents were interrupted and both have a draft. The difference is the verify step at the
  // end of the second: a plan has to check something to be worth saving.
  const { chat, end, present } = await turnWith([
    explorer('Cart', { ...stopped, draftTestCase: { steps: clicks } }, { status: 'interrupted' }),
    explorer(
      'Search',
      { ...stopped, draftTestCase: { steps: [...clicks, check] } },
      { status: 'interrupted' },
    ),
  ]);
  await present(allFine('Cart', 'Search'));
  // An area without draft_steps counts as 0, so a dropped draft and an empty one look the same
  // here. Cart loses its single click; Search keeps the click and the check.
  const drafts = findingsIn(chat)[0]!.data.tested_areas.map(({ draft_steps = [] }) => draft_steps.length);
  expect(drafts).toEqual([0, 2]);
  await end();
});

test('an issue that the user dismisses while agents are at work does not come back', async () => {
  const { chat, end, present } = await turnWith([explorer('Cart', { issues: [wrongTotal] })]);
  // turnWith has already filed the issue, so this replaces the record after the agent found it and
  // before the card is made. The card must go by the later state: the issue is severe, yet it is
  // gone and the verdict is ship.
  chat.store.issues.set(wrongTotal.id, { ...wrongTotal, status: 'dismissed' } as never);
  await present(allFine('Cart'));
  expect(findingsIn(chat)).toMatchObject([
    { data: { reported_issues: [], verdict: { recommendation: 'ship' } } },
  ]);
  await end();
});

test('a saved plan that passed and filed an issue on its way leaves no clean area', async () => {
  const { chat, end, present } = await turnWith([savedPlan('Login', 'passed'), savedPlan('Cart', 'passed')]);
  // detectedInRunId is the link: savedPlan('Login') has the run id 'run-Login'. A passed plan has
  // no issues in its own state, so the card has to find this one in the store.
  const filed = { ...typo, status: 'draft', detectedInRunId: 'run-Login', reproSteps: [] };
  chat.store.issues.set(typo.id, filed as never);
  await present(allFine('Login', 'Cart'));
  // Login is issues_found although its run passed. Cart passed as well and stays clean, so the
  // issue is laid to the run that filed it and not to both.
  expect(findingsIn(chat)[0]?.data).toMatchObject({
    reported_issues: [{ id: typo.id }],
    tested_areas: [{ status: 'issues_found' }, { status: 'clean' }],
  });
  await end();
});

test('an issue that the user has confirmed in another chat needs no second judgement', async () => {
  const { chat, end, present } = await turnWith([explorer('Cart', { issues: [wrongTotal] })]);
  // The stored record holds just the id and the status, so title and severity have to come from
  // what the agent reports in this chat.
  chat.store.issues.set(wrongTotal.id, { id: wrongTotal.id, status: 'confirmed' } as never);
  await present(allFine('Cart'));
  // The decision is already set on the new card, so the user is not asked again, and a confirmed
  // severe issue still gives do_not_ship.
  expect(findingsIn(chat)).toMatchObject([
    {
      issueDecisions: { [wrongTotal.id]: 'confirmed' },
      data: { verdict: { recommendation: 'do_not_ship' } },
    },
  ]);
  await end();
});

test('a confirmed issue that is found again stays confirmed, and a plan keeps its own title', async () => {
  const draftTestCase = {
    title: 'Total of two products',
    steps: [{ type: 'verify' as const, text: 'It is 6' }],
  };
  const first = await turnWith([explorer('Cart', { issues: [wrongTotal] })]);
  await first.present(allFine('Cart'));
  await first.end();
  const { chat } = first;
  // The user's confirmation reaches the store after the first card was made, so the second turn
  // has to look it up there.
  chat.store.issues.get(wrongTotal.id)!.status = 'confirmed';

  // The same defect under a new id, as a second agent would report it. Matching by id alone would
  // list it as unknown and lose the confirmation.
  const again = { ...wrongTotal, id: 'another' };
  const next = await turnWith([explorer('Cart', { issues: [again], draftTestCase })], chat);
  await next.present(allFine('Cart'));
  await next.end();
  // The card shows the id of the first report and not 'another', with the decision taken over. The
  // draft keeps the title from its test case instead of taking the area's name.
  expect(findingsIn(chat).at(-1)).toMatchObject({
    issueDecisions: { [wrongTotal.id]: 'confirmed' },
    data: {
      reported_issues: [{ id: wrongTotal.id }],
      tested_areas: [{ name: 'Cart', draft_title: 'Total of two products' }],
    },
  });
});

test('a defect that was marked as resolved and is still there comes back as a new one', async () => {
  const { chat, ...first } = await turnWith([explorer('Cart', { issues: [wrongTotal] })]);
  await first.present(allFine('Cart'));
  await first.end();
  const shown = chat.store.messages.find(({ actionArgs }) => actionArgs?.type === 'findings');
  // Card and store now disagree: the old card still says confirmed, while the store says resolved.
  // The state of the store has to count, or the new find would be merged into an issue that is
  // closed.
  shown!.actionArgs!.issueDecisions = { [wrongTotal.id]: 'confirmed' };
  chat.store.issues.set(wrongTotal.id, { id: wrongTotal.id, status: 'resolved' } as never);

  const next = await turnWith([explorer('Cart', { issues: [{ ...wrongTotal, id: 'another' }] })], chat);
  await next.present(allFine('Cart'));
  await next.end();
  // Here the new id stays, unlike with a confirmed issue that is found again, and the defect
  // weighs in full: do_not_ship.
  expect(findingsIn(chat).at(-1)?.data).toMatchObject({
    reported_issues: [{ id: 'another' }],
    verdict: { recommendation: 'do_not_ship' },
  });
});

test('a control that breaks again after it was mended is no old story', async () => {
  const malfunction = { control: 'Pay button', expectedOutcome: 'An order', observedOutcome: 'Nothing' };
  // Makes a new child for each round, so the three turns report the same fault without sharing one
  // object.
  const broken = () => [explorer('Cart', { observedControlMalfunctions: [malfunction] })];
  const chat = newCoordinator();
  const ids = new Set<string>();
  for (let time = 0; time < 3; time += 1) {
    const { end, present } = await turnWith(broken(), chat);
    await present(allFine('Cart'));
    await end();
    const { reported_issues = [], verdict } = findingsIn(chat).at(-1)!.data;
    expect(verdict.recommendation).toBe('conditional_ship');
    const { id } = reported_issues[0]!;
    ids.add(id);
    // Other chats know of it, too.
    expect(chat.store.issues.get(id)?.status).toBe('pending');
    // Marks the issue as mended before the next round, which then breaks the same control again.
    // The time differs per round, so the resolutions can be told apart.
    chat.store.issues.set(id, { id, status: 'resolved', resolvedAt: time } as never);
  }
  // Three rounds, three ids: a break after a resolution is filed anew. If the id were built from
  // the control alone, the set would hold one entry.
  expect(ids.size).toBe(3);
});

test.each(['dismissed', 'resolved'])('a doubt that was %s says nothing about the next run', async fate => {
  const verificationConflict = { ...conflict, source: 'completion_ungrounded' as const };
  const chat = newCoordinator();
  // The second round is the one that matters: the same doubt comes up again after the first was
  // given its fate.
  for (const time of [1, 2]) {
    const { end, present, turn } = await turnWith([], chat);
    // Added by hand instead of through turnWith, so that id and endTime follow the round: child-1
    // ended at 1 and child-2 at 2.
    const child = { ...explorer('Orders', { verificationConflict }), id: `child-${time}`, endTime: time };
    turn.childStates.set(child.id, child as ChildState);
    await present(allFine('Orders'));
    await end();
    const { reported_issues } = findingsIn(chat).at(-1)!.data;
    // Must hold in both rounds. A doubt is about one run, so dismissing or resolving the one from
    // child-1 may not hide the one from child-2.
    expect(reported_issues).toMatchObject([{ risk_path: 'completion_ungrounded' }]);
    const issue = reported_issues![0]!;
    chat.store.issues.set(issue.id, { id: issue.id, status: fate } as never);
  }
});

test('a site that lets no agent in gets a card of its own', async () => {
  const gated = {
    status: 'blocked',
    blockKind: 'captcha',
    summary: 'shop.test is gated by a CAPTCHA',
  } as const;
  // Both agents met the same gate, so there is nothing to report on the app.
  const { chat, end, present } = await turnWith([explorer('Cart', gated), explorer('Search', gated)]);
  // The tool answers agent_blocked instead of awaiting_curation, and the one message left in the
  // chat is the card about the block, with no findings beside it.
  expect(await present(allFine('Cart'))).toEqual({ status: 'agent_blocked' });
  expect(findingsIn(chat)).toEqual([]);
  expect(chat.store.messages.map(({ actionName }) => actionName)).toEqual(['exploration_blocked']);
  await end();
});

test.each<
  [
    string,
    Partial<typeof wrongTotal>,
    'open' | 'seen again' | 'dismissed' | 'resolved',
    FindingsVerdict['recommendation'],
  ]
>([
  ['a severe issue', {}, 'open', 'conditional_ship'],
  ['an issue that an agent told of again, without filing it', {}, 'seen again', 'do_not_ship'],
  ['a small issue', { severity: 'low' }, 'open', 'ship'],
  ['a dismissed issue', {}, 'dismissed', 'ship'],
  ['an issue that a re-test did not find', {}, 'resolved', 'ship'],
])('%s of an earlier card in a clean run', async (_, more, fate, verdict) => {
  const issue = { ...wrongTotal, title: 'The cart adds up wrongly', ...more };
  // Gives a verdict on a prompt about a known defect, as resolve_issue may ask whether it is still
  // there; for other prompts it returns undefined.
  const question = (prompt: string) => (prompt.includes('known defect') ? say('NOT_MET') : undefined);
  const { chat, end, present } = await turnWith(
    [explorer('Cart', { issues: [issue] })],
    newCoordinator({ question }),
  );
  await present(allFine('Cart'));
  await end();
  const shown = chat.store.messages.find(({ actionArgs }) => actionArgs?.type === 'findings');
  // The dismissal is set on the card alone. The store still gets the status draft below, so the
  // decision on the card has to be enough to keep the issue out.
  if (fate === 'dismissed') shown!.actionArgs!.issueDecisions = { [issue.id]: 'dismissed' };
  // Carries neither severity nor url, and is the same for all fates. What tells a severe issue
  // from a small one is therefore not in this record.
  chat.store.issues.set(issue.id, { id: issue.id, title: issue.title, status: 'draft' } as never);

  const next = await turnWith([explorer('Cart')], chat);
  // Done within the second turn and before its card, which then has to leave the issue out.
  if (fate === 'resolved') await chat.answerTo('resolve_issue', { issue_id: issue.id });
  const heldBack = { recommendation: 'do_not_ship', rationale: 'As before.' };
  const isOpen = fate === 'open' || fate === 'seen again';
  const status = fate === 'seen again' ? 'issues_found' : 'clean';
  const tested_areas = [{ name: 'Cart', status }];
  // For 'seen again' the model itself marks Cart as issues_found and holds the release back,
  // though the agent files nothing. That claim fits an open severe issue, so do_not_ship stands,
  // where a claim that all is fine would end at conditional_ship.
  await next.present(fate === 'seen again' ? { tested_areas, verdict: heldBack } : allFine('Cart'));
  const { data } = findingsIn(chat).at(-1)!;
  // The small issue is open as well, so it is listed, yet its verdict is ship: being carried along
  // is not enough to hold a release back.
  expect(data.reported_issues).toHaveLength(isOpen ? 1 : 0);
  expect(data.verdict.recommendation).toBe(verdict);
  await next.end();
});

test('a warning of something untested stands, also beside an old issue', async () => {
  const { chat, end, present } = await turnWith([explorer('Cart', { issues: [typo] })]);
  await present(allFine('Cart'));
  await end();
  const next = await turnWith([explorer('Footer')], chat);
  const not_tested = [{ area: 'Payment', reason: 'The confirmation never came' }];
  const verdict = { recommendation: 'do_not_ship', rationale: 'Nobody can pay.', not_tested };
  // The model gives its own reason for do_not_ship, a gap named Payment that no agent reported.
  // The old typo would be too small to explain such a verdict.
  await next.present({ tested_areas: [{ name: 'Footer', status: 'partial' }], verdict });
  // The whole verdict must come through, gap included. If the card put the warning down to the old
  // issue, it would be softened.
  expect(findingsIn(chat).at(-1)?.data).toMatchObject({
    reported_issues: [{ carriedForward: true }],
    verdict,
  });
  await next.end();
});

test('a clean area is no all-clear while a blocker of an earlier card is open', async () => {
  const { chat, end, present } = await turnWith([explorer('Cart', { issues: [wrongTotal] })]);
  await present(allFine('Cart'));
  await end();
  // The second turn tests another area, so nothing in it confirms or clears the wrong total.
  const next = await turnWith([explorer('Newsletter')], chat);
  await next.present(allFine('Newsletter'));
  const { reported_issues, verdict } = findingsIn(chat).at(-1)!.data;
  expect(reported_issues).toMatchObject([{ title: wrongTotal.title, carriedForward: true }]);
  // Not do_not_ship, as in the turn that found the issue, but no ship either. The rationale has to
  // name the blocker, since the one area tested is clean.
  expect(verdict).toMatchObject({
    recommendation: 'conditional_ship',
    rationale: expect.stringContaining(wrongTotal.title),
  });
  await next.end();
});

test('a stop on the way to the card leaves no card, and everything for the next one', async () => {
  const chat = newCoordinator({
    atMoment(name) {
      // The stop comes while the stored issues are being read, in the middle of making the card.
      // It is not awaited, so the read goes on and the stop is noticed afterwards.
      if (name === 'issues.list') void chat.runtime.stop('user_stopped');
    },
  });
  const { end, present, turn } = await turnWith([], chat);
  const child = {
    ...explorer('Cart'),
    type: 'explorer',
    status: 'completed',
    background: false,
    startTime: 1,
    endTime: 2,
  };
  turn.childStates.set('child-1', child as ChildState);
  // Puts the result among the unfinished work before the card is tried, so the test can tell
  // whether a failed card takes it away.
  await keepChildResult(chat.runtime, child as ChildState);
  // A stop ends the presentation with an error and not with a partial card.
  await expect(present(allFine('Cart'))).rejects.toThrow();
  await end();
  expect(findingsIn(chat)).toEqual([]);
  // Compare the table of cards above, where a finished card empties this list. Here Cart has not
  // been reported to the user and must still be there for the next turn.
  expect(chat.session.unfinishedWork).toMatchObject({ children: [{ label: 'Cart' }] });
});

test.each([
  ['{}', {}],
  ['nothing', undefined],
])('when the reader of reports answers %s, nobody knows whether they tell of a fault', async (_, words) => {
  // An empty object goes back as a proper tool call that lacks its fields, and undefined as plain
  // empty text without a call. Neither says that there are no faults.
  const question = (_prompt: string, tool = '') => (words ? callTool(tool, words) : say(''));
  const { chat, end, present } = await turnWith([explorer('Cart')], newCoordinator({ question }));
  await present(allFine('Cart'));
  // The agent's run was clean, so the missing answer alone turns ship into inconclusive, and the
  // rationale has to say so.
  expect(findingsIn(chat)[0]?.data.verdict).toMatchObject({
    recommendation: 'inconclusive',
    rationale: expect.stringContaining('gave no answer'),
  });
  await end();
});

test('a mere look at the pages is no test', async () => {
  // The same mark as in the row with discovery and one test. There Cart had an agent of its own;
  // here the discovery is the one child of the turn.
  const isDiscovery = { intent: { area: { isDiscovery: true } } as never };
  const discoveredAreas = [
    { name: 'Cart', url: '/cart', description: '', interactive: [], requires_auth: false },
  ];
  const { chat, end, present } = await turnWith([explorer('Discovery', { discoveredAreas }, isDiscovery)]);
  // Discovery did list the page of Cart, but finding a page is not testing it, so the claim is
  // refused as if no agent had been sent.
  expect(await present(allFine('Cart'))).toMatchObject({ status: 'error' });
  expect(findingsIn(chat)).toEqual([]);
  // Nor when the model insists.
  await present(allFine('Cart'));
  // Insisting brings up a card, but Cart is among the gaps and not among the tested areas.
  expect(findingsIn(chat)[0]?.data.verdict).toMatchObject({
    recommendation: 'inconclusive',
    not_tested: [{ area: 'Cart' }],
  });
  await end();
});

/** Whoever compares the reports with what was left over finds these areas in them. */
const finding = (...areas: string[]) =>
  newCoordinator({
    // 'The shop' is named in each answer and covered by deed 1, so the request itself counts as
    // tested. Whether a leftover area is cleared then depends on the areas passed in.
    question: (_, tool = '') =>
      callTool(tool, {
        faults: [],
        parts: ['The shop', ...areas].map(part => ({ part, takes: 'To open it', deeds: [1] })),
      }),
  });

// The label of the new agent does not decide, but whether the comparison finds the old area in its
// work. 'Order as guest' covers Checkout and leaves nothing open; 'Search' does not, so Checkout
// is a gap and the verdict conditional_ship.
test.each([
  ['interrupted', 'Order as guest', ['Checkout'], 'ship', []],
  ['interrupted', 'Search', [], 'conditional_ship', ['Checkout']],
  // It could not reach the app, and the user has started that since.
  ['failed', 'Order as guest', ['Checkout'], 'ship', []],
] as const)(
  'an agent was %s before "as a guest", and then came "%s"',
  async (status, label, found, headline, left) => {
    // The times put the events in order: the request at 1, the first agent at 2, the user's
    // addition at 3, the new agent at 4. The old agent thus belongs to the request before the
    // addition.
    const wasStopped = { isEarlier: true, status, startTime: 2 } as const;
    const { chat, turn, present } = await turnWith(
      [explorer('Checkout', stopped, wasStopped), explorer(label, {}, { startTime: 4 })],
      finding(...found),
    );
    // Both messages are needed: the second adds to the first instead of replacing it, so the
    // checkout is still wanted unless the new work covers it.
    turn.asked = [
      { text: 'Test the checkout', at: 1 },
      { text: 'as a guest', at: 3 },
    ];
    await present(allFine(label));
    const { recommendation, not_tested } = findingsIn(chat)[0]!.data.verdict;
    expect([recommendation, not_tested.map(({ area }) => area)]).toEqual([headline, left]);
  },
);

test('a test of the live shop that "No, only on staging" has stopped leaves no gap', async () => {
  const wasStopped = { isEarlier: true, status: 'interrupted', startTime: 2 } as const;
  // The first agent was on the live shop before the user spoke, and the second started after. The
  // claims mention Staging alone.
  const { chat, turn, present } = await turnWith([
    explorer('Checkout', { ...stopped, visitedUrls: ['https://shop.test/checkout'] }, wasStopped),
    explorer('Staging', {}, { startTime: 4 }),
  ]);
  // Here the words take the earlier test back, unlike 'as a guest', which refines it. The stopped
  // agent therefore leaves nothing that is still owed.
  turn.asked = [{ text: 'No, only on staging', at: 3 }];
  await present(allFine('Staging'));
  const { verdict, tested_areas } = findingsIn(chat)[0]!.data;
  // Checkout is neither a gap nor a tested area; the stopped work has vanished from the card.
  expect(verdict.not_tested).toEqual([]);
  expect(tested_areas.map(({ name }) => name)).toEqual(['Staging']);
});

// Leftovers are cleared one at a time. An agent labelled Wishlist clears that area by its name and
// leaves two; one for the rest of the shop clears those that the comparison finds in its work, so
// with Wishlist and Sign-in found, 'Behind the login' stays open. With the three found, nothing is
// left and the verdict is ship.
test.each([
  ['Wishlist', [], 'conditional_ship', ['Sign-in', 'Behind the login']],
  ['Rest of the shop', ['Wishlist', 'Sign-in'], 'conditional_ship', ['Behind the login']],
  ['Rest of the shop', ['Wishlist', 'Sign-in', 'Behind the login'], 'ship', []],
])(
  'a test of the whole app left areas for later, and then came "%s" with %j',
  async (label, found, headline, left) => {
    const { chat, turn, present } = await turnWith(
      [explorer(label, {}, { startTime: 4 })],
      finding(...found),
    );
    // Borrows the remaining fields from a message that the chat already has. Timestamp 2 lies
    // between the first request at 1 and the second at 3, so the cards belong to the earlier one.
    const card = (type: string, data: object) => ({
      ...chat.store.messages[0]!,
      ...{ timestamp: 2, actionName: 'present_checkpoint', actionArgs: { type, data } },
    });
    const names = ['Wishlist', 'Sign-in'];
    // Two areas were put off and one lacked credentials. Both kinds of gap are carried into the
    // next turn until some work covers them.
    const not_tested = [
      ...names.map(area => ({ area, reason: DEFERRED })),
      { area: 'Behind the login', reason: NEEDS_CREDENTIALS },
    ];
    // A scope card and the findings that followed it, as an earlier turn would leave them. 'Behind
    // the login' is missing from the scope, so the gaps of the findings card are the one place
    // that tells of it.
    turn.messages = [
      card('scope', { areas: names.map(name => ({ name })) }),
      card('findings', { tested_areas: [], verdict: { recommendation: 'conditional_ship', not_tested } }),
    ];
    turn.asked = [
      { text: 'Test the whole shop', at: 1 },
      { text: 'Now the rest', at: 3 },
    ];
    await present(allFine(label));
    const { verdict } = findingsIn(chat).at(-1)!.data;
    // Verdict and gaps are compared together, because they hang together: one leftover is enough
    // for conditional_ship, although the new agent found no fault.
    expect([verdict.recommendation, verdict.not_tested.map(({ area }) => area)]).toEqual([headline, left]);
  },
);
