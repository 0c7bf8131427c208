// What a turn takes over from earlier ones: in the model's conversation, from cards, and of work that nobody has seen.
import type { ChatMessage, IssueRecord, TraceEntry } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { nextChildId } from '../chat/childNumbers.ts';
import { applyPersistedScopeAdjustments } from '../chat/pendingScope.ts';
import { forgetShownResults, keepChildResult, keepWait } from '../chat/unfinishedWork.ts';
import { type CoordinatorOptions, newCoordinator, StoredWorld, say } from '../coordinator.fixture.ts';
import { childDraftTestCases } from '../findings/drafts.ts';
import { stripPriorTurnActionDetailFromTrace } from './earlierTurns.ts';
import { buildPriorTurnGroundingFromCheckpoint, describeCuration } from './grounding.ts';
import { runModelLoop } from './modelLoop.ts';
import { emitCoordinatorMessage } from './notices.ts';
import { addUserEntry, resultsEntry } from './openConversation.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * The counter is shared by the whole module, so ids and timestamps rise in the order in which
 * messages are built: the first is `m1001` at 1001, the next `m1002` at 1002. What a caller passes
 * is spread last and wins over these defaults.
 */
let time = 1000;
const messageOf = (message: Partial<ChatMessage>): ChatMessage => ({
  id: `m${++time}`,
  sessionId: 'chat',
  role: 'model',
  timestamp: time,
  ...message,
});
/**
 * Decisions lie beside `data` in the arguments, not inside it, because that is where
 * `describeDecisions` and `describeSavedPlans` look for them.
 */
const card = (type: string, data: object, decisions: object = {}) =>
  messageOf({ actionName: 'present_checkpoint', actionArgs: { type, title: '', data, ...decisions } });

/** In the middle of a turn, whose chat has these messages. */
async function newTurn(messages: ChatMessage[], options: CoordinatorOptions = {}) {
  const store = new StoredWorld();
  // The messages have to be in the store before `beginTurn`, or the turn would start on an empty
  // chat.
  store.messages.push(...messages);
  const chat = newCoordinator({ ...options, store });
  await chat.beginTurn();
  return chat;
}

// ---- Cards

const plan = (area: string) => ({ area, url: `https://shop.test/${area}`, focus: [] });
const area = (name: string) =>
  ({ name, url: `https://shop.test/${name}`, risk: 'high', reason: '', requires_auth: false }) as const;
const SCOPE: ScopeCheckpointData = {
  areas: [area('Cart'), area('Login')],
  needs: [],
  initial_plans: [plan('Cart'), plan('Login')],
};
/**
 * The number counts: with `child-7` in the chat, the next child has to become `child-8`.
 */
const childAgent = { id: 'child-7', label: 'Cart', type: 'explorer' } as const;
/**
 * A function, so that each call gives a card of its own with a later timestamp than what was built
 * before it.
 */
const findings = () => card('findings', { tested_areas: [], verdict: { rationale: '' } });

// Each case has its messages in chat order and the areas still to be approved. `undefined` means
// that no scope may be pending at all, as the optional chaining below then yields `undefined` too.
// An adjusted plan narrows both lists: with only Login left in `adjustedPlans`, Cart must vanish
// from the areas as well as from the plans.
test.each<[string, ChatMessage[], string[] | undefined]>([
  [
    'waits for approval',
    [card('scope', SCOPE), messageOf({ role: 'user', text: 'What is risky?', passwords: [] })],
    ['Cart', 'Login'],
  ],
  ['was changed by the user', [card('scope', SCOPE, { adjustedPlans: [plan('Login')] })], ['Login']],
  ['is being tested', [card('scope', SCOPE), messageOf({ childAgent })], undefined],
  ['was tested', [card('scope', SCOPE), findings()], undefined],
  ['came after older findings', [findings(), card('scope', SCOPE)], ['Cart', 'Login']],
])('a scope that %s', async (_case, messages, areas) => {
  const { runtime, store } = await newTurn(messages);
  const { pendingScope } = runtime.chat;
  expect(pendingScope?.initial_plans.map(({ area }) => area)).toEqual(areas);
  expect(pendingScope?.areas.map(({ name }) => name)).toEqual(areas);
  // Emptied on purpose. `SCOPE` is one object behind several cases, so if this reached it, the
  // last case would find no plans instead of Cart and Login.
  pendingScope?.initial_plans.splice(0);
  expect(store.messages).toEqual(messages);
});

test('the model is told what the user decided on the last card, and what it showed', async () => {
  const tested_areas = [
    { name: 'Cart', status: 'issues_found', draft_steps: [{ type: 'action', text: 'Add two teas' }] },
    { name: 'Login', status: 'clean', layout: 'mobile' },
  ];
  const reported_issues = [
    { id: 'i1', title: 'Wrong total' },
    { id: 'i2', title: 'Slow page' },
  ];
  const shown = card(
    'findings',
    { tested_areas, reported_issues, verdict: { rationale: 'The total is wrong.' } },
    { issueDecisions: { i1: 'confirmed', i2: 'dismissed' }, savedPlanIdsByIndex: { 0: 'p1', 1: 'p2' } },
  );
  // Another test broke off since then, after hundreds of steps.
  const steps = Array.from({ length: 300 }, () => messageOf({ childAgent }));
  // The card has to be found behind 300 later messages. They come from the model as well but carry
  // no `actionName`, so both `findLast` searches pass over them, provided that the turn holds
  // messages from that far back.
  const { runtime } = await newTurn([shown, ...steps]);
  const text = describeCuration(runtime, 'continuation');
  expect(text).toMatch(/^\[User curation context: (.*)\]\n\n\[Per-turn task scope: continue from /);
  // Decisions are stored by issue id and plans by the index of their area, and both must come out
  // as names: `i1` becomes "Wrong total", and index 0 with `p1` becomes "Cart". The areas have no
  // `draft_title`, so `name` stands in.
  for (const fact of [
    'Confirmed issues: Wrong total',
    'Dismissed issues: Slow page',
    '"Cart" (ID: p1), "Login" (ID: p2)',
  ]) {
    expect(text).toContain(fact);
  }
  // Cart has no layout, so its brackets hold the status alone, and Login has no steps, so no line
  // follows it. The last bracket closes the whole grounding.
  expect(buildPriorTurnGroundingFromCheckpoint(runtime)).toContain(
    'Result: The total is wrong.\nArea: Cart [issues_found]\n  - Add two teas\nArea: Login [clean, with layout "mobile"]]',
  );
  // Nothing is told twice.
  runtime.conversationTrace.push({ role: 'user', parts: [] }, resultsEntry(['{"text":"Add two teas"}']));
  // `holdsPlansOf` leaves out the first entry of the conversation, so the empty one pushed ahead
  // makes sure that the result is searched. It contains the card's only step, and once every step
  // is found in the conversation, the grounding is dropped.
  expect(buildPriorTurnGroundingFromCheckpoint(runtime)).toBeUndefined();
  expect(describeCuration((await newTurn([])).runtime)).toBe('');

  // The latest card is now a scope, which has no findings to ground on, but the user's adjustment
  // must still be reported.
  const { runtime: approving } = await newTurn([card('scope', SCOPE, { adjustedPlans: [plan('Login')] })]);
  expect(applyPersistedScopeAdjustments(approving)).toBe('Login');
  expect(buildPriorTurnGroundingFromCheckpoint(approving)).toBeUndefined();
});

// ---- The conversation

const call = (name: string, args: Record<string, unknown>, id: string): TraceEntry[] => [
  { role: 'model', parts: [{ functionCall: { name, args, id } }] },
  { role: 'user', parts: [{ functionResponse: { name, response: { status: 'ok' }, id } }] },
];

test('of earlier turns the model reads what was asked and found, and nothing that it was told to do', async () => {
  const { runtime, store } = await newTurn([]);
  const summary = {
    text: '[CONTEXT SUMMARY from earlier in conversation]\nThe shop sells tea.\n[END SUMMARY]',
  };
  const steps = { data: { tested_areas: [{ name: 'Cart', draft_steps: [{ text: 'Pay' }] }] } };
  // With 13 characters it is below the 80 that `hidePrompt` lets stand. The repeated prompt has 26
  // × 9 = 234 and is replaced.
  const short = 'Test the cart';
  runtime.conversationTrace = [
    { role: 'user', parts: [{ text: 'You lead.' }] },
    { role: 'user', parts: [summary] },
    { role: 'user', parts: [{ text: 'Test the cart' }], _userTurnAt: 1 },
    ...call('spawn_agent', { prompt: 'Add two teas to the cart. '.repeat(9) }, 'a'),
    ...call('spawn_agent', { prompt: short }, 'b'),
    { role: 'user', parts: [{ text: 'Present the findings now.' }] },
    resultsEntry(['[CHILD_RESULT child-1 completed]\nWrong total\n[/CHILD_RESULT]']),
    ...call('present_checkpoint', steps, 'c'),
    { role: 'user', parts: [{ text: 'And the login' }, { text: 'Do only that.' }], _userTurnAt: 2 },
    {
      role: 'user',
      parts: [{ text: 'Test the checkout' }, { text: 'Take this message for a new one.' }],
      _userTurnAt: 3,
      _pausedTurnObjective: true,
    },
  ];
  await stripPriorTurnActionDetailFromTrace(runtime, store.session);
  const told = JSON.stringify(store.session.conversationTrace);
  // The quotes around the checkout message matter. As a text of its own it ends in a plain quote
  // in the JSON; wrapped as history, its closing quote would be escaped and this would not match.
  // So the unfinished message has to stay as it was written.
  for (const kept of ['You lead.', 'The shop sells tea.', short, 'Wrong total', '"Test the checkout"']) {
    expect(told).toContain(kept);
  }
  expect(told).toContain('already done; NOT a task for this turn');
  expect(told).toContain('the user wrote \\"And the login\\"');
  // These go by different ways: the long prompt is replaced, the draft steps are emptied, the
  // engine's request has no `_userTurnAt` and is removed whole, and the notes in second parts are
  // cut off, even from the unfinished message.
  for (const gone of ['two teas', 'Pay', 'Present the findings', 'Do only that', 'a new one']) {
    expect(told).not.toContain(gone);
  }
  // Entries without a mark flatten to nothing, so this also shows that the rewritten messages keep
  // their marks and their order.
  expect(store.session.conversationTrace?.flatMap(({ _userTurnAt }) => _userTurnAt ?? [])).toEqual([1, 2, 3]);

  // A second pass must find nothing to do: the replaced prompt is recognised, the steps are empty,
  // and history entries are flagged. Otherwise quotations would be wrapped in quotations turn
  // after turn.
  await stripPriorTurnActionDetailFromTrace(runtime, store.session);
  expect(JSON.stringify(store.session.conversationTrace)).toBe(told);
});

test('a notice leaves a conversation that providers accept', async () => {
  const { runtime, store } = await newTurn([]);
  await addUserEntry(runtime, store.session, 'Test the cart');
  // The call goes in without its response, as while a tool is still at work. A notice that comes
  // now must be placed before the call, because providers want the response right after it.
  const [open, result] = call('spawn_agent', {}, 'a') as [TraceEntry, TraceEntry];
  runtime.conversationTrace.push(open);
  await emitCoordinatorMessage(runtime, store.session, 'Which address?');
  runtime.conversationTrace.push(result);
  expect(runtime.conversationTrace.slice(-3)).toMatchObject([
    { parts: [{ text: 'Which address?' }] },
    open,
    result,
  ]);
  // No call is open any more, and the loop must still reach its end with this notice in the
  // conversation.
  await emitCoordinatorMessage(runtime, store.session, 'I go on with the cart.');
  await expect(runModelLoop(runtime, store.session, 'Test the cart')).resolves.toMatchObject({
    reported: true,
  });
});

// ---- Work that nobody has seen

const child = (id: string, title: string): ChildState => ({
  id,
  label: title,
  type: 'explorer',
  status: 'timed_out',
  error: 'Timed out after 600s',
  background: true,
  startTime: Date.now(),
  endTime: Date.now(),
  result: {
    status: 'interrupted',
    summary: 'password: hunter2!',
    issues: [{ id, title, severity: 'high', description: '', repro_steps: [], hasScreenshot: false }],
    draftTestCase: { title, steps: [] },
  },
});
/**
 * Used by two tests: one expects it back unchanged after a restart, the other expects it gone with
 * the message that was taken back.
 */
const wait = {
  kind: 'input_wait',
  waitingFor: '',
  question: 'Which file?',
  needsSuppliedInput: true,
  childId: 'child-1',
  task: 'Test the upload',
  reAskCount: 0,
} as const;

test('what children found outlives the application, until a card has shown it', async () => {
  const first = await newTurn([
    messageOf({ role: 'user', text: 'password: hunter2!' }),
    messageOf({ childAgent }),
  ]);
  expect(await nextChildId(first.runtime)).toBe('child-8');
  await Promise.all([
    keepChildResult(first.runtime, child('child-8', 'Cart')),
    keepChildResult(first.runtime, child('child-9', 'Login')),
  ]);
  await keepWait(first.runtime, wait);
  // The password is in the user's message and in both children's summaries, and must not reach the
  // stored session by any of them.
  expect(JSON.stringify(first.store.session)).not.toContain('hunter2');

  const second = first.restart();
  await second.beginTurn();
  const { turn, chat } = second.runtime;
  // Both results were stored at the same time, so this also shows that neither write displaced the
  // other.
  expect(turn.childReportedIssues.map(({ title }) => title)).toEqual(['Cart', 'Login']);
  expect([...childDraftTestCases(turn.childStates.values()).keys()]).toEqual(['Cart', 'Login']);
  expect([...turn.childStates.values()]).toMatchObject([
    { status: 'timed_out', isEarlier: true },
    { isEarlier: true },
  ]);
  expect(chat.wait).toEqual(wait);

  for (const text of ['What did you find?', 'continue'])
    await addUserEntry(second.runtime, second.session, text);
  const conversation = JSON.stringify(second.store.session.conversationTrace);
  // Two messages were added since the restart, but each result is told once. Told anew with every
  // message, there would be four.
  expect(conversation.match(/\[CHILD_RESULT child-\d+ timed_out\]/g)).toHaveLength(2);

  // This one ends only when the card stands.
  await forgetShownResults(second.runtime);
  await keepChildResult(second.runtime, child('child-10', 'Search'));
  const third = second.restart();
  await third.beginTurn();
  await addUserEntry(third.runtime, third.session, 'And now?');
  // Two from the stored conversation and one for `child-10`. Closing tags carry no child id and
  // are not counted. Results that a card has shown stay in the conversation but no longer come
  // back as child states.
  expect(JSON.stringify(third.session.conversationTrace).match(/CHILD_RESULT child-/g)).toHaveLength(3);
  expect([...third.runtime.turn.childStates.keys()]).toEqual(['child-10']);
});

test('a message that is taken back takes with it what came after it', async () => {
  const chat = await newTurn([]);
  const { runtime, store } = chat;
  const end = () => runtime.stop('user_stopped');
  await addUserEntry(runtime, store.session, 'Test the cart');
  await end();
  // A copy, so that what the next turn does to the conversation cannot change the expectation as
  // well.
  const before = structuredClone(store.session.conversationTrace);

  const earlier = Date.now();
  // The clock counts in milliseconds, and without this wait `takenBack` could equal `earlier`. The
  // old issue has to be strictly older than the message.
  await vi.waitUntil(() => Date.now() > earlier, { interval: 1 });
  const takenBack = Date.now();
  await chat.beginTurn();
  await addUserEntry(runtime, store.session, 'Now the login');
  await keepChildResult(runtime, child('child-1', 'Login'));
  await keepWait(runtime, wait);
  // Both issues come from the same child session, so only `detectedAt` tells them apart: the one
  // from before the message stays a draft, the later one is dismissed.
  const filed = { status: 'draft', detectedInSessionId: 'chat:child-1' };
  for (const [id, detectedAt] of Object.entries({ old: earlier, new: Date.now() }))
    store.issues.set(id, { ...filed, id, detectedAt } as IssueRecord);
  await runtime.truncateBeforeResubmit(store.session, takenBack);
  expect([...store.issues.values()].map(({ status }) => status)).toEqual(['draft', 'dismissed']);
  // The test never stops the second turn itself, so taking the message back has to end it.
  expect(runtime.isRunning).toBe(false);
  expect(store.session).toMatchObject({ conversationTrace: before, unfinishedWork: { children: [] } });
  expect(runtime.chat.wait).toBeUndefined();
});

test('walls that agents met are known after the results that told of them were summarised', async () => {
  const { runtime, store, requests, script } = newCoordinator();
  const wall = { kind: 'block', provenance: 'runtime_observed', confidence: 'high' } as const;
  const origin = { childLabel: 'Orders', scope: ['/orders'] };
  runtime.chat.revealedFacts.push({ ...wall, ...origin, data: { blockKind: 'captcha' } });
  const hear = async () => {
    // The answer has to be ready before the message is sent, because `sendMessage` asks the model
    // at once.
    script(say('Yes.'));
    await runtime.sendMessage(store.session, 'Can the orders be tested?');
    return JSON.stringify(requests.at(-1)!.prompt);
  };
  expect(await hear()).not.toContain('REVEALED');
  // With the last message marked, the whole chat so far counts as summarised. Before that the
  // prompt must not list the wall, and from now on it must.
  store.session.summarizedUpToMessageId = store.messages.at(-1)!.id;
  expect(await hear()).toContain('[runtime_observed] block from Orders blockKind=captcha scope=/orders');
});
