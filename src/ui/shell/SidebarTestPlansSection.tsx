import {
  appStore,
  canReadRecordsAtom,
  labelsAtom,
  loadLabelsAction,
  loadProjectTestPlansAction,
  testPlanListFilterAtom,
  testPlansAtom,
  visibleTestPlansAtom,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useAtom, useAtomValue } from 'jotai';
import { Trash2 } from 'lucide-react';
import { type CSSProperties, lazy, Suspense, useEffect, useState } from 'react';
import { Link, useLocation, useNavigate } from 'react-router';
import { classNames } from '../kit/classNames.ts';
import { Input } from '../kit/Input.tsx';
import { routePaths } from '../routePaths.ts';
import styles from './Sidebar.module.css';
import rows from './SidebarTestPlansSection.module.css';

// Most visits delete nothing.
const DeletePlan = lazy(() =>
  import('../parts/plan/DeletePlan.tsx').then(module => ({ default: module.DeletePlan })),
);

/** So many are found at a glance. */
const MAX_WITHOUT_FILTER = 5;

export function SidebarTestPlansSection({ projectId }: { projectId: string }) {
  const canRead = useAtomValue(canReadRecordsAtom);
  useEffect(() => {
    if (!canRead) return;
    // What could not be loaded stands in the lists' own errors; those of the last time stay.
    appStore.set(loadProjectTestPlansAction, projectId).catch(() => {});
    appStore.set(loadLabelsAction, projectId).catch(() => {});
  }, [canRead, projectId]);
  const all = useAtomValue(testPlansAtom)[projectId];
  const shown = useAtomValue(visibleTestPlansAtom(projectId));
  const [filter, setFilter] = useAtom(testPlanListFilterAtom(projectId));
  const arrivals = useArrivals(all);
  const [toDelete, setToDelete] = useState<TestPlanRecord>();
  const navigate = useNavigate();
  const { pathname } = useLocation();

  const count = all?.length ?? 0;
  const isFiltered = shown.length < count;
  return (
    <section className={styles.section} aria-labelledby="sidebar-test-plans">
      <div className={styles.sectionHead}>
        <h2 id="sidebar-test-plans" className={styles.heading} data-testid="sidebar-test-plans">
          Test plans{' '}
          {count > 0 && (
            <span className={styles.count}>{isFiltered ? `${shown.length}/${count}` : count}</span>
          )}
        </h2>
      </div>
      {(count > MAX_WITHOUT_FILTER || filter.search) && (
        <Input
          type="search"
          aria-label="Filter tests"
          placeholder="Filter tests..."
          className={rows.filter}
          value={filter.search}
          onChange={({ target }) => setFilter({ ...filter, search: target.value })}
        />
      )}
      {shown.length === 0 && (
        <p className={styles.none}>{count === 0 ? 'None yet (save from Agent).' : 'No matching tests.'}</p>
      )}
      <ul className={styles.rows}>
        {shown.map(plan => (
          <li key={plan.id} className={classNames(styles.row, arrivals.has(plan.id) && rows.fresh)}>
            <PlanLink plan={plan} isShown={pathname === routePaths.testPlan(projectId, plan.id)} />
            <button
              type="button"
              title={`Delete test plan "${plan.title}"`}
              className={styles.rowAction}
              data-testid="sidebar-test-plan-delete"
              onClick={() => setToDelete(plan)}
            >
              <Trash2 size={14} />
            </button>
          </li>
        ))}
      </ul>
      {toDelete && (
        <Suspense>
          <DeletePlan
            plan={toDelete}
            onClose={() => setToDelete(undefined)}
            onDeleted={() => {
              const isOpen = pathname.startsWith(routePaths.testPlan(projectId, toDelete.id));
              if (isOpen) navigate(routePaths.projectAssistant(projectId), { replace: true });
            }}
          />
        </Suspense>
      )}
    </section>
  );
}

const MAX_DOTS = 3;

function PlanLink({ plan, isShown }: { plan: TestPlanRecord; isShown: boolean }) {
  const { id, projectId, title, labels: labelIds = [] } = plan;
  const known = useAtomValue(labelsAtom)[projectId] ?? [];
  const labels = labelIds.flatMap(each => known.find(label => label.id === each) ?? []);
  return (
    <Link
      to={routePaths.testPlan(projectId, id)}
      title={title}
      className={classNames(styles.rowTitle, rows.link)}
      aria-current={isShown ? 'page' : undefined}
      data-testid="sidebar-test-plan"
    >
      {labels.slice(0, MAX_DOTS).map(({ id: labelId, name, color }) => (
        <span key={labelId} title={name} className={rows.dot} style={{ '--label': color } as CSSProperties} />
      ))}
      {title}
    </Link>
  );
}

const FRESH_MS = 3000;

/** Plans that have just come, from a card of a chat or from its agent. */
function useArrivals(plans: readonly TestPlanRecord[] | undefined): ReadonlySet<string> {
  const [known, setKnown] = useState(plans);
  const [arrivals, setArrivals] = useState<ReadonlySet<string>>(new Set());
  if (plans !== known) {
    setKnown(plans);
    const before = new Set(known?.map(({ id }) => id));
    const added = known && plans?.filter(({ id }) => !before.has(id)).map(({ id }) => id);
    if (added?.length) setArrivals(new Set(added));
  }
  useEffect(() => {
    if (arrivals.size === 0) return;
    const timer = setTimeout(() => setArrivals(new Set()), FRESH_MS);
    return () => clearTimeout(timer);
  }, [arrivals]);
  return arrivals;
}
