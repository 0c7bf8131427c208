import { expect, test } from 'vitest';
import { endedChild } from './child.fixture.ts';
import { withEarlierSteps } from './stitchPlan.ts';

const resultOf = (steps: string) => {
  const draftTestCase = { steps: steps.split(', ').map(text => ({ type: 'action' as const, text })) };
  return endedChild('Import', { draftTestCase }).result!;
};

test.each([
  ['what comes next', 'Upload, Verify', 'Open, Import, Upload, Verify'],
  ['everything from the beginning', 'open!, Import, Upload', 'Open, Import, Upload'],
  ['the last step again', 'Import, Upload', 'Open, Import, Upload'],
  ['a step that has to be done twice', 'Upload, Import, Verify', 'Open, Import, Upload, Import, Verify'],
  ['the same page later on', 'Open, Verify', 'Open, Import, Open, Verify'],
])('an agent that took over tells %s', (_, later, whole) => {
  const { draftTestCase } = withEarlierSteps(resultOf('Open, Import'), resultOf(later));
  expect(draftTestCase?.steps.map(({ text }) => text).join(', ')).toBe(whole);
});
