/*
 * Takes a project on an emulated phone from its creation to a plan that passes, with the model's
 * side of the talk scripted. The test drives the host's page, and the lower half builds what the
 * model answers. `explore` finds the defect and drafts a plan, `runPlan` plays a run of that plan,
 * and `withTester` puts their parts in one queue beside the answers of the other roles. The order
 * matters: the plan is saved before it runs, and it fails against the shop with the dead button
 * before a shop without that defect takes over the port.
 */
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  type Answer,
  byRole,
  type Conversation,
  callTool,
  inOrder,
  lastUserText,
  offersNoTools,
  offersTool,
  type Reply,
  say,
  startScriptedModel,
  systemSays,
  together,
  userSays,
} from '../stand/model/index.ts';
import { comparePages } from '../stand/model/passJudge.ts';
import { hasAdb, SHOP_APP, type StandPhone, startStandPhone } from '../stand/phone/index.ts';
import { DEMO_ACCOUNT, startSite } from '../stand/site/index.ts';
import { enterKey } from './modelKey.ts';
import { startHost } from './runningHost.ts';

/**
 * `explore` gives this title to its draft and the test clicks the link of that name, so both have
 * to use the same text.
 */
const PLAN = 'Mug on the wishlist';
const SAVED = 'On your wishlist';

test.skipIf(!hasAdb())(
  'on a phone an agent signs in and finds a defect, and its plan fails until the app is mended',
  async () => {
    // There is no keyring here.
    vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
    // The variable is assigned again below. The cleanup reads it when the test ends, and so closes
    // the shop that is running then.
    let site = await startSite({ defects: ['dead-button'] });
    const phone = await startStandPhone({ shopUrl: `${site.url}/products/stoneware-mug` });
    for (const [name, value] of Object.entries(phone.environment)) vi.stubEnv(name, value);
    // One queue serves both phases: four parts explore, then two parts play the first run. "Save
    // to wishlist" differs from `SAVED`, so that run reports a failure.
    const model = await startScriptedModel({ scenario: withTester(explore(), runPlan('Save to wishlist')) });
    onTestFinished(async () => {
      await Promise.all([model.close(), phone.end(), site.close()]);
    });
    const { page } = await startHost();
    await page.setViewportSize({ width: 1440, height: 900 });

    await createProject(page, phone);
    await enterKey(page, model);
    await page.getByRole('textbox', { name: 'Message' }).fill('Check the wishlist of a customer');
    await page.keyboard.press('Enter');
    await page.getByRole('heading', { name: '"Save to wishlist" does nothing' }).waitFor({ timeout: 90_000 });
    // The issue is shown at once, and its card only at the end of the test.
    await page.getByRole('button', { name: 'View screenshot' }).waitFor({ timeout: 90_000 });
    await page.getByRole('button', { name: 'Save test plan' }).click();
    await page.getByRole('link', { name: PLAN }).click();

    const run = page.getByRole('button', { name: 'Run', exact: true });
    const recording = page.getByRole('button', { name: 'Watch the recording' });
    await run.click();
    await page.getByText('Test failed', { exact: true }).first().waitFor({ timeout: 90_000 });
    await recording.waitFor();

    // The phone got the shop's address at its start, so the mended shop has to listen on the same
    // port.
    const port = Number(new URL(site.url).port);
    await site.close();
    site = await startSite({ port });
    // Both values are taken before the second run: the serial to see that it changes, the count to
    // leave out the commands of the exploration and of the first run.
    const { serial } = phone;
    const commands = phone.commands.length;
    model.play(withTester(runPlan(SAVED, () => phone.quit())));
    await run.click();
    await page.getByText('Test passed', { exact: true }).first().waitFor({ timeout: 90_000 });
    await recording.waitFor();
    expect(phone.serial, 'the emulator was started again').not.toBe(serial);
    const taps = phone.commands.slice(commands).filter(({ text }) => text.startsWith('input tap'));
    // The script asks for this tap twice, once as the phone quits and once after the app is
    // launched again. One tap in the log means that the first request never reached the phone as a
    // second tap.
    expect(taps).toHaveLength(1);
  },
  240_000,
);

async function createProject(page: Page, phone: StandPhone): Promise<void> {
  const choose = async (name: string, option: string | RegExp) => {
    await page.getByRole('combobox', { name }).click();
    await page.getByRole('option', { name: option }).click();
  };
  const fill = (name: string, text: string) => page.getByRole('textbox', { name }).fill(text);
  await page.getByText('Advanced config').click();
  await choose('Target type', 'Mobile');
  // Underscores become dots, which match any character in the pattern: `a_b` finds "a_b" as well
  // as "a b".
  await choose('Android Virtual Device', new RegExp(phone.avdName.replaceAll('_', '.')));
  await fill('Project name', 'Shop');
  await fill('App identifier', SHOP_APP);
  await page.getByRole('button', { name: 'Credentials (optional)' }).click();
  // `explore` names the credential by this e-mail address when it signs in.
  await fill('Name/username/email', DEMO_ACCOUNT.email);
  await fill('Secret value', DEMO_ACCOUNT.password);
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByRole('button', { name: 'Create project' }).click();
}

// ---- What the model says

type Part = Parameters<typeof inOrder>[0];

/** The tester's own answers, and those of everybody who has nothing to add. */
const withTester = (...testers: Part[][]) =>
  byRole({
    classifier: {
      when: systemSays("Classify the user's latest message"),
      answer: () => say('QA_TASK_SPECIFIC'),
    },
    titler: { when: userSays('Generate a concise 3-5 word title'), answer: () => say('Wishlist') },
    supervisor: { when: userSays('WRAP_UP'), answer: () => say('CONTINUE') },
    lastLook: { when: offersNoTools, answer: () => say('NONE') },
    judge: { when: offersTool('return_answer'), answer: findNothing },
    leadAgent: {
      when: offersTool('spawn_agent'),
      answer: inOrder(
        callTool('spawn_agent', { type: 'explorer', label: 'Wishlist', prompt: 'Check the wishlist.' }),
        callTool('present_checkpoint', {
          type: 'findings',
          title: 'Wishlist',
          data: {
            tested_areas: [{ name: 'Wishlist', status: 'issues_found' }],
            verdict: { recommendation: 'do_not_ship', rationale: 'Nothing is saved.', not_tested: [] },
          },
        }),
      ),
    },
    tester: { answer: inOrder(...testers.flat()) },
  });

/**
 * Answers by the shape of the schema. If it has `answers`, the pages in the last user text are
 * compared; otherwise each property gets an empty list, so a schema with `a` and `b` yields `{ a:
 * [], b: [] }`.
 */
function findNothing(conversation: Conversation): Answer {
  // The first tool is there because the judge is chosen by a tool on offer.
  const { properties = {} } = conversation.tools[0]!.schema as { properties?: Record<string, unknown> };
  if (properties.answers) return callTool('return_answer', comparePages(lastUserText(conversation)));
  return callTool('return_answer', Object.fromEntries(Object.keys(properties).map(name => [name, []])));
}

/**
 * `args` is spread last and can therefore replace the intent or the screen. `tap(500, 393)`
 * becomes `mobile_tap` with both defaults and the two coordinates.
 */
const act = (action: string, args: Record<string, unknown>): Reply =>
  callTool(`mobile_${action}`, { intent: 'Go on', screen: 'Shop', ...args });
const tap = (x: number, y: number) => act('tap', { x, y });

/** Both controls stand on the same screen, once it has been scrolled. */
const saveToWishlist = together(act('swipe', { direction: 'up' }), tap(312, 671));

/**
 * The test waits for a heading with exactly this title.
 */
const REPORT = callTool('report_issue', {
  title: '"Save to wishlist" does nothing',
  description:
    'I tapped "Save to wishlist" of the mug. It still says "Save to wishlist", and the wishlist has 0 things.',
  severity: 'high',
  category: 'logical',
  confidence: 0.9,
  reproSteps: ['Open the mug', 'Tap "Save to wishlist"'],
});

/**
 * The password does not occur in these answers; the credential is typed by its name. The draft has
 * three steps, the last with one criterion, and `runPlan` refers to them by number.
 */
const explore = (): Part[] => [
  saveToWishlist,
  together(REPORT, tap(877, 75)),
  together(
    tap(500, 393),
    act('type_text', { text: DEMO_ACCOUNT.email }),
    tap(500, 514),
    act('type_credential', { credentialName: DEMO_ACCOUNT.email, submit: true }),
  ),
  callTool('assistant_v2_report', {
    status: 'done',
    summary: 'Signing in works. "Save to wishlist" does nothing.',
    draftTestCase: {
      title: PLAN,
      steps: [
        { text: 'Open the app', type: 'setup' },
        { text: 'Tap "Save to wishlist"', type: 'action' },
        {
          text: 'Look at the button',
          type: 'verify',
          criteria: [
            { check: `The button says "${SAVED}"`, strict: true, expectedValue: SAVED, factKind: 'value' },
          ],
        },
      ],
    },
    coverage: [{ area: 'Wishlist', tested: ['Saving a mug'] }],
    reflection: '',
  }),
];

/** `disturb` strikes right before the first action, which then has to be done anew. */
function runPlan(observed: string, disturb?: () => Promise<void>): Part[] {
  const begin = (stepIndex: number) => callTool('signal_step', { stepIndex });
  // The verdict follows from the text alone, so the status of the run, of step 3 and of its
  // criterion cannot contradict each other.
  const passed = observed === SAVED;
  const status = passed ? 'passed' : 'failed';
  const note = `"${observed}"`;
  // Both indexes count from 1: step 3 is "Look at the button", and criterion 1 is the single check
  // it has in the draft.
  const criterion = { stepIndex: 3, criterionIndex: 1, check: `The button says "${SAVED}"` };
  const save = together(begin(1), begin(2), saveToWishlist, begin(3), act('screenshot', {}));
  // With `disturb` there are four parts instead of two: `save` into a phone that has just quit, a
  // launch of the app, `save` again, and the result. The first is a function, so the phone quits
  // when the model is asked and not when this list is built.
  return [
    ...(disturb ? [() => disturb().then(() => save), act('launch_app', { packageName: SHOP_APP })] : []),
    save,
    callTool('run_complete', {
      status,
      summary: `The button says ${note}.`,
      stepResults: [
        { stepIndex: 1, status: 'passed' },
        { stepIndex: 2, status: 'passed' },
        { stepIndex: 3, status, note, criteriaResults: [{ ...criterion, passed, note, observed }] },
      ],
      reflection: '',
    }),
  ];
}
