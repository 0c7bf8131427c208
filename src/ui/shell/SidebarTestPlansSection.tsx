/*
 * Lists a project's test plans with a filter, sorting by hand and a mark for how each plan stands.
 * Two readings fill the shared store with plans and labels; the list drawn comes from the store
 * after filtering. Without a filter only a few rows are shown, chosen so that failing plans are
 * among them; with one, every match is shown. Plans that arrive after the first reading are
 * highlighted for a moment. Rows are memoized, so what is passed to them has to stay the same
 * between renders.
 */
import {
  appStore,
  canReadRecordsAtom,
  labelsAtom,
  loadLabelsAction,
  loadProjectTestPlansAction,
  planStateOf,
  readLastVerdictAction,
  type TestPlanFilter,
  testPlanListFilterAtom,
  testPlanManualOrderAtom,
  testPlansAtom,
  visibleTestPlansAtom,
} from '@zorvanta/platform';
import { type LabelRecord, runVerdict, type TestPlanRecord } from '@zorvanta/shared-types';
import { atom, useAtom, useAtomValue } from 'jotai';
import { Trash2, X } from 'lucide-react';
import {
  type CSSProperties,
  lazy,
  memo,
  Suspense,
  useDeferredValue,
  useEffect,
  useMemo,
  useState,
} from 'react';
import { Link, useLocation, useNavigate } from 'react-router';
import { classNames } from '../kit/classNames.ts';
import { Input } from '../kit/Input.tsx';
import { rowText } from '../kit/rowText.ts';
import { SortableList } from '../kit/SortableList.tsx';
import { useReading } from '../parts/page/useReading.ts';
import { movePlan } from '../parts/plan/movePlan.ts';
import { usePlanStanding } from '../parts/run/planStandings.ts';
import { StandingMark } from '../parts/run/StandingMark.tsx';
import { routePaths } from '../routePaths.ts';
import styles from './Sidebar.module.css';
import rows from './SidebarTestPlansSection.module.css';
import { UnreadList } from './UnreadList.tsx';

// Most visits delete nothing.
const DeletePlan = lazy(() =>
  import('../parts/plan/DeletePlan.tsx').then(module => ({ default: module.DeletePlan })),
);

/** So many are found at a glance; the page of plans shows all. */
const MAX_SHOWN = 5;

/**
 * One array for all renders. A new empty one each time would count as a changed prop and redraw
 * every row.
 */
const NO_LABELS: LabelRecord[] = [];

const readPlans = (projectId: string) => appStore.set(loadProjectTestPlansAction, projectId);

export function SidebarTestPlansSection({ projectId }: { projectId: string }) {
  const canRead = useAtomValue(canReadRecordsAtom);
  // Waits until records can be read, and runs again when that changes or the project does.
  useEffect(() => {
    // Plans can be shown without them.
    if (canRead) appStore.set(loadLabelsAction, projectId).catch(() => {});
  }, [canRead, projectId]);
  const reading = useReading(projectId, readPlans);
  // The list of the last time stays, whatever fails.
  const all = useAtomValue(testPlansAtom)[projectId];
  const labels = useAtomValue(labelsAtom)[projectId] ?? NO_LABELS;
  // Typing goes before the list.
  const found = useDeferredValue(useAtomValue(visibleTestPlansAtom(projectId)));
  // Moving a row changes the order of the whole list, so it is allowed only while this atom says
  // that the manual order applies.
  const canSort = useAtomValue(testPlanManualOrderAtom(projectId));
  const [filter, setFilter] = useAtom(testPlanListFilterAtom(projectId));
  const arrivals = useArrivals(all);
  const [toDelete, setToDelete] = useState<TestPlanRecord>();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const listPath = routePaths.testPlans(projectId);

  const count = all?.length ?? 0;
  // Deferred like the list above, so that both change in the same render. The input takes the
  // undeferred filter and shows each key at once.
  const isFiltered = isFilterSet(useDeferredValue(filter));
  // Worked out under a filter too, since a hook must not be skipped.
  const first = useFirstPlans(found);
  const shown = isFiltered ? found : first;
  // Turns a row on the screen into a place in the full list, since rows can leave gaps. If the
  // rows are the plans at 0, 1, 2, 3 and 6, dragging the last row to the second place moves 6 to
  // 1, not 4 to 1.
  const placeOf = (row: number) => found.indexOf(shown[row]!);
  return (
    <section className={styles.section} aria-labelledby="sidebar-test-plans">
      <div className={styles.sectionHead}>
        <h2 className={styles.heading}>
          <Link
            to={listPath}
            id="sidebar-test-plans"
            data-testid="sidebar-test-plans"
            aria-current={pathname === listPath ? 'page' : undefined}
          >
            Test plans{' '}
            {count > 0 && (
              <span className={styles.count}>{isFiltered ? `${found.length}/${count}` : count}</span>
            )}
          </Link>
        </h2>
      </div>
      {(count > MAX_SHOWN || filter.search) && (
        <Input
          type="search"
          aria-label="Filter tests"
          placeholder="Filter tests..."
          className={rows.filter}
          value={filter.search}
          onChange={({ target }) => setFilter({ ...filter, search: target.value })}
        />
      )}
      {isFiltered && found.length < count && (
        <button
          type="button"
          title="Clear filter"
          className={rows.clear}
          data-testid="sidebar-filter-clear"
          onClick={() => setFilter({ search: '', labelIds: [] })}
        >
          Filtered — {found.length} of {count} shown
          <X size={14} />
        </button>
      )}
      {!all && <UnreadList {...reading} />}
      {all && shown.length === 0 && (
        <p className={styles.none}>{count === 0 ? 'None yet (save from Agent).' : 'No matching tests.'}</p>
      )}
      {/* All of them are in order, not only those that are shown here. */}
      <SortableList
        disabled={!canSort}
        onMove={(from, to) => movePlan(projectId, found, placeOf(from), placeOf(to))}
      >
        <ul className={styles.rows}>
          {shown.map(plan => (
            <PlanEntry
              key={plan.id}
              plan={plan}
              labels={labels}
              isOpen={pathname === routePaths.testPlan(projectId, plan.id)}
              isFresh={arrivals.has(plan.id)}
              onDelete={setToDelete}
            />
          ))}
        </ul>
      </SortableList>
      {shown.length < found.length && (
        <Link to={listPath} className={styles.more}>
          View all {count}…
        </Link>
      )}
      {toDelete && (
        <Suspense>
          <DeletePlan
            plan={toDelete}
            onClose={() => setToDelete(undefined)}
            onDeleted={() => {
              // Pages below the plan's own address count as well, since they cannot outlive the
              // plan either.
              const isOpen = pathname.startsWith(routePaths.testPlan(projectId, toDelete.id));
              if (isOpen) navigate(listPath, { replace: true });
            }}
          />
        </Suspense>
      )}
    </section>
  );
}

/** So many are looked through for failures. */
const MAX_READ = 50;

/** In their order. One that fails takes the place of one that does not, or nobody would see it. */
function useFirstPlans(plans: readonly TestPlanRecord[]): readonly TestPlanRecord[] {
  // The verdicts of plans beyond the first rows are fetched when the browser is idle, so they do
  // not hold up the drawing. If the list changes before that, the waiting work is cancelled and
  // planned anew.
  useEffect(() => {
    const reading = requestIdleCallback(() => {
      for (const { id } of plans.slice(MAX_SHOWN, MAX_READ)) void appStore.set(readLastVerdictAction, id);
    });
    return () => cancelIdleCallback(reading);
  }, [plans]);
  // The atom has to be kept between renders, as a new one each time would be subscribed to afresh
  // without end. It reads the state of each plan it looks at, so a verdict that arrives later
  // changes the choice by itself.
  const firstAtom = useMemo(
    () =>
      atom(get => {
        const known = plans.slice(0, MAX_READ);
        const failing = known.filter(({ id }) => {
          // Only an object without a testPlanTitle is handed on to get a verdict. A plan in any
          // other state does not count as failing.
          const state = get(planStateOf(id));
          return typeof state === 'object' && !('testPlanTitle' in state) && runVerdict(state) === 'fail';
        });
        // The set keeps the first mention of each plan, so failing ones come first and none is
        // there twice. With plans 0 to 7 and only 6 failing, it begins 6, 0, 1, 2, 3 and is cut
        // there. With more than five failing, the first five of them fill the list.
        const chosen = [...new Set([...failing, ...known])].slice(0, MAX_SHOWN);
        // Back to the order of the list: 0, 1, 2, 3, 6.
        return known.filter(plan => chosen.includes(plan));
      }),
    [plans],
  );
  return useAtomValue(firstAtom);
}

/**
 * Spaces alone do not filter, while a single label is enough to do so.
 */
const isFilterSet = ({ search, labelIds }: TestPlanFilter): boolean =>
  search.trim() !== '' || labelIds.length > 0;

interface PlanEntryProps {
  plan: TestPlanRecord;
  /** Of the project. */
  labels: readonly LabelRecord[];
  isOpen: boolean;
  isFresh: boolean;
  /**
   * Gets the plan as an argument, so that all rows can share one function and stay memoized.
   */
  onDelete: (plan: TestPlanRecord) => void;
}

/**
 * More labels than this would leave too little room for the title; the rest are not drawn.
 */
const MAX_DOTS = 3;

/**
 * Memoized because the section renders at each key typed into the filter, while most rows stay as
 * they were.
 */
const PlanEntry = memo(function PlanEntry(props: PlanEntryProps) {
  const { plan, labels, isOpen, isFresh, onDelete } = props;
  const standing = usePlanStanding(plan);
  const { id, projectId, title, labels: labelIds = [] } = plan;
  // Follows the order of the plan's own label ids. An id without a record adds nothing, so before
  // the labels are loaded a plan simply has no dots.
  const own = labelIds.flatMap(each => labels.find(label => label.id === each) ?? []);
  return (
    <li className={classNames(styles.row, rows.entry, isFresh && rows.fresh)}>
      <Link
        to={routePaths.testPlan(projectId, id)}
        title={title}
        className={classNames(styles.rowTitle, rows.link)}
        aria-current={isOpen ? 'page' : undefined}
        data-testid="sidebar-test-plan"
      >
        {own.slice(0, MAX_DOTS).map(({ id: labelId, name, color }) => (
          <span
            key={labelId}
            title={name}
            className={rows.dot}
            style={{ '--label': color } as CSSProperties}
          />
        ))}
        {rowText(title)}
      </Link>
      <StandingMark planId={id} standing={standing} size={14} />
      <button
        type="button"
        title={`Delete test plan "${title}"`}
        className={styles.rowAction}
        data-testid="sidebar-test-plan-delete"
        onClick={() => onDelete(plan)}
      >
        <Trash2 size={14} />
      </button>
    </li>
  );
});

const FRESH_MS = 3000;

/** Plans that have just come, from a card of a chat or from its agent. */
function useArrivals(plans: readonly TestPlanRecord[] | undefined): ReadonlySet<string> {
  // The list of the previous render, to compare the new one with. It starts with what is there at
  // the mount, so those plans do not count as arrivals.
  const [known, setKnown] = useState(plans);
  const [arrivals, setArrivals] = useState<ReadonlySet<string>>(new Set());
  // State is set while rendering, which React allows for a component's own state and answers with
  // a new render before the children are drawn. The comparison is what ends this: the next time
  // both are the same.
  if (plans !== known) {
    setKnown(plans);
    const before = new Set(known?.map(({ id }) => id));
    // While no list was known there is nothing to compare with, so the first reading highlights
    // nothing. From p1 and p2 to p1, p2 and p3 only p3 is new. Plans that merely changed or went
    // away add nothing.
    const added = known && plans?.filter(({ id }) => !before.has(id)).map(({ id }) => id);
    if (added?.length) setArrivals(new Set(added));
  }
  useEffect(() => {
    // Without this the timer would put a new empty set in place of the old one every three
    // seconds, and render each time.
    if (arrivals.size === 0) return;
    // Arrivals within this time replace the earlier ones and start the wait again.
    const timer = setTimeout(() => setArrivals(new Set()), FRESH_MS);
    return () => clearTimeout(timer);
  }, [arrivals]);
  return arrivals;
}
