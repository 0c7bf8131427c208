/*
 * Checks the text that agents read about a project: grouped facts, the login named for a
 * credential, and the length of the list when accounts have several passwords.
 */
import type { MemoryCategory } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { buildGroupedMemorySection, describeCredentials } from './memorySection.ts';

test('facts are grouped, and none is lost for an unknown category', () => {
  const section = buildGroupedMemorySection([
    { text: 'Prices are in euros' },
    { text: 'The menu is under the logo', category: 'navigation' },
    { text: 'Ships on Mondays', category: 'shipping' as MemoryCategory },
  ]);
  // Navigation comes first although a fact without a category was passed first: groups follow the
  // order of MEMORY_CATEGORIES, and facts keep their input order within a group.
  expect(section).toBe(
    '\n**Navigation**:\n- The menu is under the logo\n\n**General**:\n- Prices are in euros\n- Ships on Mondays\n',
  );
  expect(buildGroupedMemorySection([])).toBe('');
});

// The colon directly before "enter" proves that no login was named, since "sign in as" would stand
// between them.
test.each([
  ['user', 'sign in as "user"'],
  ['dana (2)', 'sign in as "dana"'],
  ['password', ': enter its secret'],
  ['password (2)', ': enter its secret'],
])('agents type nothing as a login that is none: %s', (name, told) => {
  expect(describeCredentials([{ name }], 'type_project_credential_at')[0]).toContain(told);
});

test('twenty accounts with a changed password each make no prompt much longer', () => {
  const accounts = Array.from({ length: 20 }, (_, index) => ({ name: `user${index}` }));
  const others = accounts.map(({ name }) => ({ name: `${name} (2)` }));
  const lengthOf = (told: typeof accounts) =>
    describeCredentials(told, 'type_project_credential_at').join('\n').length;
  // Twice the accounts may take up to three times the length. That leaves room for a short remark
  // per further password and one shared explanation, but not for the explanation on each of twenty
  // lines.
  expect(lengthOf([...accounts, ...others])).toBeLessThan(3 * lengthOf(accounts));
});
