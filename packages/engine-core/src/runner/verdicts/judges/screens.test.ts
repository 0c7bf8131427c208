/*
 * Runs the verdict stages on a run whose two steps share one picture and checks what the picture
 * comparison logs, how often it calls the extractor and that the statuses stay as they were.
 * `read` does the work for each test: it wraps a fake extractor, prepares the run and collects the
 * `grounded_state` events. Switches are environment variables, so a test stubs its own before it
 * calls `read`.
 */
import type { PlanCriterion } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type { StateExtractionOutcome, StateExtractor } from '../../../contracts/grading.ts';
import { grade, insist, row, TOTAL, verify } from '../reports.fixture.ts';

afterEach(() => void vi.unstubAllEnvs());

const showing = (text: string): StateExtractionOutcome => ({
  kind: 'extracted',
  facts: { objects: [], text: [text], labels: [], counts: {} },
});

/** Two steps on one painted page. */
async function read(stateExtractor: StateExtractor, check: PlanCriterion = TOTAL) {
  const extractor = vi.fn(stateExtractor);
  const lines: [string, unknown][] = [];
  const judged = await insist(
    { steps: [verify(check), verify(check)], deps: { stateExtractor: extractor } },
    [row(1, grade(1, 'It is €435.00')), row(2, grade(1, 'It is €435.00'))],
    {
      // Both steps get the very same look object, since readings are shared by the position of the
      // look in `run.looks`.
      during: run => {
        const [look] = run.looks;
        Object.assign(look!, { canvasDominant: true, picture: 'UE5H', captureMode: 'document_full' });
        for (const step of run.steps) step.looks.splice(0, step.looks.length, look!);
        vi.spyOn(run.runtime, 'log').mockImplementation((_level, _source, event, details) => {
          if (event.startsWith('grounded_state')) lines.push([event, details]);
        });
      },
    },
  );
  return { ...judged, lines, calls: extractor.mock.calls.length };
}

test('a picture is read only when somebody wants to know, and once for all its steps', async () => {
  expect(await read(async () => showing('Total €540.00'))).toMatchObject({ lines: [], calls: 0 });

  vi.stubEnv('ZORVANTA_GROUNDED_STATE_EXTRACT', '1');
  const { lines, calls, statuses } = await read(async () => showing('Total €540.00'));
  expect(calls).toBe(1);
  // The picture says €540.00 where the agent said €435.00, so the reading would fail a step that
  // has passed: `disagree`, once for each step, though the extractor ran once.
  expect(lines).toMatchObject([
    ['grounded_state_extract', { stepIndex: 1, reason: 'canvas_dominant', shadowVerdict: 'would_fail' }],
    ['grounded_state_extract', { stepIndex: 2, parity: 'disagree' }],
  ]);
  expect(statuses).toEqual(['passed', 'passed']);
});

test('a reader that fails is told apart from a picture that decides nothing', async () => {
  vi.stubEnv('ZORVANTA_GROUNDED_STATE_UNIFIED', '1');
  vi.stubEnv('ZORVANTA_GROUNDED_STATE_FINETUNE_METRIC', '1');
  const { lines } = await read(() => Promise.reject(new Error('overloaded')));
  expect(lines[0]).toMatchObject([
    'grounded_state_unified',
    { parity: 'inconclusive', why: 'extractor_error' },
  ]);
  expect(lines.at(-1)).toMatchObject([
    'grounded_state_finetune_metric',
    { surfaces: [{ surface: 'canvas', extractorAbstain: 2, comparatorInconclusive: 0 }] },
  ]);
});

// An absence compares an earlier picture with a later one. Here both are the same look, so two
// steps with two pictures each still make one call.
test.each([
  ['The voucher is no longer shown', undefined, 0],
  ['The voucher is no longer shown', '1', 1],
  // Every other step would want its picture read.
  ['The lamp is listed', '1', 0],
])('"%s" names no value; with the switch on "%s", %i pictures are read', async (check, isOn, calls) => {
  vi.stubEnv('ZORVANTA_GROUNDED_STATE_DIFFERENTIAL', '1');
  vi.stubEnv('ZORVANTA_GROUNDED_STATE_EXTRACT', '1');
  vi.stubEnv('ZORVANTA_GROUNDED_STATE_NL_TRIGGER', isOn);
  expect(await read(async () => showing('Total €540.00'), { check })).toMatchObject({ calls });
});
