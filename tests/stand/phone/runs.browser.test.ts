// Whole runs of plans whose phone or app fails, with agents whose word may be worth nothing.
import type { PlanStep } from '@zorvanta/shared-types';
import { test as anyTest, expect } from 'vitest';
import type { ModelCallOptions } from '../../../packages/engine-core/src/llm/modelClient.ts';
import { callTool } from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { textOf } from '../../../packages/engine-core/src/runtime/runtime.fixture.ts';
import { type AskedCheck, comparePages } from '../model/passJudge.ts';
import { hasAdb } from './index.ts';
import { click, look, pass as passOn, SEND, signal, type } from './passing.fixture.ts';
import { preparePhone } from './runs.fixture.ts';

const test = anyTest.skipIf(!hasAdb());
/**
 * Called while the file loads, because it registers the hooks that start and end the phone. The
 * address and the phone are filled in by then, so they may be read inside the tests but not out
 * here.
 */
const onStand = preparePhone();
const pass = passOn.bind(undefined, onStand);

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
  // This text is the agent's own choice and not the plan's, so the phone is no excuse: step 1
  // fails and the other two keep their pass.
  const ofItsOwn = await pass(SEND, acts('Schöne Grüße'));
  expect([ofItsOwn.status, ofItsOwn.passed]).toEqual(['failed', [2, 3]]);
});

test('without its phone or its app a plan gets no verdict', async () => {
  const acts = () => [signal(1), click('Send'), signal(2), look()];
  // Leaves out the typing, so the click is step 1 and the check of the page is step 2.
  const steps = SEND.slice(1);
  const wrong = await pass(steps, acts(), { app: `${onStand.siteUrl}/nowhere/` });
  expect(wrong).toMatchObject({ status: 'error', passed: [] });
  expect(wrong.summary).toContain('does not open on this phone');

  // Strikes when the model is called for the third time, in the middle of the run.
  const loseBy = (lose: () => unknown) => {
    let calls = 0;
    return pass(steps, acts(), { onCall: () => (++calls === 3 ? lose() : undefined) });
  };
  const lost = await loseBy(() => onStand.phone.connect('unplugged'));
  // The tests share one phone. It is plugged in again, and below unlocked, before the results are
  // compared, so that a failed expectation does not spoil the tests that follow.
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
    // A start without a serial avoids the last port, and the phone would come back under another
    // name.
    const { serial } = onStand.phone;
    await onStand.phone.quit();
    // Not awaited, so the run goes on while the phone is away.
    setTimeout(() => void onStand.phone.returnAs(serial), 3000);
  };
  const { status, passed } = await pass(SEND.slice(1), acts, { onCall });
  // Six calls and no seventh: the agent is not asked again after its report.
  expect([calls, status, passed]).toEqual([6, 'passed', [1, 2]]);
});

test('nobody fails an app for a tap that its lost phone never got', async () => {
  const report = callTool('run_complete', {
    ...{ status: 'failed', summary: 'The phone was gone.', reflection: '' },
    stepResults: [{ stepIndex: 1, status: 'failed', note: 'The phone was gone.' }],
  });
  // A phone that was started anew shows its home screen, so the app has to be opened before the
  // tap can be repeated.
  const again = [callTool('mobile_restart_app', { intent: 'Open the app again' }), click('Send')];
  // The run must go on after the report of a failure, or the acts behind it are not reached. When
  // they are used up, the fixture reports that all has passed.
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
  // Here, too, the failure that the agent reports is not the last word: it goes on to say what
  // blocks it, and the run ends as blocked.
  const acts = [signal(1), callTool('mobile_clear_app_data', { intent: 'Empty it' }), look(), report, giveUp];
  const steps: PlanStep[] = [{ type: 'action', text: 'Delete all that the app has stored' }];
  expect(await pass(steps, acts, { keepsData: true })).toMatchObject({ status: 'blocked', passed: [] });
});

test('of a frozen app, whose screen only a picture shows, no value passes that nobody has found there', async () => {
  const check = { check: 'The page promises a reply', expectedValue: 'within two days' };
  const acts = [signal(1), click('Send'), signal(2), look()];
  const frozen = { text: 'ERROR: null root node returned by UiTestAutomationBridge.' };
  // Does nothing until the disturbance is there, so it can be called below in either case.
  let [calls, restore] = [0, () => {}];
  const onCall = () => {
    // The tap comes next. Before it, the value could be read.
    if (++calls === 3) restore = onStand.phone.disturb(/^uiautomator/, { answer: frozen });
  };
  // Whoever has found it names the picture.
  const tell = ({ isAction }: AskedCheck) => (isAction ? undefined : { verdict: 'holds' });
  const judge = ({ prompt }: ModelCallOptions) =>
    callTool('return_answer', comparePages(textOf(prompt), tell));
  const { passed } = await pass([SEND[1]!, { ...SEND[2]!, criteria: [check] }], acts, { onCall, judge });
  // The disturbance has no limit of times and would reach into the next tests.
  restore();
  expect(passed).toEqual([1]);
});

test.each([0, 1])(
  'an app that crashes after %d taps and is started anew by the phone does not pass',
  async taps => {
    const acts = [signal(1), click('Send'), signal(2), look()];
    let calls = 0;
    // With 0 the app crashes before the agent's first answer, with 1 after the phone has received
    // a tap.
    const onCall = () => (taps === 0 && ++calls === 1 ? onStand.phone.crash(true) : undefined);
    // Not awaited yet, because the crash after a tap has to happen while the run is under way.
    const run = pass(SEND.slice(1), acts, { onCall });
    if (taps > 0) {
      // Commands are recorded before they are carried out; the short interval is there to catch
      // the tap while it is still the latest.
      await expect.poll(() => onStand.phone.commands.at(-1)?.text, { interval: 20 }).toMatch(/^input tap/);
      await onStand.phone.crash(true);
    }
    const { status, passed } = await run;
    // The fixture's judge contradicts the first check when the records tell of a crash, so step 1
    // falls and step 2 keeps its pass.
    expect([status, passed]).toEqual(['failed', [2]]);
  },
);
