/*
 * Checks the pure helpers that prepare stored records for the screen: file tags, the order of test
 * plans and the replacement of provider errors. Each test builds its own records and compares
 * results directly, so no database is opened and the order of the tests does not matter.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { resolveFileTags, splitFileChips } from './fileTags.ts';
import { sanitizeChatMessageTexts, sanitizeRunRecordTexts } from './shownTexts.ts';
import { TestPlanSortComparator } from './testPlanOrder.ts';

test('file tags name the project’s files in any letter case, each once', () => {
  const files = [
    { id: 'pf_1', name: 'Photo.png', sizeBytes: 10 },
    { id: 'pf_2', name: 'cv.pdf', sizeBytes: 20 },
  ];
  const text = 'Upload {{photo.png}} and {{ PHOTO.PNG }}, then {{gone.txt}} {{Gone.txt}} {{}}';
  // Both spellings of the photo lead to one file, and the missing file is reported as first
  // written. The empty braces are no tag, because a tag needs at least one character.
  expect(resolveFileTags(text, files)).toEqual({ resolved: [files[0]], unresolved: ['gone.txt'] });
  expect(resolveFileTags(text, [])).toEqual({ resolved: [], unresolved: [] });

  // The attachment gives its own spelling and no size. Tags that touch leave no empty text between
  // them, and the unknown one stays within the text around it.
  expect(
    splitFileChips('See {{cv.pdf}}{{notes.md}} or {{gone}}.', [{ originalName: 'Notes.md' }], files),
  ).toEqual([
    { type: 'text', text: 'See ' },
    { type: 'chip', name: 'cv.pdf', sizeBytes: 20 },
    { type: 'chip', name: 'Notes.md' },
    { type: 'text', text: ' or {{gone}}.' },
  ]);
  expect(splitFileChips('')).toEqual([]);
});

test('test plans: as arranged here, as arranged overall, by number, by age', () => {
  const plan = (title: string, createdAt: number, sortIndices?: Record<string, number>) =>
    ({ id: title, title, createdAt, sortIndices }) as TestPlanRecord;
  const plans = [
    plan('young', 9),
    plan('old', 1),
    plan('10 pay', 2),
    plan('2 cart', 3),
    plan('overall second', 4, { _global: 2 }),
    plan('overall first', 5, { _global: -1 }),
    plan('here', 6, { lbl_1: 7, _global: 3 }),
  ];
  const order = (scope: string) => plans.toSorted(TestPlanSortComparator(scope)).map(({ title }) => title);
  // By number 2 comes before 10, although `10 pay` is older; plans without a number follow by age,
  // 1 before 9.
  const rest = ['2 cart', '10 pay', 'old', 'young'];
  // An index for the scope itself wins over any overall one: 7 in `lbl_1` precedes -1 in
  // `_global`. In the overall order the same plan comes last of the three, with 3 after -1 and 2.
  expect(order('lbl_1')).toEqual(['here', 'overall first', 'overall second', ...rest]);
  expect(order('_global')).toEqual(['overall first', 'overall second', 'here', ...rest]);
});

test('the raw words of a model’s provider are replaced, what an agent found on a billing page is not', () => {
  const finding = {
    id: 'm1',
    role: 'model' as const,
    timestamp: 1,
    text: 'The billing page shows a quota of 5 GB.\n\nExpected: 10 GB.',
  };
  // `toBe` demands the same object, not an equal one: a message with nothing to replace is handed
  // back uncopied, even though it speaks of a quota.
  expect(sanitizeChatMessageTexts(finding)).toBe(finding);

  const refusal = 'AI_APICallError: You exceeded your current quota, please check your plan.';
  const run = {
    summary: 'Checkout failed',
    errorMessage: refusal,
    messages: [finding, { ...finding, actionArgs: { error: refusal } }],
  };
  const notice = 'The AI service is temporarily unavailable. Please retry shortly.';
  const shown = sanitizeRunRecordTexts(run as never);
  expect(shown).toMatchObject({ summary: 'Checkout failed', errorMessage: notice });
  expect(shown.messages![0]).toBe(finding);
  expect(shown.messages![1]!.actionArgs).toEqual({ error: notice });
});
