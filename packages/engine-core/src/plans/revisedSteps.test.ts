/*
 * Checks what a plan keeps when a model writes its steps again. Each test sets rewritten steps
 * beside earlier ones and looks at the merged result: what was learned for checks, whole lists of
 * checks, and files. Steps are matched by their text, so the same words bring stored fields back
 * and new words have to say for themselves what they need.
 */
import type { PlanStep, TestPlanV2Criterion } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { withNamedFiles } from './planFileAssets.ts';
import {
  carryOverUnchangedCriteria,
  faultInFiles,
  isTotalCriteriaStrip,
  keepStoredFields,
} from './revisedSteps.ts';

const check = 'The total is right';
const before = { check, strict: false, expectedValue: '45', matchType: 'number' } as const;
const verify = (...criteria: TestPlanV2Criterion[]): PlanStep => ({ text: 'Look', type: 'verify', criteria });

// The written wording stays, even with its double blank, while the stored fields return as long as
// the value is the same or left out. With "50" in place of "45", `strict` and `matchType` go as
// well, and an empty value removes the value itself.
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
  // Two earlier steps have checks and three bare ones ask for them. Each is given out once, in
  // order, so the third stays bare.
  expect(carryOverUnchangedCriteria([bare, bare, bare], earlier)).toEqual([...earlier, bare]);
});

test.each<[what: string, written: object[], files: string[][], fault?: string]>([
  ['the same words', [{ text: 'Upload the CV' }, { text: 'Send it' }], [['cv.pdf'], []]],
  ['other words with it', [{ text: 'Attach it', files: ['cv.pdf'] }, { text: 'Send it' }], [['cv.pdf'], []]],
  ['other words alone', [{ text: 'Attach it' }, { text: 'Send it' }], [[], []], '"cv.pdf"'],
  ['the name in other words', [{ text: 'Attach cv.pdf' }, { text: 'Send it' }], [['cv.pdf'], []]],
  ['the same step twice', [{ text: 'Upload the CV' }, { text: 'Upload the CV' }], [['cv.pdf'], ['cv.pdf']]],
  ['another step in its place', [{ text: 'Fill it in', files: [] }, { text: 'Send it' }], [[], []]],
  ['another file', [{ text: 'Upload the CV', files: ['me.png'] }, { text: 'Send it' }], [['me.png'], []]],
  ['only a check anew', [{ text: 'Upload the CV' }, { text: 'Look', type: 'verify' }], [['cv.pdf'], []]],
  ['it taken out', [{ text: 'Send it' }], [[]]],
])('a rewritten plan has the files that its model tells: %s', (_, told, files, fault) => {
  const file = (originalName: string) => ({ storedPath: originalName, originalName });
  const earlier: PlanStep[] = [
    { text: 'Upload the CV', type: 'action', fileAssets: [file('cv.pdf')] },
    { text: 'Send it', type: 'action' },
  ];
  const written = told.map(step => withNamedFiles({ type: 'action', text: '', ...step }));
  // me.png is in no earlier step, so without this third argument the row with another file would
  // end in an unknown name.
  const kept = keepStoredFields(written, earlier, [file('me.png')]);
  expect(kept.map(({ fileAssets = [] }) => fileAssets)).toEqual(files.map(names => names.map(file)));
  // Needs the steps as written too, in the same order: merging drops an empty list, so only
  // `written` still tells [] from no answer.
  const found = faultInFiles(written, earlier, kept);
  if (fault) expect(found).toContain(fault);
  else expect(found).toBeUndefined();
});
