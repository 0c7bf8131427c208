/*
 * Calls `resolve_issue` in a coordinator with scripted models and checks the status in which an
 * issue ends. The user's word can dismiss it, a later test can resolve it, and `is_defect` can
 * bring it back. Tests of the user's word script the lead agent's call and then send a message;
 * the others put the issue into the store and call the tool during a turn. The `question`
 * functions answer side questions by looking for pieces of the prompt, so rewording such a prompt
 * leaves it unanswered here.
 */
import type { IssueRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { rememberTypedSecrets } from '../chat/typedCredentials.ts';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';
import { allFine, explorer, findingsIn, savedPlan, turnWith } from '../findings/card.fixture.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';

test('an issue that the user dismisses while it is being resolved stays dismissed', async () => {
  const issue = {
    id: 'i1',
    projectId: 'p1',
    status: 'confirmed',
    title: 'The total is wrong',
  } as IssueRecord;
  // The dismissal comes in at `issues.change`, when the tool is already at work on an issue that
  // was confirmed.
  const chat = newCoordinator({
    atMoment: name => {
      if (name === 'issues.change') chat.store.issues.set('i1', { ...issue, status: 'dismissed' });
    },
  });
  chat.store.issues.set('i1', issue);
  await chat.beginTurn();
  expect(await chat.answerTo('resolve_issue', { issue_id: 'i1' })).toMatchObject({ status: 'dismissed' });
  // `resolvedAt` is set although the status stays: the change has to be applied to the record as
  // it is by then, not to the one read before.
  expect(chat.store.issues.get('i1')).toMatchObject({ status: 'dismissed', resolvedAt: expect.any(Number) });
});

test('what somebody else has decided meanwhile is told in the chat, and ends nothing', async () => {
  // Stands for a store that refuses the decision. The error has to come back as an answer that the
  // model can pass on, and not break off the turn.
  const chat = newCoordinator({
    async atMoment(name) {
      if (name === 'issues.decide') throw new Error('Somebody else has confirmed it meanwhile.');
    },
  });
  const issue = { id: 'i1', projectId: 'p1', status: 'dismissed', title: 'The total is wrong' };
  chat.store.issues.set('i1', issue as IssueRecord);
  await chat.beginTurn();
  const { error } = await chat.answerTo('resolve_issue', { issue_id: 'i1', is_defect: true });
  expect(error).toContain('Somebody else has confirmed it meanwhile. Tell the user');
});

test('a defect that only a card tells is stored without the password that the user has written since', async () => {
  const chat = newCoordinator();
  // This is how the runtime learns the password. The description below still has it in full.
  rememberTypedSecrets(chat.runtime, 'password: hunter2!x');
  const description = 'Nothing happens after hunter2!x is typed';
  const onCard = { id: 'i1', title: 'Broken button', description } as IssueRecord;
  // The store has no "i1" yet, so `decide` has to write the card's record itself, and the password
  // has to be gone by then.
  await chat.runtime.baseDeps.issuesRepo.decide(onCard, 'dismissed');
  expect(chat.store.issues.get('i1')?.description).toBe('Nothing happens after [stored password] is typed');
});

// The judge quotes the same words in both rows, but only the first message contains them. A
// quotation that the user never wrote must not dismiss anything.
test.each([
  ['One loans is how we say it, leave that', 'is how we say it', 'dismissed'],
  ['Have another look at the loans', 'is how we say it', 'draft'],
])('the user writes "%s", and the model reads "%s" in it', async (text, words, status) => {
  // Two questions are answered: what kind of message this is, and which defects the user calls
  // none. Only the second comes with a tool.
  const chat = newCoordinator({
    question(prompt, tool) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_SPECIFIC');
      const isAsked = prompt.includes('does the user say that it is none');
      return tool && isAsked ? callTool(tool, { meant: [{ number: 1, words }] }) : undefined;
    },
    explorer: () => [TESTED[0]!, reportIssue, ...TESTED.slice(1)],
  });
  await chat.runtime.sendMessage(chat.session, 'Test the loans');
  // The issue gets its id during the first message, so the script for the second can only be
  // written now.
  const [id = ''] = chat.store.issues.keys();
  chat.script(callTool('resolve_issue', { issue_id: id, reason: 'Intended' }), say('All right.'));
  await chat.runtime.sendMessage(chat.session, text);
  expect(chat.store.issues.get(id)?.status).toBe(status);
  const isDismissed = status === 'dismissed';
  // The decision has to reach the card as well as the store. When nothing was decided, the card
  // has no such field at all.
  expect(findingsIn(chat)[0]?.issueDecisions).toEqual(isDismissed ? { [id]: 'dismissed' } : undefined);
});

// The lead agent always asks to dismiss the second defect. With [1] the user has excused the other
// one, so that request must fail as it does with none.
test.each([
  ['That is no bug', [], 'draft'],
  ['The second one is meant to be so', [2], 'dismissed'],
  ['The first one is meant to be so', [1], 'draft'],
])('the lead agent dismisses the second of two defects after "%s"', async (text, meant, status) => {
  // The judge answers only if the prompt lists both defects in this order, so the numbers in
  // `meant` count from 1 in that list.
  const { chat, present, end } = await turnWith(
    [explorer('Shop', { issues: [reportedIssue('Search finds nothing'), reportedIssue('A typo')] })],
    newCoordinator({
      question(prompt, tool) {
        if (prompt.includes('exactly one token')) return say('QA_RECORDS CHANGE');
        if (!tool || !/1\. Search finds nothing.*\n2\. A typo/.test(prompt)) return undefined;
        return callTool(tool, { meant: meant.map(number => ({ number, words: text })) });
      },
    }),
  );
  await present(allFine('Shop'));
  await end();
  // Index 1 is the defect that the judge knows as number 2.
  const id = findingsIn(chat)[0]!.data.reported_issues![1]!.id;
  chat.script(callTool('resolve_issue', { issue_id: id, reason: 'Intended' }), say('All right.'));
  await chat.runtime.sendMessage(chat.session, text);
  // "pending" is taken for "draft" here: what matters is whether the issue was dismissed.
  expect(chat.store.issues.get(id)?.status.replace('pending', 'draft')).toBe(status);
});

test('a mere "yes" to the agent that has reported a defect and asks whether it is meant to be so closes that', async () => {
  const question = 'Two products of 3 make 5. Is that meant to be so?';
  // The agent reports the defect and then stops with a question, so the user's next message is a
  // reply to it.
  const steps = [
    callTool('click_at', { label: 'Pay', intent: 'Pay', screen: 'Cart' }),
    reportIssue,
    callTool('assistant_v2_report', { status: 'needs_user', summary: 'I tried the cart.', question }),
  ];
  // "Yes" means nothing by itself. The judge finds a defect in it only if the prompt also holds
  // the agent's question, so the test fails if that is left out.
  const chat = newCoordinator({
    question(prompt, tool) {
      if (prompt.includes('It stands still')) return say('ANSWER');
      if (prompt.includes('exactly one token')) return say('QA_TASK_SPECIFIC');
      if (!tool || !prompt.includes('<message>Yes</message>')) return undefined;
      return callTool(tool, { meant: prompt.includes(question) ? [{ number: 1, words: 'Yes' }] : [] });
    },
    explorer: task => (task.includes('replied: "Yes"') ? TESTED : steps),
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // Here the lead agent gives the title in place of an id.
  chat.script(
    callTool('resolve_issue', { issue_id: 'The total is wrong', reason: 'Meant to be so' }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Yes');
  expect([...chat.store.issues.values()].map(({ status }) => status)).toEqual(['dismissed']);
});

const WRONG = 'The cart shows a total of 5 for two products of 3.';
const cart = 'https://shop.test/cart';
/** As the judge reads what the agents tell. */
const judgedAs = (word: string) =>
  newCoordinator({ question: prompt => (prompt.includes('known defect') ? say(word) : undefined) });
interface Case {
  /**
   * When the issue was created, 5 by default. It is on the same scale as `sent`, which is 6, so an
   * agent normally starts after the defect was found.
   */
  found?: number;
  tested?: Partial<ExplorerResult>;
  sent?: number;
  /**
   * The judge's word, "GONE" by default.
   */
  told?: string;
  /**
   * How the saved plan ended that belongs to the issue. Without it no plan was run.
   */
  run?: 'passed' | 'failed';
}

// To resolve the issue, an agent must have started after it was found, been on its page and not
// reported it again, and the judge must say "GONE"; or its plan must have passed. The query in
// `?step=2` does not make it another page. An answer like "Hm" leaves the issue as it is.
test.each<[string, Case, string]>([
  ['nobody was sent', {}, 'confirmed'],
  ['an agent has been there before', { tested: { visitedUrls: [cart] }, sent: 4 }, 'confirmed'],
  ['an agent was elsewhere', { tested: { visitedUrls: ['https://shop.test/'] } }, 'confirmed'],
  [
    'an agent has met it again',
    { tested: { visitedUrls: [cart], issues: [reportedIssue('The total is wrong')] } },
    'confirmed',
  ],
  [
    'an agent has met it again and calls it something else',
    {
      tested: {
        visitedUrls: [cart],
        issues: [reportedIssue('The total is still wrong', { description: WRONG })],
      },
    },
    'confirmed',
  ],
  [
    'it was found in this turn',
    { found: Number.MAX_SAFE_INTEGER, tested: { visitedUrls: [cart] } },
    'confirmed',
  ],
  ['its plan fails again', { run: 'failed' }, 'confirmed'],
  ['its plan passes', { run: 'passed' }, 'resolved'],
  ['an agent has repeated its steps', { tested: { visitedUrls: [`${cart}?step=2`] } }, 'resolved'],
  [
    'an agent tells that it is still there',
    { tested: { visitedUrls: [cart] }, told: 'STILL_THERE' },
    'confirmed',
  ],
  ['nobody can tell', { tested: { visitedUrls: [cart] }, told: 'Hm' }, 'confirmed'],
])(
  'a page calls its defect intended, and %s',
  async (_, { found = 5, tested, sent = 6, run, told }, status) => {
    const children = [
      ...(tested ? [explorer('Cart', tested, { startTime: sent })] : []),
      ...(run ? [{ ...savedPlan('Run: Cart', run), planId: 'plan', startTime: sent }] : []),
    ];
    // Since the judge says "GONE" unless the row says otherwise, most rows that stay confirmed do
    // so for another reason than its word.
    const { chat, end } = await turnWith(children, judgedAs(told ?? 'GONE'));
    const issue = {
      ...{ id: 'i1', projectId: 'p1', status: 'confirmed', title: 'The total is wrong', url: cart },
      description: WRONG,
      relatedTestPlanId: 'plan',
    };
    chat.store.issues.set('i1', { ...issue, createdAt: found } as IssueRecord);
    // The reason cites the page and not the user, and in no row does it get the issue dismissed.
    await chat.answerTo('resolve_issue', { issue_id: 'i1', reason: 'Intended, says the page' });
    expect(chat.store.issues.get('i1')?.status).toBe(status);
    await end();
  },
);

// Both agents visit the cart after the defect was found. They differ only in whether the page was
// loaded anew for the second.
test.each([
  ['was loaded for the next one', { hasLoadedFirst: true }, 'resolved'],
  ['may be from before the fix', {}, 'confirmed'],
] as const)('the page on which one agent ended %s', async (_, start, status) => {
  const next = explorer('Cart', { visitedUrls: [cart], ...start }, { startTime: 6 });
  const { chat, end } = await turnWith([next], judgedAs('GONE'));
  const childAgent = { id: 'earlier', label: 'Cart', type: 'explorer' } as const;
  // An earlier agent was on the cart at time 4, before the defect at 5. The next one starts at 6
  // and may still have that old page before it.
  const step = { id: 'm1', sessionId: 'chat', role: 'system', text: '', timestamp: 4, url: cart, childAgent };
  chat.store.messages.push(step as never);
  const issue = { id: 'i1', projectId: 'p1', status: 'confirmed', title: 'The total is wrong', url: cart };
  chat.store.issues.set('i1', { ...issue, createdAt: 5 } as IssueRecord);
  await chat.answerTo('resolve_issue', { issue_id: 'i1', reason: 'Not reproduced on re-test' });
  expect(chat.store.issues.get('i1')?.status).toBe(status);
  await end();
});

test('the lead agent hears what nobody has tried, and has no reason to call that mended', async () => {
  // The agent was on the right page but clicked only "Help". Having been there is not enough if
  // the defect belongs to one control.
  const { chat, end } = await turnWith(
    [explorer('Cart', { visitedUrls: [cart], deeds: ['click "Help"'] }, { startTime: 6 })],
    newCoordinator({
      question: prompt => (prompt.includes('The control: ') ? say('NOT_ENOUGH') : undefined),
    }),
  );
  const issue = {
    id: 'i1',
    projectId: 'p1',
    status: 'confirmed',
    title: 'Nothing happens on "Pay"',
    url: cart,
  };
  // `used` names the control with which the defect showed. The answer below has to name it too, so
  // that the lead agent knows what is left to try.
  const evidence = { capturedAt: 5, actions: [], used: ['Pay'] };
  chat.store.issues.set('i1', { ...issue, evidence, reproSteps: [], createdAt: 5 } as unknown as IssueRecord);
  const { error } = await chat.answerTo('resolve_issue', { issue_id: 'i1', reason: 'Not reproduced' });
  expect(error).toContain('it shows when "Pay" is used');
  await end();
});

// Without an address, the agent's label has to tell whether it tested the right thing: "Payment"
// is in the title, "Footer" is not. After a fix, an agent with another label counts as well.
test.each([
  ['Footer', {}, 'confirmed'],
  ['Payment', {}, 'resolved'],
  // That is decided at the end of the turn.
  ['Check again', { retested: 'i1' }, 'confirmed'],
  ['Look at the checkout', { isAfterFix: true }, 'resolved'],
])('an issue without an address, and an agent that tested "%s"', async (label, asked, status) => {
  const { chat, turn, end } = await turnWith([explorer(label, {}, { startTime: 6 })], judgedAs('GONE'));
  // Puts the row's marks on the turn itself, before the tool reads them.
  Object.assign(turn, asked);
  const issue = { id: 'i1', projectId: 'p1', status: 'confirmed', title: 'Payment reported a broken button' };
  chat.store.issues.set('i1', { ...issue, url: '', createdAt: 5 } as IssueRecord);
  await chat.answerTo('resolve_issue', { issue_id: 'i1', reason: 'Mended' });
  expect(chat.store.issues.get('i1')?.status).toBe(status);
  await end();
});

test('whoever judges whether a defect is gone reads what the saved plan has done', async () => {
  const read: string[] = [];
  const child = { ...savedPlan('Run: Cart', 'passed'), startTime: 6 };
  const { chat, turn, end } = await turnWith(
    [child],
    newCoordinator({
      // `push` returns the new length, which is never 0, so it notes the prompt and still lets the
      // condition hold.
      question: prompt => (prompt.includes('known defect') && read.push(prompt) ? say('GONE') : undefined),
    }),
  );
  turn.isAfterFix = true;
  const stepResults = [{ stepIndex: 1, status: 'passed', step: { text: 'Pay' }, note: 'Thanks is shown' }];
  // Stored under the id of the child's run, which is where the step and its note have to be read
  // from.
  chat.store.runs.set(child.run!.id, { id: child.run!.id, stepResults } as never);
  const issue = { id: 'i1', projectId: 'p1', status: 'confirmed', title: 'Nobody can pay', url: '' };
  chat.store.issues.set('i1', { ...issue, createdAt: 5 } as IssueRecord);
  await chat.answerTo('resolve_issue', { issue_id: 'i1', reason: 'Mended' });
  // The judge is asked just once, and its prompt has the step together with the note on it.
  expect(read).toEqual([expect.stringContaining('Pay (Thanks is shown)')]);
  await end();
});

test('the card tells what is gone, also where the lead agent has settled that itself', async () => {
  const { chat, present, end } = await turnWith(
    [explorer('Cart', { visitedUrls: [cart] }, { startTime: 6 })],
    judgedAs('GONE'),
  );
  const issue = { id: 'i1', projectId: 'p1', status: 'confirmed', title: 'The total is wrong', url: cart };
  chat.store.issues.set('i1', { ...issue, createdAt: 5 } as IssueRecord);
  // Resolved before the card is presented, so the card has to learn of it from what the turn has
  // already settled.
  await chat.answerTo('resolve_issue', { issue_id: 'i1', reason: 'Not reproduced on re-test' });
  await present(allFine('Cart'));
  expect(findingsIn(chat)[0]?.data.verdict.rationale).toContain('No longer there: The total is wrong.');
  await end();
});

test('a defect that the user has dismissed, and calls one after all in another chat, speaks against a release again', async () => {
  // Sorts a message by its last character: a question asks for a verdict, anything else changes
  // records.
  const label = (text: string) =>
    text.endsWith('?') ? 'CONVERSATION ASKS_FOR_VERDICT' : 'QA_RECORDS CHANGE';
  // The message to be sorted is the last line of the prompt.
  const chat = newCoordinator({
    question: prompt =>
      prompt.includes('exactly one token') ? say(label(prompt.trimEnd().split('\n').at(-1)!)) : undefined,
  });
  const title = 'The total is wrong';
  const issue = { id: 'i1', projectId: 'p1', status: 'dismissed', title, severity: 'high', dismissedAt: 5 };
  chat.store.issues.set('i1', {
    ...issue,
    description: '',
    reproSteps: [],
    url: '',
  } as unknown as IssueRecord);
  // Of other chats the user and the agent know titles alone.
  const again = { issue_id: title, reason: 'The user says so', is_defect: true };
  // `is_defect` turns the call round: the dismissed issue is to count as a defect again.
  chat.script(callTool('resolve_issue', again), say('Noted.'));
  await chat.runtime.sendMessage(chat.session, 'I was wrong, that total is a bug');
  chat.script(say('Yes.'));
  await chat.runtime.sendMessage(chat.session, 'Can we ship?');
  // The scripted reply is just "Yes.", so the line with the open defect and its severity has to be
  // added by the coordinator.
  expect(chat.store.messages.at(-1)?.text).toContain(`- ${title} (high)`);
});
