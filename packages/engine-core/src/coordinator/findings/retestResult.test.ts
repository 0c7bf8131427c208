// A click on "Re-test issue", from the message to the last word of the turn.
import type { IssueRecord } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import { faultIn } from '../../evidence/claims/faultsInWords.fixture.ts';
import { pause } from '../../ground/abort.ts';
import { type Answer, fakeBrowser } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';
import { allFine, explorer, findingsIn, turnWith } from './card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

/**
 * Goes unescaped into regular expressions below, so it must stay free of characters that have a
 * meaning there.
 */
const title = 'The total is wrong';
const description = 'The cart shows a total of 5 for two products of 3.';
const repeat = callTool('spawn_agent', { type: 'explorer', label: 'Total', prompt: 'Add two lamps' });
/**
 * The id is fixed, so a test that scripts this call has to store its issue as "i1".
 */
const resolve = callTool('resolve_issue', { issue_id: 'i1', reason: 'Not reproduced on re-test' });
const fine = callTool('present_checkpoint', { type: 'findings', title: 'Total', data: allFine('Total') });
/**
 * Reports at once, without opening a page. Even a judge who says GONE must not close the issue
 * after that.
 */
const broken = [callTool('assistant_v2_report', { status: 'blocked', summary: 'The cart does not open.' })];

/**
 * Swaps the second answer, the one that opens the page, and leaves the rest of the run as it is.
 * The method with() returns a copy, so the shared TESTED stays unchanged for the other tests.
 */
const goTo = (path: string) =>
  TESTED.with(1, callTool('navigate', { url: `https://shop.test/${path}`, intent: 'Go', screen: 'Home' }));

// Each row gives what the lead agent does, what the explorer does, the judge's word, the heading
// of the last message and the stored status. The judge's word closes the issue only where an agent
// was at the right page, and the lead agent's own resolve_issue does not outweigh STILL_THERE.
test.each([
  ['an agent files it again', [repeat], [reportIssue, ...TESTED], '', 'Still there', 'confirmed'],
  ['an agent only tells of it', [repeat], TESTED, 'STILL_THERE', 'Still there', 'confirmed'],
  ['the lead agent calls all fine', [repeat, fine], TESTED, 'STILL_THERE', 'Still there', 'confirmed'],
  ['the lead agent resolves it', [repeat, resolve], TESTED, 'GONE', 'Gone', 'resolved'],
  ['only the lead agent calls it gone', [repeat, resolve], TESTED, 'STILL_THERE', 'Still there', 'confirmed'],
  ['the lead agent says nothing of it', [repeat], TESTED, 'GONE', 'Gone', 'resolved'],
  ['nobody can tell', [repeat], TESTED, 'Hm', 'Not clear yet', 'confirmed'],
  ['the agent did not get that far', [repeat], broken, 'GONE', 'Not clear yet', 'confirmed'],
  ['nobody was sent', [], TESTED, 'GONE', 'Not clear yet', 'confirmed'],
  ['the agent was elsewhere', [repeat], goTo('orders'), 'GONE', 'Not clear yet', 'confirmed'],
  ['it has another number now', [repeat], goTo('cart/18'), 'GONE', 'Gone', 'resolved'],
])('a re-test ends with a plain answer: %s', async (_, work, explorer, word, outcome, status) => {
  const asked: string[] = [];
  const chat = newCoordinator({
    explorer: () => explorer,
    // An empty word leaves the judge without an answer, which readOutcome turns into "unclear". In
    // the first row "Still there" can therefore come only from the issue that the agent files.
    question: prompt => {
      asked.push(prompt);
      return prompt.includes('known defect') && word ? say(word) : undefined;
    },
  });
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'confirmed' };
  // Compared by identity: rows that build a new array get the numbered address. So an agent at
  // cart/18 counts as having been at the page stored as cart/17, while one at orders does not.
  const url = explorer === TESTED ? 'https://shop.test/cart' : 'https://shop.test/cart/17';
  chat.store.issues.set('i1', { ...issue, url, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
  chat.script(...work, say('I have added two lamps.'));
  await chat.runtime.sendMessage(chat.session, `[retest:i1] Re-test issue "${title}"`);
  expect(chat.store.messages.at(-1)?.text).toMatch(new RegExp(`^\\*\\*${outcome}:\\*\\* ${title}`));
  expect(chat.store.issues.get('i1')?.status).toBe(status);
  expect(findingsIn(chat)).toEqual([]);
  // There is no card that would tell what else was to be tested.
  expect(asked.filter(prompt => prompt.includes('each thing that the request wants tested'))).toEqual([]);
});

// The stored page is the wrong address that the link had led to, so an agent for whom the link
// works ends up elsewhere. The evidence names a click, and wouldHaveMet decides whether the deeds
// make up for it. The later judge says GONE in both rows, so the difference in outcome comes from
// ENOUGH or NOT_ENOUGH alone.
test.each([
  ['ENOUGH', 'Gone'],
  ['NOT_ENOUGH', 'Not clear yet'],
])('nobody has to come to the page where a dead link had led: %s', async (use, outcome) => {
  const chat = newCoordinator({
    // The two questions are told apart by their wording in retestOutcome.ts: "An app had a defect"
    // asks about the use of the control, "known defect" about the outcome. Rewording either one
    // there breaks these fakes.
    question(prompt) {
      if (prompt.includes('An app had a defect')) return say(use);
      return prompt.includes('known defect') ? say('GONE') : undefined;
    },
  });
  const url = 'https://shop.test/crat';
  const evidence = { actions: [{ toolName: 'click_at', intent: 'Open the cart', url }] };
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'confirmed' };
  chat.store.issues.set('i1', { ...issue, url, evidence, createdAt: 1, reproSteps: [] } as never);
  chat.script(repeat);
  await chat.runtime.sendMessage(chat.session, `[retest:i1] Re-test issue "${title}"`);
  expect(chat.store.messages.at(-1)?.text).toMatch(new RegExp(`^\\*\\*${outcome}:`));
});

/**
 * Title and description differ from those of the re-tested issue, so that it counts as news and
 * belongs on a card.
 */
const otherDefect = callTool('report_issue', {
  ...{
    title: 'The menu covers the price',
    description: 'On the start page nobody can read what a lamp costs.',
  },
  ...{ severity: 'high', category: 'visual', confidence: 0.9, reproSteps: ['Open the start page'] },
});

// The first run files what the row says and then stops with a question, and the user's reply lets
// it go on. In the second row the judge says GONE, yet the outcome is "Still there": an issue
// filed before the pause still counts after it.
test.each([
  ['nothing', [], 'Gone', []],
  ['it', [reportIssue], 'Still there', []],
  ['something else', [otherDefect], 'Gone', ['The menu covers the price']],
])('a re-test whose agent finds %s and has to ask ends with a plain answer, too', async (...row) => {
  const [, found, outcome, onCard] = row;
  const ask = callTool('assistant_v2_report', { status: 'needs_user', summary: '', question: 'Which lamp?' });
  const chat = newCoordinator({
    // The task holds the user's reply once the agent is resumed, and that selects the second run.
    // In the first run the question takes the place of the closing report.
    explorer: task =>
      task.includes('replied: "The blue one"') ? TESTED : [...TESTED.slice(0, 2), ...found, TESTED[2]!, ask],
    question(prompt) {
      if (prompt.includes('It stands still')) return say('ANSWER');
      return prompt.includes('known defect') ? say('GONE') : undefined;
    },
  });
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'confirmed' };
  const url = 'https://shop.test/cart';
  chat.store.issues.set('i1', { ...issue, url, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
  chat.script(repeat);
  await chat.runtime.sendMessage(chat.session, `[retest:i1] Re-test issue "${title}"`);
  await chat.runtime.sendMessage(chat.session, 'The blue one');
  expect(chat.store.messages.at(-1)?.text).toMatch(new RegExp(`^\\*\\*${outcome}:`));
  // The re-tested issue has its answer in the message and must not appear on a card as well; what
  // was found besides does.
  const cards = findingsIn(chat).flatMap(({ data }) => data.reported_issues ?? []);
  expect(cards.map(each => each.title)).toEqual(onCard);
  // Nothing may be left over from the question, neither a waiting agent nor the request, or the
  // next message would be taken as part of this work.
  expect(chat.runtime.chat.unfinished).toMatchObject({ children: [] });
  expect(chat.runtime.chat.unfinished?.asked).toBeUndefined();
});

// Both the resolve_issue call and the closing message depend on the outcome. A second question to
// the judge would get UNCLEAR, so the message and the stored status agree on "gone" only if the
// first answer is reused. The empty address covers an issue without a page.
test.each(['https://shop.test/cart', ''])(
  'a judge who wavers is asked once, and the answer is what becomes of the issue at "%s"',
  async url => {
    const words = ['GONE', 'UNCLEAR'];
    const chat = newCoordinator({
      explorer: () => TESTED,
      question: prompt => (prompt.includes('known defect') ? say(words.shift()!) : undefined),
    });
    const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'confirmed' };
    chat.store.issues.set('i1', { ...issue, url, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
    chat.script(repeat, resolve, say('I have added two lamps.'));
    await chat.runtime.sendMessage(chat.session, `[retest:i1] Re-test issue "${title}"`);
    expect(chat.store.messages.at(-1)?.text).toMatch(/^\*\*Gone:/);
    expect(chat.store.issues.get('i1')?.status).toBe('resolved');
  },
);

const use = (label: string) => callTool('click_at', { label, intent: 'Try it', screen: 'Cart' });
/**
 * Has a ref and no label, and names "Pay" only in its intent. That must not pass for a use of the
 * control.
 */
const close = callTool('click_at', { ref: 'e7', intent: 'Close the hint beside "Pay"', screen: 'Cart' });
/**
 * The third answer is left out, because the rows below put their own click in its place.
 */
const [note, open, , done] = TESTED as [Answer, Answer, Answer, Answer];

// The first, third and last rows have the same deeds, a click on "Help" after opening the page,
// and differ only in the title. A defect about paying stays "draft", as nobody has paid again,
// while a wrong total shows as soon as the page is seen.
test.each([
  ['used something else on its page', 'Nothing happens on "Pay"', [note, open, use('Help'), done], 'draft'],
  ['only spoken of it', 'Nothing happens on "Pay"', [note, open, close, done], 'draft'],
  ['only looked', 'Paying fails after two tries to pay', [note, open, use('Help'), done], 'draft'],
  ['used it', 'Nothing happens on "Pay"', [note, open, use('Pay'), done], 'resolved'],
  ['used it by its new name', '"Pay" is not translated', [note, open, use('Bezahlen'), done], 'resolved'],
  ['had its page loaded anew for it', 'The total is wrong', [note, use('Help'), done], 'resolved'],
  ['opened its page anew', 'The total is wrong', [note, open, use('Help'), done], 'resolved'],
])('a careless judge calls a blocker gone, and the agent has %s', async (_, title, again, status) => {
  const found = callTool('report_issue', {
    ...{ title, description: 'As seen in the cart.', severity: 'high', category: 'logical' },
    ...{ confidence: 0.9, reproSteps: ['Open the cart', 'Look'] },
  });
  // The explorer callback reads this variable each time it is called, so assigning it anew between
  // two messages changes what the next agent does.
  let answers = [note, open, use('Pay'), found, done];
  // It stays open for the next agent.
  const browser = { ...fakeBrowser([], async () => {}), getStorageState: async () => ({}) as never };
  const chat = newCoordinator({
    deps: { computerUseService: browser },
    explorer: () => answers,
    // The judge is careless on purpose and says GONE unless the prompt tells of "Bezahlen". Then
    // it wants the sentence that readOutcome adds for a repetition in another way, which shows
    // that the verdict of wouldHaveMet reaches it. The control is asked about in lower case,
    // though the agent had clicked "Pay".
    question: prompt =>
      prompt.includes('exactly one token')
        ? say('QA_TASK_SPECIFIC')
        : prompt.includes('known defect')
          ? say(!prompt.includes('Bezahlen') || prompt.includes('count as repeated') ? 'GONE' : 'UNCLEAR')
          : prompt.includes('The control: "pay"')
            ? say(prompt.includes('Bezahlen') ? 'ENOUGH' : 'NOT_ENOUGH')
            : undefined,
  });
  const look = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' });
  chat.script(look, say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  const [issue] = chat.store.issues.values();
  // Nobody mends it in the same millisecond.
  await pause(2);
  answers = again;
  chat.script(look, say('It works now.'));
  await chat.runtime.sendMessage(chat.session, `[retest:${issue!.id}] Re-test it`);
  const said = chat.store.messages.filter(({ role }) => role === 'model').at(-1)?.text;
  expect(said).toContain(status === 'resolved' ? 'Gone' : 'Nobody has looked');
  // What the lead agent makes of it stands behind what is known.
  expect(said).toMatch(/^\*\*(?:Gone|Not clear yet).*It works now\.$/s);
  // The lead agent's words are appended to the answer and must not be sent a second time as a
  // message of their own.
  expect(
    chat.store.messages.filter(({ role, text }) => role === 'model' && text === 'It works now.'),
  ).toEqual([]);
  expect(chat.store.issues.get(issue!.id)?.status).toBe(status);
});

const signIn = callTool('type_project_credential_at', {
  ...{ label: 'Password', credentialName: 'Buyer', intent: 'Sign in' },
});

// Each row gives the steps before the defect is found, the steps of the turn in between, the
// account that the judge has to read of, and how often the browser is cleaned up for the re-test.
// A cleanup is due only in the first row: the defect was found as a guest, and somebody has signed
// in since.
test.each([
  ['a guest', [], [signIn], 'without any stored account', 1],
  ['a guest in a browser that nobody has signed in', [], [], 'without any stored account', 0],
  ['a member', [signIn], [signIn], 'with the stored account "Buyer"', 0],
])('what %s has found is looked for again as it was found', async (_, before, since, words, cleanings) => {
  const cleaned: string[] = [];
  const actions: BrowserActionRequest[] = [];
  const browser = {
    ...fakeBrowser(actions, async () => {}),
    // Fails until the first browser action has been recorded, as there is no session to read
    // before that.
    async getStorageState() {
      if (actions.length === 0) throw new Error('There is no browser');
      return { cookies: [], origins: [] };
    },
    cleanupSession: async (id: string) => void cleaned.push(id),
  };
  const judged: string[] = [];
  let answers = [...before, note, open, reportIssue, done];
  const chat = newCoordinator({
    deps: { computerUseService: browser },
    explorer: () => answers,
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_SPECIFIC');
      if (!prompt.includes('known defect')) return undefined;
      judged.push(prompt);
      return say('UNCLEAR');
    },
  });
  chat.store.credentials.set('Buyer', { secret: 'kettle', login: 'ann' });
  const look = (label: string) =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `See ${label}` });
  chat.script(look('Cart'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  const [issue] = chat.store.issues.values();
  // Opens another page, so that this turn does not look at the defect again but may leave the
  // browser signed in.
  answers = [...since, note, goTo('orders')[1]!, done];
  chat.script(look('Orders'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the orders as Buyer');
  // Contains no sign-in. In the third row the agent is still "Buyer", because the session of the
  // turn before is kept.
  answers = TESTED;
  // Emptied in place, as the callbacks hold these same arrays. What remains to be counted belongs
  // to the re-test alone.
  cleaned.length = 0;
  judged.length = 0;
  chat.script(look('Total'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, `[retest:${issue!.id}] Re-test it`);
  expect(cleaned).toHaveLength(cleanings);
  // One prompt, so the judge is asked once. The defect and the agent must be described with the
  // same account, or the judge could not compare how each saw the app.
  expect(judged).toEqual([expect.stringContaining(`It was found ${words}.`)]);
  expect(judged[0]).toContain(`An agent (${words}) has done`);
});

// The agent files nothing and only tells of the total in its summary. STILL_THERE has to bring
// back a dismissed issue just as a resolved one, and both end as "confirmed".
test.each(['resolved', 'dismissed'])(
  'an issue that was %s long ago speaks against a release again when a re-test finds it there',
  async status => {
    const summary = 'The total is off.';
    const chat = newCoordinator({
      explorer: () => [
        ...TESTED.slice(0, 3),
        callTool('assistant_v2_report', {
          status: 'ok',
          summary,
          coverage: [{ area: 'Cart', tested: ['The total'] }],
        }),
      ],
      question(prompt, tool) {
        if (prompt.includes('known defect')) return say('STILL_THERE');
        // The sentence and the known issue are found by the numbers that the prompt gives them, so
        // that the fault can point to the stored issue. A prompt without the sentence gets no
        // answer.
        const [, sentence] = /\((S\d+)\) The total is off/.exec(prompt) ?? [];
        const [, issues] = /\((I\d+)\) The total is wrong/.exec(prompt) ?? [];
        const faults = [{ sentence, severity: 'high', issues: issues ?? '' }];
        return tool && sentence ? callTool(tool, { faults, parts: [] }) : undefined;
      },
    });
    const issue = { id: 'i1', projectId: 'p1', title, description, status, resolvedAt: 2, dismissedAt: 2 };
    const url = 'https://shop.test/cart';
    chat.store.issues.set('i1', { ...issue, url, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
    chat.script(repeat, say('I have added two lamps.'));
    await chat.runtime.sendMessage(chat.session, '[retest:i1] Re-test it');
    expect(chat.store.messages.at(-1)?.text).toContain('open again');
    // The list has to have exactly one entry: the sentence about the total must not be stored as a
    // second issue beside the old one.
    expect([...chat.store.issues.values()]).toMatchObject([{ status: 'confirmed' }]);
  },
);

// The judge says GONE both times. The first round ends with "Still there" because the agent files
// the issue, and the second shows that this report does not count for a later re-test.
test('an issue that one re-test has met and the next one has not is gone', async () => {
  let answers = [reportIssue, ...TESTED];
  const question = (prompt: string) => (prompt.includes('known defect') ? say('GONE') : undefined);
  const chat = newCoordinator({ explorer: () => answers, question });
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'confirmed' };
  const url = 'https://shop.test/cart';
  chat.store.issues.set('i1', { ...issue, url, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
  for (const outcome of ['Still there', 'Gone']) {
    chat.script(repeat, say('I have added two lamps.'));
    await chat.runtime.sendMessage(chat.session, '[retest:i1] Re-test it');
    expect(chat.store.messages.at(-1)?.text).toContain(outcome);
    answers = TESTED;
  }
  expect(chat.store.issues.get('i1')?.status).toBe('resolved');
});

/**
 * The first sentence repeats the re-tested defect and the second tells of a new one that is never
 * filed. Only the second may become a card entry.
 */
const toldBesides = callTool('assistant_v2_report', {
  ...{ status: 'done', summary: 'The total is as it was. Nobody can pay.' },
  coverage: [{ area: 'Cart', tested: ['The total'] }],
});

test.each([
  ['is over with its answer', [reportIssue, ...TESTED], []],
  [
    'shows on a card what else was found',
    [reportIssue, otherDefect, ...TESTED],
    ['The menu covers the price'],
  ],
  [
    'shows on a card what its agent only tells',
    [reportIssue, ...TESTED.slice(0, 3), toldBesides],
    ['Nobody can pay'],
  ],
])('a re-test %s, and the next test is about itself', async (_, retest, news) => {
  let answers = retest;
  const chat = newCoordinator({
    explorer: () => answers,
    // Answers once the new sentence stands numbered in the prompt, which the closing bracket
    // before it shows. Other questions stay without an answer.
    question: prompt =>
      prompt.includes('"faults"') && prompt.includes(') Nobody can pay')
        ? callTool('answer', {
            faults: [faultIn(prompt, 'Nobody can pay')],
            parts: [{ part: 'All', deeds: [1] }],
          })
        : undefined,
  });
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'draft' };
  const url = 'https://shop.test/cart';
  const record = { ...issue, url, severity: 'high', createdAt: 1, reproSteps: [] };
  chat.store.issues.set('i1', record as unknown as IssueRecord);
  chat.script(repeat, say('I have added two lamps.'));
  await chat.runtime.sendMessage(chat.session, '[retest:i1] Re-test it');
  expect(chat.store.messages.at(-1)?.text).toContain('Still there');
  const titlesOn = (card?: FindingsMessageArgs) => card?.data.reported_issues?.map(each => each.title) ?? [];
  expect(titlesOn(findingsIn(chat)[0])).toEqual(expect.arrayContaining(news));
  // Works as a count of cards because a row has at most one piece of news: no title means no card,
  // and one title means one card.
  expect(findingsIn(chat)).toHaveLength(news.length);

  answers = TESTED;
  const search = callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Look for a lamp' });
  chat.script(
    search,
    callTool('present_checkpoint', { type: 'findings', title: 'Search', data: allFine('Search') }),
  );
  await chat.runtime.sendMessage(chat.session, 'Test the search');
  const { data } = findingsIn(chat).at(-1)!;
  // The card names the search alone, so neither the area nor the verdict of the re-test carries
  // over, although its issue is severe and was just found still there.
  expect(data.tested_areas.map(({ name }) => name)).toEqual(['Search']);
  expect(data.verdict.recommendation).not.toBe('do_not_ship');
});

// After the re-test the latest card holds only the menu defect, while the first issue stands on
// the card before it. "All fixed" has to reach both, so lookAgain cannot stop at the latest card.
test('what was found before a re-test left a card of its own is looked at again, too', async () => {
  let [label, outcome] = ['QA_TASK_SPECIFIC', 'STILL_THERE'];
  const small = callTool('report_issue', {
    ...{ title, description, severity: 'medium', category: 'logical', confidence: 0.9, reproSteps: ['Look'] },
  });
  let answers = [note, open, use('Pay'), small, done];
  const chat = newCoordinator({
    explorer: () => answers,
    question(prompt) {
      if (prompt.includes('exactly one token of this list')) return say(label);
      if (!prompt.includes('known defect')) return undefined;
      // GONE is given only when the prompt quotes "All fixed". This checks that the user's words
      // get to the judge, not merely that it is asked.
      return say(outcome !== 'GONE' || prompt.includes('All fixed') ? outcome : 'UNCLEAR');
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  const [issue] = chat.store.issues.values();
  answers = [otherDefect, note, open, use('Pay'), done];
  chat.script(repeat, say('It is there.'));
  await chat.runtime.sendMessage(chat.session, `[retest:${issue!.id}] Re-test it`);
  [label, outcome] = ['QA_TASK_CONTINUATION ALL_FIXED', 'GONE'];
  answers = [note, open, use('Pay'), done];
  chat.script(repeat, fine);
  // Makes a message of over 2,400 characters. wishesSince keeps the first 2,000 of each message,
  // so the opening words survive; a cut that kept the end would lose them and leave the issues
  // open.
  const notes = 'The sum is rounded now. '.repeat(100);
  await chat.runtime.sendMessage(chat.session, `All fixed, test it again. ${notes}`);
  expect([...chat.store.issues.values()].map(({ status }) => status)).toEqual(['resolved', 'resolved']);
});

// The second message comes either while the explorer of the re-test is at work or once the turn is
// over. In both cases its own find must get a card and not be swallowed by the plain answer of the
// re-test.
test.each(['while it runs', 'after it'])('a message %s has a result of its own', async when => {
  let label = 'QA_TASK_SPECIFIC';
  let other: Promise<void> | undefined;
  const chat: ReturnType<typeof newCoordinator> = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say(label) : undefined),
    explorer: task => (task.includes('the menu') ? [otherDefect, ...TESTED] : TESTED),
    atMoment(name) {
      // The second message sends an explorer, too. The assignment happens once, so that this
      // explorer does not set off yet another message.
      if (name === 'explorer' && when === 'while it runs') other ??= writeOn();
    },
  });
  const writeOn = async () => {
    // Nobody writes in the millisecond in which the agent starts.
    await pause(2);
    chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Menu', prompt: 'Test the menu' }), fine);
    await chat.runtime.sendMessage(chat.session, 'Also test the menu');
  };
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'pending' };
  chat.store.issues.set('i1', { ...issue, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
  chat.script(repeat, say('I have added two lamps.'));
  await chat.runtime.sendMessage(chat.session, '[retest:i1] Re-test it');
  label = 'QA_TASK_CONTINUATION';
  // The message sent in between may still be at work when the re-test returns, so it is awaited
  // here. In the other row nothing was sent yet, and it goes out now.
  await (other ?? writeOn());
  // Takes the first card, so a card left by the re-test itself would fail the check.
  const [card] = findingsIn(chat);
  expect(card?.data.reported_issues).toMatchObject([{ title: 'The menu covers the price' }]);
});

// Covers three places for one kind of defect: two stored copies, and an issue that stands only on
// a card because a control did not work. For the latter findIssue builds a record from the card,
// and settle stores it once it is gone.
test('a defect that is gone is gone for all chats that have met it, and for the card that alone tells of it', async () => {
  const malfunction = { control: 'Pay button', expectedOutcome: 'An order', observedOutcome: 'Nothing' };
  const question = (prompt: string) => (prompt.includes('known defect') ? say('GONE') : undefined);
  const { chat, ...first } = await turnWith(
    [explorer('Cart', { observedControlMalfunctions: [malfunction] })],
    newCoordinator({ question }),
  );
  await first.present(allFine('Cart'));
  await first.end();
  const { projectId } = chat.session;
  const known = {
    projectId,
    title,
    description,
    severity: 'high',
    status: 'confirmed',
    url: '',
    reproSteps: [],
  };
  for (const id of ['i1', 'i2']) {
    chat.store.issues.set(id, { ...known, id, createdAt: 1 } as unknown as IssueRecord);
  }
  const onCard = findingsIn(chat)[0]!.data.reported_issues![0]!.id;
  // "i2" is left out on purpose: it has to be closed along with "i1", as a copy of the same
  // defect.
  for (const id of ['i1', onCard]) {
    chat.script(repeat, say('I have added two lamps.'));
    await chat.runtime.sendMessage(chat.session, `[retest:${id}] Re-test it`);
    expect(chat.store.messages.at(-1)?.text).toContain('marked as resolved');
  }
  const next = await turnWith([explorer('Search')], chat);
  await next.present(allFine('Search'));
  await next.end();
  // "ship" shows that neither the copy that was not re-tested nor the issue on the old card still
  // speaks against a release.
  expect(findingsIn(chat).at(-1)!.data.verdict).toMatchObject({
    recommendation: 'ship',
    rationale: 'All fine.',
  });
});
