import type { MemoryCategory, ProjectMemoryItem } from '@zorvanta/shared-types';

interface CategoryLabel {
  category: MemoryCategory;
  label: string;
}

const GENERAL: CategoryLabel = { category: 'general', label: 'General' };

const SPECIAL: readonly CategoryLabel[] = [
  { category: 'navigation', label: 'Navigation' },
  { category: 'interaction', label: 'Interaction' },
  { category: 'data', label: 'Data' },
  { category: 'auth', label: 'Auth' },
];

/** To choose from: most notes are general. */
export const MEMORY_CATEGORY_CHOICES: readonly CategoryLabel[] = [GENERAL, ...SPECIAL];

/** The notes as they are listed, the particular ones first. Categories without a note are left out. */
export function groupMemoryItems<Item extends Pick<ProjectMemoryItem, 'category'>>(items: readonly Item[]) {
  const groups = Map.groupBy(items, item => item.category || GENERAL.category);
  return [...SPECIAL, GENERAL].flatMap(({ category, label }) => {
    const grouped = groups.get(category);
    return grouped ? { category, label, items: grouped } : [];
  });
}
