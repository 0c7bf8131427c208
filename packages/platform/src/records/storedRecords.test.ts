/*
 * Checks the pure functions that prepare stored records for use: finding file tags in texts,
 * attaching project files to plan steps, ordering test plans and replacing the raw errors of model
 * providers. Each test builds small records by hand and needs neither a database nor a browser.
 * Several checks use `toBe`, because an unchanged record has to come back as the same object.
 */
import type { PlanStep, ProjectFileRecord, TestPlanRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  attachProjectFilesToSteps,
  missingProjectFiles,
  resolveFileTags,
  splitFileChips,
} from './fileTags.ts';
import { sanitizeChatMessageTexts, sanitizeRunRecordTexts } from './shownTexts.ts';
import { TestPlanSortComparator } from './testPlanOrder.ts';

test('file tags name the project’s files in any letter case, each once', () => {
  const files = [
    { id: 'pf_1', name: 'Photo.png', sizeBytes: 10 },
    { id: 'pf_2', name: 'cv.pdf', sizeBytes: 20 },
  ];
  // Both spellings of the photo give one file, both of the missing text file one unresolved name,
  // and the empty braces give nothing.
  const text = 'Upload {{photo.png}} and {{ PHOTO.PNG }}, then {{gone.txt}} {{Gone.txt}} {{}}';
  expect(resolveFileTags(text, files)).toEqual({ resolved: [files[0]], unresolved: ['gone.txt'] });
  // Without project files no tag counts as unresolved either.
  expect(resolveFileTags(text, [])).toEqual({ resolved: [], unresolved: [] });

  // A chip shows the file's own spelling, so `notes.md` becomes `Notes.md`, here without a size.
  // An unknown tag stays part of the text around it.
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

test('steps carry the files of the project that they name, beside those of the user', () => {
  const file = (id: string, name: string, r2Url: string): ProjectFileRecord => ({
    id,
    name,
    r2Url,
    r2Key: id,
    mimeType: 'application/json',
    sizeBytes: 1,
    version: 3,
    updatedAt: 0,
  });
  // The first address already has a query, so its version is joined with `&`, the second one's
  // with `?`.
  const files = [file('pf_1', 'a.json', '/a?key=1'), file('pf_2', 'b.json', '/b')];
  const own = { storedPath: 'chat/cv.pdf', originalName: 'cv.pdf' };
  const a = { storedPath: 'pf_1', originalName: 'a.json', r2Url: '/a?key=1&v=3' };
  const b = { storedPath: 'pf_2', originalName: 'b.json', r2Url: '/b?v=3' };
  const step = (text: string, ...fileAssets: object[]) => ({ text, type: 'action', fileAssets }) as PlanStep;

  // The second step still carries `a` though its text no longer names it. That asset is dropped,
  // while the user's own stays.
  const steps = [step('Upload {{A.json}} and {{b.json}}', own), step('Upload nothing', own, a), step('Go')];
  const attached = attachProjectFilesToSteps(steps, files);
  expect(attached.map(({ fileAssets }) => fileAssets)).toEqual([[own, a, b], [own], []]);
  expect(attached[2]).toBe(steps[2]);
  expect(attachProjectFilesToSteps(steps, [])).toEqual(steps);

  expect(missingProjectFiles(steps, files)).toBeUndefined();
  expect(missingProjectFiles([step('{{gone}} {{b.json}}')], files)).toBe(
    'Unknown file {{gone}} — check Project Files',
  );
  // Nine own files and two tags make eleven, one above the limit of ten: `a.json` takes the last
  // place and `b.json` is left over.
  const full = step('{{a.json}} {{b.json}}', ...Array(9).fill(own));
  expect(attachProjectFilesToSteps([full], files)[0]?.fileAssets).toHaveLength(10);
  expect(missingProjectFiles([step('Go'), full], files)).toBe(
    'Step 2 has too many files — {{b.json}} could not be attached',
  );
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
  // Plans without any arrangement: 2 before 10 by number, then the unnumbered ones by `createdAt`,
  // 1 before 9.
  const rest = ['2 cart', '10 pay', 'old', 'young'];
  // An index in the list's own scope wins over a global one, so 7 comes before -1. Globally the
  // same plan has 3 and comes after -1 and 2.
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
  // The words "billing" and "quota" alone don't make a refusal.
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
  // Only the message with the refusal is copied.
  expect(shown.messages![0]).toBe(finding);
  expect(shown.messages![1]!.actionArgs).toEqual({ error: notice });
});
