/*
 * Checks what is left of an explorer's turn when no proper report describes it: the attempted
 * actions, a draft plan, the list of discovered pages and the final result. Most tests write a
 * conversation by hand with `step` and `page`, which pair a model's call with the tool's answer,
 * and hand it to one builder. Two go through a whole runtime from `newExplorer`, where the trace
 * and the turn's fields have to be set before the result is asked for. No model or browser takes
 * part.
 */
import type { TraceEntry } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { ReportedIssue } from '../contracts/explorer.ts';
import {
  buildInterruptedDiscoveryAreas,
  discoveryAreaFromObservationCheckpoint,
  discoveryAreaNameFromUrl,
} from './discoveredAreas.ts';
import { newExplorer } from './explorer.fixture.ts';
import { buildInterruptedDraftTestCase } from './interruptedDraft.ts';
import {
  buildPostLoopFallbackResult,
  extractLoopAttemptedActions,
  formatLoopAttempt,
  lookOf,
} from './result.ts';
import { ExplorerTurn } from './types.ts';

// Keeps the test output quiet for the whole file. It is not restored, so a test that wants to see
// console.log has to undo it first.
vi.spyOn(console, 'log').mockImplementation(() => {});

/** A call of the model with its answer. */
const step = (name: string, args: object, response: object = { status: 'ok' }): TraceEntry[] => [
  { role: 'model', parts: [{ functionCall: { name, args: { ...args } } }] },
  { role: 'user', parts: [{ functionResponse: { name, response: { ...response } } }] },
];
/**
 * The address stands in the call and in the answer, as some builders read what was asked for and
 * others may need what came back. Without a snapshot the page counts as opened but not described.
 */
const page = (url: string, pageSnapshot?: string) => step('navigate', { url }, { url, pageSnapshot });
const log = () => {};

test('the attempted actions are the last eight, and a run of equal ones is one', () => {
  // The blanks around the label are there to show that they are trimmed. Three equal clicks in a
  // row become one line with "(repeated)", not three.
  const click = step('click_at', { label: ' Save ', ref: 'e4' });
  expect(extractLoopAttemptedActions([...click, ...click, ...click, ...page('https://a.test/')])).toEqual([
    'click_at Save (repeated)',
    'navigate(https://a.test/)',
  ]);
  // Each click has its own ref, e0 to e9, so none are merged and the limit alone brings ten down
  // to eight.
  const many = Array.from({ length: 10 }, (_, index) => step('click_at', { ref: `e${index}` })).flat();
  expect(extractLoopAttemptedActions(many)).toHaveLength(8);
});

// The rows cover the fallbacks as well as the plain cases. A label that is a number is ignored,
// the typed text "secret" does not show up, and a scroll without a direction names its tool. For a
// phone the intent is used only when there is no label, as the last two rows show.
test.each([
  ['click_at', { label: 4 }, 'click_at on menu/page control'],
  ['type_text_at', { label: 'Email', text: 'secret' }, 'type into Email'],
  ['key_combination', { keys: ['Control', 'z'] }, 'press Control+z'],
  ['type_project_credential_at', { credentialName: 'admin' }, 'enter credential (admin)'],
  ['scroll_to_top', {}, 'scroll(scroll_to_top)'],
  ['report_issue', { title: 'Broken' }, 'report_issue'],
  ['mobile_tap', { x: 500, y: 120, intent: 'Open the cart' }, 'Open the cart'],
  ['mobile_tap', { x: 500, y: 120, intent: 'Pay and check the receipt', label: 'Help' }, 'mobile_tap Help'],
])('%s %j reads "%s"', (name, args, expected) => {
  expect(formatLoopAttempt(name, args)).toBe(expected);
});

// The repeated submit at the end is dropped from the plan, and so is the scroll. The typing was
// turned down twice before it worked, and only the attempt that worked becomes a step, in its own
// wording.
test('a blocked run becomes a plan without the step that it got stuck on', () => {
  const stuck = step('click_at', { intent: 'Submit the form' });
  // Has both texts, to show that `stepText` is preferred to `intent` for the step.
  const opening = step('navigate', { stepText: 'Open the shop', intent: 'look around' });
  const conversationTrace = [
    ...opening,
    ...step('type_text_at', { intent: 'Enter the name' }, { status: 'observation_required' }),
    ...step('type_text_at', { intent: 'Enter the name' }, { status: 'observation_required' }),
    ...step('type_text_at', { intent: 'enter the NAME' }),
    ...step('scroll_to_top', { intent: 'Look at the top' }),
    ...stuck,
    ...stuck,
    ...stuck,
  ];
  expect(buildInterruptedDraftTestCase({ conversationTrace, log })?.steps.map(({ text }) => text)).toEqual([
    'Open the shop',
    'enter the NAME',
  ]);
  // One opened page gives a plan when the agent got stuck after it, but none when it is all that
  // happened.
  expect(buildInterruptedDraftTestCase({ conversationTrace: [...opening, ...stuck], log })).toBeDefined();
  expect(buildInterruptedDraftTestCase({ conversationTrace: opening, log })).toBeUndefined();
});

// The swipe leaves no step. toMatchObject also compares the length of an array, so an extra step
// would fail the test.
test('a blocked run on a phone becomes a plan as well', () => {
  const conversationTrace = [
    ...step('mobile_tap', { intent: 'Open the cart' }),
    ...step('mobile_swipe', { intent: 'Look further down' }),
    ...step('mobile_type_text', { intent: 'Enter 3 into Quantity' }),
  ];
  expect(buildInterruptedDraftTestCase({ conversationTrace, log })?.steps).toMatchObject([
    { text: 'Open the cart' },
    { text: 'Enter 3 into Quantity' },
  ]);
});

/** What is first on a page is the same on all of them. */
const OUTLINE = `- generic [active] [ref=e1]:
  - banner [ref=e2]:
    - link "Shop" [ref=e3]
  - heading "Welcome" [level=1]
  - heading "New today" [level=2]
  - heading "Help" [level=2]`;

// The noted page and the visit with a query are the same page, and the noted name "Prices" wins
// over the heading "Pricing". The two addresses behind "#" stay separate although their path is
// the same. The empty note and about:blank give no area.
test('a stopped discovery lists every page once, noted facts first', () => {
  const turn = new ExplorerTurn();
  turn.loggedObservationCheckpoints = [
    {
      page: 'Prices',
      url: 'https://a.test/pricing/',
      observations: [fact('Pro costs $9'), fact('Free trial')],
    },
    { observations: [] },
  ];
  // The start page has three headings, of which only the first two make up its description.
  turn.startPage = { url: 'https://a.test/', pageSnapshot: OUTLINE };
  const conversationTrace = [
    ...page('https://a.test/pricing?plan=pro', '- heading "Pricing"'),
    ...page('https://a.test/en/account-settings/', '\n- heading "Account"\n\n- button "Save"\n- link'),
    ...page('https://a.test/app#/orders'),
    ...page('https://a.test/app#/orders/open-ones'),
    ...page('about:blank'),
  ];
  const areas = buildInterruptedDiscoveryAreas({ turn, conversationTrace });
  expect(areas.map(({ name, description }) => [name, description])).toEqual([
    ['Prices', 'Pro costs $9 Free trial'],
    ['Home', 'Welcome. New today'],
    ['Account Settings', 'Account'],
    ['Orders', 'Page at /app'],
    ['Orders Open Ones', 'Page at /app'],
  ]);
  // Only the two pages without a snapshot are marked, since nothing but their address is known.
  expect(areas.map(({ unverified }) => unverified)).toEqual([undefined, undefined, undefined, true, true]);
});

test('areas get a name from what is known of them', () => {
  expect(discoveryAreaNameFromUrl('https://a.test/')).toBe('Home');
  expect(discoveryAreaNameFromUrl('no address')).toBeUndefined();
  expect(discoveryAreaFromObservationCheckpoint({ observations: [fact('Red')] })).toMatchObject({
    name: 'Observed page',
    url: '',
  });
});

// No outcome was stored, so getResult has to put one together. The stop reason "error" is neither
// of the two that count as an interruption.
test('a turn that was broken off keeps what it found', () => {
  const { runtime } = newExplorer({ deps: { isDiscoveryRun: true } });
  runtime.conversationTrace = page('https://a.test/prices', '- heading "Prices"');
  runtime.turn.reportedIssues.push({ id: 'i1' } as ReportedIssue);
  runtime.runState.beginStop('error');
  expect(runtime.getResult()).toMatchObject({
    status: 'error',
    issues: [{ id: 'i1' }],
    discoveredAreas: [{ name: 'Prices' }],
    visitedUrls: ['https://a.test/prices'],
  });
});

// The entry with `_userTurnAt` begins the turn. The words before it must not become the summary,
// and as the model said nothing afterwards, the fixed sentence is expected. toEqual would also
// fail on a `reportedStatus`, which such a result must not carry.
test('a loop that a guard ended tells how far the agent came in this turn', () => {
  const { runtime } = newExplorer();
  runtime.turn._loopBlockInteractionBlock = { target: 'div "Save"', reason: 'non-interactive-target' };
  runtime.conversationTrace = [
    { role: 'model', parts: [{ text: 'All fine in the last turn' }] },
    { role: 'user', parts: [{ text: 'Now the cart' }], _userTurnAt: 1 },
    ...step('navigate', { url: 'https://a.test/', intent: 'Open the shop' }),
    ...step('click_at', { label: 'Cart', intent: 'Open the cart' }),
  ];
  expect(buildPostLoopFallbackResult(runtime, { blocked: true, blockKind: 'loop' })).toEqual({
    status: 'blocked',
    blockKind: 'loop',
    summary: 'The agent got stuck before it could report.',
    issues: [],
    attemptedActions: ['navigate(https://a.test/)', 'click_at Cart'],
    draftTestCase: {
      steps: [
        { text: 'Open the shop', type: 'action' },
        { text: 'Open the cart', type: 'action' },
      ],
    },
    agentInteractionBlock: { target: 'div "Save"', reason: 'non-interactive-target' },
  });
});

/**
 * Used by tests further up, which works because their bodies run only after the whole file has
 * loaded. A table of test.each above this line could not use it.
 */
const fact = (text: string) => ({ fact: text, purpose: 'context_only' as const });

// The first page is left out unless it was loaded for this agent. In the last row that would leave
// nothing, so the page is named after all.
test.each([
  [['/cart', '/search'], undefined, '/search'],
  [['/cart', '/search'], true, '/cart, /search'],
  [['/cart'], undefined, '/cart'],
] as const)(
  'of %j, the first loaded for the agent: %s, it has looked at "%s"',
  (pages, hasLoadedFirst, seen) => {
    expect(lookOf({ visitedUrls: [...pages], hasLoadedFirst })).toBe(`look at ${seen}`);
  },
);
