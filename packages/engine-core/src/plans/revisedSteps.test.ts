import type { PlanStep, TestPlanV2Criterion } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { carryOverUnchangedCriteria, isTotalCriteriaStrip, keepStoredFields } from './revisedSteps.ts';

const check = 'The total is right';
const before = { check, strict: false, expectedValue: '45', matchType: 'number' } as const;
const verify = (...criteria: TestPlanV2Criterion[]): PlanStep => ({ text: 'Look', type: 'verify', criteria });

test.each<{ change: string; written: TestPlanV2Criterion; kept: TestPlanV2Criterion }>([
  {
    change: 'no change',
    written: { check: 'The  total is right' },
    kept: { ...before, check: 'The  total is right' },
  },
  { change: 'another value', written: { check, expectedValue: '50' }, kept: { check, expectedValue: '50' } },
  { change: 'no value any more', written: { check, expectedValue: '' }, kept: { check } },
  { change: 'another check', written: { check: 'VAT is shown' }, kept: { check: 'VAT is shown' } },
])('$change in a check', ({ written, kept }) => {
  expect(keepStoredFields([verify(written)], [verify(before)])).toEqual([verify(kept)]);
});

test('a draft that lost all its checks gets them back in order, each once', () => {
  const earlier = [verify(before), verify({ check: 'VAT is shown' })];
  const bare: PlanStep = { text: 'Look', type: 'verify' };
  expect(isTotalCriteriaStrip([bare], earlier)).toBe(true);
  expect(isTotalCriteriaStrip([bare, verify(before)], earlier)).toBe(false);
  expect(carryOverUnchangedCriteria([bare, bare, bare], earlier)).toEqual([...earlier, bare]);
});

test('rewritten steps have the files that they name, and uploads that name none those of the ones that are gone', () => {
  const file = (originalName: string) => ({ storedPath: originalName, originalName });
  const step = (text: string, ...names: string[]): PlanStep => ({
    ...{ text, type: 'action' },
    ...(names.length > 0 && { fileAssets: names.map(file) }),
  });
  const earlier = [step('Füge cv.pdf hinzu', 'cv.pdf'), step('Upload the photo', 'me.png'), step('Send it')];
  const wanted = [
    step('Füge cv.pdf dem Formular hinzu', 'cv.pdf'),
    step('Upload the picture', 'me.png'),
    step('Füge auch letter.pdf hinzu', 'letter.pdf'),
    step('Send it'),
  ];
  const written = wanted.map(({ text }) => step(text));
  expect(keepStoredFields(written, earlier, [file('letter.pdf')])).toEqual(wanted);
});
