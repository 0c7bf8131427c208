import type { PlanStep } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ToolCallContext } from '../../contracts/loop.ts';
import { newRunner } from '../runner.fixture.ts';
import { deviationsOf, findBypass, recordClick, wasDone } from './clicks.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const NAMES = [
  'Brass lamp',
  'Add to cart',
  'Sign in',
  'Sign in with Google',
  'Profile',
  'Menu',
  'Accept all',
  'Express checkout',
];
const PAGES = {
  '/': {
    outline: [...NAMES, 'Checkout'].map(name => `- button "${name}"`).join('\n'),
    clicks: Object.fromEntries(NAMES.map(name => [name, () => {}])),
  },
};

/** What was done under the marker of which step; each entry is a control to click, or a whole call. */
type Work = [step: number, ...deeds: (string | [name: string, args: object])[]][];

async function judge(texts: string[], work: Work) {
  const steps = texts.map((text): PlanStep => ({ type: 'action', text }));
  const runner = newRunner({ steps, pages: PAGES });
  const run = runner.beginRun();
  const answers: Record<string, unknown>[] = [];
  for (const [stepIndex, ...deeds] of work) {
    if (stepIndex > 0) await runner.call('signal_step', { stepIndex });
    for (const deed of deeds) {
      const [name, args] = typeof deed === 'string' ? ['click_at', { label: deed }] : deed;
      answers.push((await runner.call(name, { ...args, intent: 'Go on' })).response);
    }
  }
  const verdicts = run.steps.map(step =>
    wasDone(run, step) ? deviationsOf(run, step).join('; ') || 'done' : 'not done',
  );
  return { verdicts, answers, bypasses: run.steps.map(step => findBypass(run, step)) };
}

const DONE = 'done';
const TYPED: [string, object] = ['type_text_at', { label: 'Search', text: 'lamp' }];

test.each<[about: string, texts: string[], work: Work, verdicts: string[]]>([
  ['a plain click', ['Click "Profile"'], [[1, 'Profile']], [DONE]],
  ['a detour to the control', ['Click "Profile"'], [[1, 'Menu', 'Profile']], [DONE]],
  ['a possessive before the quote', ['Click the user\'s "Profile" menu'], [[1, 'Profile']], [DONE]],
  ['a name within a forbidden one', ['Click "Sign in", not "Sign in with Google"'], [[1, 'Sign in']], [DONE]],
  [
    'a pressed key',
    ['Click the search field and press "Enter"'],
    [[1, TYPED, ['key_combination', { keys: ['Enter'] }]]],
    [DONE],
  ],
  [
    'two steps under one marker',
    ['Click "Brass lamp"', 'Click "Add to cart"', 'Open the profile'],
    [[1, 'Brass lamp', 'Add to cart', 'Profile']],
    [DONE, DONE, DONE],
  ],
  ['no marker at all', ['Click "Brass lamp"'], [[0, 'Brass lamp']], [DONE]],
  [
    'a click by coordinates on a phone or canvas',
    ['Click "Profile"'],
    [[1, ['mobile_tap', { x: 1, y: 1 }]]],
    [DONE],
  ],
  ['nothing to do', ['Open the shop', 'Wait for the lamps'], [[1], [2, ['screenshot', {}]]], [DONE, DONE]],
  [
    'taps for two steps under one marker',
    ['Click "Profile"', 'Click "Menu"'],
    [[1, ['mobile_tap', { x: 1, y: 1 }], ['mobile_tap', { x: 2, y: 2 }]]],
    [DONE, DONE],
  ],
  [
    'another control of the step, under its neighbour',
    ['Open the lamp', 'Open the "Menu" and click "Profile"'],
    [[1, 'Brass lamp', 'Menu'], [2]],
    [DONE, 'not done'],
  ],
  [
    'the context menu of a control that must not be opened',
    ['Do not click "Profile", but open its context menu'],
    [[1, ['right_click_at', { label: 'Profile' }]]],
    [DONE],
  ],
  ['a condition that did not hold', ['If a banner asks for cookies, click "Accept all"'], [[1]], [DONE]],
  [
    'an abstention',
    ['Leave the name empty', 'Do not enter a name and submit the form'],
    [[1], [2]],
    [DONE, 'not done'],
  ],
  [
    'more than a look',
    ['Wait for the lamps, then add one to the cart'],
    [[1, ['screenshot', {}]]],
    ['not done'],
  ],
  ['only a look', ['Add the lamp to the cart'], [[1, ['screenshot', {}]]], ['not done']],
  ['only an open browser', ['Add the lamp to the cart'], [[1, ['open_web_browser', {}]]], ['not done']],
  ['a click that failed', ['Click "Save"'], [[1, 'Save']], ['not done']],
  [
    'one click for two steps',
    ['Click "Add to cart"', 'Click "Add to cart"'],
    [[1, 'Add to cart'], [2]],
    [DONE, 'not done'],
  ],
  [
    'an address in place of the click',
    ['Click "Profile"'],
    [[1, ['navigate', { url: 'https://shop.test/' }]]],
    ['not done'],
  ],
  [
    'another control',
    ['Click "Profile"'],
    [[1, 'Menu']],
    ['step 1 instructs "Profile" but no click landed on it (clicked "Menu")'],
  ],
  [
    'one of two controls, and a text that names the other',
    ['Click "Accept all" and then "Profile"'],
    [[1, 'Accept all', ['type_text_at', { label: 'Search', text: 'My profile is gone' }]]],
    ['step 1 instructs "Profile" but no click landed on it (clicked "Accept all")'],
  ],
])('%s', async (_about, texts, work, verdicts) => {
  expect((await judge(texts, work)).verdicts).toEqual(verdicts);
});

test.each([
  ['Click "Profile"', 'The profile is open', 'click_at', false],
  ['Click "Profile"', 'The button "Profile" is disabled', 'click_at', true],
  ['Open the profile', 'The profile is open', 'click_at', false],
  ['Open the profile', 'The profile is open', 'run_js', false],
  ['Run the script that opens the profile', 'The profile is open', 'run_js', true],
])('%s, and then: %s, by a %s that no control has taken: done is %s', (text, check, name, expected) => {
  const steps: PlanStep[] = [
    { type: 'action', text },
    { type: 'verify', text: 'Look', criteria: [{ check }] },
  ];
  const run = newRunner({ steps }).beginRun();
  run.currentStep = run.steps[0];
  const clickTarget = {
    tag: 'button',
    role: 'button',
    text: 'Profile',
    accessibleName: 'Profile',
    disabled: true,
  };
  const response = { status: 'ok', clickTarget };
  const changes = name === 'run_js' ? [{ what: 'came', role: 'heading', name: 'Profile' } as const] : [];
  recordClick(run, { name, args: {} }, {} as ToolCallContext, { response, changes });
  expect(wasDone(run, run.steps[0]!)).toBe(expected);
});

const AWAY: [string, object] = ['navigate', { url: 'https://shop.test/' }];

test.each<[about: string, texts: string[], work: Work, isBypassed: boolean]>([
  ['by address', ['Click "Checkout"'], [[1, 'Checkout', AWAY]], true],
  ['by a request', ['Click "Checkout"'], [[1, 'Checkout', ['http_request', { method: 'POST' }]]], true],
  ['by a script', ['Click "Checkout"'], [[1, 'Checkout', ['run_js', { code: 'pay()' }]]], true],
  ['not by reading', ['Click "Checkout"'], [[1, 'Checkout', ['http_request', {}]]], false],
  [
    'by another control',
    ['Click "Checkout"', 'Click "Menu"'],
    [
      [1, 'Checkout', 'Profile'],
      [2, 'Menu'],
    ],
    true,
  ],
  ['by one with a similar name', ['Click "Checkout"'], [[1, 'Checkout', 'Express checkout']], true],
  ['not by what makes it work', ['Click "Menu"'], [[1, 'Accept all', 'Menu']], false],
  ['not where nothing else was done', ['Click "Checkout"'], [[1, 'Checkout']], false],
  [
    'not for the next step',
    ['Click "Checkout"', 'Open the first lamp'],
    [[1, 'Checkout', 'Brass lamp'], [2]],
    false,
  ],
  ['not where the plan allows it', ['Click "Checkout" or open /checkout'], [[1, 'Checkout', AWAY]], false],
])('a control that does nothing is bypassed %s', async (_about, texts, work, isBypassed) => {
  const { bypasses } = await judge(texts, work);
  expect(bypasses[0]).toEqual(isBypassed ? { name: 'Checkout', wasTriedAgain: false } : undefined);
});

test('a control that the step warns of is refused once, and used it fails the step', async () => {
  const texts = ['Click "Sign in", not "Sign in with Google"', 'Click "Sign in with Google"'];
  const { answers, verdicts } = await judge(texts, [
    [1, 'Sign in with Google', 'Sign in with Google', 'Sign in'],
  ]);
  expect(answers.map(({ status }) => status)).toEqual(['step_deviation_rejected', 'ok', 'ok']);
  expect(answers[1]!.instruction).toContain('Off-plan');
  expect(verdicts[0]).toBe('clicked "Sign in with Google", but step 1 rules it out');
  const twice = await judge(texts, [[1, ['double_click_at', { label: 'Sign in with Google' }]]]);
  expect(twice.answers[0]!.status).toBe('step_deviation_rejected');

  // The next step wants it, and its marker was forgotten.
  const next = await judge(texts, [[1, 'Sign in', 'Sign in with Google']]);
  expect(next.verdicts).toEqual([DONE, DONE]);
});

test.each([
  [
    'by its visible text',
    'Click "Add to cart"',
    { tag: 'button', accessibleName: 'Add the lamp to your cart', text: 'Add to cart' },
    true,
  ],
  [
    'not by the options of a list',
    'Select "Austria"',
    { tag: 'select', accessibleName: 'Country', text: 'Austria Belgium' },
    false,
  ],
])('a control clicked by its reference is known %s', (_about, text, target, isKnown) => {
  const run = newRunner({ steps: [{ type: 'action', text }] }).beginRun();
  run.currentStep = run.steps[0];
  const response = { status: 'ok', clickTarget: { role: '', disabled: false, ...target } };
  recordClick(run, { name: 'click_at', args: { ref: 'e1' } }, {} as ToolCallContext, { response });
  expect(deviationsOf(run, run.steps[0]!)).toHaveLength(isKnown ? 0 : 1);
});
