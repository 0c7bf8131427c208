// Other machines go on while a change waits. What it has changed goes onto what they have made of the record meanwhile.
import { mergeLists, type PlanStep } from '@zorvanta/shared-types';
import type { RecordChange, StoredFields } from './syncQueue.ts';

export interface MergedChange {
  record: StoredFields;
  /** Both sides have rewritten the same steps, and theirs have stayed. */
  isOvertaken: boolean;
}

export function mergeChange(newest: StoredFields, base: StoredFields, changed: StoredFields): MergedChange {
  const record = { ...newest };
  let isOvertaken = false;
  for (const field of new Set([...Object.keys(base), ...Object.keys(changed)])) {
    const [before, mine, theirs] = [base[field], changed[field], newest[field]];
    if (isSame(before, mine)) continue;
    if (field === 'updatedAt') {
      record[field] = Math.max(Number(mine) || 0, Number(theirs) || 0);
    } else if (isSame(before, theirs) || !areLists(before, mine, theirs)) {
      record[field] = mine;
    } else {
      const versions = { base: before as unknown[], mine: mine as unknown[], theirs: theirs as unknown[] };
      const merged = mergeLists(versions, contentOf, (old, own, other) => (isSame(old, own) ? other : own));
      if (!merged && field === 'steps') isOvertaken = true;
      else record[field] = merged ?? mine;
    }
  }
  return { record, isOvertaken };
}

/** What people write. Whatever else was changed is worth nothing without the record. */
const CONTENT: Partial<Record<string, readonly string[]>> = {
  'test-plans': ['steps'],
  issues: ['title', 'description', 'reproSteps'],
  memory: ['text'],
  'app-map': ['data'],
};

/** Whether a change is reason enough to store a record again that was deleted elsewhere. */
export function hasNewContent({ entityPath, base, payload }: RecordChange): boolean {
  return (CONTENT[entityPath] ?? []).some(field => contentOf(base?.[field]) !== contentOf(payload?.[field]));
}

const areLists = (...values: unknown[]): boolean => values.every(Array.isArray);

const isSame = (one: unknown, other: unknown): boolean => textOf(one) === textOf(other);

/** Fields come back from the service in any order. */
const textOf = (value: unknown, isLeftOut = (_field: string) => false): string =>
  JSON.stringify(value, (field, part) => {
    if (isLeftOut(field)) return undefined;
    if (typeof part !== 'object' || part === null || Array.isArray(part)) return part;
    return Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)));
  }) ?? '';

const LEARNED: keyof NonNullable<PlanStep['criteria']>[number] = 'grounding';

/** Runs write into the steps of a plan what they have learned, and that is no change of the plan. */
const contentOf = (value: unknown): string => textOf(value, field => field === LEARNED);
