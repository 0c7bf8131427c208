/*
 * Drives whole chat turns through a coordinator with scripted model replies and checks what the
 * user reads, what the model was told, or both. Each test fixes how a message is classified,
 * prepares the store by hand or by an earlier turn, and then asks through `ask`. The classifying
 * call and the refusal wording are answered by the callbacks of `newChat`, while the other replies
 * come from `script`, which has to be filled before the question that uses it. The store and the
 * list of requests are shared by all turns of one chat, so the order of the steps within a test
 * matters.
 */
import {
  type IssueRecord,
  type TestPlanRecord,
  type TestPlanV2Run,
  TURN_ENDED,
} from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentDependencies } from '../../contracts/coordinator.ts';
import { pause } from '../../ground/abort.ts';
import { dayOf } from '../../reading/currentDate.ts';
import { textOf } from '../../runtime/runtime.fixture.ts';
import {
  type CoordinatorOptions,
  callTool,
  newCoordinator,
  reportIssue,
  say,
  TESTED,
} from '../coordinator.fixture.ts';
import { savedPlan } from '../findings/card.fixture.ts';
import { endedChild, reportedIssue } from '../sending/child/child.fixture.ts';

beforeEach(() => {
  // Spying alone would still print, so the mocked return value replaces the real console methods
  // and keeps the output quiet.
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/** `label` is what each message is taken for. `refusal` words what the product does not do; it may fail. */
function newChat(label: (text: string) => string, refusal = () => '', more: CoordinatorOptions = {}) {
  const chat = newCoordinator({
    ...more,
    question: prompt => {
      // With the `s` flag the dots run across line breaks, and the first `.*` is greedy, so the
      // capture starts behind the last "Message:" heading and runs to the end of the prompt. A
      // message of several lines is thus handed to `label` whole.
      const text = prompt.match(/exactly one token.*\nMessage:\n(.*)$/s)?.[1];
      // A prompt without that wording is no classification, so it goes to `refusal`. An empty
      // message still counts as one, which is why the test is for undefined and not for falsiness.
      return say(text === undefined ? refusal() : label(text));
    },
  });
  return {
    ...chat,
    // Sends the text, waits for the turn, and returns the text of the last stored message, whoever
    // wrote it. `startAnswerTurn` emits the model's words and the recorded facts as separate
    // messages, so after a question for a verdict this is the facts and not the model's "Yes, ship
    // it."
    async ask(text: string) {
      await chat.runtime.sendMessage(chat.store.session, text);
      return chat.store.messages.at(-1)?.text;
    },
  };
}

test('what a broken-off test has found is told, and still waits for its card', async () => {
  const chat = newChat(text => (text.endsWith('?') ? 'CONVERSATION' : 'QA_RECORDS'));
  chat.script(callTool('list_test_plans', {}), say('There are none.'), say('A wrong total.'));
  await chat.ask('List my plans');

  // The child stands in the unfinished work with a summary and one issue but without a findings
  // card, which is the state that a broken-off test leaves behind.
  const result = { summary: 'I got as far as the coupon.', issues: [reportedIssue('Wrong total')] };
  const child = { ...endedChild('Cart', result), type: 'explorer', status: 'interrupted', endTime: 2 };
  const next = newChat(() => 'CONVERSATION');
  next.store.session.unfinishedWork = { children: [child] };
  // The trace of the first chat holds a `list_test_plans` call. Taking it over makes the new chat
  // send a conversation with a tool call in it, which the check of `tools` below depends on.
  next.store.session.conversationTrace = chat.store.session.conversationTrace;
  next.script(say('A wrong total.'));
  expect(await next.ask('What did you find?')).toBe('A wrong total.');

  const { prompt, tools, toolChoice } = next.requests.at(-1)!;
  // JSON writes line breaks as the two characters \n, so the dots reach across the whole message
  // without the `s` flag. The pattern also fixes the order: the findings come first and the
  // question after them.
  expect(JSON.stringify(prompt.at(-1))).toMatch(/as far as the coupon.*Wrong total.*What did you find\?/);
  // Without them a provider refuses the tool calls of earlier turns.
  expect(tools?.map(({ name }) => name)).toContain('list_test_plans');
  // The tools are listed for the provider's sake, yet the model must answer in words and can call
  // none of them.
  expect(toolChoice).toEqual({ type: 'none' });
  // Answering must not use up the findings: no card has been shown, and the child is still there
  // for a later turn to present.
  expect(next.store.messages.some(({ actionName }) => actionName === 'present_checkpoint')).toBe(false);
  expect(next.store.session.unfinishedWork).toMatchObject({ children: [{ label: 'Cart' }] });
});

// The scripted blank is trimmed to an empty string, and each kind of answer has its own fallback:
// the capability summary, the sentence in `NOTHING_KNOWN`, and the fixed refusal. The lookahead in
// the first pattern also fails if "schedule" occurs anywhere in the summary.
test.each([
  ['CAPABILITY_QUESTION', 'What can you do?', /^I test https:\/\/shop\.test\/ (?!.*schedule)/s],
  ['CONVERSATION', 'Thanks', /^I cannot tell that/],
  ['BOUNDARY_REFUSAL', 'Write a poem', /^That's outside what I do/],
])('a model that says nothing leaves nobody without an answer: %s', async (label, text, answer) => {
  const chat = newChat(() => label);
  chat.script(say(' '));
  expect(await chat.ask(text)).toMatch(answer);
});

test('a refusal needs no model', async () => {
  const chat = newChat(
    () => 'BOUNDARY_REFUSAL',
    () => {
      // Classification still works here, because its prompt matches in `newChat`. This throws just
      // for the call that would word the refusal, so the fixed wording has to step in.
      throw new Error('The service is down');
    },
  );
  expect(await chat.ask('Write a poem')).toMatch(/^That's outside what I do/);
});

test('who asks for findings hears nothing of what they have dismissed', async () => {
  const chat = newChat(() => 'CONVERSATION');
  const data = { tested_areas: [{ name: 'Cart' }], reported_issues: [{ id: 'i1', title: 'Slow page' }] };
  // The decision refers to the reported issue by its id, `i1`. `describeKnowledge` adds such
  // decisions beneath the latest result and drops them when there is none, so the card needs a
  // result of its own.
  const actionArgs = { type: 'findings', title: '', data, issueDecisions: { i1: 'dismissed' } };
  const shown = { id: 'm1', sessionId: 'chat', role: 'model', timestamp: 1 } as const;
  chat.store.messages.push({ ...shown, actionName: 'present_checkpoint', actionArgs });
  chat.script(say('Nothing.'));
  await chat.ask('What did you find?');
  expect(JSON.stringify(chat.requests.at(-1)!.prompt.at(-1))).toContain('Dismissed issues: Slow page');
});

test('about the product its public pages are read as well, if there are any', async () => {
  const getProductInfo = vi.fn(async () => 'Made in Ulm.');
  // "Thanks" does not contain "made" and becomes ordinary conversation, where the pages are not
  // fetched. The second question does contain it and takes the path through `answerAboutProduct`.
  const chat = newChat(text => (text.includes('made') ? 'CAPABILITY_QUESTION' : 'CONVERSATION'), undefined, {
    deps: { getProductInfo },
  });
  chat.script(say('You are welcome.'), say('In Ulm.'));
  await chat.ask('Thanks');
  expect(getProductInfo).not.toHaveBeenCalled();
  await chat.ask('Where are you made?');
  expect(JSON.stringify(chat.requests.at(-1)!.prompt)).toMatch(/PRODUCT CONTEXT.*Made in Ulm\./);
});

test('issues that nobody has judged yet are known to whoever asks, also without any result', async () => {
  const chat = newChat(() => 'CONVERSATION');
  const issue = { title: 'Wrong total', severity: 'high', status: 'draft', reproSteps: [], detectedAt: 1 };
  for (const other of [{}, {}, { title: 'Slow page', status: 'dismissed', dismissedAt: 2 }]) {
    // The id is taken from the size before the insertion, which gives i0, i1 and i2. Two records
    // with the same title therefore stay separate in the store and have to be merged when they are
    // told.
    const id = `i${chat.store.issues.size}`;
    chat.store.issues.set(id, { ...issue, id, description: '', ...other } as unknown as IssueRecord);
  }
  chat.script(say('One.'));
  await chat.ask('Can we release?');
  const told = JSON.stringify(chat.requests.at(-1)!.prompt.at(-1));
  // Each match ends at the first backslash, which is the escaped line break behind an entry. Two
  // equal drafts must give one match. Its brackets hold "high" and "not confirmed yet", since the
  // missing address is filtered out.
  expect(told.match(/Wrong total[^\\]*/g)).toEqual(['Wrong total (high, not confirmed yet)']);
});

test('whoever asks whether the app can be released reads what that rests on, whatever the model says', async () => {
  const chat = newChat(text => (text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_TASK_SPECIFIC'));
  // The model says yes each time, so whatever these checks find must come from the records that
  // follow its words.
  const canWeShip = () => {
    chat.script(say('Yes, ship it.'));
    return chat.ask('Can we ship?');
  };
  expect(await canWeShip()).toBe('Nothing has been tested in this chat yet.');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.ask('Test the cart');
  const card = chat.store.messages.find(({ actionName }) => actionName === 'present_checkpoint');
  const { verdict } = card!.actionArgs!.data as { verdict: { rationale: string } };
  expect(await canWeShip()).toContain(verdict.rationale);
  const blocker = { id: 'i', title: 'Nobody can pay', severity: 'high', status: 'draft', reproSteps: [] };
  // One millisecond after the card, so that the change counts as later than the result. Whether
  // the defect itself counts as new depends on `createdAt` and `dismissedAt`, which the cases
  // below vary.
  const updatedAt = card!.timestamp + 1;
  const canWeShipWith = (more: Partial<IssueRecord>) => {
    // `more` is spread last and so overrides the defaults. With `createdAt` left at 1 the issue is
    // older than the card; with `createdAt: updatedAt` it is younger.
    chat.store.issues.set('i', { ...blocker, createdAt: 1, updatedAt, ...more } as unknown as IssueRecord);
    return canWeShip();
  };
  // The user has only confirmed what another chat had found before.
  expect(await canWeShipWith({ status: 'confirmed' })).toMatch(/^The latest test.*- Nobody can pay \(high/s);
  // Another chat may have found more since, or the user calls it a bug after all.
  for (const more of [{ createdAt: updatedAt }, { dismissedAt: 1 }]) {
    expect(await canWeShipWith(more)).toMatch(
      /^Found or opened again since.*Nobody can pay\..*- Nobody can pay \(high/s,
    );
  }
  // What was asked for last came to nothing.
  chat.script(say('I could not.'));
  await chat.ask('Test the login');
  // A request without a result is told ahead of the older result, so that the earlier card is not
  // taken for an answer to it.
  expect(await canWeShip()).toMatch(/^You have asked for "Test the login"/);
  // The lead agent itself waits for a reply.
  chat.script(callTool('ask_user', { question: 'Which coupon is valid?' }));
  await chat.ask('Test the coupons');
  expect(await canWeShip()).toContain('- Nobody can pay (high');
});

test('so does whoever asks while agents are still at work', async () => {
  const label = (text: string) => (text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_TASK_SPECIFIC');
  let answer: Promise<unknown> | undefined;
  // The explicit type is needed because the options refer to `chat` inside its own initializer,
  // where TypeScript cannot infer it.
  const chat: ReturnType<typeof newChat> = newChat(label, undefined, {
    // `toSpliced` returns a new array, so the `TESTED` steps shared with other tests stay as they
    // are.
    explorer: () => TESTED.toSpliced(3, 0, reportIssue),
    async atMoment(name) {
      // The question has to wait until the explorer has stored its issue; earlier there would be
      // no open issue to tell.
      if (name !== 'explorer' || chat.store.issues.size === 0) return;
      chat.script(say('Yes, ship it.'));
      answer ??= chat.ask('Can we ship?');
      // The explorer is held here until the answer is there, but for a second at most, so an
      // answer that waited for the work could not lock up the test.
      await Promise.race([answer, pause(1000)]);
    },
  });
  await chat.ask('Test the cart');
  // Messages of the work may follow the answer, so it is found by its mark and not by its place.
  // Here the model's words and the facts stand in one message, as the pattern shows.
  const told = chat.store.messages.find(({ actionArgs }) => actionArgs?.answersAside)?.text;
  expect(told).toMatch(/^Yes, ship it\..*no result of that yet.*The total is wrong \(high/s);
});

test('who writes on while a turn is only being noted down meets nobody at work', async () => {
  let next: Promise<unknown> | undefined;
  const append = async () => {
    // `??=` asks the question once: a further call of `append` waits for the same promise instead
    // of starting another turn.
    next ??= chat.ask('Is the search fine?');
    await Promise.race([next, pause(100)]);
  };
  const chat: ReturnType<typeof newChat> = newChat(() => 'QA_RECORDS', undefined, {
    deps: { journalRepo: { append, list: async () => [] } as unknown as AgentDependencies['journalRepo'] },
  });
  await chat.ask('The slow page is no bug');
  await next;
  const asked = chat.requests.map(({ prompt }) => JSON.stringify(prompt));
  const heard = asked.filter(
    text => text.includes('exactly one token') && text.includes('Is the search fine?'),
  );
  // One entry in the list means that the question was classified once, and its prompt must not
  // speak of agents at work, although the first turn was still writing its journal.
  expect(heard).toEqual([expect.not.stringContaining('Agents are at work on this')]);
});

test('an answer beside the work ends its own question, and not the work', async () => {
  const chat = newChat(() => 'QA_TASK_CONTINUATION');
  // The timestamp also makes the id, so `answersAside: 2` below points to "How far are you?" by
  // its time. That question is thereby settled, while the sign-up request from time 1 remains
  // open.
  const written = (text: string, timestamp: number) =>
    ({ id: `m${timestamp}`, sessionId: 'chat', role: 'user', text, timestamp }) as const;
  chat.store.messages.push(
    written('Test the sign-up, but create no account', 1),
    written('How far are you?', 2),
    {
      ...written('It has just begun.', 3),
      role: 'model',
      actionArgs: { answersAside: 2 },
    },
  );
  await chat.ask('Use the name Bo');
  const asked = chat.requests.map(({ prompt }) => JSON.stringify(prompt));
  expect(asked.find(text => text.includes('exactly one token'))).toContain(
    'nobody has finished:\\nTest the sign-up, but create no account\\n',
  );
});

test('a click on Stop tells as much as the word', async () => {
  const chat = newChat(() => 'CONVERSATION');
  const [id, sessionId] = ['m1', 'chat'];
  // The stop is stored as a system message without text. The prompt has to turn its `user_stopped`
  // into the line "stop" behind the request, just as if the user had typed the word.
  chat.store.messages.push(
    { id, sessionId, role: 'user', text: 'Test the mails to customers', timestamp: 1 },
    {
      ...{ id: 'm2', sessionId, role: 'system', timestamp: 2 },
      ...{ actionName: TURN_ENDED, actionArgs: { endKind: 'user_stopped' } },
    },
  );
  await chat.ask('Who got one?');
  const asked = chat.requests.map(({ prompt }) => textOf(prompt));
  expect(asked.find(text => text.includes('exactly one token'))).toContain(
    'nobody has finished:\nTest the mails to customers\nstop\n',
  );
});

test('what nobody has tested is not called covered, whatever the lead agent has made of the card', async () => {
  const chat = newChat(text => (text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_TASK_SPECIFIC'));
  const verdict = { recommendation: 'conditional_ship', rationale: 'The cart works.' };
  const not_tested = [{ area: 'Login', reason: 'It was stopped.' }];
  // "Login" stands both among the tested areas, as partial, and under `not_tested`. The second
  // must win: the answer names just "Cart" as covered and "Login" as not tested.
  const tested_areas = [{ name: 'Cart' }, { name: 'Login', status: 'partial' }];
  const data = { tested_areas, verdict: { ...verdict, not_tested } };
  const shown = { id: 'm1', sessionId: 'chat', role: 'model', timestamp: 1 } as const;
  chat.store.messages.push({
    ...{ ...shown, actionName: 'present_checkpoint' },
    actionArgs: { type: 'findings', title: '', data },
  });
  chat.script(say('Yes, ship it.'));
  expect(await chat.ask('Can we ship?')).toBe(
    // What was changed since then has not been tested.
    `The latest test covered "Cart". The cart works. Not tested: "Login". That was on ${dayOf(1)}.`,
  );
});

// Each case gives a name, a change made directly to the stored issue after the card was shown, and
// the words expected for it. A deleted record is told like a dismissed one, since the card still
// names an issue that the store no longer holds.
test.each<[string, (issues: Map<string, IssueRecord>, issue: IssueRecord) => unknown, string]>([
  ['dismissed', (_, issue) => Object.assign(issue, { status: 'dismissed' }), 'issues were dismissed.'],
  ['deleted', (issues, { id }) => issues.delete(id), 'issues were dismissed.'],
  [
    'mended',
    (_, issue) => Object.assign(issue, { status: 'resolved', resolvedAt: Date.now() }),
    'No longer there: The total is wrong.',
  ],
])('a blocker that was %s since speaks against no release', async (_, settle, words) => {
  const steps = TESTED.toSpliced(3, 0, reportIssue);
  const label = (text: string) => (text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_TASK_SPECIFIC');
  const chat = newChat(label, undefined, { explorer: () => steps });
  await chat.ask('Test the cart');
  const [issue] = chat.store.issues.values();
  settle(chat.store.issues, issue!);
  // A re-test leaves the report of its agent behind.
  const report = {
    id: 'r',
    sessionId: 'chat',
    role: 'model',
    timestamp: Date.now(),
    text: 'It works.',
  } as const;
  // The report is younger than the card but carries no findings, so the answer must still start
  // from the card and from what became of its blocker.
  chat.store.messages.push({ ...report, actionName: 'assistant_v2_report' });
  chat.script(say(''));
  const told = await chat.ask('Can we ship?');
  expect(told).toContain(words);
  expect(told).not.toContain('Open issues');
});

test('a blocker that the user has opened again speaks against a release, though another chat calls its own record mended', async () => {
  const label = (text: string) => (text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_TASK_SPECIFIC');
  const chat = newChat(label, undefined, { explorer: () => TESTED.toSpliced(3, 0, reportIssue) });
  await chat.ask('Test the cart');
  const [issue] = chat.store.issues.values();
  const resolvedAt = Date.now() + 1;
  // The copy is taken before the original is changed. With T as `resolvedAt`, the copy is resolved
  // at T, while the original was resolved at T and confirmed again at T + 1, so the later
  // reopening has to outweigh the copy.
  chat.store.issues.set('copy', { ...issue!, id: 'copy', status: 'resolved', resolvedAt });
  Object.assign(issue!, { status: 'confirmed', resolvedAt, updatedAt: resolvedAt + 1 });
  chat.script(say(''));
  const told = await chat.ask('Can we ship?');
  expect(told).toContain('Open issues of the project:\n- The total is wrong');
  expect(told).not.toContain('No longer there');
});

test.each([
  ['passed', 'No saved plan speaks against a release any more.'],
  ['failed', 'Saved plans: 1 failed (Search).'],
] as const)('an old card speaks of a failing plan, which has %s since', async (status, words) => {
  const chat = newChat(text => (text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_TASK_SPECIFIC'));
  const { store } = chat;
  const plan = { id: 'p', projectId: store.session.projectId, title: 'Search', steps: [] };
  store.plans.set('p', { ...plan, createdAt: 1, updatedAt: 1 } as TestPlanRecord);
  const run = { id: 'r1', testPlanId: 'p', sessionId: 'page', status: 'failed', createdAt: 1 };
  // The failed run must be stored before the cart is tested, so that the card itself mentions it.
  // The run `r2` comes after the card and decides what holds now.
  store.runs.set('r1', run as TestPlanV2Run);
  await chat.ask('Test the cart');
  store.runs.set('r2', { ...run, id: 'r2', status, createdAt: Date.now() } as TestPlanV2Run);
  chat.script(say(''));
  const told = await chat.ask('Can we ship?');
  expect(told).toContain('failed in their last run before this result: Search');
  expect(told).toContain(words);
  // `tellRecords` puts saved plans ahead of the card when one of them fails and behind it
  // otherwise, so the answer starts with these words in the failed case alone.
  expect(told?.startsWith(words)).toBe(status === 'failed');
});

test('a chat that has begun with a question waits for no test', async () => {
  const chat = newChat(text => (text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_RECORDS'));
  await chat.ask('Can this go live?');
  await chat.ask('The slow page is no bug');
  chat.script(say(''));
  // An exact match, so no "You have asked for" may precede it: neither the opening question nor
  // the remark about the slow page counts as a test still owed.
  expect(await chat.ask('And now?')).toBe('Nothing has been tested in this chat yet.');
});

test('a saved plan that fails is no reason for a release, whatever the model says', async () => {
  const chat = newChat(() => 'CONVERSATION ASKS_FOR_VERDICT');
  const run = { ...savedPlan('Run: Search', 'failed'), id: 'child-1', status: 'completed', endTime: 2 };
  // No card exists yet. `readRecords` picks the runs of saved plans out of the unfinished
  // children, so the failure is known before any result is presented.
  chat.store.session.unfinishedWork = { children: [run] };
  chat.script(say('Yes, ship it.'));
  expect(await chat.ask('Can we ship?')).toMatch(/^Saved plans: 1 failed \(Search\)\./);
});

test('a saved plan that has failed on its own page since is no reason for a release either', async () => {
  const chat = newChat(() => 'CONVERSATION ASKS_FOR_VERDICT');
  const runOf = (testPlanId: string, status: 'passed' | 'failed') => {
    chat.store.plans.set(testPlanId, {
      ...{ id: testPlanId, projectId: chat.store.session.projectId, title: testPlanId, steps: [] },
      ...{ createdAt: 1, updatedAt: 1 },
    } satisfies TestPlanRecord);
    // Created at 5, after the run in the chat that ended at 2. For "Sign in" the later failure
    // therefore replaces the earlier pass, and "Refund" counts although this chat never ran it.
    const run = { id: `later-${testPlanId}`, testPlanId, sessionId: 'page', status, createdAt: 5 };
    chat.store.runs.set(run.id, run as TestPlanV2Run);
  };
  runOf('Sign in', 'failed');
  runOf('Refund', 'failed');
  runOf('Search', 'passed');
  const passed = { ...savedPlan('Run: Sign in', 'passed'), planId: 'Sign in', endTime: 2 };
  chat.store.session.unfinishedWork = { children: [{ ...passed, id: 'child-1', status: 'completed' }] };
  chat.script(say('Yes, ship it.'));
  expect(await chat.ask('Can we ship?')).toMatch(/^Saved plans: 2 failed \(Sign in, Refund\)\./);
  // `tellRuns` words the runs for the prompt as well as for the user, so the model reads the same
  // count that appears below its answer.
  expect(JSON.stringify(chat.requests.at(-1)!.prompt)).toContain('2 failed (Sign in, Refund)');
});

test('whoever releases production reads that a saved plan has failed on staging alone', async () => {
  const chat = newChat(() => 'CONVERSATION ASKS_FOR_VERDICT');
  const children = (['failed', 'passed'] as const).map((status, place) => {
    const host = place === 0 ? 'staging.shop.test' : 'shop.test';
    // `run` is taken out so that its start address can be replaced while the rest of it is kept.
    // Both children share plan `p` and end at 2, and differ in host and status.
    const { run, ...child } = savedPlan('Run: Search', status);
    const ended = { ...child, id: `child-${place}`, planId: 'p', status: 'completed', endTime: 2 };
    return { ...ended, run: { ...run, startUrl: `https://${host}/` } };
  });
  chat.store.session.unfinishedWork = { children };
  chat.store.plans.set('p', { id: 'p', title: 'Search', steps: [] } as unknown as TestPlanRecord);
  chat.script(say('No.'));
  // Runs are told per host. If the plan alone decided, one run would hide the other, and the
  // failure on staging or the pass on production would be lost.
  expect(await chat.ask('Can production go out?')).toContain(
    'Saved plans at staging.shop.test: 1 failed (Search). Saved plans at shop.test: 1 passed.',
  );
});
