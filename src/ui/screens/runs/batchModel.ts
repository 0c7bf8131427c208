// What a batch shows of its runs.
import {
  type BatchRunRecord,
  isSuperseded,
  type LabelRecord,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import type { StatusTone } from '../../kit/StatusPill.tsx';

export interface BatchPlan extends Pick<TestPlanRecord, 'id' | 'title'> {
  labelIds: string[];
}

export type BatchLabel = Pick<LabelRecord, 'id' | 'name' | 'color'>;

export interface BatchRun {
  batch: BatchRunRecord;
  runs: readonly TestPlanV2Run[];
  plans: readonly BatchPlan[];
  labels: readonly BatchLabel[];
  /** Runs of plans that are not shared with the user. */
  hiddenRunCount: number;
  /** A plan that is not among them was deleted. Otherwise it may only be unknown here. */
  hasAllPlans: boolean;
}

export interface BatchRow {
  run: TestPlanV2Run;
  plan?: BatchPlan;
  /** Attempts before this one, which an automatic retry replaced. */
  retriedCount: number;
}

/** In the order of the batch. Attempts that were repeated show only where nothing took their place. */
export function batchRows({ runs, plans }: Pick<BatchRun, 'runs' | 'plans'>): BatchRow[] {
  const ordered = runs.toSorted(
    (a, b) => (a.batchSeq ?? Infinity) - (b.batchSeq ?? Infinity) || a.createdAt - b.createdAt,
  );
  const attempts = Map.groupBy(ordered, ({ batchSeq, id }) => batchSeq ?? id);
  return Array.from(attempts.values(), group => {
    const kept = group.filter(run => !isSuperseded(run));
    const shown = kept.length > 0 ? kept : group;
    return shown.map(run => ({
      run,
      plan: plans.find(({ id }) => id === run.testPlanId),
      retriedCount: run === shown.at(-1) ? group.length - shown.length : 0,
    }));
  }).flat();
}

/** A batch that broke off, or had plans that could not start, must not look like a whole one. */
export function plansLeftOut({ batch: { status, planCount = 0 }, runs, hiddenRunCount }: BatchRun): number {
  if (status === 'running') return 0;
  const begun = new Set(runs.map(({ batchSeq, id }) => batchSeq ?? id)).size;
  return Math.max(0, planCount - begun - hiddenRunCount);
}

export const BATCH_STATUS: Readonly<Record<BatchRunRecord['status'], { label: string; tone: StatusTone }>> = {
  running: { label: 'Running', tone: 'running' },
  completed: { label: 'Completed', tone: 'pass' },
  partial: { label: 'Partial', tone: 'fail' },
  error: { label: 'Failed', tone: 'fail' },
  cancelled: { label: 'Cancelled', tone: 'neutral' },
};

export function batchDuration(
  { status, createdAt, updatedAt, endedAt }: BatchRunRecord,
  now: number,
): number {
  return Math.max(0, (endedAt ?? (status === 'running' ? now : updatedAt)) - createdAt);
}

const NO_LABEL = '__no_label__';

export interface LabelOption {
  id: string;
  name: string;
  color?: string;
  rows: BatchRow[];
}

/** Empty when no plan has a label. */
export function labelOptions(rows: readonly BatchRow[], labels: readonly BatchLabel[]): LabelOption[] {
  const options = labels
    .map(({ id, name, color }) => ({ id, name, color, rows: rows.filter(row => hasLabel(row, id)) }))
    .filter(option => option.rows.length > 0);
  const unlabelled = rows.filter(row => !labels.some(({ id }) => hasLabel(row, id)));
  return options.length > 0 && unlabelled.length > 0
    ? [...options, { id: NO_LABEL, name: 'No label', rows: unlabelled }]
    : options;
}

const hasLabel = ({ plan }: BatchRow, labelId: string): boolean => plan?.labelIds.includes(labelId) ?? false;
