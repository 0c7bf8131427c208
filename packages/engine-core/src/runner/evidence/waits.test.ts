import type { PlanStep } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { newRunner } from '../runner.fixture.ts';
import { beginStep } from '../runRecord.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const HEADING = '- heading "The little lamp shop around the corner"\n';

/** A run at the given step, and a page whose text can be changed. */
function begin(steps: PlanStep[], at: number, text = '') {
  const runner = newRunner({ steps, pages: { '/': { outline: HEADING + text } } });
  const run = runner.beginRun();
  beginStep(run, run.step(at)!);
  return {
    ...runner,
    run,
    show: (next: string) => {
      runner.app.page.outline = HEADING + next;
    },
    waitFor: async (textContent: string, args = {}) =>
      (await runner.call('wait_for_element', { textContent, ...args })).response,
  };
}

const SAVED: PlanStep = { type: 'verify', text: 'Check that "Lamp saved" is shown' };

test('a failed wait stays open until the text itself turns up', async () => {
  const { run, waitFor, show, call } = begin([SAVED], 1);
  const step = run.step(1)!;
  await waitFor('Total: €435.00');
  expect(step).toMatchObject({
    isObserved: false,
    openCheck: { awaited: 'Total: €435.00', timeoutMs: 20_000 },
  });
  await waitFor('little lamp');
  await call('run_js', { code: '1' });
  await call('screenshot');
  expect(step.openCheck).toBeDefined();
  show('- paragraph: "Total: 435,00 €"');
  await call('screenshot');
  expect(step.openCheck).toBeUndefined();
});

test('a second text that comes late does not make good the first one', async () => {
  const steps: PlanStep[] = [{ type: 'verify', text: 'Check the thank you note and the delivery date' }];
  const { run, waitFor, show, call } = begin(steps, 1);
  for (const text of ['thank you', 'delivery date']) await waitFor(text);
  show('- paragraph: "Your delivery date is Monday"');
  await call('screenshot');
  expect(run.step(1)?.openCheck?.awaited).toBe('thank you');
  show('- paragraph: "Thank you!"');
  await waitFor('thank you');
  expect(run.step(1)?.openCheck).toBeUndefined();
});

test('where a text has to be gone, a page that shows it makes nothing good', async () => {
  const { run, waitFor, show, call } = begin(
    [{ type: 'verify', text: 'Check that "Brass lamp" is no longer listed' }],
    1,
  );
  await waitFor('Brass lamp');
  show('- listitem: "Brass lamp"');
  await call('screenshot');
  expect(run.step(1)?.openCheck).toBeDefined();
});

test('a text that was there when the step was last looked at has vanished, and is not missing', async () => {
  const { run, waitFor, show, call } = begin([SAVED], 1, '- status: "Lamp saved"');
  await call('screenshot');
  show('');
  const { note, error } = await waitFor('Lamp saved');
  expect(error).toContain('not found within 20s');
  expect(note).toMatch(/"Lamp saved" was present in a page frame captured \d+s earlier, before this step/);
  await waitFor('Lamp saved');
  expect(run.step(1)).toMatchObject({
    openCheck: undefined,
    vanished: { text: 'Lamp saved', seen: { step: 1 } },
  });
  await waitFor('Lamp gone');
  expect(run.step(1)?.openCheck?.awaited).toBe('Lamp gone');
});

test('a message that has come and gone was shown', async () => {
  const flash =
    '[Between screenshots]\n⚡ transient: "Lamp saved" (role=status, appeared T+0.1s, lasted 900ms)';
  const { run, waitFor } = begin([SAVED], 1, `\n\n${flash}`);
  // Here the browser finds it no more.
  const { note } = await waitFor('lamp SAVED.');
  expect(note).toBe(
    '"lamp SAVED." came up as a message after the last action and has gone since. It was shown.',
  );
  expect(run.step(1)).toMatchObject({ openCheck: undefined, vanished: undefined });
});

test('on a page that paints its texts, none is missing', async () => {
  const { run, waitFor, app } = begin([SAVED], 1);
  app.canvasDominant = true;
  await waitFor('Lamp saved');
  expect(run.step(1)).toMatchObject({ openCheck: undefined, vanished: { text: 'Lamp saved' } });
});

test.each([
  ['0', true],
  ['1', false],
])('who clicks the missing thing has found it, if flag %s wants it so', async (flag, isOpen) => {
  vi.stubEnv('ZORVANTA_INTERACTION_CLEARS_PRESENCE_ORACLE', flag);
  const { run, waitFor, call, show } = begin([{ type: 'verify', text: 'Check the menu' }], 1);
  await call('screenshot');
  await waitFor('My orders');
  show('- button "My orders"');
  await call('click_at', { label: 'My orders' });
  expect(run.step(1)?.openCheck !== undefined).toBe(isOpen);
});

test('a browser that fails says nothing about the text', async () => {
  const { run, waitFor, app } = begin([SAVED], 1);
  vi.spyOn(app, 'page', 'get').mockImplementation(() => {
    throw new Error('Target page has been closed');
  });
  expect((await waitFor('Lamp saved')).status).toBe('error');
  expect(run.step(1)?.openCheck).toBeUndefined();
});

test('who waits for what the next step expects has begun it, unless the wait fails', async () => {
  const { run, waitFor, show } = begin([{ type: 'action', text: 'Click "Save"' }, SAVED], 1);
  await waitFor('Lamp saved');
  expect(run.currentStep?.index).toBe(1);
  expect(run.step(2)).toMatchObject({ openCheck: undefined, isObserved: false });
  show('- status: "Lamp saved"');
  await waitFor('lamp shop');
  expect(run.currentStep?.index).toBe(1);
  await waitFor('Lamp saved');
  expect(run.currentStep?.index).toBe(2);
  expect(run.step(2)).toMatchObject({ isObserved: true, startedAt: expect.any(Number) });
});

test.each([
  [1, undefined, 20],
  [1, 3, 20],
  [1, 25, 25],
  [2, 3, 3],
])('at step %i a wait of %s seconds takes %i', async (step, asked, seconds) => {
  const { waitFor, app } = begin([SAVED, { type: 'action', text: 'Go on' }], step);
  await waitFor('lamp', asked === undefined ? {} : { timeoutSeconds: asked });
  expect(app.requests.at(-1)?.args.timeoutSeconds).toBe(seconds);
});
