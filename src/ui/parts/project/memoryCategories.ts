import { MEMORY_CATEGORIES, type MemoryCategory, type ProjectMemoryItem } from '@zorvanta/shared-types';

const { general, ...special } = MEMORY_CATEGORIES;

/** To choose from: most notes are general. */
export const MEMORY_CATEGORY_CHOICES = Object.entries({ general, ...special }).map(([category, label]) => ({
  value: category as MemoryCategory,
  label,
}));

/** The notes as they are listed, the particular ones first. Categories without a note are left out. */
export function groupMemoryItems<Item extends Pick<ProjectMemoryItem, 'category'>>(items: readonly Item[]) {
  const groups = Map.groupBy<string, Item>(items, item => item.category || 'general');
  return Object.entries(MEMORY_CATEGORIES).flatMap(([category, label]) => {
    const grouped = groups.get(category);
    return grouped ? { category, label, items: grouped } : [];
  });
}
