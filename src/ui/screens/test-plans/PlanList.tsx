/*
 * Lists a project's plans with search, label filter, manual sorting, deletion and a button that
 * runs what is shown. The filter lives in an atom per project, and a second atom supplies the
 * visible plans. The rows are drawn from a deferred copy of these, so they may lag behind, whereas
 * the counts and the run button use the current list. Starting a batch hands over the ids of the
 * visible plans, and the bar below the list then follows that batch.
 */
import {
  batchParallelModeAtom,
  batchRunAtom,
  canRunPlans,
  labelsAtom,
  llmKeyMissingAtom,
  startBatch,
  type TestPlanFilter,
  testPlanListFilterAtom,
  testPlanManualOrderAtom,
  visibleTestPlansAtom,
} from '@zorvanta/platform';
import type { LabelRecord, TestPlanRecord } from '@zorvanta/shared-types';
import { useAtom, useAtomValue } from 'jotai';
import { Tag, X } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { keyNames } from '../../kit/keyNames.ts';
import { LabelChip } from '../../kit/LabelChip.tsx';
import { RowList } from '../../kit/ListRow.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { RunAllSplitButton } from '../../kit/RunAllSplitButton.tsx';
import { SortableList } from '../../kit/SortableList.tsx';
import { SetupAccess } from '../../parts/account/SetupAccess.tsx';
import { RunFromCli } from '../../parts/cli/RunFromCli.tsx';
import { DeletePlan } from '../../parts/plan/DeletePlan.tsx';
import { LabelPicker } from '../../parts/plan/LabelPicker.tsx';
import { movePlan } from '../../parts/plan/movePlan.ts';
import { tellUnsavedSteps } from '../../parts/plan/unsavedSteps.ts';
import { BatchBar } from './BatchBar.tsx';
import { PlanRow } from './PlanRow.tsx';
import styles from './TestPlansPage.module.css';

/**
 * One shared array, so that rows get the same `labels` on each render while the project has none
 * loaded. A literal in the component would be a new array every time.
 */
const NO_LABELS: LabelRecord[] = [];

/**
 * How many rows the very first render draws. With 200 plans, 30 appear at once and React adds the
 * rest in a later render of lower priority.
 */
const FIRST_DRAWN = 30;

interface PlanListProps {
  projectId: string;
  plans: readonly TestPlanRecord[];
  onBack?: () => void;
}

export function PlanList({ projectId, plans, onBack }: PlanListProps) {
  const [filter, setFilter] = useAtom(testPlanListFilterAtom(projectId));
  const shown = useAtomValue(visibleTestPlansAtom(projectId));
  // Typing goes before the list, and the first window full of plans before hundreds of others.
  const drawn = useDeferredValue(shown, shown.slice(0, FIRST_DRAWN));
  const canSort = useAtomValue(testPlanManualOrderAtom(projectId));
  const labels = useAtomValue(labelsAtom)[projectId] ?? NO_LABELS;
  const [toDelete, setToDelete] = useState<TestPlanRecord>();
  // A search of nothing but spaces does not count as a filter, which agrees with the chips, where
  // the trimmed text decides.
  const isFiltered = filter.search.trim() !== '' || filter.labelIds.length > 0;
  // With 12 of 40 plans visible this is "12 of 40", and with all 40 it is "40". The run button and
  // the status line both use it.
  const count = shown.length < plans.length ? `${shown.length} of ${plans.length}` : `${shown.length}`;
  // Places are those on the screen: a key that is held down comes again before a long list is drawn anew.
  const inOrder = drawn.length === shown.length ? drawn : shown;
  // `from` and `to` are positions in `inOrder`, so the list passed along must be the one they were
  // counted in. While the first 30 rows stand for a longer list, the lengths differ and the full
  // list is used; its first 30 places are the same.
  const move = (from: number, to: number) => void movePlan(projectId, inOrder, from, to);
  return (
    <>
      <PageHeader title="Test plans" divider={false} onBack={onBack}>
        <RunFromCli projectId={projectId} />
        <RunShown projectId={projectId} plans={shown} label={`Run (${count})`} />
      </PageHeader>
      <div className={styles.search}>
        <Input
          type="search"
          aria-label="Search test plans"
          placeholder="Search test plans..."
          value={filter.search}
          onChange={({ target }) => setFilter({ ...filter, search: target.value })}
        />
        <LabelPicker
          isFilter
          projectId={projectId}
          selectedLabelIds={filter.labelIds}
          onChange={edit => setFilter({ ...filter, labelIds: edit(filter.labelIds) })}
          trigger={
            <Button icon={<Tag size={14} />} data-testid="labels-filter">
              {filter.labelIds.length > 0 ? `Labels (${filter.labelIds.length})` : 'Labels'}
            </Button>
          }
        />
      </div>
      {isFiltered && <FilterChips filter={filter} labels={labels} onChange={setFilter} />}
      <p role="status" className={isFiltered ? styles.quiet : 'visually-hidden'}>
        {isFiltered && (shown.length > 0 ? `${count} plans` : 'No test plans match the current filters.')}
      </p>
      <SortableList disabled={!canSort} onMove={move}>
        <RowList ariaLabel="Test plans">
          {drawn.map(plan => (
            <PlanRow key={plan.id} plan={plan} labels={labels} onDelete={setToDelete} />
          ))}
        </RowList>
      </SortableList>
      {canSort && shown.length > 1 && (
        <p className={styles.quiet}>
          Drag a plan to its place, or press {keyNames('Alt+↑')} or {keyNames('Alt+↓')} on it.
        </p>
      )}
      <BatchBar projectId={projectId} />
      {toDelete && <DeletePlan plan={toDelete} onClose={() => setToDelete(undefined)} />}
    </>
  );
}

interface RunShownProps {
  projectId: string;
  plans: readonly TestPlanRecord[];
  label: string;
}

function RunShown({ projectId, plans, label }: RunShownProps) {
  const [isParallel, setIsParallel] = useAtom(batchParallelModeAtom);
  // Looks at the status alone and not at the project, so a batch running in another project
  // disables the button here too.
  const isRunning = useAtomValue(batchRunAtom)?.status === 'running';
  const needsKey = useAtomValue(llmKeyMissingAtom);
  if (!canRunPlans()) return null;
  // As long as a batch runs, the disabled button stays in view even if the key is missing.
  if (needsKey && !isRunning) return <SetupAccess projectId={projectId} />;
  const mode = isParallel ? 'parallel' : 'sequential';
  const start = () => {
    tellUnsavedSteps(plans);
    // The batch gets the plans that the filters leave, in the order of the visible list. If 12 of
    // 40 match a search, 12 are started.
    const planIds = plans.map(({ id }) => id);
    startBatch(projectId, planIds, mode);
  };
  return (
    <RunAllSplitButton
      label={isRunning ? 'Running...' : label}
      mode={mode}
      onModeChange={next => setIsParallel(next === 'parallel')}
      onRun={start}
      disabled={isRunning || plans.length === 0}
    />
  );
}

interface FilterChipsProps {
  filter: TestPlanFilter;
  labels: readonly LabelRecord[];
  onChange: (filter: TestPlanFilter) => void;
}

function FilterChips({ filter, labels, onChange }: FilterChipsProps) {
  // Only the chip shows the trimmed text. The search field keeps what was typed, spaces included.
  const search = filter.search.trim();
  // Builds a new filter and leaves the old one untouched. Removing "b" from the labels "a", "b"
  // and "c" gives "a" and "c", and the search stays as it is. An id without a loaded label gets no
  // chip, but "Clear filters" drops it along with the others.
  const without = (id: string) => ({ ...filter, labelIds: filter.labelIds.filter(each => each !== id) });
  return (
    <div className={styles.chips}>
      {search && (
        <span className={styles.chip}>
          <span>“{search}”</span>
          <button type="button" title="Remove the search" onClick={() => onChange({ ...filter, search: '' })}>
            <X size={12} />
          </button>
        </span>
      )}
      {labels
        .filter(({ id }) => filter.labelIds.includes(id))
        .map(label => (
          <LabelChip key={label.id} label={label} size="md" onRemove={() => onChange(without(label.id))} />
        ))}
      <Button size="sm" variant="ghost" onClick={() => onChange({ search: '', labelIds: [] })}>
        Clear filters
      </Button>
    </div>
  );
}
