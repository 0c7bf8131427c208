/*
 * Plays whole chats against a scripted coordinator and looks at which plans end up in the store. A
 * plan gets there in two ways: the scripted model calls `save_test_plan`, or the draft in an
 * explorer's report is saved because the user wished for it. The tests check that these two do not
 * save the same thing twice, that the findings card points to the saved plans, and that a wish
 * outlasts a stopped or empty test.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say, TESTED } from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';

for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();

const steps = [
  { type: 'action', text: 'Open https://shop.test/cart' },
  { type: 'action', text: 'Click "Pay"' },
  { type: 'verify', text: 'It is paid', criteria: [{ check: '"Thank you" is shown', strict: true }] },
];
const done = callTool('assistant_v2_report', {
  ...{ status: 'done', summary: 'People can pay.', draftTestCase: { title: 'Pay', steps } },
  coverage: [{ area: 'Cart', tested: ['People can pay'] }],
});
const loggedIn = callTool('assistant_v2_report', {
  ...{ status: 'done', summary: 'People can log in.' },
  draftTestCase: {
    title: 'Log in',
    steps: [
      { type: 'setup', text: 'Open https://shop.test/login' },
      { type: 'action', text: 'Log in as Ada' },
      { type: 'verify', text: 'Look at the top', criteria: [{ check: '"Ada" is shown', strict: true }] },
    ],
  },
  coverage: [{ area: 'Login', tested: ['People can log in'] }],
});
const WORK = TESTED.slice(0, 3);

function newChat(work = WORK, atMoment?: (name: string) => unknown) {
  const chat = newCoordinator({
    // The answer depends on how the prompt ends: "Make it a plan" gives QA_RECORDS with SAVE_PLAN,
    // another ending in "plan" gives QA_TASK_SPECIFIC with SAVE_PLAN, and "Test the cart" gives
    // QA_TASK_SPECIFIC alone.
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(
            `${prompt.endsWith('Make it a plan') ? 'QA_RECORDS' : 'QA_TASK_SPECIFIC'} ${prompt.endsWith('plan') ? 'SAVE_PLAN' : ''}`,
          )
        : undefined,
    // `work` is spread anew for each explorer, so a test can add to its array between two
    // messages.
    explorer: task => [...work, ...Array(3).fill(/Test the login/.test(task) ? loggedIn : done)],
    atMoment,
  });
  return {
    ...chat,
    send: (text: string) => chat.runtime.sendMessage(chat.store.session, text),
    saved: () => [...chat.store.plans.values()].map(({ title }) => title),
  };
}
const WISH = 'Test the cart and save it as a plan';
const send = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' });

test('a test that the user wants saved is a plan, once, and no later test is', async () => {
  const chat = newChat();
  await chat.send(WISH);
  expect(chat.saved()).toEqual(['Pay']);
  const [id] = chat.store.plans.keys();
  expect(findingsIn(chat)[0]?.savedPlanIdsByIndex).toEqual({ 0: id });
  // Counts over the whole chat, so later checks compare with an earlier count.
  const countQuestions = () =>
    chat.requests.filter(({ prompt }) => JSON.stringify(prompt).includes('the plan lacks')).length;
  expect(countQuestions()).toBe(1);

  chat.script(send, say('Done.'));
  await chat.send('Now the search');
  expect(chat.saved()).toEqual(['Pay']);
  // The model may think of it by itself.
  const before = countQuestions();
  // Same steps as the explorer's draft under another title: the model's plan stands for the draft,
  // and no second "Pay" appears.
  chat.script(send, callTool('save_test_plan', { title: 'My cart', steps }), say('Done.'));
  await chat.send(WISH);
  expect(chat.saved()).toEqual(['Pay', 'My cart']);
  expect(countQuestions()).toBe(before + 1);
});

test('the card shows what the model has saved by itself, and the rest is saved as well', async () => {
  const chat = newChat();
  await chat.send('Test the cart');
  // The card stands there already.
  chat.script(callTool('save_test_plan', { title: 'Pay', steps }), say('Saved.'));
  // This does not end in "plan", so the only save comes from the model's own call.
  await chat.send('Good, keep that');
  const [first] = chat.store.plans.keys();
  expect(findingsIn(chat)[0]?.savedPlanIdsByIndex).toEqual({ 0: first });

  const sendToLogin = callTool('spawn_agent', { type: 'explorer', label: 'Login', prompt: 'Test the login' });
  chat.script(send, sendToLogin, callTool('save_test_plan', { title: 'My cart', steps }), say('Done.'));
  await chat.send('Test cart and login and make each a plan');
  expect(chat.saved()).toEqual(['Pay', 'My cart', 'Log in']);
  const [, mine, other] = chat.store.plans.keys();
  // Index 0 is the cart, which the model saved itself, and index 1 the login, which was saved from
  // its draft.
  expect(findingsIn(chat)[1]?.savedPlanIdsByIndex).toEqual({ 0: mine, 1: other });
});

test('what was tested before is saved when the user says so, also if the model only claims to', async () => {
  const chat = newChat();
  await chat.send('Test the cart');
  // The first round saves the plan although the model calls no tool. The second finds it saved and
  // adds none.
  for (const claim of ['Saved.', 'It is saved already.']) {
    chat.script(say(claim));
    await chat.send('Good. Make it a plan');
    expect(chat.saved()).toEqual(['Pay']);
    expect(chat.store.messages.at(-1)?.text).toBe(claim);
  }
  const [id] = chat.store.plans.keys();
  expect(findingsIn(chat)[0]?.savedPlanIdsByIndex).toEqual({ 0: id });
});

test('plans that begin alike are each saved', async () => {
  // Both plans share these three steps and differ only in the change and the check after them.
  const way = ['Open https://shop.test', 'Log in as Ada', 'Open the settings'];
  const planOf = (title: string) => {
    const look = {
      type: 'verify',
      text: 'Look',
      criteria: [{ check: `The ${title} is kept`, strict: true }],
    };
    return {
      title,
      steps: [...way, `Change the ${title}`].map(text => ({ type: 'action', text })).concat(look as never),
    };
  };
  const chat = newCoordinator({
    question: prompt =>
      prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC SAVE_PLAN') : undefined,
    explorer(task) {
      // The dot stops at a line break, so only the line right after "User request:" decides, not a
      // mention of the language elsewhere in the task.
      const title = /User request:\n.*language/.test(task) ? 'language' : 'time zone';
      const draft = { status: 'done', summary: 'It works.', draftTestCase: planOf(title) };
      return [...WORK, ...Array(3).fill(callTool('assistant_v2_report', draft))];
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the language');
  // Each message here is answered with SAVE_PLAN, so the first may have left a "language" plan,
  // whose title would make the later `save_test_plan` refuse.
  chat.store.plans.clear();
  const test = (label: string) =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test the ${label}` });
  chat.script(
    test('language'),
    test('time zone'),
    callTool('save_test_plan', planOf('language')),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Test language and time zone, and make each a plan');
  expect([...chat.store.plans.values()].map(({ title }) => title)).toEqual(['language', 'time zone']);
});

test('it is saved also when the test was stopped and goes on', async () => {
  let isStopped = false;
  const chat = newChat(WORK, name => {
    // Stops only the first explorer; without the flag the one after "continue" would be stopped,
    // too.
    if (name !== 'explorer' || isStopped) return;
    isStopped = true;
    void chat.runtime.stop('user_stopped');
  });
  await chat.send(WISH);
  expect(chat.saved()).toEqual([]);
  chat.script(send, say('Done.'));
  // "continue" itself gets no SAVE_PLAN, so the wish must come from the earlier message.
  await chat.send('continue');
  expect(chat.saved()).toEqual(['Pay']);
});

test('a plan that nobody has carried out is not saved before somebody does, and the user hears it', async () => {
  // With no work the explorer goes straight to its report, which says "done" and has a draft, yet
  // that is not enough for a plan.
  const work: typeof WORK = [];
  const chat = newChat(work);
  await chat.send(WISH);
  expect(chat.saved()).toEqual([]);
  expect(chat.store.messages.at(-1)?.text).toContain('saved no test plan');

  // Fills the very array that `newChat` holds, so the next explorer does the steps before it
  // reports.
  work.push(...WORK);
  chat.script(send, say('Done.'));
  await chat.send('continue');
  expect(chat.saved()).toEqual(['Pay']);
});
