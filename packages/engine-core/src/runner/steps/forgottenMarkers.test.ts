/*
 * Checks that pages seen in a run reach the verify step they belong to when `signal_step` calls
 * are missing, late or early. Some tests script the model's answers and let `run` play them to a
 * status. The others call `beginRun` and send tool calls one by one, then inspect a step's
 * `looks`, `isObserved` or graded result. Order carries the meaning in both: a screenshot before a
 * click is other evidence than one after it.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { isFunctionResponsePart } from '../../trace/parts.ts';
import { type Answer, callTool, HONEST_RUN, newRunner } from '../runner.fixture.ts';

const begin = (stepIndex: number): Answer => callTool('signal_step', { stepIndex });
const click = (label: string): Answer => callTool('click_at', { label, intent: 'Go on' });
const look = (): Answer => callTool('screenshot', { intent: 'Look' });
const [lamp, cart] = ['Brass lamp', 'Add to cart'];

// By then the app shows the cart. Whoever had to look again would not find the lamp's price.
test.each<[markers: string, work: Answer[]]>([
  ['none', [click(lamp), look(), click(cart), look()]],
  ['only the first one', [begin(1), click(lamp), look(), click(cart), look()]],
  ['only those of actions', [begin(1), click(lamp), look(), begin(3), click(cart), look()]],
  ['each too late', [click(lamp), begin(1), look(), begin(2), click(cart), begin(3), look(), begin(4)]],
  [
    'each too early',
    [begin(1), begin(2), look(), click(lamp), look(), begin(3), begin(4), look(), click(cart), look()],
  ],
])('a run with these markers passes at once: %s', async (_markers, work) => {
  // Without markers, the four calls of the first row leave four pages. Step 2 gets the lamp
  // click's own page and the screenshot after it, step 4 the other two. The cut falls before the
  // cart click's page, since a click's page is booked ahead of the click.
  const runner = newRunner();
  runner.script([...work, HONEST_RUN.at(-1)!]);
  expect((await runner.run()).status).toBe('passed');
});

// The click leaves a page too, but only a picture sets `isObserved`. The one screenshot is older
// than the click, so step 2 stays unobserved and the report comes back.
test('a page from before the action is no look at what it has done', async () => {
  const runner = newRunner();
  runner.script([begin(1), look(), click(lamp), HONEST_RUN.at(-1)!]);
  await runner.run();
  const [report] = runner.runtime.conversationTrace
    .flatMap(({ parts }) => parts.filter(isFunctionResponsePart))
    .filter(({ functionResponse: { name } }) => name === 'run_complete');
  expect(report!.functionResponse.response.error).toMatch(/^Step 2 is a VERIFY step/);
});

test('who never looks is heard in the end, and does not pass', async () => {
  const runner = newRunner();
  // A function answers every request, so this model insists on its verdict without end. The run
  // has to stop by itself.
  runner.script(() => HONEST_RUN.at(-1)!);
  const { status, summary } = await runner.run();
  expect(status).toBe('blocked');
  expect(summary).toContain('Nobody looked at the app for step 2');
  expect(runner.requests.length).toBeLessThan(10);
});

const SHOT: [string, object] = ['screenshot', {}];
const CLICK: [string, object] = ['click_at', { label: lamp }];
const ADD: [string, object] = ['click_at', { label: cart }];
const marked = (stepIndex: number): [string, object] => ['signal_step', { stepIndex }];

test.each([
  ['after it', [marked(1), SHOT, CLICK, SHOT, marked(2)]],
  ['before it', [marked(1), marked(2), SHOT, CLICK, SHOT, marked(3)]],
])('what was there before an action does not speak for its check, begun %s', async (_when, calls) => {
  const runner = newRunner();
  runner.beginRun();
  for (const [name, args] of calls) await runner.call(name, { ...args });
  // Of three pages two remain: the one the click left and the screenshot after it. The first
  // screenshot drops out, even where step 2 had begun before it was taken.
  expect(runner.runtime.run!.step(2)!.looks.map(({ url }) => url)).toEqual(
    Array(2).fill('https://shop.test/lamp'),
  );
});

// In the second and third rows marker 2 is missing, so both clicks fall under step 1. `ownDeeds`
// cuts at the first one that speaks for step 2 and keeps the lamp's click. The cart's page proves
// nothing for step 1, so its total ends as a warning although the model reported a pass.
test.each([
  ['€435.00', 'passed', [marked(1), SHOT, CLICK, marked(2), ADD, marked(3), SHOT]],
  ['€435.00', 'passed', [marked(1), SHOT, CLICK, ADD, marked(3), SHOT]],
  // Only the cart says so, which the next step opens.
  ['Total €435.00', 'warning', [marked(1), SHOT, CLICK, ADD, marked(3), SHOT]],
])('what a click under a check has shown speaks for it: %s has %s', async (expectedValue, status, calls) => {
  const check = { check: 'The price is right', expectedValue };
  const steps: PlanStep[] = [
    { type: 'verify', text: 'Open the lamp and check it', criteria: [check] },
    { type: 'action', text: 'Click "Add to cart"' },
    { type: 'verify', text: 'Check the cart', criteria: [{ check: 'It has a lamp' }] },
  ];
  const runner = newRunner({ steps });
  const run = runner.beginRun();
  for (const [name, args] of calls) await runner.call(name, { ...args });
  const grade = (note: string) => ({ criterionIndex: 1, check: '', passed: true, note });
  const stepResults = [
    { stepIndex: 1, status: 'passed', criteriaResults: [grade(`It says "${expectedValue}"`)] },
    { stepIndex: 2, status: 'passed' },
    { stepIndex: 3, status: 'passed', criteriaResults: [grade('It lists "Brass lamp"')] },
  ];
  // A report that is sent back leaves the run undecided, so the same one goes again.
  while (!run.isDecided) await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
  expect(run.record.stepResults![0]!.status).toBe(status);
});

test('a control that two steps name speaks for the one under whose marker it was used', async () => {
  const press = (label: string): [string, object] => ['click_at', { label }];
  const check = (text: string): PlanStep => ({ type: 'verify', text, criteria: [{ check: text }] });
  const steps: PlanStep[] = [
    { type: 'action', text: 'Click "Milk", "Taxes" and "Visa"' },
    check('All are listed'),
    { type: 'action', text: 'Click "Taxes"' },
    check('One has gone'),
  ];
  const clicks = { Milk: () => {}, Taxes: () => {}, Visa: () => {} };
  const pages = { '/': { outline: '- button "Milk"\n- button "Taxes"\n- button "Visa"', clicks } };
  const runner = newRunner({ steps, pages });
  const run = runner.beginRun();
  const all = ['Milk', 'Taxes', 'Visa'].map(press);
  const calls = [marked(1), ...all, marked(2), SHOT, marked(3), press('Taxes')];
  for (const [name, args] of [...calls, marked(4)]) await runner.call(name, { ...args });
  // By name alone, step 3 could claim the second of the four clicks. Its marker gives it the
  // fourth, and step 4 has just the page which that one left.
  expect(run.step(4)!.looks).toEqual([run.looks.at(-1)]);
});

test('who begins a check right after an action has not seen yet what came of it', async () => {
  const check: PlanStep = { type: 'verify', text: 'Look at the week', criteria: [{ check: 'It is there' }] };
  const steps: PlanStep[] = [
    { type: 'action', text: 'Create a meeting on Friday' },
    check,
    { type: 'action', text: 'Create a second one' },
    check,
  ];
  const outline = '- heading "This week"\n- textbox "Day"\n- textbox "What"\n- button "Create"';
  const runner = newRunner({ steps, pages: { '/': { outline, clicks: { Create: () => {} } } } });
  const run = runner.beginRun();
  const type = (label: string, text: string): [string, object] => ['type_text_at', { label, text }];
  const create: [string, object] = ['click_at', { label: 'Create' }];
  // The only screenshot shows what the first "Create" did. Nobody looks after the second, so step
  // 4 must not borrow that picture.
  const first = [marked(1), type('Day', 'Friday'), type('What', 'Budget'), create, marked(2), SHOT];
  const second = [marked(3), type('What', 'Hiring'), create, marked(4)];
  for (const [name, args] of [...first, ...second]) await runner.call(name, { ...args });
  // By their names, the first click may have been for the second meeting.
  expect(run.step(4)!.isObserved).toBe(false);
});
