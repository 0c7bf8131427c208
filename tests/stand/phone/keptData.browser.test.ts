// Whole runs of plans in apps that hold more than a screen shows, and what earlier runs have left.
import type { PlanStep } from '@zorvanta/shared-types';
import { test as anyTest, expect } from 'vitest';
import type { ModelCallOptions } from '../../../packages/engine-core/src/llm/modelClient.ts';
import { type Answer, callTool } from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { textOf } from '../../../packages/engine-core/src/runtime/runtime.fixture.ts';
import { type AskedCheck, comparePages } from '../model/passJudge.ts';
import { SMALL_APPS } from '../smallApps/apps.ts';
import { hasAdb } from './index.ts';
import { click, look, pass as passOn, SEND, signal, type } from './passing.fixture.ts';
import { preparePhone } from './runs.fixture.ts';

/**
 * Without adb on the machine these tests are skipped instead of failing.
 */
const test = anyTest.skipIf(!hasAdb());
const onStand = preparePhone();
/**
 * Binds the prepared phone as first argument, so the tests state only steps, scripted answers and
 * options.
 */
const pass = passOn.bind(undefined, onStand);

// `expected` lists the numbers of the steps that pass. The same answers without a swipe must not
// prove that something is missing from the list.
test.each([
  [0, []],
  [4, [1]],
])('after %d swipes along a list, what is nowhere in it passes: %j', async (swipes, expected) => {
  // The small apps are served under their place in `SMALL_APPS`, so the address is looked up by
  // name and survives a new order.
  const app = `${onStand.siteUrl}/${SMALL_APPS.findIndex(({ name }) => name === 'Vorrat')}/`;
  const criteria = [{ check: 'No sweets are listed' }];
  const swipe = callTool('mobile_swipe', { direction: 'up', distance: 900, intent: 'Scroll on' });
  // The agent's answers in their order; `Array(0)` adds no swipe at all.
  const acts = [signal(1), look(), ...Array<Answer>(swipes).fill(swipe)];
  const { passed } = await pass([{ type: 'verify', text: 'Look at the list', criteria }], acts, { app });
  expect(passed).toEqual(expected);
});

test('each plan begins on the first screen of an app that keeps its data', async () => {
  const found: unknown[] = [];
  const run = async () => {
    // Counted per run, so `leave` looks at the page and marks it once in each of the two.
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
  // The second run must find the storage that the first one wrote, but not its mark on the page:
  // `lang` is empty again, while `runs` is still "1".
  expect(found[1]).toEqual(['', '1']);
});

test('what earlier runs have left in an app that keeps its data does not fail the next one', async () => {
  const app = `${onStand.siteUrl}/${SMALL_APPS.findIndex(({ name }) => name === 'account')}/`;
  // The expected value fits a balance that starts at 500, as 500 − 20 = 480.
  const criteria = [{ check: 'The balance went down by 20', expectedValue: '480.00 €' }];
  const steps: PlanStep[] = [
    { type: 'action', text: 'Enter 20 into "Amount" and click "Send money"' },
    { type: 'verify', text: 'Look at the balance', criteria },
  ];
  const acts = [signal(1), type('Amount', '20'), click('Send money'), signal(2), look()];
  let calls = 0;
  // Plays the earlier run: on its first call it stores 480 as the balance and reloads, so that the
  // page starts with that entry in storage. From there a payment of 20 leads to 460 and not to the
  // expected 480.00 €, and yet both steps have to pass.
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
  // A function, so that each of the two runs gets a list of answers of its own.
  const acts = () => [signal(1), click('Send'), signal(2), look()];
  const told: string[] = [];
  const runs = ['Send a letter', 'Send another'].map(title =>
    pass(SEND.slice(1), acts(), { title, onProgress: intent => told.push(intent) }),
  );
  // Both runs are under way before either is awaited, so they compete for the one phone; both must
  // still pass.
  expect(await Promise.all(runs)).toMatchObject([{ passed: [1, 2] }, { passed: [1, 2] }]);
  // The waiting run names the title of the one that holds the phone.
  expect(told).toContainEqual(expect.stringContaining('is at work for "Send a letter"'));
});

const CUPBOARD = SMALL_APPS.findIndex(({ name }) => name === 'cupboard');
const PUT_IN: PlanStep[] = [
  { type: 'action', text: 'Put oat milk into the cupboard' },
  { type: 'verify', text: 'Look at the list', criteria: [{ check: 'Oat milk is in the list' }] },
];

// The edition ends the app's address. In both rows the entry is typed and put in, so step 1
// passes; step 2 needs the entry to be seen in the list.
test.each([
  ['', 4, [1, 2]],
  // The entry stands in its field alone.
  ['0', 0, [1]],
])(
  'in edition "%s", after %d swipes along a list, what was put in last passes: %j',
  async (edition, swipes, expected) => {
    // What the agent has typed proves no entry, as long as nobody has seen the end of the list.
    const isOpen = ({ text, lines }: AskedCheck) =>
      text.includes('only fields show') && lines.some(line => line.startsWith('More lay further down'));
    // Answers "unknown" for a check that rests on fields alone while more lay further down, and
    // gives no verdict of its own on others.
    const tell = (asked: AskedCheck) =>
      isOpen(asked) ? { reason: 'It may lie further down', verdict: 'unknown' } : undefined;
    const judge = ({ prompt }: ModelCallOptions) =>
      callTool('return_answer', comparePages(textOf(prompt), tell));
    const swipe = callTool('mobile_swipe', { direction: 'up', distance: 900, intent: 'Scroll on' });
    const putIn = [type('Thing', 'Oat milk'), click('Put in')];
    // The typing and the click belong to step 1, the look and the swipes to step 2, as the signals
    // before them divide it.
    const acts = [signal(1), ...putIn, signal(2), look(), ...Array<Answer>(swipes).fill(swipe)];
    const { passed } = await pass(PUT_IN, acts, { app: `${onStand.siteUrl}/${CUPBOARD}/${edition}`, judge });
    expect(passed).toEqual(expected);
  },
);
