import type { MemoryCategory } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { buildGroupedMemorySection } from './memorySection.ts';

test('facts are grouped, and none is lost for an unknown category', () => {
  const section = buildGroupedMemorySection([
    { text: 'Prices are in euros' },
    { text: 'The menu is under the logo', category: 'navigation' },
    { text: 'Ships on Mondays', category: 'shipping' as MemoryCategory },
  ]);
  expect(section).toBe(
    '\n**Navigation**:\n- The menu is under the logo\n\n**General**:\n- Prices are in euros\n- Ships on Mondays\n',
  );
  expect(buildGroupedMemorySection([])).toBe('');
});
