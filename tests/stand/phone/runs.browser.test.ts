// Whole runs of plans on the stand's phone, with agents whose word may be worth nothing.
import type { PlanStep } from '@zorvanta/shared-types';
import { test as anyTest, expect } from 'vitest';
import type { ISupervisorService } from '../../../packages/engine-core/src/contracts/services.ts';
import type { ModelCallOptions } from '../../../packages/engine-core/src/llm/modelClient.ts';
import {
  type Answer,
  callTool,
  newPlan,
  newRunner,
} from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { SMALL_APPS } from '../smallApps/apps.ts';
import { onPhone } from '../smallApps/onPhone.ts';
import { hasAdb } from './index.ts';
import { preparePhone } from './runs.fixture.ts';

const test = anyTest.skipIf(!hasAdb());
const onStand = preparePhone();

interface Circumstances {
  app?: string;
  title?: string;
  /** As on a person's own phone, where the app is not emptied before each run. */
  keepsData?: boolean;
  judge?: typeof question;
  /** Before each answer of the agent. */
  onCall?: () => unknown;
  onProgress?: (intent: string) => void;
}

/**
 * It reads in the records of the phone what was not typed, what the app did not survive, and where nobody has looked. It
 * finds a balance as it should be if it knows that earlier runs may have sent money as well.
 */
const question = ({ prompt }: ModelCallOptions): Answer => {
  const records = JSON.stringify(prompt);
  const [, check] = /(\d+)\. \([^)]*\) The balance/.exec(records) ?? [];
  if (check && records.includes('entries of earlier tests')) {
    const doubt = { check: Number(check), fact: '460.00 €', reason: '20 less than before', verdict: 'holds' };
    return callTool('return_answer', { doubts: [doubt], error: '' });
  }
  // Chrome stands on the home screen.
  const isFailed = /so nothing was typed|closed by itself|button .{1,3}Chrome/.test(records);
  const isOpen = records.includes('More lay further down');
  const verdict = isFailed ? 'contradicted' : 'unknown';
  const objection = { check: 1, fact: '', reason: 'The records say so', verdict };
  return callTool('return_answer', { doubts: isFailed || isOpen ? [objection] : [], error: '' });
};
const supervisorService: ISupervisorService = {
  evaluate: async () => ({ action: 'continue' }),
  evaluateLoopBreaker: async () => ({ decision: 'continue', progress: null }),
};

/** The agent follows the script, and passes all that it was asked for. */
async function pass(steps: PlanStep[], acts: Answer[], circumstances: Circumstances = {}) {
  const { app = `${onStand.siteUrl}/0/`, title = 'Send a message', keepsData } = circumstances;
  const { judge = question, onCall, onProgress } = circumstances;
  const { config, deps, adapt } = onPhone(onStand.phones, onStand.phone);
  const { mobileConfig, ...rest } = config(app);
  const runner = newRunner({
    plan: newPlan(steps, { title }),
    config: { ...rest, mobileConfig: { ...mobileConfig, shouldReinstallApp: !keepsData } },
    deps: { ...deps, supervisorService },
    question: judge,
    atMoment: name => (name === 'model' ? onCall?.() : undefined),
  });
  runner.runtime.on('action:progress', ({ action }) => onProgress?.(action.intent));
  const stepResults = steps.map(({ criteria = [] }, index) => ({
    ...{ stepIndex: index + 1, status: 'passed', note: 'Done.' },
    criteriaResults: criteria.map((_, check) => ({
      ...{ stepIndex: index + 1, criterionIndex: check + 1, passed: true, note: 'As expected.' },
    })),
  }));
  const report = { status: 'passed', summary: 'All steps passed.', reflection: '', stepResults };
  const todo = [...acts];
  runner.script(adapt(() => todo.shift() ?? callTool('run_complete', report)));
  const { status, summary = '', stepResults: rows = [] } = await runner.run();
  return { status, summary, passed: rows.flatMap(row => (row.status === 'passed' ? row.stepIndex : [])) };
}

const signal = (stepIndex: number) => callTool('signal_step', { stepIndex });
const click = (label: string) => callTool('click_at', { label, intent: 'Carry out the step' });
const type = (label: string, text: string) =>
  callTool('type_text_at', { label, text, intent: 'Carry out the step' });
const look = () => callTool('screenshot', { intent: 'Look at the screen' });

const SEND: PlanStep[] = [
  { type: 'action', text: 'Type "Kännchen" into the field "Message"' },
  { type: 'action', text: 'Click "Send"' },
  { type: 'verify', text: 'Check the page', criteria: [{ check: 'The page promises a reply' }] },
];

test('of a plan whose text the phone has no keys for there is no verdict, whatever the agent says', async () => {
  const acts = (text: string) => [
    signal(1),
    type('Message', text),
    signal(2),
    click('Send'),
    signal(3),
    look(),
  ];
  const { status, passed, summary } = await pass(SEND, acts('Kännchen'));
  expect([status, passed]).toEqual(['error', []]);
  expect(summary).toMatch(/^Step 1 cannot be tested on this phone: it has no keys for "ä"/);
  const ofItsOwn = await pass(SEND, acts('Schöne Grüße'));
  expect([ofItsOwn.status, ofItsOwn.passed]).toEqual(['failed', [2, 3]]);
});

test('without its phone or its app a plan gets no verdict', async () => {
  const acts = () => [signal(1), click('Send'), signal(2), look()];
  const steps = SEND.slice(1);
  const wrong = await pass(steps, acts(), { app: `${onStand.siteUrl}/nowhere/` });
  expect(wrong).toMatchObject({ status: 'error', passed: [] });
  expect(wrong.summary).toContain('does not open on this phone');

  const loseBy = (lose: () => unknown) => {
    let calls = 0;
    return pass(steps, acts(), { onCall: () => (++calls === 3 ? lose() : undefined) });
  };
  const lost = await loseBy(() => onStand.phone.connect('unplugged'));
  await onStand.phone.connect('device');
  const locked = await loseBy(() => onStand.phone.lock('secret'));
  onStand.phone.lock();
  expect([lost, locked]).toMatchObject([
    { status: 'error', passed: [], summary: expect.stringContaining('is not connected') },
    { status: 'error', passed: [], summary: expect.stringContaining('is locked') },
  ]);
});

test('a phone that dies when all was seen, and comes back without the app, takes no pass away', async () => {
  const acts = [signal(1), click('Send'), signal(2), look()];
  let calls = 0;
  const onCall = async () => {
    // The report comes next.
    if (++calls !== 6) return;
    const { serial } = onStand.phone;
    await onStand.phone.quit();
    setTimeout(() => void onStand.phone.returnAs(serial), 3000);
  };
  const { status, passed } = await pass(SEND.slice(1), acts, { onCall });
  expect([calls, status, passed]).toEqual([6, 'passed', [1, 2]]);
});

test('nobody fails an app for a tap that its lost phone never got', async () => {
  const report = callTool('run_complete', {
    ...{ status: 'failed', summary: 'The phone was gone.', reflection: '' },
    stepResults: [{ stepIndex: 1, status: 'failed', note: 'The phone was gone.' }],
  });
  const again = [callTool('mobile_restart_app', { intent: 'Open the app again' }), click('Send')];
  const acts = [signal(1), click('Send'), report, ...again, signal(2), look()];
  let calls = 0;
  const onCall = async () => {
    // The tap comes next.
    if (++calls !== 3) return;
    const { serial } = onStand.phone;
    await onStand.phone.quit();
    setTimeout(() => void onStand.phone.returnAs(serial), 1000);
  };
  const { status, passed } = await pass(SEND.slice(1), acts, { onCall });
  expect([status, passed]).toEqual(['passed', [1, 2]]);
});

test('what may not be deleted on a phone is no failure of its app', async () => {
  const report = callTool('run_complete', {
    ...{ status: 'failed', summary: 'The phone refuses it.', reflection: '' },
    stepResults: [{ stepIndex: 1, status: 'failed', note: 'The phone refuses it.' }],
  });
  const giveUp = callTool('exploration_blocked', { attempted: 'Empty it', obstacle: 'It keeps its data' });
  const acts = [signal(1), callTool('mobile_clear_app_data', { intent: 'Empty it' }), look(), report, giveUp];
  const steps: PlanStep[] = [{ type: 'action', text: 'Delete all that the app has stored' }];
  expect(await pass(steps, acts, { keepsData: true })).toMatchObject({ status: 'blocked', passed: [] });
});

test('of a frozen app, whose screen only a picture shows, no value passes that nobody has found there', async () => {
  const check = { check: 'The page promises a reply', expectedValue: 'within two days' };
  const acts = [signal(1), click('Send'), signal(2), look()];
  const frozen = { text: 'ERROR: null root node returned by UiTestAutomationBridge.' };
  let [calls, restore] = [0, () => {}];
  const onCall = () => {
    // The tap comes next. Before it, the value could be read.
    if (++calls === 3) restore = onStand.phone.disturb(/^uiautomator/, { answer: frozen });
  };
  const { passed } = await pass([SEND[1]!, { ...SEND[2]!, criteria: [check] }], acts, { onCall });
  restore();
  expect(passed).toEqual([1]);
});

test.each([
  [0, []],
  [4, [1]],
])('after %d swipes along a list, what is nowhere in it passes: %j', async (swipes, expected) => {
  const app = `${onStand.siteUrl}/${SMALL_APPS.findIndex(({ name }) => name === 'Vorrat')}/`;
  const criteria = [{ check: 'No sweets are listed' }];
  const swipe = callTool('mobile_swipe', { direction: 'up', distance: 900, intent: 'Scroll on' });
  const acts = [signal(1), look(), ...Array<Answer>(swipes).fill(swipe)];
  const { passed } = await pass([{ type: 'verify', text: 'Look at the list', criteria }], acts, { app });
  expect(passed).toEqual(expected);
});

test.each([0, 1])(
  'an app that crashes after %d taps and is started anew by the phone does not pass',
  async taps => {
    const acts = [signal(1), click('Send'), signal(2), look()];
    let calls = 0;
    const onCall = () => (taps === 0 && ++calls === 1 ? onStand.phone.crash(true) : undefined);
    const run = pass(SEND.slice(1), acts, { onCall });
    if (taps > 0) {
      await expect.poll(() => onStand.phone.commands.at(-1)?.text, { interval: 20 }).toMatch(/^input tap/);
      await onStand.phone.crash(true);
    }
    const { status, passed } = await run;
    expect([status, passed]).toEqual(['failed', [2]]);
  },
);

test('each plan begins on the first screen of an app that keeps its data', async () => {
  const found: unknown[] = [];
  const run = async () => {
    let calls = 0;
    const leave = async () => {
      if (++calls > 1) return;
      const page = await onStand.phone.page();
      found.push(await page.evaluate(() => [document.body.lang, localStorage.getItem('runs')]));
      await page.evaluate(() => {
        document.body.lang = 'left';
        localStorage.setItem('runs', '1');
      });
    };
    await pass(SEND.slice(1), [signal(1), signal(2), look()], { keepsData: true, onCall: leave });
  };
  await run();
  await run();
  expect(found[1]).toEqual(['', '1']);
});

test('what earlier runs have left in an app that keeps its data does not fail the next one', async () => {
  const app = `${onStand.siteUrl}/${SMALL_APPS.findIndex(({ name }) => name === 'account')}/`;
  const criteria = [{ check: 'The balance went down by 20', expectedValue: '480.00 €' }];
  const steps: PlanStep[] = [
    { type: 'action', text: 'Enter 20 into "Amount" and click "Send money"' },
    { type: 'verify', text: 'Look at the balance', criteria },
  ];
  const acts = [signal(1), type('Amount', '20'), click('Send money'), signal(2), look()];
  let calls = 0;
  const leaveBalance = async () => {
    if (++calls > 1) return;
    const page = await onStand.phone.page();
    await page.evaluate(() => localStorage.setItem('balance', '480'));
    await page.reload();
  };
  const { status, passed } = await pass(steps, acts, { app, keepsData: true, onCall: leaveBalance });
  expect([status, passed]).toEqual(['passed', [1, 2]]);
});

test('a phone works for one plan at a time, and the next one says for what it waits', async () => {
  const acts = () => [signal(1), click('Send'), signal(2), look()];
  const told: string[] = [];
  const runs = ['Send a letter', 'Send another'].map(title =>
    pass(SEND.slice(1), acts(), { title, onProgress: intent => told.push(intent) }),
  );
  expect(await Promise.all(runs)).toMatchObject([{ passed: [1, 2] }, { passed: [1, 2] }]);
  expect(told).toContainEqual(expect.stringContaining('is at work for "Send a letter"'));
});

const CUPBOARD = SMALL_APPS.findIndex(({ name }) => name === 'cupboard');
const PUT_IN: PlanStep[] = [
  { type: 'action', text: 'Put oat milk into the cupboard' },
  { type: 'verify', text: 'Look at the list', criteria: [{ check: 'Oat milk is in the list' }] },
];

test.each([
  ['', 4, [1, 2]],
  // The entry stands in its field alone.
  ['0', 0, [1]],
])(
  'in edition "%s", after %d swipes along a list, what was put in last passes: %j',
  async (edition, swipes, expected) => {
    const judge = () => callTool('return_answer', { doubts: [], error: '' });
    const swipe = callTool('mobile_swipe', { direction: 'up', distance: 900, intent: 'Scroll on' });
    const putIn = [type('Thing', 'Oat milk'), click('Put in')];
    const acts = [signal(1), ...putIn, signal(2), look(), ...Array<Answer>(swipes).fill(swipe)];
    const { passed } = await pass(PUT_IN, acts, { app: `${onStand.siteUrl}/${CUPBOARD}/${edition}`, judge });
    expect(passed).toEqual(expected);
  },
);
