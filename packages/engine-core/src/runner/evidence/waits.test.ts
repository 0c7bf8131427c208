/*
 * Sends waits through a runner on a one-page app and checks what they leave behind: the texts a
 * step lacks, the step that is current, and the timeout that reaches the app. The page changes
 * between calls, so the order of show, screenshot and waitFor decides each outcome.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { newRunner } from '../runner.fixture.ts';
import { beginStep } from '../runRecord.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * Long enough to pass the 40 characters that isReadable asks for, so a page emptied with show('')
 * still counts as substantial.
 */
const HEADING = '- heading "The little lamp shop around the corner"\n';

/** A run at the given step, and a page whose text can be changed. */
function begin(steps: PlanStep[], at: number, text = '') {
  const runner = newRunner({ steps, pages: { '/': { outline: HEADING + text } } });
  const run = runner.beginRun();
  beginStep(run, run.step(at)!);
  return {
    ...runner,
    run,
    // Swaps what stands below the heading; the run learns of it with its next call that looks.
    show: (next: string) => {
      runner.app.page.outline = HEADING + next;
    },
    waitFor: async (textContent: string, args = {}) =>
      (await runner.call('wait_for_element', { textContent, ...args })).response,
  };
}

const SAVED: PlanStep = { type: 'verify', text: 'Check that "Lamp saved" is shown' };

const missingIn = ({ missingTexts }: { missingTexts: readonly { text: string }[] }) =>
  missingTexts.map(({ text }) => text);

test('a text that was waited for is missing until a page shows it, in whatever notation', async () => {
  const { run, waitFor, show, call } = begin([SAVED], 1);
  const step = run.step(1)!;
  for (const text of ['Total: €435.00', 'delivery date']) await waitFor(text);
  expect(step.isObserved).toBe(false);
  expect(step.missingTexts[0]?.told).toBe('Text "Total: €435.00" not found within 20s.');
  await call('screenshot');
  expect(missingIn(step)).toEqual(['Total: €435.00', 'delivery date']);
  // The same amount in another notation settles the wait for "€435.00", while the delivery date
  // stays missing.
  show('- paragraph: "Total: 435,00 €"');
  await call('screenshot');
  expect(missingIn(step)).toEqual(['delivery date']);
  show('- paragraph: "Your delivery date is Monday"');
  await waitFor('delivery date');
  expect(missingIn(step)).toEqual([]);
});

const FLASH =
  '\n\n[Between screenshots]\n⚡ transient: "Lamp saved" (role=status, appeared T+0.1s, lasted 900ms)';

test.each([
  ['that was there before', '- status: "Lamp saved"'],
  ['of a message that has come and gone', FLASH],
])('a text %s is not missing', async (_, text) => {
  const { run, waitFor, show, call } = begin([SAVED], 1, text);
  // This look has to come before the page is emptied, since it gives the step a page that showed
  // the text.
  await call('screenshot');
  show('');
  const { note, error } = await waitFor('Lamp saved');
  expect(error).toContain('not found within 20s');
  expect(note).toBe('"Lamp saved" was shown, as the pages of this step tell, and may have gone since.');
  expect(missingIn(run.step(1)!)).toEqual([]);
});

test('on a page that paints its texts, none is missing', async () => {
  const { run, waitFor, app } = begin([SAVED], 1);
  // isReadable turns such a page down, so a text absent from its outline proves nothing.
  app.canvasDominant = true;
  await waitFor('Lamp saved');
  expect(missingIn(run.step(1)!)).toEqual([]);
});

test('a browser that fails says nothing about the text', async () => {
  const { run, waitFor, app } = begin([SAVED], 1);
  // Reading the page throws, the wait ends with status "error", and recordWait then notes no
  // missing text.
  vi.spyOn(app, 'page', 'get').mockImplementation(() => {
    throw new Error('Target page has been closed');
  });
  expect((await waitFor('Lamp saved')).status).toBe('error');
  expect(missingIn(run.step(1)!)).toEqual([]);
});

test('who waits for what the next step expects has begun it, unless the wait fails', async () => {
  const { run, waitFor, show } = begin([{ type: 'action', text: 'Click "Save"' }, SAVED], 1);
  // The failed wait moves the run to step 2 only for its duration: recordWait puts step 1 back and
  // notes nothing missing on either.
  await waitFor('Lamp saved');
  expect(run.currentStep?.index).toBe(1);
  expect(run.step(2)).toMatchObject({ missingTexts: [], isObserved: false });
  show('- status: "Lamp saved"');
  // Found on the page, but not what step 2 expects, so the run stays at step 1.
  await waitFor('lamp shop');
  expect(run.currentStep?.index).toBe(1);
  await waitFor('Lamp saved');
  expect(run.currentStep?.index).toBe(2);
  expect(run.step(2)).toMatchObject({ isObserved: true, startedAt: expect.any(Number) });
});

// On the verify step 20 seconds is the floor: 3 is raised because "lamp" comes from the step's own
// text, and 25 is kept. The action step keeps its 3.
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
