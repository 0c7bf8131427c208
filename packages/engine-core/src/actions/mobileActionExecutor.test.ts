/*
 * Runs the mobile executor against a fake phone that records the tool calls, events, covered areas
 * and pictures of each action. Tests change the phone's answers between actions, which is how a
 * screen moves, an app dies or a message comes and goes. They then check what reached the device,
 * what the model is told and what is stored. The clock is fake, so waits take no real time.
 * Positions given to actions run from 0 to 1000 on both axes, while the phone's listing and its
 * taps use pixels.
 */
import { base64Of, bytesOf, type MobileConfig, type SessionConfig } from '@zorvanta/shared-types';
import { decode, encode } from 'fast-png';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { withoutStored } from '../browser/guards/typedSecrets.ts';
import type { IMobileMcpService, MobileMcpToolResult, Rectangle } from '../contracts/mobileService.ts';
import type { AgentSessionEvents } from '../contracts/runtime.ts';
import { UntestableError } from '../errors/untestable.ts';
import { TypedEmitter } from '../ground/emitter.ts';
import { MobileActionExecutor } from './mobileActionExecutor.ts';

const APP = 'com.shop.app';
/**
 * Gathers whatever is printed, so that a test can also search the logs for a password. It is one
 * array for the whole file and must be emptied before each test.
 */
const logged: unknown[] = [];

beforeEach(() => {
  // The executor waits between its steps. With fake timers `run` can skip these waits, and tests
  // can place events at exact times within an action.
  vi.useFakeTimers();
  logged.length = 0;
  for (const method of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation((...parts) => void logged.push(...parts));
  }
});
afterEach(() => vi.useRealTimers());

/**
 * With isError set, this is a device that answers with a refusal. A broken connection is an Error
 * in `answers` instead, which the phone throws.
 */
const says = (text: string, isError = false): MobileMcpToolResult => ({
  content: [{ type: 'text', text }],
  isError,
});

/** A phone of 1080 x 2400 that answers "Done" to everything but what `answers` has. */
function phone(answers: Record<string, MobileMcpToolResult | Error> = {}) {
  // getScreenSize hands out this very object, so a test turns the phone by writing new sides into
  // it.
  const screen = { width: 1080, height: 2400 };
  const calls: [string, Record<string, unknown>][] = [];
  /** For what is on the screen. */
  const asked: Record<string, unknown>[] = [];
  const mobileMcp = {
    async callTool(_sessionId: string, name: string, args: Record<string, unknown>) {
      // Looks at the screen are kept apart, so `calls` holds what acts on the device and tests can
      // compare it whole without counting looks.
      if (name === 'mobile_list_elements_on_screen') asked.push(args);
      else calls.push([name, args]);
      // Looked up anew at each call: a test that changes its `answers` object changes what the
      // phone says from then on.
      const answer = answers[name] ?? says('Done');
      if (answer instanceof Error) throw answer;
      return answer;
    },
    // This text is no real image. It serves tests that only pass the picture along; those about
    // pixels put an encoded PNG in its place.
    takeScreenshot: async () => ({ base64: 'PICTURE', mimeType: 'image/png' }),
    getScreenSize: async () => screen,
    getActiveDevice: async () => ({ deviceId: 'emulator-5554', avdName: null, platform: 'android' }),
  } as unknown as IMobileMcpService;
  // One list for all kinds of events, so tests can check their order across kinds, such as the
  // live view resuming before the action is reported as completed.
  const events: string[] = [];
  const host = new TypedEmitter<AgentSessionEvents>();
  host.on('action:progress', ({ action }) => events.push(action.status));
  host.on('tap:indicator', ({ normX, normY }) => events.push(`tap ${normX},${normY}`));
  host.on('screencast:pause-polling', () => events.push('pause'));
  /** What live pictures do not show after each action. */
  const covered: (readonly Rectangle[])[] = [];
  // Each resume adds one entry, so the last one belongs to the most recent look or action.
  host.on('screencast:resume-polling', ({ boxes }) => {
    events.push('resume');
    covered.push(boxes);
  });
  const saved: string[] = [];
  const images = { save: async ({ base64 }: { base64: string }) => void saved.push(base64) };
  const cleared: string[] = [];
  // Device and app land one after the other in a flat list, so one cleared app makes two entries.
  const devices = { clearAppData: async (device: string, app: string) => void cleared.push(device, app) };
  const executor = new MobileActionExecutor(host, mobileMcp, images, devices as never);

  // Takes the options of the step and of the session in one object. The named ones go into the
  // step's context, and the rest, such as mobileConfig or userProvidedTestEmail, becomes the
  // session's config.
  async function run(
    actionName: string,
    args: Record<string, unknown> = {},
    { skipScreenshot = false, goesOn, isFollowed, signal, secretHosts, ...config }: RunOptions = {},
  ) {
    // The plan step 4 and the timestamp 1700000000 come back in expectations below, in the stored
    // message and in the resolved token.
    const done = executor.execute('s1', actionName, args, 'p1', config as SessionConfig, {
      stepIndex: 1,
      planStepIndex: 4,
      turnTimestamp: 1_700_000_000,
      skipScreenshot,
      goesOn,
      isFollowed,
      signal,
      secretHosts,
    });
    // An action may reject while the timers still run, before the test awaits it, and that would
    // count as an unhandled rejection. The empty handler prevents this; the returned promise still
    // rejects for the test.
    done.catch(() => {});
    // Has to come between the start and the return: without it, the first wait inside the action
    // would never end.
    await vi.runAllTimersAsync();
    return done;
  }
  return { run, calls, asked, events, covered, saved, cleared, screen, mobileMcp };
}

interface RunOptions extends Partial<SessionConfig> {
  mobileConfig?: MobileConfig;
  skipScreenshot?: boolean;
  goesOn?: boolean;
  isFollowed?: boolean;
  signal?: AbortSignal;
  secretHosts?: string[];
}

/**
 * In this mode the model's answer carries the list of elements as pageSnapshot; without it, a
 * plain tap leaves that out.
 */
const withElements: MobileConfig = { mobileAgentMode: 'vision_elements', appIdentifier: APP };
/**
 * The list is JSON behind a sentence, so the executor has to find where the data begins.
 */
const elements = (...list: unknown[]) => says(`Found these elements on screen: ${JSON.stringify(list)}`);

test('a tap goes to the point on the screen, and the live view rests meanwhile', async () => {
  const { run, calls, events, saved } = phone();
  const { observation, response, message } = await run('mobile_tap', {
    x: 500,
    y: 250,
    intent: 'Open the cart',
  });
  // 500 of 1000 across 1080 pixels is 540, and 250 of 1000 down 2400 pixels is 600.
  expect(calls).toEqual([['mobile_click_on_screen_at_coordinates', { x: 540, y: 600 }]]);
  // The indicator gets the position as the agent gave it, not in pixels. Each pause is followed by
  // its resume before the action counts as completed.
  expect(events).toEqual(['started', 'tap 500,250', 'pause', 'resume', 'pause', 'resume', 'completed']);
  expect(observation.screenshot).toBe('PICTURE');
  expect(response).toEqual({ url: '', status: 'ok' });
  expect(message).toMatchObject({
    actionName: 'mobile_tap',
    hasScreenshot: true,
    actionArgs: { x: 500, stepText: 'Open the cart', planStepIndex: 4 },
  });
  expect(saved).toHaveLength(1);
});

test.each([
  ['beside a button', { y: 0, height: 300 }, 800, true],
  ['a button', { y: 0, height: 300 }, 100, false],
  ['a painted screen', { y: 0, height: 2400, type: 'android.view.View', text: '' }, 800, false],
])('a tap on %s is told as what it hit', async (_, { y, height, ...element }, at, hasMissed) => {
  // The row's own type and text win over the defaults, as they are spread after them. 800 is 1920
  // pixels down, far below a button that ends at 300, while 100 is 240 and hits it. The painted
  // screen fills all 2400 pixels and has no text, yet a tap on it is not called a miss.
  const shown = {
    type: 'android.widget.Button',
    text: 'Send',
    ...element,
    rect: { x: 0, y, width: 1080, height },
  };
  const { run } = phone({ mobile_list_elements_on_screen: elements(shown) });
  // This look gives the executor the list by which it can judge the tap that follows.
  await run('mobile_screenshot');
  const { response } = await run('mobile_tap', { x: 500, y: at, intent: 'Tap "Send"' });
  expect(String(response.note).includes('neither a control nor a text')).toBe(hasMissed);
});

test.each([
  [true, 'mobile_type_text', []],
  [false, 'mobile_type_text', ['gone nowhere']],
  [false, 'mobile_type_credential', ['gone nowhere', 'PIN pad']],
])('what no field has taken is told as that: focused %s, %s', async (focused, action, told) => {
  // Both actions get the same arguments, and each takes the one it needs. The hint about a PIN pad
  // is expected for the credential alone; the text that went nowhere is told for both, but only
  // when the field has no focus.
  const rect = { x: 0, y: 0, width: 1080, height: 100 };
  const field = { type: 'android.widget.EditText', label: 'Name', text: '', focused, rect };
  const { run } = phone({ mobile_list_elements_on_screen: elements(field) });
  await run('mobile_screenshot');
  const { response } = await run(action, { text: 'Ana', credentialName: 'admin', intent: 'Type it' });
  expect(['gone nowhere', 'PIN pad'].filter(words => String(response.note).includes(words))).toEqual(told);
});

test('whoever looks again gives a slow app some time', async () => {
  const { run, asked } = phone();
  // Tells whether one look made the phone glimpse at its screen. Clearing `asked` first keeps
  // earlier looks out of the answer.
  const waits = async () => {
    asked.length = 0;
    await run('mobile_screenshot', { intent: 'See whether it has loaded' });
    return asked.some(({ isGlimpse }) => isGlimpse);
  };
  // The first look is quick. A second one right after it suggests that something is still awaited,
  // so it glimpses. Pressing a button in between starts the count afresh.
  expect([await waits(), await waits()]).toEqual([false, true]);
  await run('mobile_press_button', { button: 'BACK' });
  expect(await waits()).toBe(false);
});

test('a tap meets its target after the phone was turned', async () => {
  const { run, calls, screen } = phone();
  // With the sides swapped, the middle of the screen is 2400 / 2 = 1200 and 1080 / 2 = 540. Sides
  // kept from an upright phone would give 540 and 1200.
  Object.assign(screen, { width: 2400, height: 1080 });
  await run('mobile_tap', { x: 500, y: 500 });
  expect(calls).toEqual([['mobile_click_on_screen_at_coordinates', { x: 1200, y: 540 }]]);
});

test('after a stop nothing more reaches the phone', async () => {
  const { run, calls, events } = phone();
  const stop = new AbortController();
  // Runs on the fake clock, so it fires while `run` winds the timers on: after the tap has been
  // sent, but before the action is done.
  setTimeout(() => stop.abort(), 1000);
  await expect(run('mobile_tap', { x: 1, y: 1 }, { signal: stop.signal })).rejects.toThrow('abort');
  expect(calls).toHaveLength(1);
  // The live view must not stay paused when an action is broken off.
  expect(events.slice(-2)).toEqual(['pause', 'resume']);
});

test.each<[string, MobileMcpToolResult | Error, string]>([
  ['the device refuses', says('Tap was not delivered', true), 'Tap was not delivered'],
  ['the connection breaks', new Error('Request timed out'), 'Request timed out'],
])('a failed tap is never "ok": %s', async (_, answer, error) => {
  const { run, events } = phone({ mobile_click_on_screen_at_coordinates: answer });
  // toEqual passes over undefined fields but not over others, so this also proves that a failed
  // tap yields no message. Both ways to fail give the same shape.
  expect(await run('mobile_tap', { x: 1, y: 1 })).toEqual({
    observation: { screenshot: '', url: '' },
    response: { url: '', status: 'error', error },
  });
  // The resume comes even before the error is reported, so a failure does not freeze the live
  // view.
  expect(events.slice(-3)).toEqual(['pause', 'resume', 'error']);
});

test('the rules hear what was tapped and what came of it, also where the model gets the picture alone', async () => {
  const button = { type: 'Button', text: 'Buy', rect: { x: 0, y: 0, width: 200, height: 200 } };
  // Same place, other words: it replaces the button after the first look, as if the tap had
  // brought it. The target must therefore come from the list before the tap, and the snapshot from
  // the one after it.
  const message = { ...button, type: 'Text', text: 'Sold out' };
  const answers = { mobile_list_elements_on_screen: elements(button) };
  const { run } = phone(answers);
  await run('mobile_screenshot');
  answers.mobile_list_elements_on_screen = elements(message);
  const { response, observation, message: stored } = await run('mobile_tap', { x: 50, y: 50 });
  expect(response).toMatchObject({ clickTarget: { accessibleName: 'Buy', role: 'button' } });
  // Without the mode that lists elements, the model's answer stays free of the snapshot, though
  // the observation and the stored message have it.
  expect(response.pageSnapshot).toBeUndefined();
  expect(observation).toMatchObject({ aiSnapshot: '- text: Sold out', snapshotKind: 'full' });
  expect(observation.changes).toContainEqual({ what: 'came', role: 'text', name: 'Sold out' });
  expect(stored?.a11ySnapshotText).toBe('- text: Sold out');
});

test('where the phone has not told what it shows, a tap is known all the same', async () => {
  const told = elements({ type: 'Button', text: 'Buy', rect: { x: 0, y: 0, width: 200, height: 200 } });
  const answers = { mobile_list_elements_on_screen: told };
  const { run } = phone(answers);
  await run('mobile_screenshot');
  // A refused listing between two good ones must not wipe out what is known of the screen.
  answers.mobile_list_elements_on_screen = says('The screen never rests', true);
  await run('mobile_screenshot');
  answers.mobile_list_elements_on_screen = told;
  const { response } = await run('mobile_tap', { x: 50, y: 50 });
  expect(response).toMatchObject({ clickTarget: { accessibleName: 'Buy' } });
});

test('a message that has gone before the look is told all the same, and is an effect', async () => {
  const rect = { x: 0, y: 0, width: 200, height: 200 };
  const button = { type: 'Button', text: 'Save', rect };
  const answers = { mobile_list_elements_on_screen: elements(button) };
  const { run, mobileMcp } = phone(answers);
  const tap = async (message?: string, app?: string) => {
    // Two timers start with the tap: after one second the message is added to the list, and after
    // two it is gone again. Without a message both put back the plain button, so the screen stays
    // the same.
    const [shown, gone] = [1000, 2000].map(at =>
      setTimeout(() => {
        const toast = { type: 'Text', text: message, app, rect };
        answers.mobile_list_elements_on_screen = elements(button, ...(at === 1000 && message ? [toast] : []));
      }, at),
    );
    const { response, observation } = await run('mobile_tap', { x: 50, y: 50 });
    clearTimeout(shown);
    clearTimeout(gone);
    return { told: response.pageSnapshot ?? '', ...observation };
  };
  await run('mobile_screenshot');
  const saved = await tap('Could not reach the server');
  expect(saved.told).toContain('transient: "Could not reach the server"');
  // The message was listed as a text, but having gone again it is told with the role "status". The
  // final snapshot does not hold it, as the comparison with the quiet tap further down shows.
  expect(saved.changes).toEqual([{ what: 'came', role: 'status', name: 'Could not reach the server' }]);
  expect(saved.metadata?.effectObserved).toBe(true);
  // Neither tap has an effect: the first shows nothing new, and the second shows a message of the
  // system's own interface, which says nothing about the app.
  const quiet = [await tap(), await tap('Battery low', 'com.android.systemui')];
  expect(quiet.map(({ told, metadata }) => [told, metadata?.effectObserved])).toEqual([
    ['', false],
    ['', false],
  ]);
  expect(quiet[0]!.aiSnapshot).toBe(saved.aiSnapshot);

  // From here each tool call takes four seconds, the tap included, so the executor can notice that
  // this phone is slow.
  const list = vi.spyOn(mobileMcp, 'callTool').mockImplementation(async () => {
    await new Promise(resolve => setTimeout(resolve, 4000));
    return elements(button);
  });
  const counts = [];
  for (let taps = 0; taps < 2; taps += 1) {
    // Clears the recorded calls but keeps the slow implementation, so each count is that of one
    // tap: two listings for the first, one for the second.
    list.mockClear();
    await tap();
    counts.push(list.mock.calls.filter(([, tool]) => tool === 'mobile_list_elements_on_screen').length);
  }
  expect(counts, 'a slow phone is not asked twice for each step').toEqual([2, 1]);
});

test('a tap has an effect when people see one, and not when the same screen is drawn a little otherwise', async () => {
  const { run, mobileMcp } = phone({ mobile_list_elements_on_screen: elements() });
  const effects = [];
  const tap = 'mobile_tap';
  const look = 'mobile_screenshot';
  // Each entry is an action and the grey shade of the picture that the phone gives for it. The
  // list of elements stays empty throughout, so only the pictures can tell of an effect.
  const seen: [string, number][] = [
    [tap, 250],
    [tap, 252],
    [look, 250],
    // It was late.
    [look, 90],
    [tap, 10],
  ];
  for (const [action, shade] of seen) {
    // A real PNG of 9 x 9 pixels with three channels, so that the pictures can be decoded and
    // compared by their pixels.
    const base64 = base64Of(
      encode({ width: 9, height: 9, data: new Uint8Array(9 * 9 * 3).fill(shade), channels: 3 }),
    );
    vi.spyOn(mobileMcp, 'takeScreenshot').mockResolvedValue({ base64, mimeType: 'image/png' });
    const { observation } = await run(action, { x: 50, y: 50 });
    effects.push(observation?.metadata?.effectObserved);
  }
  // The first tap is left out, as nothing was seen before it. From 250 to 252 is too little to be
  // an effect. The look at the same screen makes no claim, but the next look, at 90, finds that
  // the tap has worked after all.
  expect(effects.slice(1)).toEqual([false, undefined, true, undefined]);
});

test.each([
  ['a banner that comes while the agent thinks', []],
  ['an earlier action of the same answer', [{ skipScreenshot: true }]],
])('%s takes no finger from what the agent has seen', async (_, before) => {
  // Each button is 240 pixels high, which is 100 in the agent's units.
  const button = (text: string, y: number) => ({
    ...{ type: 'android.widget.Button', text, clickable: true },
    rect: { x: 0, y, width: 1080, height: 240 },
  });
  const answers = { mobile_list_elements_on_screen: elements(button('Cancel', 0), button('Pay', 240)) };
  const { run, calls, mobileMcp } = phone(answers);
  await run('mobile_screenshot');
  // At 900, which is 2160 pixels, the tap lies far from both buttons. As no picture comes back
  // from it, the agent's knowledge is still that of the first look.
  for (const options of before) await run('mobile_tap', { x: 50, y: 900 }, options);
  answers.mobile_list_elements_on_screen = elements(button('Cancel', 240), button('Pay', 480));
  vi.spyOn(mobileMcp, 'takeScreenshot').mockResolvedValue({ base64: 'OTHER', mimeType: 'image/png' });
  // 150 is 360 pixels, where the agent saw "Pay" (240 to 480). By now "Cancel" stands there.
  const { response } = await run('mobile_tap', { x: 50, y: 150 });
  expect(response.clickTarget).toMatchObject({ text: 'Pay' });
  // The tap follows "Pay" to its new place: 480 + 120 = 600. Across, 50 of 1000 is 54 pixels.
  expect(calls.at(-1)).toMatchObject(['mobile_click_on_screen_at_coordinates', { x: 54, y: 600 }]);
  // Now "Pay" is gone, and 250, which is 600 pixels, lies on "Cancel" (480 to 720). There is no
  // place to follow to, so the tap must be refused before it reaches the phone.
  answers.mobile_list_elements_on_screen = elements(button('Cancel', 480));
  vi.spyOn(mobileMcp, 'takeScreenshot').mockResolvedValue({ base64: 'THIRD', mimeType: 'image/png' });
  const taps = calls.length;
  expect((await run('mobile_tap', { x: 50, y: 250 })).response.error).toContain(
    '"Cancel" stands there by now',
  );
  expect(calls).toHaveLength(taps);
  // After a fresh look the agent has seen "Cancel" there, so the same tap is its own choice and
  // goes through.
  await run('mobile_screenshot');
  await run('mobile_tap', { x: 50, y: 250 });
  answers.mobile_list_elements_on_screen = elements(button('Rate this app', 500));
  vi.spyOn(mobileMcp, 'takeScreenshot').mockResolvedValue({ base64: 'FOURTH', mimeType: 'image/png' });
  // Repeating the tap without a new look does not force it through.
  for (const attempt of ['first', 'second']) {
    const { response: refusal } = await run('mobile_tap', { x: 50, y: 250 });
    expect(refusal.error, attempt).toContain('"Rate this app" stands there by now');
  }
  // The one additional call is the tap on "Cancel"; neither refused attempt was sent.
  expect(calls).toHaveLength(taps + 1);
  await run('mobile_screenshot');
  answers.mobile_list_elements_on_screen = elements(button('Join our club', 500));
  vi.spyOn(mobileMcp, 'takeScreenshot').mockResolvedValue({ base64: 'FIFTH', mimeType: 'image/png' });
  // Again something new has come since the look, but after the refusals before it this tap is let
  // through and lands on the new button. Otherwise an agent could never act on a screen that keeps
  // changing.
  const { response: other } = await run('mobile_tap', { x: 50, y: 250 });
  expect(other.clickTarget, 'on a screen that never rests').toMatchObject({ text: 'Join our club' });
});

test('a phone that cannot tell its screen, as while a film runs, is asked once in an answer', async () => {
  const play = { type: 'Button', text: 'Play', rect: { x: 0, y: 0, width: 1080, height: 240 } };
  const answers = { mobile_list_elements_on_screen: elements(play) };
  const { run, mobileMcp } = phone(answers);
  await run('mobile_screenshot');
  answers.mobile_list_elements_on_screen = elements();
  // A spy without an implementation of its own still calls the phone. It is set after the first
  // look, so that look is not counted.
  const asked = vi.spyOn(mobileMcp, 'callTool');
  // Four taps of one answer, none with a picture: the empty list that the first one gets must not
  // make the others ask again.
  for (const y of [50, 500, 700, 900]) await run('mobile_tap', { x: 500, y }, { skipScreenshot: true });
  expect(asked.mock.calls.filter(([, tool]) => tool === 'mobile_list_elements_on_screen')).toHaveLength(1);
});

test('who does several steps in one answer still aims at what it saw before, also where each step is looked at', async () => {
  // Rows of 240 pixels with a name on the left and a "Delete" on the right. All the buttons read
  // the same, so only the name beside one tells which row was hit.
  const list = (...names: string[]) =>
    elements(
      ...names.flatMap((text, index) => [
        { type: 'TextView', text, rect: { x: 0, y: 240 * index, width: 500, height: 240 } },
        { type: 'Button', text: 'Delete', rect: { x: 600, y: 240 * index, width: 480, height: 240 } },
      ]),
    );
  const answers = { mobile_list_elements_on_screen: list('Milk', 'Bread', 'Tea') };
  const { run, calls, asked } = phone(answers);
  const tap = async (y: number, options: RunOptions) => {
    // x at 800 is 864 pixels, inside the buttons from 600 to 1080. The second value is the height
    // at which the tap really arrived.
    const { response } = await run('mobile_tap', { x: 800, y }, options);
    return [response.clickTarget?.beside, calls.at(-1)![1].y];
  };
  await run('mobile_screenshot');
  asked.length = 0;
  // 50 is 120 pixels, in the first row.
  expect(await tap(50, { isFollowed: true })).toEqual(['Milk', 120]);
  expect(
    asked.every(({ isGlimpse }) => isGlimpse),
    'a keyboard that the agent has not seen is in its way',
  ).toBe(true);
  // "Milk" has gone and the other rows have moved up by one, as after a deletion.
  answers.mobile_list_elements_on_screen = list('Bread', 'Tea');
  await run('mobile_screenshot', {}, { isFollowed: true, goesOn: true });
  // 150 is 360 pixels, the second row. The agent chose it when "Bread" stood there, so the tap
  // goes to the first row, at 120. The look in between belongs to the same answer and does not
  // change what the agent was aiming at.
  expect(await tap(150, { goesOn: true })).toEqual(['Bread', 120]);
  // Without goesOn it is a new answer, based on the latest screen, where the second row is "Tea".
  // The tap stays at 360.
  expect(await tap(150, {}), 'in the next answer it has seen all').toEqual(['Tea', 360]);
});

test('who knows the next screen aims at what stands there', async () => {
  const buttons = (...names: string[]) =>
    elements(
      ...names.map((text, index) => ({
        ...{ type: 'Button', text, rect: { x: 0, y: 240 * index, width: 1080, height: 240 } },
      })),
    );
  const answers = { mobile_list_elements_on_screen: buttons('Ana', 'Ben', 'Cem') };
  const { run } = phone(answers);
  await run('mobile_screenshot');
  answers.mobile_list_elements_on_screen = buttons('Ben', 'Write', 'Call');
  await run('mobile_tap', { x: 500, y: 150 }, { isFollowed: true });
  // Both taps aim at 360 pixels. On the first list that is "Ben", who also stands on the next
  // screen, one row higher. Here the second tap must not follow him, but take "Write", which
  // stands at that height now.
  const { response } = await run('mobile_tap', { x: 500, y: 150 }, { goesOn: true });
  expect(response.clickTarget).toMatchObject({ text: 'Write' });
});

test('what has gone by itself is not tapped, nor what lies beneath', async () => {
  const button = (text: string, y: number) => ({
    ...{ type: 'Button', text, rect: { x: 0, y, width: 1080, height: 240 } },
  });
  const list = ['Delete Dog', 'Delete Cat', 'Add'].map((text, index) => button(text, 240 * index));
  const answers = { mobile_list_elements_on_screen: elements(...list) };
  const { run, calls, mobileMcp } = phone(answers);
  // Puts further buttons at 960 to 1200 pixels, below the three that stay. Called without a name,
  // it takes them away again.
  const show = (...more: string[]) => {
    answers.mobile_list_elements_on_screen = elements(...list, ...more.map(text => button(text, 960)));
  };
  const tap = async (y: number) => (await run('mobile_tap', { x: 500, y })).response;
  await run('mobile_screenshot');
  show('Undo (9)');
  // Deletes the first row, at 120 pixels, so that an "Undo" on the screen is plausible.
  await tap(50);
  await run('mobile_screenshot');
  show('Undo (8)');
  // 450 is 1080 pixels, on the "Undo". Its number has changed since the look, yet it counts as the
  // same button.
  expect(await tap(450), 'its words may count down').toMatchObject({ status: 'ok' });
  show();
  const before = calls.length;
  // Nothing stands at that height any more. The agent hears why, and no tap is sent that could
  // land on whatever comes to light there.
  expect(await tap(450)).toMatchObject({ status: 'error', error: expect.stringContaining('gone by itself') });
  expect(calls).toHaveLength(before);
  await run('mobile_tap', { x: 500, y: 50 }, { skipScreenshot: true });
  const asked = vi.spyOn(mobileMcp, 'callTool');
  // The second tap of two without pictures goes straight to the device, with no listing before it.
  await run('mobile_tap', { x: 500, y: 450 }, { skipScreenshot: true });
  const tools = asked.mock.calls.map(([, tool]) => tool);
  expect(tools, 'it may go again while a phone tells its screen').toEqual([
    'mobile_click_on_screen_at_coordinates',
  ]);
});

test('who taps a control that the keyboard covers hears that it may have typed a letter', async () => {
  // The button is in the list but marked as covered. The tap at 800, which is 1920 pixels, lies
  // within its 1800 to 2000.
  const add = {
    type: 'Button',
    text: 'Add',
    covered: true,
    rect: { x: 0, y: 1800, width: 1080, height: 200 },
  };
  const { run } = phone({ mobile_list_elements_on_screen: elements(add) });
  await run('mobile_screenshot');
  const { response } = await run('mobile_tap', { x: 500, y: 800 });
  expect(response.note).toContain('went to the keyboard');
  // A target would claim that the button was hit, though the keyboard took the tap.
  expect(response).not.toHaveProperty('clickTarget');
});

test('an agent without its phone has nothing left to report', async () => {
  const lost = new Error('Device "x" is not connected. Check the cable. (adb: disconnected)');
  const { run, events } = phone({ mobile_click_on_screen_at_coordinates: lost });
  // Unlike a failed tap, a lost device ends the run: the action rejects instead of giving the
  // model an error to work on. Those who watch still get the "error" event.
  await expect(run('mobile_tap', { x: 1, y: 1 })).rejects.toThrow(UntestableError);
  expect(events.at(-1)).toBe('error');
  // The words about a lost device occur here only in the text to be typed, so this must stay an
  // ordinary error.
  const typed = new Error('Cannot type "adb: device offline"');
  expect(
    (await phone({ mobile_type_keys: typed }).run('mobile_type_text', { text: 'a' })).response.status,
  ).toBe('error');
});

test('a tap that worked stays one when nobody can see the screen afterwards', async () => {
  const { run, mobileMcp } = phone();
  vi.spyOn(mobileMcp, 'takeScreenshot').mockRejectedValue(new Error('No picture'));
  const { response, message } = await run('mobile_tap', { x: 1, y: 1 });
  // The tap was delivered, and calling it failed could make the agent tap again. The missing
  // picture is told in a note instead.
  expect(response).toMatchObject({ status: 'ok', note: expect.stringContaining('No picture') });
  expect(message?.hasScreenshot).toBe(false);
  // For a look the picture is the whole action, so here the same failure is an error.
  expect((await run('mobile_screenshot')).response.status).toBe('error');
});

test.each<[string, Record<string, unknown>, string, Record<string, unknown>]>([
  [
    'mobile_swipe',
    { direction: 'up', distance: 500 },
    'mobile_swipe_on_screen',
    { direction: 'up', x: 540, y: 1200, distance: 1200 },
  ],
  [
    'mobile_swipe',
    { direction: 'left', from_y: 100 },
    'mobile_swipe_on_screen',
    { direction: 'left', distance: 540, x: 540, y: 240 },
  ],
  ['mobile_swipe', { direction: 'down' }, 'mobile_swipe_on_screen', { direction: 'down' }],
  ['mobile_install_app', {}, 'mobile_install_app', { path: '/shop.apk' }],
  ['mobile_uninstall_app', {}, 'mobile_uninstall_app', { bundle_id: APP, path: '/shop.apk' }],
  ['mobile_stop_app', {}, 'mobile_terminate_app', { packageName: APP }],
])('%s %j', async (actionName, args, tool, sent) => {
  // An upward swipe of 500 covers half the height, 1200 pixels, from the middle of the screen at
  // 540 and 1200. From 100 down, the start is at 240, and a sideways swipe without a distance gets
  // 540, half the width. With a direction alone, the device is left to choose the rest.
  const { run, calls } = phone();
  await run(actionName, args, { mobileConfig: { appIdentifier: APP, apkPath: '/shop.apk' } });
  expect(calls).toEqual([[tool, sent]]);
});

test.each([
  ['mobile_restart_app', {}, 'No app identifier configured'],
  ['mobile_stop_app', {}, 'No app identifier configured'],
  ['mobile_uninstall_app', {}, 'No app identifier configured'],
  ['mobile_clear_app_data', {}, 'No app identifier configured'],
  ['mobile_install_app', {}, 'No app file configured'],
  ['mobile_tap', { x: 3 }, 'mobile_tap needs x and y as numbers from 0 to 1000'],
  ['constructor', {}, 'Unknown mobile action: constructor'],
])('%s %j fails clearly and does not reach the device', async (actionName, args, error) => {
  // The phone would answer "Done" to anything, so these errors come from the executor itself. The
  // name "constructor" is inherited by each plain object, and a careless lookup of actions would
  // find it there.
  const { run, calls } = phone();
  expect((await run(actionName, args)).response).toEqual({ url: '', status: 'error', error });
  expect(calls).toEqual([]);
});

test('whoever works by pictures alone gets the list where an app forbids them', async () => {
  const field = { type: 'EditText', label: 'PIN', rect: { x: 0, y: 0, width: 540, height: 240 } };
  const { run } = phone({ mobile_list_elements_on_screen: elements({ ...field, unpictured: true }) });
  // This mode gives no list as a rule, but an element marked as unpictured means that the picture
  // will not show it.
  const { response } = await run('mobile_screenshot', {}, { mobileConfig: { mobileAgentMode: 'vision' } });
  expect(response.note).toContain('forbids pictures');
  // The centre of the field is at 270 and 120 pixels: 270 / 1080 is 250 of 1000, and 120 / 2400 is
  // 50.
  expect(response.pageSnapshot).toContain('"PIN" (250, 50)');
});

test('an app that crashes behind what it has opened has crashed', async () => {
  const button = { type: 'Button', text: 'Allow', rect: { x: 0, y: 0, width: 9, height: 9 } };
  // A question of the phone lies over the app, so the app under test owns nothing in the list.
  // Whether it still runs can only be learned from the follow tool.
  const answers = {
    mobile_list_elements_on_screen: elements({ ...button, app: 'com.android.permissioncontroller' }),
    mobile_follow_app: says('0 12'),
  };
  const { run, calls } = phone(answers);
  const tap = async () => (await run('mobile_tap', { x: 1, y: 1 }, { mobileConfig: withElements })).response;
  await run('mobile_screenshot');
  expect(await tap()).not.toHaveProperty('note');
  // The part after the space is now empty, where it was 12 before, and this is what gets told as a
  // crash.
  answers.mobile_follow_app = says('0 ');
  expect(await tap()).toMatchObject({ note: expect.stringContaining('closed by itself') });
  // The 12 from the earlier answer is sent back as `known`, and isCovered tells that something of
  // another app is in front.
  expect(calls.at(-1)![1]).toEqual({ packageName: APP, known: '12', isCovered: true });
});

test('whoever finds the home screen after a phone was lost hears that the app has not crashed', async () => {
  const shows = (app: string) =>
    elements({ type: 'Button', text: 'Open', app, rect: { x: 0, y: 0, width: 9, height: 9 } });
  const answers = { mobile_list_elements_on_screen: shows(APP), mobile_follow_app: says('0 12') };
  const { run } = phone(answers);
  await run('mobile_screenshot');
  await run('mobile_tap', { x: 1, y: 1 });
  // The home screen and the empty second part alone would look like a crash. The leading 1 in
  // place of 0 makes the difference, and the note says so.
  Object.assign(answers, {
    mobile_list_elements_on_screen: shows('com.android.launcher3'),
    mobile_follow_app: says('1 '),
  });
  const { response } = await run('mobile_tap', { x: 1, y: 1 });
  expect(response.note).toContain('has not crashed');
});

test('where the project names no app, the one that the phone shows can be restarted, and its crash is told', async () => {
  const text = {
    type: 'TextView',
    text: 'My rides',
    app: 'com.velo',
    rect: { x: 0, y: 0, width: 9, height: 9 },
  };
  // The app is named by the element on the screen, as the session's config has none.
  const answers = { mobile_list_elements_on_screen: elements(text), mobile_follow_app: says('0 12') };
  const { run, calls } = phone(answers);
  // Needed first: without a look, nothing has told the executor which app is in front, and a
  // restart would fail for want of an identifier.
  await run('mobile_screenshot');
  await run('mobile_restart_app');
  expect(calls).toContainEqual(['mobile_launch_app', { packageName: 'com.velo' }]);
  await run('mobile_tap', { x: 1, y: 1 });
  // The second part goes from 12 to 13. The app is there again, but not as the one that ran
  // before, so it must have closed in between.
  answers.mobile_follow_app = says('0 13');
  const { response } = await run('mobile_tap', { x: 1, y: 1 });
  expect(response.note).toMatch(/com\.velo.*closed by itself/);
});

test.each([
  ['was only left', '0 12', true],
  ['was closed', '0 ', false],
])('who opens an app that %s hears whether it begins anew', async (_, process, isTold) => {
  // With "0 12" something of the app still runs, so opening it resumes where it was. With "0 " it
  // begins anew and needs no note.
  const { run } = phone({ mobile_follow_app: says(process) });
  // Also between the actions of one answer.
  for (const skipScreenshot of [true, false]) {
    const { response } = await run('mobile_launch_app', { packageName: APP }, { skipScreenshot });
    expect(String(response.note).includes('was still running')).toBe(isTold);
  }
});

test('who goes HOME and taps the icon of the app hears that it was not closed', async () => {
  const shows = (app: string) =>
    elements({ type: 'Button', text: 'Shop', app, rect: { x: 0, y: 0, width: 9, height: 9 } });
  const answers = { mobile_list_elements_on_screen: shows(APP), mobile_follow_app: says('0 12') };
  const { run } = phone(answers);
  // Changes the screen before the action runs, so `app` is what the phone shows once it is done.
  // HOME is pressed without a picture, as between the actions of one answer.
  const act = async (name: string, args: object, app: string) => {
    answers.mobile_list_elements_on_screen = shows(app);
    const options = { mobileConfig: withElements, skipScreenshot: name === 'mobile_press_button' };
    return (await run(name, { ...args }, options)).response.note;
  };
  await act('mobile_screenshot', {}, APP);
  // Back from a question of the phone, nobody thinks so.
  await act('mobile_tap', { x: 1, y: 1 }, 'com.android.permissioncontroller');
  expect(await act('mobile_tap', { x: 1, y: 1 }, APP)).toBeUndefined();
  // Only now has the agent left the app itself. Coming back by the icon looks like a fresh start,
  // which is why the last tap has to carry the note.
  await act('mobile_press_button', { button: 'HOME' }, 'com.android.launcher3');
  await act('mobile_screenshot', {}, 'com.android.launcher3');
  expect(await act('mobile_tap', { x: 1, y: 1 }, APP)).toContain('was still running');
});

test('an app that was not running is restarted all the same', async () => {
  // The phone reports a refusal, but the goal of the first half, an app that does not run, is
  // already met.
  const { run } = phone({ mobile_terminate_app: says('found nothing to terminate', true) });
  const { response } = await run('mobile_restart_app', {}, { mobileConfig: withElements });
  expect(response).toMatchObject({ status: 'ok', pageSnapshot: `Restarted ${APP}.` });
  // Any such refusal must not be waved through: here the app may still be running, so a restart
  // that claimed success would mislead the agent.
  const stuck = phone({ mobile_terminate_app: says('permission denied', true) });
  expect((await stuck.run('mobile_restart_app', {}, { mobileConfig: withElements })).response.status).toBe(
    'error',
  );
});

test('clearing the data of the app needs no look at the screen', async () => {
  const { run, cleared } = phone();
  const { response, message } = await run('mobile_clear_app_data', {}, { mobileConfig: withElements });
  // The device is the one that getActiveDevice names, and the app is the one of the config.
  expect(cleared).toEqual(['emulator-5554', APP]);
  expect(response.pageSnapshot).toBe(`Cleared data for ${APP}.`);
  expect(message?.hasScreenshot).toBe(false);
});

test.each(['mobile_clear_app_data', 'mobile_uninstall_app'])(
  '%s deletes nothing that the user keeps from test to test',
  async actionName => {
    const { run, calls, cleared } = phone();
    // What blocks both actions is shouldReinstallApp set to false. With the same app and file but
    // without that setting, the uninstall in the table above does reach the device.
    const mobileConfig = { ...withElements, apkPath: '/shop.apk', shouldReinstallApp: false };
    expect((await run(actionName, {}, { mobileConfig })).response.error).toContain('Only the user');
    // Both ways are checked, because clearing goes through the device service and uninstalling
    // through a tool call.
    expect([calls, cleared]).toEqual([[], []]);
  },
);

test('what the model reads depends on its mode, but it always gets the list of apps that it asked for', async () => {
  const { run } = phone({ mobile_list_apps: says('Shop, Mail') });
  const tap = { x: 1, y: 1 };
  expect((await run('mobile_tap', tap)).response.pageSnapshot).toBeUndefined();
  // This phone answers a request for the list with "Done", which is no list. It must not be passed
  // to the model as the content of the screen.
  const unread = await run('mobile_tap', tap, { mobileConfig: withElements });
  expect(unread.response.pageSnapshot, 'what the device says of a tap is not on its screen').toBeUndefined();
  const rect = { x: 0, y: 0, width: 108, height: 240 };
  // The place comes as `coordinates` here, not as `rect`, and both have to be understood. The
  // centre, 54 and 120 pixels, becomes 50 and 50.
  const reading = phone({
    mobile_list_elements_on_screen: elements({ type: 'Button', text: 'Buy', coordinates: rect }),
  });
  const { response } = await reading.run('mobile_tap', tap, { mobileConfig: withElements });
  expect(response.pageSnapshot).toBe('Elements on screen:\n[Button] "Buy" (50, 50)');
  expect(reading.asked.at(-1), 'the server knows other formats, too').toEqual({ format: 'json' });
  expect((await run('mobile_list_installed_apps')).response.pageSnapshot).toBe('Shop, Mail');
  // Between the actions of one answer neither a picture nor a list is given, even in the mode that
  // lists elements.
  expect(await run('mobile_tap', tap, { skipScreenshot: true })).toMatchObject({
    observation: { screenshot: '' },
    response: { url: '', status: 'ok' },
  });
});

describe('typing', () => {
  // Keeps the typed texts alone, so that whatever else a submit sends does not matter here.
  const typed = (calls: [string, Record<string, unknown>][]) =>
    calls.filter(([name]) => name === 'mobile_type_keys').map(([, { text }]) => text);

  test.each<[string, string[]]>([
    ['123456', ['123456']],
    ['a{{timestamp}}', ['a1700000000']],
    ['{{unique-email}}', ['me@home.test']],
  ])('%j', async (text, expected) => {
    const { run, calls } = phone();
    const { response } = await run(
      'mobile_type_text',
      { text, submit: true },
      { userProvidedTestEmail: 'me@home.test' },
    );
    expect(response.status).toBe('ok');
    // The first call must already ask to replace, so old content of the field does not mix with
    // the new text.
    expect(calls[0]![1].replace).toBe(true);
    expect(typed(calls)).toEqual(expected);
  });

  test('the token of the testing address is never typed as it stands', async () => {
    const { run, calls } = phone();
    // The config has no testing address here. The call fails before anything is sent; otherwise
    // the braces themselves would end up in the app's form.
    expect((await run('mobile_type_text', { text: '{{unique-email}}' })).response.status).toBe('error');
    expect(calls).toEqual([]);
  });

  test('a credential goes to the phone by its name', async () => {
    const { run, calls } = phone({ mobile_type_credential: says('') });
    // The test has only the credential's name to give, and the calls below show that the name is
    // what goes to the phone.
    const args = { credentialName: 'admin', submit: true };
    const place = { mobileConfig: withElements, secretHosts: ['sso.test'] };
    await run('mobile_type_credential', args, place);
    // The host knows how the agent got to what the phone shows.
    expect(calls.at(-1)).toEqual([
      'mobile_type_credential',
      { projectId: 'p1', ...args, app: APP, hosts: ['sso.test'] },
    ]);
    const { response, message } = await run('mobile_type_credential', args);
    // Without a configured app and hosts, neither is sent along.
    expect(calls.at(-1)).toEqual(['mobile_type_credential', { projectId: 'p1', ...args }]);
    expect(response.status).toBe('ok');
    // The message is stored under the action for plain typing, and the credential's name in its
    // arguments tells which account was used.
    expect(message).toMatchObject({ actionName: 'mobile_type_text', actionArgs: args });
  });

  test('a password that the agent writes out is stored and shown without it', async () => {
    const { run } = phone();
    const args = { text: 'hunter2!', intent: 'Type the password hunter2!' };
    const { message } = await run('mobile_type_text', args);
    // The next step types nothing, yet its intent repeats the password. It has to be remembered
    // from the step before to be left out here, too.
    const next = await run('mobile_tap', { x: 1, y: 1, intent: 'Sign in with hunter2!' });
    expect(JSON.stringify([message, next.message, logged])).not.toContain('hunter2');
  });

  test.each([true, false])(
    'nobody who watches sees it by "Show password", looked at before: %s',
    async hasLooked => {
      const field = (text: string) => ({
        ...{ type: 'android.widget.EditText', label: 'Password', focused: true, text },
        rect: { x: 0, y: 600, width: 1080, height: 240 },
      });
      const eye = {
        type: 'android.widget.CheckBox',
        text: 'Show',
        rect: { x: 0, y: 1200, width: 540, height: 120 },
      };
      const answers = { mobile_list_elements_on_screen: elements(field(''), eye) };
      const { run, covered, mobileMcp } = phone(answers);
      await run('mobile_screenshot');
      // Without a look the field is still the empty one of the first list as far as the executor
      // knows, so this case cannot rely on having seen the dots.
      await run('mobile_type_credential', { credentialName: 'admin' }, { skipScreenshot: !hasLooked });
      // Dots are no readable secret, so the agent's picture stays as it is. Live pictures are
      // covered all the same, because the next tap may turn the dots into text.
      answers.mobile_list_elements_on_screen = elements(field('••••••'), eye);
      // The agent sees that the field holds something.
      if (hasLooked) expect((await run('mobile_screenshot')).observation?.screenshot).toBe('PICTURE');
      // With no new picture to be had, the live view must still not resume uncovered.
      vi.spyOn(mobileMcp, 'takeScreenshot').mockRejectedValue(new Error('too slow'));
      // 100 and 525 are 108 and 1260 pixels, on the box that reveals the password.
      await run('mobile_tap', { x: 100, y: 525 });
      // The box is that of the password field, as shares of the screen: 600 / 2400 = 0.25 down,
      // 240 / 2400 = 0.1 high, and the full width.
      expect(covered.at(-1)).toEqual([{ x: 0, y: 0.25, width: 1, height: 0.1 }]);
    },
  );

  test('no picture shows a stored one that the app does, and the rest of the screen stays', async () => {
    const text = (words: string, y: number, height: number) => ({
      ...{ type: 'android.widget.TextView', text: words },
      rect: { x: 0, y, width: 1080, height },
    });
    const key = withoutStored('Key: hunter-2024', [{ name: 'Ada', secret: 'hunter-2024' }]);
    // The first element is a card from 0 to 1200 that repeats the key, and the second, from 600 to
    // 1200, is the key itself. Only the smaller area may be covered, and the third, with the name
    // alone, not at all.
    const listing = elements(text(`Account ${key}`, 0, 1200), text(key, 600, 600), text('Ada', 1200, 600));
    const { run, mobileMcp, saved } = phone({ mobile_list_elements_on_screen: listing });
    const white = new Uint8Array(9 * 20 * 3).fill(255);
    const base64 = base64Of(encode({ width: 9, height: 20, data: white, channels: 3 }));
    vi.spyOn(mobileMcp, 'takeScreenshot').mockResolvedValue({ base64, mimeType: 'image/png' });
    const { observation } = await run('mobile_screenshot');
    const { data } = decode(bytesOf(observation!.screenshot));
    // Takes the first byte of each row. The covered picture has four channels, though the one from
    // the phone had three, so a row is 9 * 4 bytes long.
    const rows = Array.from({ length: 20 }, (_, row) => data[row * 9 * 4]);
    // The key spans 600 to 1200 of 2400 pixels, a quarter to a half, which is rows 5 to 9 of 20.
    // Grey is 128 and the untouched white 255.
    expect(rows).toEqual(rows.map((_, row) => (row >= 5 && row < 10 ? 128 : 255)));
    // The stored picture is the covered one as well, not the one that the phone gave.
    expect(saved).toEqual([observation!.screenshot]);
    expect(observation!.metadata?.note).toContain('(the app shows the project credential Ada here');
  });
});
