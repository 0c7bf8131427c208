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
])('a run with these markers passes at once: %s', async (_markers, work) => {
  const runner = newRunner();
  runner.script([...work, HONEST_RUN.at(-1)!]);
  expect((await runner.run()).status).toBe('passed');
});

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
  runner.script(() => HONEST_RUN.at(-1)!);
  const { status, summary } = await runner.run();
  expect(status).toBe('failed');
  expect(summary).toContain('nobody looked at the app for step 2');
  expect(runner.requests.length).toBeLessThan(10);
});

test('what was there before an action does not speak for its step', async () => {
  const runner = newRunner();
  runner.beginRun();
  for (const [name, args] of [
    ['signal_step', { stepIndex: 1 }],
    ['screenshot', {}],
    ['click_at', { label: lamp }],
    ['screenshot', {}],
    ['signal_step', { stepIndex: 2 }],
  ] as const) {
    await runner.call(name, args);
  }
  expect(runner.runtime.run!.step(2)!.looks.map(({ url }) => url)).toEqual(
    Array(2).fill('https://shop.test/lamp'),
  );
});
