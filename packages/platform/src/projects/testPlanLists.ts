import type { TestPlanRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { TestPlanSortComparator } from '../records/index.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { testPlansAtom } from './testPlans.ts';

export interface TestPlanFilter {
  search: string;
  labelIds: string[];
}

/** The order of all plans. A label works like a folder and has an order of its own. */
const ALL_PLANS_SCOPE = '_global';

/** The order that a filtered list shows and changes. Null for a mixture, which nobody can sort by hand. */
export function testPlanSortScopeKey({ search, labelIds }: TestPlanFilter): string | null {
  if (search.trim() || labelIds.length > 1) return null;
  return labelIds[0] === undefined ? ALL_PLANS_SCOPE : `lbl_${labelIds[0]}`;
}

// Each takes a project's id.

export const testPlanListFilterAtom = atomPerKey(() => atom<TestPlanFilter>({ search: '', labelIds: [] }));

export const testPlanSortScopeAtom = atomPerKey(projectId =>
  atom(get => testPlanSortScopeKey(get(testPlanListFilterAtom(projectId)))),
);

export const testPlanManualOrderAtom = atomPerKey(projectId =>
  atom(get => get(testPlanSortScopeAtom(projectId)) !== null),
);

/** The plans that pass the filter, in the order of the list. */
export const visibleTestPlansAtom = atomPerKey(projectId =>
  atom(get => {
    const filter = get(testPlanListFilterAtom(projectId));
    const scope = get(testPlanSortScopeAtom(projectId)) ?? ALL_PLANS_SCOPE;
    return (get(testPlansAtom)[projectId] ?? [])
      .filter(plan => passes(plan, filter))
      .sort(TestPlanSortComparator(scope));
  }),
);

function passes({ title, labels = [] }: TestPlanRecord, { search, labelIds }: TestPlanFilter): boolean {
  return (
    title.toLowerCase().includes(search.trim().toLowerCase()) &&
    (labelIds.length === 0 || labelIds.some(id => labels.includes(id)))
  );
}
