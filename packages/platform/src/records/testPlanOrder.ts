import type { TestPlanRecord } from '@zorvanta/shared-types';

const byNumber = new Intl.Collator(undefined, { numeric: true });

/**
 * The order of test plans in a list: as the user arranged them there, then as arranged among all plans, then
 * numbered titles by their numbers, then by age.
 */
export function TestPlanSortComparator(scopeKey: string): (a: TestPlanRecord, b: TestPlanRecord) => number {
  const scopes = scopeKey === '_global' ? [scopeKey] : [scopeKey, '_global'];
  return (a, b) => {
    for (const scope of scopes) {
      const arranged = compareKnownFirst(a.sortIndices?.[scope], b.sortIndices?.[scope]);
      if (arranged !== 0) return arranged;
    }
    const [numberedA, numberedB] = [a, b].map(plan => /^\s*\d/.test(plan.title));
    if (numberedA !== numberedB) return numberedA ? -1 : 1;
    const titles = numberedA ? byNumber.compare(a.title.trim(), b.title.trim()) : 0;
    return titles || a.createdAt - b.createdAt || a.id.localeCompare(b.id);
  };
}

function compareKnownFirst(a: number | undefined, b: number | undefined): number {
  if (a === undefined || b === undefined) return Number(a === undefined) - Number(b === undefined);
  return a - b;
}
