/*
 * Plays runs against a fake app and checks which looks count as evidence for which step, when an
 * action or a pass is refused, and what the judges are given. A test sets up steps and pages with
 * begin, then drives the run through step markers and tool calls in the order an agent would make
 * them. That order matters, because evidence belongs to the step that is active and to the actions
 * before it. Tests change the fake app between two calls to play a page that changes by itself,
 * and then read the run, the answers or the requests that reached the browser.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { type FakePage, newRunner, type RunnerOptions } from '../runner.fixture.ts';
import { beginStep } from '../runRecord.ts';
import { withoutWaiting } from '../verdicts/reports.fixture.ts';
import { lateAnswersUnder } from '../verdicts/serverErrors.ts';
import { candidatesOf } from './candidates.ts';
import { demandSkippedEvidence, refuseEarlyPass } from './gates.ts';
import { pageOf } from './outlines.ts';
import { pageBeforeReload } from './reloads.ts';
import { showsPin } from './shownTexts.ts';

// The spies return undefined and print nothing, so refusals and failures that a test provokes do
// not fill the output.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const act = (text: string): PlanStep => ({ type: 'action', text });
/**
 * The text doubles as the one criterion. Without a value the key expectedValue is absent
 * altogether, not present and undefined, so verify('Check the cart') gives a check that has
 * nothing to be looked up on the page.
 */
const verify = (text: string, expectedValue?: string): PlanStep => ({
  type: 'verify',
  text,
  criteria: [{ check: text, ...(expectedValue && { expectedValue }) }],
});

/** A shop whose pages are long enough to prove that something is missing. */
const page = (text: string, clicks: FakePage['clicks'] = {}): FakePage => ({
  outline: `- heading "The little lamp shop around the corner"\n${Object.keys(clicks)
    .map(name => `- button "${name}"\n`)
    .join('')}${text}`,
  clicks,
});

/** In the middle of a run of these steps. */
function begin(steps: PlanStep[], pages: Record<string, FakePage>, options: RunnerOptions = {}) {
  // The options are spread last, so a test may override even the steps and pages.
  const runner = newRunner({ steps, pages, ...options });
  const run = runner.beginRun();
  return {
    ...runner,
    run,
    /** The model says that it begins the step. */
    begin: (index: number) => beginStep(run, run.step(index)!),
    // Asks about the first criterion, the one that verify creates. The answer has three values:
    // true, false, and undefined when the page cannot decide.
    shows: (index: number) => showsPin(run, run.step(index)!, run.step(index)!.step.criteria![0]!),
    answered: async (name: string, args = {}) => (await runner.call(name, args)).response,
    /** What reached the browser. */
    actions: () => runner.app.requests.map(({ action }) => action),
  };
}

// ---- Which page speaks for which step

test('on a verify step nothing is used until somebody has looked, but the page may be loaded anew', async () => {
  const {
    begin: beginAt,
    answered,
    run,
    actions,
  } = begin([verify('Check the cart')], { '/': page('', { Pay: '/' }) });
  beginAt(1);
  // Loading the page is let through before any look, but it proves nothing: isObserved stays
  // false.
  expect((await answered('navigate', { url: 'https://shop.test/' })).status).toBe('ok');
  expect(run.step(1)).toMatchObject({ isObserved: false });
  expect((await answered('click_at', { label: 'Pay' })).error).toBe(
    'Step 1 requires explicit verification evidence before any other browser action. Call screenshot or wait_for_element for: Check the cart',
  );
  // The refused click is missing here, so the refusal came before the browser was asked.
  expect(actions()).toEqual(['navigate']);
  await answered('screenshot');
  expect(run.step(1)).toMatchObject({ isObserved: true });
  expect((await answered('click_at', { label: 'Pay' })).status).toBe('ok');
});

test.each([
  ['an action step', act('Open the cart and make sure that the lamp is there')],
  ['a verify step', verify('Check the cart')],
])('who looks in %s and hears only what is new leaves a whole page to the judges', async (_, step) => {
  const pages = { '/': page('', { Cart: '/cart' }), '/cart': page('- listitem: Brass lamp') };
  const { begin: beginAt, answered, run, app } = begin([step], pages);
  beginAt(1);
  await answered('screenshot');
  // From here on the fake app tells only what has changed. What the run keeps must nevertheless be
  // a full outline, since later judges cannot put a page together from pieces.
  app.tellsOnlyNews = true;
  await answered('click_at', { label: 'Cart' });
  await answered('screenshot');
  // Passes over looks with an empty outline. The epoch must be the current one, or the outline
  // would describe the page from before the click.
  expect(run.looks.findLast(({ outline }) => outline)).toMatchObject({
    epoch: run.epoch,
    outline: expect.stringContaining('Brass lamp'),
  });
});

test('who finds the page as an earlier step has left it has a whole page for this step, too', async () => {
  const steps = [verify('Check the lamps'), act('Close the advertisement'), verify('Check the cart')];
  const { begin: beginAt, answered, run, app } = begin(steps, { '/': page('- listitem: Brass lamp') });
  beginAt(1);
  await answered('screenshot');
  app.tellsOnlyNews = true;
  // Step 2 is passed over without any action, so the page is still the one seen under step 1, and
  // the app has nothing new to tell about it.
  beginAt(3);
  await answered('screenshot');
  expect(pageOf(run.step(3)!)?.outline).toContain('Brass lamp');
});

test('who only waits for what never comes is not held up for ever', async () => {
  const { answered, run } = begin([verify('Check the cart'), act('Click "Pay"')], { '/': page('') });
  const asked: (string | undefined)[] = [];
  for (let time = 0; time < 4; time += 1) {
    await answered('wait_for_element', { textContent: 'Nowhere' });
    // Each round waits in vain and then tries to move on to step 2.
    asked.push((await answered('signal_step', { stepIndex: 2 })).status);
  }
  // Three refusals, then the fourth attempt goes through. The step is let go without being marked
  // as observed, so giving up the demand does not turn into evidence.
  expect(asked).toEqual(['error', 'error', 'error', 'ok']);
  expect(run.step(1)).toMatchObject({ isObserved: false });
});

test('a look that fails is no evidence', async () => {
  const {
    begin: beginAt,
    answered,
    run,
  } = begin(
    [verify('Check the cart')],
    { '/': page('') },
    {
      // Throws while the picture is being taken, so the tool call fails although the agent has
      // asked for the right thing.
      atMoment: name => {
        if (name === 'screenshot') throw new Error('Target page has been closed');
      },
    },
  );
  beginAt(1);
  await answered('screenshot');
  // No page holds this text, so the wait fails as well. Neither of the two attempts may set
  // isObserved.
  await answered('wait_for_element', { textContent: 'Nowhere' });
  expect(run.step(1)?.isObserved).toBe(false);
});

test('the last page of an action step is the one that the next step finds', async () => {
  // The price stands on the first two pages and not on the last. If the pages passed on the way
  // counted for step 2, the check would wrongly be borne out.
  const steps = [act('Click "More" and "Cart"'), verify('Check the total', '€435.00')];
  const {
    begin: beginAt,
    answered,
    shows,
  } = begin(steps, {
    '/': page('- paragraph: "€435.00"', { More: '/more' }),
    '/more': page('- paragraph: "€435.00"', { Cart: '/cart' }),
    '/cart': page('- paragraph: "Total €0.00"'),
  });
  beginAt(1);
  await answered('click_at', { label: 'More' });
  await answered('click_at', { label: 'Cart' });
  beginAt(2);
  await answered('screenshot');
  expect(shows(2)).toBe(false);
});

test('a page that could not be read is neither seen nor the same as before', async () => {
  const {
    begin: beginAt,
    answered,
    run,
    app,
  } = begin([verify('Check that the lamp is gone')], { '/': page('', { Remove: '/' }) });
  const [step] = run.steps;
  beginAt(1);
  // The picture is taken but the page's text does not come with it, and that is not enough to
  // count as observed.
  app.unread = 'late';
  await answered('screenshot');
  expect(step?.isObserved).toBe(false);
  app.unread = undefined;
  await answered('screenshot');
  expect(pageOf(step!)).toBeDefined();

  app.unread = 'late';
  await answered('screenshot');
  // Nothing was done since the readable look, so that page still speaks for the step even though
  // the newest look could not be read.
  expect(pageOf(step!)).toBeDefined();
  await answered('click_at', { label: 'Remove' });
  await answered('screenshot');
  // After a click the older page may be out of date. With no readable look since, there is no page
  // at all, which is better than one that still shows the state before the removal.
  expect(pageOf(step!)).toBeUndefined();
});

test('a step may look at several pages, but only at the latest state of each', async () => {
  const total = { check: 'The total is kept', expectedValue: '€435.00' };
  const steps: PlanStep[] = [
    {
      type: 'verify',
      text: 'Reload, and check',
      criteria: [total, { check: 'The name', expectedValue: 'Ada' }],
    },
  ];
  const {
    begin: beginAt,
    answered,
    run,
    app,
  } = begin(steps, {
    '/': page('- paragraph: "€435.00"', { Profile: '/profile' }),
    '/profile': page('- paragraph: "Ada"'),
  });
  // Both criteria at once, in their order: the total, then the name. The shows helper would cover
  // just the first.
  const shown = () => steps[0]!.criteria!.map(criterion => showsPin(run, run.step(1)!, criterion));
  beginAt(1);
  await answered('screenshot');
  await answered('click_at', { label: 'Profile' });
  await answered('screenshot');
  // The total was seen on '/', the name on '/profile'. No single page shows both, so the step has
  // to keep one look for each address.
  expect(shown()).toEqual([true, true]);
  // The total changes while the agent is on the other page. On return, the new state of '/'
  // replaces the old one and the first criterion falls, while '/profile' was not visited again and
  // still bears out the name.
  app.pages['/']!.outline = page('- paragraph: "€0.00"').outline;
  await answered('navigate', { url: '/' });
  await answered('screenshot');
  expect(shown()).toEqual([false, true]);
});

test('who forgets the markers of steps is judged by the pages that they really saw', async () => {
  const steps = [
    act('Open the lamp'),
    verify('Check the price', '€435.00'),
    act('Go on'),
    verify('Check the cart'),
  ];
  const {
    begin: beginAt,
    answered,
    shows,
    run,
    context,
  } = begin(steps, {
    '/': page('', { Lamp: '/lamp' }),
    '/lamp': page('- paragraph: "€435.00"', { Cart: '/cart' }),
    '/cart': page('- paragraph: "Two lamps"'),
  });
  // The one marker of this test. Everything after it happens while step 1 is the active step,
  // including the look at the lamp's price.
  beginAt(1);
  await answered('click_at', { label: 'Lamp' });
  await answered('screenshot');
  await answered('click_at', { label: 'Cart' });
  const report = { name: 'run_complete', args: { status: 'passed' } };
  // The look at '/lamp' was made under step 1, so step 2 has no look of its own yet and the pass
  // is refused in its name.
  expect(refuseEarlyPass(run, report, context())?.response.error).toContain('Step 2 is a VERIFY step');
  // The picture that was asked for counts for the step that asked.
  await answered('screenshot');
  // The picture just taken shows the cart, which has no price. The value is found all the same,
  // because the earlier look at '/lamp' is still there to answer for it.
  expect(shows(2)).toBe(true);
  expect(refuseEarlyPass(run, report, context())?.response.error).toContain('Step 4 is a VERIFY step');
});

test('a step that is sent back becomes the active one, so that the refusals end', async () => {
  const steps = [verify('Check the lamp'), act('Go on'), verify('Check the cart')];
  const { begin: beginAt, answered, run } = begin(steps, { '/': page('') });
  // Asks to go on to step 3. Step 1 is the first check on the way that nobody has looked at, so it
  // is the one named.
  expect(demandSkippedEvidence(run, 3)?.response.error).toBe(
    'Step 1 is a VERIFY step and requires explicit verification evidence before advancing. Call screenshot or wait_for_element for: Check the lamp',
  );
  // Without this change of the active step, the next screenshot would not be credited to step 1
  // and the same refusal would come back.
  expect(run.currentStep?.index).toBe(1);
  await answered('screenshot');
  expect(demandSkippedEvidence(run, 3)).toBeUndefined();
  beginAt(3);
  // There is no step 4: the index stands for leaving the last step. The look under step 1 has not
  // counted for step 3, which lies behind an action step.
  expect(demandSkippedEvidence(run, 4)?.response.error).toContain('Step 3');
});

test('a first look without any marker is for the first step', async () => {
  const { answered, run } = begin([verify('Check the lamp')], { '/': page('') });
  await answered('screenshot');
  // No marker was sent, so it is the look itself that makes step 1 the active one.
  expect(run.currentStep).toBe(run.step(1));
  expect(run.step(1)?.isObserved).toBe(true);
});

test('what was seen before the steps that lead there does not speak for a check', async () => {
  const steps = [act('Click "Remove"'), verify('Check the lamp', 'Brass lamp')];
  const {
    begin: beginAt,
    answered,
    shows,
  } = begin(steps, { '/': page('- listitem: "Brass lamp"', { Remove: '/gone' }), '/gone': page('') });
  // Out of order on purpose: step 2 sees the lamp before step 1 has removed it.
  beginAt(2);
  await answered('screenshot');
  beginAt(1);
  await answered('click_at', { label: 'Remove' });
  await answered('screenshot');
  beginAt(2);
  await answered('screenshot');
  // The action of step 1 comes before the check in the plan, so it makes the first look worthless.
  // The page after it has no lamp.
  expect(shows(2)).toBe(false);
});

test('who comes back to a step after later ones does not lose the page that bore it out', async () => {
  const steps = [verify('Check the lamp', 'Brass lamp'), act('Click "Remove"'), verify('Check the cart')];
  const {
    begin: beginAt,
    answered,
    shows,
    app,
  } = begin(steps, { '/': page('- listitem: "Brass lamp"', { Remove: '/' }) });
  beginAt(1);
  await answered('screenshot');
  beginAt(2);
  await answered('click_at', { label: 'Remove' });
  // The click leads back to '/', whose outline does not change by itself, so the removal is played
  // here by hand.
  app.page.outline = page('').outline;
  beginAt(3);
  await answered('screenshot');
  beginAt(1);
  await answered('navigate', { url: 'https://shop.test/' });
  await answered('screenshot');
  // The lamp was removed by a later step. The plan wanted it there at step 1, so the first look
  // stands, although the newest look under that step shows no lamp.
  expect(shows(1)).toBe(true);
});

test('no proof is older than the action before it, whichever look has brought it', async () => {
  const steps = [act('Click "Buy"'), verify('Check the name'), verify('Check the price')];
  const { begin: beginAt, answered, run } = begin(steps, { '/': page('', { Buy: '/' }) });
  // One pair for each of the two checks: whether it counts as observed, and whether it holds looks
  // at all. The action step is sliced off.
  const seen = () => run.steps.slice(1).map(({ isObserved, looks }) => [isObserved, looks.length > 0]);
  beginAt(1);
  await answered('click_at', { label: 'Buy' });
  beginAt(2);
  await answered('screenshot');
  expect(seen()).toEqual([
    [true, true],
    [true, true],
  ]);
  beginAt(1);
  await answered('click_at', { label: 'Buy' });
  // The repeated click withdraws isObserved from both checks. Step 2 still holds a look and step 3
  // holds none, so having looks must not be mistaken for being observed.
  expect(seen()).toEqual([
    [false, true],
    [false, false],
  ]);
});

test('one look serves all checks of a page, and who looks again really looks', async () => {
  const steps = [verify('Check the name'), verify('Check the price'), verify('Check the size'), act('Go on')];
  const { begin: beginAt, answered, run, app } = begin(steps, { '/': page('') });
  beginAt(1);
  await answered('screenshot');
  // The look carries over to the checks that follow directly, and the action step gets nothing.
  expect(run.steps.map(({ isObserved }) => isObserved)).toEqual([true, true, true, false]);
  beginAt(2);
  // The page changes without any tool call. Step 2 already counts as observed, yet a second
  // screenshot must be answered from the page as it is now and not from the earlier look.
  app.page.outline = page('- alert: "Your changes are lost"').outline;
  expect((await answered('screenshot')).pageSnapshot).toContain('Your changes are lost');
});

test('a message that an action brings up is evidence for the step that asks for it', async () => {
  const steps = [
    verify('Check the form'),
    act('Click "Send"'),
    verify('Check the error "Enter a name"', 'Enter a name'),
  ];
  const {
    begin: beginAt,
    answered,
    run,
    app,
    shows,
  } = begin(steps, {
    '/': page('', { Send: '/sent' }),
    '/sent': page('- alert: "Enter a name"'),
  });
  beginAt(1);
  await answered('screenshot');
  beginAt(2);
  // The click's own answer already holds the alert, so the check two steps on is credited before
  // it begins and before anybody takes a picture.
  expect((await answered('click_at', { label: 'Send' })).verifyEvidence).toContain('upcoming verify step 3');
  expect(run.step(3)?.isObserved).toBe(true);
  beginAt(3);
  for (const time of [1, 2]) {
    // The page from before the click knows nothing of the message.
    expect((await answered('screenshot')).pageSnapshot, `look ${time}`).toContain('Enter a name');
  }
  // The message vanishes. The next look comes without a note, and the value stays proven by the
  // earlier sighting.
  app.page.outline = page('').outline;
  expect((await answered('screenshot')).note).toBeUndefined();
  expect(shows(3)).toBe(true);
});

// ---- Values that the plan expects

test('a value that comes late is looked for once more, and again only when something was done', async () => {
  // Counts the pictures really taken, including those that the Runner takes on its own, so it runs
  // ahead of the agent's calls.
  let looks = 0;
  const pages = { '/': page('- paragraph: "Total €0.00"') };
  const {
    begin: beginAt,
    answered,
    shows,
    app,
  } = begin([verify('Check the total', '€435.00')], pages, {
    atMoment: name => {
      looks += name === 'screenshot' ? 1 : 0;
      // The value turns up at the fifth picture. It is written in another format than the plan's
      // €435.00 and must still match.
      if (looks === 5) app.page.outline = page('- paragraph: "Total 435,00 €"').outline;
    },
  });
  beginAt(1);
  // The first call takes two pictures, as the missing value is looked for once more. The second
  // call takes one, because nothing was done in between: 2, then 3.
  for (const total of [2, 3]) {
    await answered('screenshot');
    expect([shows(1), looks]).toEqual([false, total]);
  }
  // Running a script counts as doing something, so the next call may look twice again. Picture 4
  // still shows €0.00, picture 5 has the value, and the agent is given that later page.
  await answered('run_js');
  expect((await answered('screenshot')).pageSnapshot).toContain('435,00 €');
  expect([shows(1), looks]).toEqual([true, 5]);
});

test('a value that nobody can read off the page is not called missing', async () => {
  const {
    begin: beginAt,
    answered,
    shows,
    app,
  } = begin([verify('Check the total', '€435.00')], { '/': page('') });
  app.canvasDominant = true;
  beginAt(1);
  await answered('screenshot');
  // Undefined and not false: text missing from the outline of a canvas page says nothing about
  // what the picture shows. A second look could not help either, hence the single request.
  expect(shows(1)).toBeUndefined();
  expect(app.requests).toHaveLength(1);
});

test('a message that has flashed up was there', async () => {
  const steps = [act('Click "Save"'), verify('Check that it is saved', 'Lamp saved')];
  const {
    begin: beginAt,
    answered,
    shows,
    app,
    run,
  } = begin(steps, { '/': page('', { Save: '/saved' }), '/saved': page('') });
  beginAt(1);
  await answered('click_at', { label: 'Save' });
  beginAt(2);
  // Plays the part of a snapshot that lists messages which came and went between two pictures. The
  // next outline no longer has it.
  app.page.outline +=
    '\n\n[Between screenshots]\n⚡ transient: "Lamp saved" (role=status, appeared T+0.1s, lasted 900ms)';
  await answered('screenshot');
  app.page.outline = page('').outline;
  await answered('screenshot');
  expect(shows(2)).toBe(true);
  // Two things are kept apart: the message remains proof of the value, while the page held for the
  // step is the latest one, without it.
  expect(pageOf(run.step(2)!)?.outline).not.toContain('Lamp saved');
});

test('for a value, and for what earlier runs may have left, the browser is asked for the whole page', async () => {
  const steps = [act('Go on'), verify('Check the total', '€435.00'), act('Go on'), verify('Check the cart')];
  const {
    begin: beginAt,
    answered,
    app,
    run,
  } = begin(steps, { '/': page('- paragraph: "€435.00"', { Next: '/' }) });
  const wasAskedForWhole = async (step: number, name: string, args = {}) => {
    beginAt(step);
    await answered(name, args);
    // Reads the newest request, and a missing flag counts as false.
    return app.requests.at(-1)!.args.fullSnapshot === true;
  };
  // The click belongs to step 1, but the check that follows it expects a value, so its answer must
  // already be whole.
  expect(await wasAskedForWhole(1, 'click_at', { label: 'Next' })).toBe(true);
  expect(await wasAskedForWhole(2, 'screenshot')).toBe(true);
  // The same click under step 2 is followed by an action step, and under step 3 by a check without
  // a value. Neither needs the whole page.
  expect(await wasAskedForWhole(2, 'click_at', { label: 'Next' })).toBe(false);
  expect(await wasAskedForWhole(3, 'click_at', { label: 'Next' })).toBe(false);
  // The same click at step 3 as just before, now with leftovers of an earlier run possible, which
  // is enough to ask for everything.
  run.hasRunBefore = true;
  expect(await wasAskedForWhole(3, 'click_at', { label: 'Next' })).toBe(true);
});

test('with a picture of the whole page, one serves all steps that are judged by it', async () => {
  vi.stubEnv('ZORVANTA_EVIDENCE_FIDELITY', '1');
  const steps = [verify('Check the total', '€435.00'), verify('Check the cart')];
  const {
    begin: beginAt,
    answered,
    run,
    actions,
    store,
  } = begin(steps, { '/': page('- paragraph: "€435.00"') });
  beginAt(1);
  await answered('screenshot');
  await answered('screenshot');
  const [message] = store.messages;
  expect(message?.actionName).toBe('full_page_screenshot');
  for (const { looks } of run.steps) {
    const pictures = looks.filter(({ messageId }) => messageId);
    // An array pattern must match in length too, so each step holds exactly one picture, and both
    // point to the same stored message.
    expect(pictures).toMatchObject([{ messageId: message?.id, captureMode: 'document_full' }]);
  }
  // The second screenshot brings no second full-page picture, as nothing has happened on the page
  // since the first.
  expect(actions()).toEqual(['screenshot', 'full_page_screenshot', 'screenshot']);
});

test('judges get what a page can decide, and pictures only where its text cannot', async () => {
  const steps = [
    verify('Check that there are exactly 3 lamps'),
    verify('Check that the coupon is no longer shown', 'Coupon'),
    verify('Check the total', '€435.00'),
    verify('Check the error message'),
  ];
  // Builds a fresh run for each call, so the looks of the readable page cannot answer for the
  // canvas one.
  const found = async (canvasDominant: boolean) => {
    const {
      begin: beginAt,
      answered,
      run,
      app,
    } = begin(steps, { '/': page('- paragraph: "Total €435.00"') });
    app.canvasDominant = canvasDominant;
    beginAt(1);
    // Taken as a full page because decidedBy, when there is no readable page, accepts only looks
    // whose capture mode passes captureModeGroundsAbsence.
    await answered('full_page_screenshot');
    return candidatesOf(run).map(({ step, kind, needsPicture }) => [step.index, kind, needsPicture]);
  };
  // The fourth step is about a message and is left out in both cases.
  expect(await found(false)).toEqual([
    [1, 'count', undefined],
    [2, 'absence', undefined],
    [3, 'presence', undefined],
  ]);
  // Without readable text, a step that has no strict pin is dropped unless
  // groundedStateNlTriggerEnabled says otherwise. That leaves the price, handed over with the
  // reason that whyUnreadable gives first.
  expect(await found(true)).toEqual([[3, 'presence', 'canvas_dominant']]);
});

// ---- Markers, mail and phones

test('a marker that comes with an action is refused once, and then the system looks itself', async () => {
  vi.stubEnv('ZORVANTA_STEP_MARKER_FOLD', '1');
  const {
    begin: beginAt,
    call,
    run,
    actions,
  } = begin([verify('Check the cart')], { '/': page('', { Pay: '/' }) });
  beginAt(1);
  const click = { name: 'click_at', args: { label: 'Pay' } };
  // One model answer with two calls, the marker at index 0 and the click at index 1, which is the
  // one being run.
  const answer = { calls: [{ name: 'signal_step', args: { stepIndex: 1 } }, click], callIndex: 1 };
  // The awaits run one after the other, so the second, identical call already finds the refusal of
  // the first.
  const [refused, looked] = [
    await call(click.name, click.args, answer),
    await call(click.name, click.args, answer),
  ];
  expect(refused.response.error).toContain('The verify marker for step 1 must stand alone');
  expect(looked.response.note).toContain('Zorvanta captured verification evidence for step 1 directly');
  // The click reached the browser neither time. The second call was spent on the picture that the
  // Runner took in its place.
  expect(actions()).toEqual(['screenshot']);
  expect(run.step(1)?.isObserved).toBe(true);
});

test.each<[string, PlanStep, usedAt: number, isKept: boolean]>([
  ['a check', verify('The lamp is in the cart'), 1, true],
  ['a step that has done something by then', act('Add the lamp, and reload'), 2, true],
  ['a step that begins so, as it may want nothing else', act('Lade die Seite neu'), 1, false],
])(
  'a judge sees how the last action has left a page that is loaded anew at %s',
  async (_, step, usedAt, isKept) => {
    // These become steps 4 and 5, a later stretch of the plan that the reload at step 2 must not
    // touch.
    const later = [act('Open the link of the mail'), verify('The order is confirmed')];
    const steps = [act('Add the lamp'), step, verify('Check the cart'), ...later];
    const pages = { '/': page('- listitem: Stoneware mug', { Add: '/' }), '/mail': page('') };
    const { begin: beginAt, answered, run, app } = begin(steps, pages);
    const open = (path = '/') => answered('navigate', { url: `https://shop.test${path}` });
    // Makes the step active and takes a look before it asks, so each call moves the run on and
    // their order matters.
    const leftFor = async (index: number) => {
      beginAt(index);
      await answered('screenshot');
      return pageBeforeReload(run, run.step(index)!)?.outline;
    };
    await open();
    beginAt(usedAt);
    await answered('click_at', { label: 'Add' });
    beginAt(2);
    // Some lists follow a moment later.
    app.pages['/']!.outline += '\n- listitem: Brass lamp';
    // The lamp was added after the click had been answered. It can be in the kept page only if the
    // page was read once more just before this load.
    await open();
    // No kept page at all counts as not kept.
    expect((await leftFor(3))?.includes('Brass lamp') ?? false).toBe(isKept);
    beginAt(4);
    // Step 4 goes to the mail and back to '/'. That is a way through other pages and not a reload,
    // so step 5 gets no earlier page.
    for (const path of ['/mail', '/']) await open(path);
    expect(await leftFor(5)).toBeUndefined();
    // Whoever is asked to look again has still loaded it anew, until the action itself shows what comes of it.
    expect((await leftFor(3)) !== undefined).toBe(isKept);
    // The click shows its own result, and the page from before the reload is dropped.
    await answered('click_at', { label: 'Add' });
    expect(await leftFor(3)).toBeUndefined();
  },
);

test('no run passes while the mail that it needs is unread', () => {
  const { run, runtime, context } = begin([act('Sign up')], { '/': page('') });
  const testingEmailPolicy = { enabled: true, canonicalEmail: 'ada@test.example', canCheckInbox: true };
  const { session } = context();
  // Copies the context down to the config and adds the mail policy there, leaving the runner's own
  // session untouched.
  const signingUp = {
    ...context(),
    session: { ...session, config: { ...session.config, testingEmailPolicy } },
  };
  const refuse = (status: string) =>
    refuseEarlyPass(run, { name: 'run_complete', args: { status } }, signingUp as never)?.response.error;
  // The policy alone demands nothing; a mail must also be expected.
  expect(refuse('passed')).toBeUndefined();
  runtime.emailState._emailVerificationExpected = true;
  expect(refuse('passed')).toContain('check_email was never called');
  // A failing report is let through with the mail unread, since only a pass would claim something
  // unproven.
  expect(refuse('failed')).toBeUndefined();
  runtime.emailState._checkEmailCallCount = 1;
  expect(refuse('passed')).toBeUndefined();
});

test('a run passes without a mail that nobody can read, and says so', async () => {
  const testingEmailPolicy = { enabled: true, canonicalEmail: 'ada@test.example', canCheckInbox: true };
  const options = {
    config: {
      testingEmailPolicy: {
        ...testingEmailPolicy,
        inboxEmail: 'ada@test.example',
        source: 'environment' as const,
      },
    },
  };
  const signUp = page('- paragraph: "Welcome"', { 'Sign up': () => {} });
  const {
    run,
    runtime,
    answered,
    begin: beginAt,
  } = begin([act('Click "Sign up"')], { '/': signUp }, options);
  beginAt(1);
  await answered('click_at', { label: 'Sign up' });
  // The same state that the test above refuses, a mail expected and no check made, except that the
  // inbox is known to be unreadable. The pass is recorded, with a remark in its summary.
  Object.assign(runtime.emailState, { _emailVerificationExpected: true, isInboxUnreadable: true });
  const stepResults = [{ stepIndex: 1, status: 'passed' }];
  await answered('run_complete', { status: 'passed', summary: 'Signed up.', stepResults });
  expect(run.record).toMatchObject({
    status: 'passed',
    summary: expect.stringContaining('The inbox could not be read'),
  });
});

test('what the server answers while the Runner itself looks again is heard', async () => {
  const steps = [act('Pay'), verify('The order is listed', 'Order 7')];
  const { run, runtime, answered, begin: beginAt } = begin(steps, { '/': page('', { Pay: () => {} }) });
  const browser = runtime.baseDeps.computerUseService!;
  // Taken before the spy is set. Calling browser.invoke inside the mock would call the mock again
  // without end.
  const { invoke } = browser;
  const refused = { method: 'POST', url: 'https://shop.test/orders', status: 409, durationMs: 1 };
  vi.spyOn(browser, 'invoke').mockImplementation(async (request, signal) => {
    const answer = await invoke(request, signal);
    // Marks the Runner's own second look, made because 'Order 7' is not on the page. Only that
    // answer carries the refused write.
    const isLate = request.args.afterLoading === true;
    return isLate ? { ...answer, metadata: { events: { recentWrites: [refused] } } } : answer;
  });
  beginAt(1);
  await answered('click_at', { label: 'Pay' });
  beginAt(2);
  await answered('screenshot');
  // The answer is heard while step 2 is active, yet it is put down to step 1, whose click came
  // before it.
  expect(lateAnswersUnder(run, 1)).toEqual([
    'POST https://shop.test/orders was answered with status 409, a little later',
  ]);
});

test.each([
  ['has finished its work', 'paragraph: Importing…', 4],
  ['shows dots for ever, but waits for them once', 'paragraph: News from our garden…', 11],
])('who looks at a check sees the app when it %s', async (_, text, longest) => {
  const pages = { '/': page(`- ${text}`, { Shop: '/' }) };
  const { begin: beginAt, answered, run, app } = begin([verify('12 contacts were imported')], pages);
  beginAt(1);
  const { outcome, seconds } = await withoutWaiting(async () => {
    if (text.includes('Importing')) {
      // The work ends at 2.5 seconds. With one look a second it is noticed at 3, which is under
      // the limit of 4.
      setTimeout(() => {
        app.pages = { '/': page('- paragraph: 12 contacts') };
      }, 2500);
    }
    const first = await answered('screenshot');
    // For the dots that stay, the first call waits out the full 10 seconds and remembers the text
    // as endless. This second call must not wait again: 10 seconds stay under 11, 20 would not.
    await answered('screenshot');
    return first;
  });
  expect(seconds).toBeLessThan(longest);
  // The agent is told of the text that disappeared, in case the check is about it.
  if (longest < 5) expect(outcome.note).toContain('"Importing…"');
  expect(outcome.pageSnapshot ?? run.looks.at(-1)?.outline).toContain(longest < 5 ? '12 contacts' : 'garden');
});

test('a message that comes and goes while the Runner waits for something else reaches the agent', async () => {
  const still = { '/': page('- paragraph: Search…') };
  const { begin: beginAt, answered, app } = begin([verify('A message tells of the export')], still);
  beginAt(1);
  const { outcome } = await withoutWaiting(() => {
    const show = (text: string) => () => {
      app.pages = { '/': page(`- paragraph: Search…${text}`) };
    };
    // Search… looks like unfinished work and never goes away, so the Runner is still waiting when
    // the status appears. It sees it in the round at 3 seconds and stops, because something other
    // than the work has changed.
    setTimeout(show('\n- status: 42 orders were exported'), 2500);
    // Gone again at 5.5 seconds. Waiting out the full 10 would have missed the message.
    setTimeout(show(''), 5500);
    return answered('screenshot');
  });
  expect(outcome.pageSnapshot).toContain('42 orders were exported');
});

test('on a phone a picture of the screen is evidence', async () => {
  const steps = [verify('Check the cart')];
  // One object serves as both the picture and the screen size, as it has the fields of both.
  const screen = { base64: 'cGhvbmU=', width: 100, height: 200 };
  const mobileMcpService = {
    takeScreenshot: async () => screen,
    getScreenSize: async () => screen,
    callTool: async () => ({ content: [] }),
    getActiveDevice: async () => ({ deviceId: 'phone' }),
  };
  const { call, run } = begin(
    steps,
    {},
    {
      config: { platform: 'mobile' },
      deps: { mobileMcpService: mobileMcpService as never },
    },
  );
  beginStep(run, run.step(1)!);
  const phone = { isMobile: true };
  const refusal = (await call('mobile_tap', { x: 1, y: 1 }, phone)).response.error;
  // The refusal names the phone's own tool; the browser's screenshot would be of no use here.
  expect(refusal).toContain('Call mobile_screenshot for: Check the cart');
  await call('mobile_screenshot', {}, phone);
  expect(run.step(1)?.isObserved).toBe(true);
});
