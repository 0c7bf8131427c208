/*
 * Checks in which window width agents look again once the user says that something is fixed. The
 * chat's own width is 1440 and a phone's is 390, and the width is read from the first browser
 * action after the records were emptied. Scripted labels stand for the classifier, and explorers
 * play `TESTED`, with a defect report slipped in where one is to be found. Where defects come from
 * two sizes, one test reads the lead agent's prompt and the final verdict instead.
 */
import type { IssueRecord } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { cardsOf } from '../chat/cards.ts';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

// The second column holds functions because the issue's id exists only after the first run.
test.each([
  ['"fixed"', () => 'Fixed'],
  ['the button at it', (id: string) => `[retest:${id}] Re-test issue "The total is wrong"`],
])(
  'what was found on a phone is looked at there again after %s, and the next test as usual',
  async (_, again) => {
    const labels: Record<string, string> = {
      'The total is wrong on my phone': 'QA_TASK_SPECIFIC PHONE_SIZE',
      Fixed: 'QA_TASK_CONTINUATION FIXED',
      'And the search': 'QA_TASK_CONTINUATION',
    };
    let answers = [...TESTED.slice(0, 2), reportIssue, ...TESTED.slice(2)];
    const chat = newCoordinator({
      config: { screenWidth: 1440, screenHeight: 900 },
      question(prompt) {
        if (!prompt.includes('exactly one token')) return undefined;
        // Relies on the prompt ending with the user's message. The button's text matches none of
        // the labels and would get an empty reply, so its re-test has to work without a label.
        return say(labels[Object.keys(labels).find(text => prompt.endsWith(text)) ?? ''] ?? '');
      },
      explorer: () => answers,
    });
    const widthOf = async (text: string) => {
      chat.browserActions.length = 0;
      chat.script(
        callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }),
        say('Done.'),
      );
      await chat.runtime.sendMessage(chat.session, text);
      return chat.browserActions[0]?.config.screenWidth;
    };
    expect(await widthOf('The total is wrong on my phone')).toBe(390);
    answers = TESTED;
    const [id = ''] = chat.store.issues.keys();
    expect(await widthOf(again(id))).toBe(390);
    // The phone size was for the second look alone; a further test returns to the chat's width.
    expect(await widthOf('And the search')).toBe(1440);
  },
);

const WITH_ISSUE = [...TESTED.slice(0, 2), reportIssue, ...TESTED.slice(2)];

// The columns after the name are what the large window shows, what the phone shows, and the
// expected width. If the phone run found nothing, the last defect is the one from the large
// window, hence 1440.
test.each([
  ['nothing', WITH_ISSUE, TESTED, 1440],
  ['a defect', TESTED, WITH_ISSUE, 390],
])(
  'a test on a phone has found %s when it is stopped, and "fixed" is looked at in the right size',
  async (...on) => {
    const [, inLargeWindow, onPhone, width] = on;
    let label = 'QA_TASK_SPECIFIC';
    let answers = inLargeWindow;
    let calls = 0;
    const chat: ReturnType<typeof newCoordinator> = newCoordinator({
      config: { screenWidth: 1440, screenHeight: 900 },
      question: prompt => (prompt.includes('exactly one token') ? say(label) : undefined),
      explorer: () => answers,
      atMoment(name) {
        if (name !== 'explorer' || !label.includes('PHONE')) return;
        calls += 1;
        // The report stands third in `WITH_ISSUE`, so a stop at the fourth moment comes after it.
        // No card tells of a run that broke off, so the defect has to be taken from the agent's
        // own state.
        if (calls === 4) void chat.runtime.stop('user_stopped');
      },
    });
    const widths: unknown[] = [];
    for (const next of [
      'QA_TASK_SPECIFIC',
      'QA_TASK_CONTINUATION PHONE_SIZE',
      'QA_TASK_CONTINUATION FIXED',
    ]) {
      label = next;
      chat.browserActions.length = 0;
      chat.script(
        callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }),
        say('Done.'),
      );
      await chat.runtime.sendMessage(chat.session, `The menu: ${next}`);
      widths.push(chat.browserActions[0]?.config.screenWidth);
      // Only the first round plays `inLargeWindow`; the phone run and the look after it play
      // `onPhone`.
      answers = onPhone;
    }
    expect(widths).toEqual([1440, 390, width]);
  },
);

test.each([
  ['in the usual size', undefined, 'conditional_ship'],
  ['in both', 'mobile', 'ship'],
])('an agent has seen one defect at once and one on a phone, and "fixed" is looked at %s', async (...row) => {
  const [, layout, headline] = row;
  let label = 'QA_TASK_SPECIFIC';
  // One run sees both: the voucher at 1440, then the total after the switch to 390. With two sizes
  // there is no common one to choose, so the lead agent has to be told which defect needs which.
  let answers = [
    ...TESTED.slice(0, 2),
    callTool('report_issue', {
      ...{ title: 'The voucher is not deducted', description: 'The total stays 30.', severity: 'high' },
      ...{ category: 'logical', confidence: 0.9, reproSteps: ['Enter SAVE10'] },
    }),
    callTool('switch_layout', { width: 390, height: 844, intent: 'See it on a phone', screen: 'Cart' }),
    reportIssue,
    ...TESTED.slice(2),
  ];
  const chat = newCoordinator({
    config: { screenWidth: 1440, screenHeight: 900 },
    question(prompt, tool) {
      if (prompt.includes('exactly one token')) return say(label);
      if (tool && prompt.includes('something is fixed')) return callTool(tool, { meant: [1, 2] });
      // The model calls each known defect gone, whatever the size, so the two verdicts differ only
      // through the layout of the second agent.
      return prompt.includes('known defect') ? say('GONE') : undefined;
    },
    explorer: () => answers,
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart, also on a phone');
  [label, answers] = ['QA_TASK_CONTINUATION FIXED', TESTED];
  const look = { type: 'explorer', prompt: 'Look again' };
  chat.script(
    callTool('spawn_agent', { ...look, label: 'Voucher' }),
    callTool('spawn_agent', { ...look, label: 'Total', layout }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'I fixed both');
  const lead = chat.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'spawn_agent'));
  const read = JSON.stringify(lead[0]?.prompt);
  // `\W+` spans the quotes around title and layout, which are escaped in the JSON text.
  expect(/The total is wrong\W+ in \W+mobile/.test(read)).toBe(true);
  expect(cardsOf(chat.store.messages, 'findings').at(-1)?.data.verdict.recommendation).toBe(headline);
});

// In the first row the chat itself found one defect at 1440 and one at 390, so its own width
// stays. In the second, the older defect is only carried forward from elsewhere and doesn't count,
// which leaves the phone as the single size.
test.each([
  ['this chat', 1440],
  ['another chat', 390],
])('a phone shows one defect more than %s knew, and "fixed" is looked at in %d px', async (whose, width) => {
  const voucher = callTool('report_issue', {
    ...{ title: 'The voucher is not deducted', description: 'The total stays 30.', severity: 'high' },
    ...{ category: 'logical', confidence: 0.9, reproSteps: ['Enter SAVE10'] },
  });
  const turns = [
    { label: 'QA_TASK_SPECIFIC', explorer: [...TESTED.slice(0, 2), voucher, ...TESTED.slice(2)] },
    { label: 'QA_TASK_SPECIFIC PHONE_SIZE', explorer: WITH_ISSUE },
    { label: 'QA_TASK_CONTINUATION FIXED', explorer: TESTED },
  ];
  let now = turns[0]!;
  const chat = newCoordinator({
    config: { screenWidth: 1440, screenHeight: 900 },
    question: prompt => (prompt.includes('exactly one token') ? say(now.label) : undefined),
    explorer: () => now.explorer,
  });
  if (whose === 'another chat') {
    const { projectId } = chat.session;
    const known = { id: 'i9', projectId, title: 'Nobody can pay', severity: 'high', status: 'pending' };
    const issue = { ...known, url: 'https://shop.test/cart', createdAt: 1, reproSteps: [] };
    chat.store.issues.set('i9', issue as unknown as IssueRecord);
    turns.shift();
  }
  // The loop assigns the outer `now`, which both stubs read when called, so each turn gets its own
  // label and explorer answers.
  for (now of turns) {
    chat.browserActions.length = 0;
    chat.script(
      callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }),
      say('Done.'),
    );
    await chat.runtime.sendMessage(chat.session, `The cart: ${now.label}`);
  }
  expect(chat.browserActions[0]?.config.screenWidth).toBe(width);
});
