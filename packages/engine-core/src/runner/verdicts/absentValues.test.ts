/*
 * Covers criteria whose value must be missing from the page: how they are worded for the run, and
 * that a pass stands once the value has gone.
 */
import type { PlanCriterion } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { renderVerifyCriteriaLines } from '../../plans/planCriteria.ts';
import { grade, insist, row, verify } from './reports.fixture.ts';

const GONE = { check: 'gone from the list', expectedValue: 'Flute lesson' };
const listOf = (...lessons: string[]) => ({
  '/': { outline: ['- heading "Lessons"', ...lessons.map(lesson => `- listitem: ${lesson}`)].join('\n') },
});

// The second check does not say it in English; its `factKind` marks the absence.
test.each<PlanCriterion>([
  GONE,
  { check: 'Listede yok', expectedValue: 'Flute lesson', factKind: 'absence' },
])('the run is told that such a value must not be there: $check', criterion => {
  const lines = renderVerifyCriteriaLines([criterion], 0);
  expect(lines).toContain('"Flute lesson"');
  expect(lines).not.toContain('Expected value');
});

test.each([
  ['is gone', ['Piano lesson'], 'The list shows "Piano lesson" alone'],
  ['is gone, and the note names what is there', ['Piano lesson'], 'Observed value "Piano lesson"'],
])('a value that must not be there %s', async (_, lessons, note) => {
  const { answers, statuses } = await insist({ steps: [verify(GONE)], pages: listOf(...lessons) }, [
    row(1, grade(1, note)),
  ]);
  // A single "ok" means that the report was not sent back, although the notes quote "Piano lesson"
  // and never the pinned "Flute lesson".
  expect([answers, statuses]).toEqual([['ok'], ['passed']]);
});
