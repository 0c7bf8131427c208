import type { MemoryCategory, ProjectMemoryItem } from '@zorvanta/shared-types';

export const CATEGORY_ORDER: readonly MemoryCategory[] = [
  'navigation',
  'interaction',
  'data',
  'auth',
  'general',
];

export const CATEGORY_LABELS: Readonly<Record<MemoryCategory, string>> = {
  navigation: 'Navigation',
  interaction: 'Interaction',
  data: 'Data',
  auth: 'Auth',
  general: 'General',
};

/** What the project remembers, one line a fact. Empty when there is nothing. */
export function buildGroupedMemorySection(
  items: readonly Pick<ProjectMemoryItem, 'text' | 'category'>[],
): string {
  return CATEGORY_ORDER.map(category => {
    const facts = items.filter(item => categoryOf(item) === category);
    if (facts.length === 0) return '';
    return `\n**${CATEGORY_LABELS[category]}**:\n${facts.map(({ text }) => `- ${text}\n`).join('')}`;
  }).join('');
}

/** A stored fact is never lost for a category that this version does not know. */
function categoryOf({ category }: Pick<ProjectMemoryItem, 'category'>): MemoryCategory {
  return category && CATEGORY_ORDER.includes(category) ? category : 'general';
}
