/*
 * Checks the helpers for project files and the grouping of memory notes, by plain calls without
 * rendering anything.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { groupMemoryItems } from './memoryCategories.ts';
import { fileIconForMime, formatProjectFileSize, plansUsingFiles } from './projectFiles.ts';

test('a plan uses the files that its steps name, whatever the capitals', () => {
  const plan = (title: string, ...texts: string[]) =>
    ({ title, steps: texts.map(text => ({ text })) }) as Pick<TestPlanRecord, 'title' | 'steps'>;
  // The first two plans differ from the file's name in capitals or in spaces inside the braces,
  // and both must count. The third names the file without braces, so it must not. The empty title
  // has to come out as "Untitled plan".
  const plans = [
    plan('Upload', 'Open the form', 'Choose {{Photo.PNG}}'),
    plan('', 'Send {{ photo.png }}'),
    plan('Other', 'photo.png'),
  ];
  const used = plansUsingFiles(
    [
      { id: 'f1', name: 'photo.png' },
      { id: 'f2', name: 'list.csv' },
    ],
    plans,
  );
  // A file that no plan names keeps its entry, with an empty list.
  expect([...used]).toEqual([
    ['f1', ['Upload', 'Untitled plan']],
    ['f2', []],
  ]);
});

test('general notes come last, and those without a category are among them', () => {
  const notes = [
    { text: 'a' },
    { text: 'b', category: 'auth' as const },
    { text: 'c', category: 'general' as const },
  ];
  expect(groupMemoryItems(notes).map(group => [group.label, group.items.length])).toEqual([
    ['Auth', 1],
    ['General', 2],
  ]);
});

// 1023 is the last size told in bytes, 1536 / 1024 is 1.5, and 1048576 is the first size told in
// megabytes.
test.each([
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1048576, '1.0 MB'],
])('%i bytes are %s', (bytes, text) => expect(formatProjectFileSize(bytes)).toBe(text));

test.each([
  ['image/png', 'image'],
  ['application/pdf', 'pdf'],
  ['application/json', 'code'],
  ['text/csv', 'code'],
  ['application/zip', 'file'],
])('%s has the icon "%s"', (type, icon) => expect(fileIconForMime(type)).toBe(icon));
