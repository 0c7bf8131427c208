/*
 * Shows a card for each plan that ran, with its standing, its facts and a strip of its runs. The
 * histories pass through three steps in a fixed order: sorting, filtering by title, and cutting to
 * the first ten. The cut has to come last, or the filter would miss plans further down. Plans
 * without a history get no card and are counted in a closing line.
 */
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { useDeferredValue, useMemo, useState } from 'react';
import { Link } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { Input } from '../../kit/Input.tsx';
import { Panel } from '../../kit/Panel.tsx';
import { TIME } from '../../kit/times.ts';
import colors from '../../parts/run/markColors.module.css';
import { usePlanStanding } from '../../parts/run/planStandings.ts';
import { RunStrip } from '../../parts/run/RunStrip.tsx';
import { VERDICTS } from '../../parts/run/runMarks.ts';
import { StandingMark } from '../../parts/run/StandingMark.tsx';
import { Choice } from './Choice.tsx';
import styles from './dashboard.module.css';
import { inSidebarOrder, type PlanHistory } from './dashboardModel.ts';
import type { DashboardPaths } from './dashboardPaths.ts';
import { count } from './dayWords.ts';
import { type PlanSortMode, usePlanSortMode } from './planSortMode.ts';

/**
 * The filter field appears from the ninth history on.
 */
const MOST_WITHOUT_FILTER = 8;
/**
 * Of 12 plans 10 get a card, and a button offers all 12.
 */
const SHOWN_AT_FIRST = 10;

const ORDERS: { value: PlanSortMode; label: string; hint: string }[] = [
  { value: 'activity', label: 'Recent', hint: 'Most recently active first' },
  { value: 'manual', label: 'Sidebar', hint: "Match the sidebar's order" },
];

interface PlanHistoriesProps {
  projectId: string;
  plans: readonly TestPlanRecord[];
  /** The one with the newest run first. */
  histories: readonly PlanHistory[];
  paths: DashboardPaths;
}

/** The runs of each plan side by side. */
export function PlanHistories({ projectId, plans, histories, paths }: PlanHistoriesProps) {
  // The order belongs to the project, while the filter text and showsAll are state of this
  // component.
  const [sortMode, setSortMode] = usePlanSortMode(projectId);
  const [text, setText] = useState('');
  const [showsAll, setShowsAll] = useState(false);
  // Typing goes before the charts.
  const filter = useDeferredValue(text).trim();
  // 'activity' needs no sorting, because the histories arrive with the newest run first.
  // inSidebarOrder returns a new array and leaves the prop as it was.
  const ordered = useMemo(
    () => (sortMode === 'manual' ? inSidebarOrder(histories) : histories),
    [histories, sortMode],
  );
  // Case does not matter, and an empty filter matches every title. Deleted plans are found by the
  // words that stand in for their title.
  const matching = ordered.filter(({ title }) => title.toLowerCase().includes(filter.toLowerCase()));
  // A filter lifts the limit, so no match stays hidden behind the button.
  const shown = filter || showsAll ? matching : matching.slice(0, SHOWN_AT_FIRST);
  const ran = new Set(histories.map(({ planId }) => planId));
  // Counted from the plans and not by subtraction, because a history may belong to a deleted plan:
  // with 5 plans and 3 histories, one of them of a deleted plan, 3 were idle and not 2.
  const idleCount = plans.filter(({ id }) => !ran.has(id)).length;
  return (
    <section aria-labelledby="by-test-plan">
      <div className={styles.head}>
        <h2 id="by-test-plan" className={styles.heading}>
          By test plan
        </h2>
        {histories.length > MOST_WITHOUT_FILTER && (
          <Input
            type="search"
            aria-label="Filter plans"
            placeholder="Filter plans…"
            className={styles.filter}
            value={text}
            onChange={({ target }) => setText(target.value)}
          />
        )}
        {histories.length > 0 && (
          <Choice ariaLabel="Order" options={ORDERS} value={sortMode} onChange={setSortMode} />
        )}
      </div>
      {histories.length === 0 && <p className={styles.quiet}>No test plan runs in this window.</p>}
      {histories.length > 0 && matching.length === 0 && (
        <p className={styles.quiet}>No test plans match “{filter}”.</p>
      )}
      <div className={styles.cards}>
        {shown.map(history => (
          <PlanCard key={history.planId} history={history} paths={paths} />
        ))}
      </div>
      {shown.length < matching.length && (
        <Button onClick={() => setShowsAll(true)}>Show all {matching.length} plans</Button>
      )}
      {idleCount > 0 && histories.length > 0 && !filter && (
        <p className={styles.quiet}>{count(idleCount, 'more plan')} had no runs in this window.</p>
      )}
    </section>
  );
}

/**
 * One array for all renders; a new [] each time would look like changed steps to whatever compares
 * them by identity.
 */
const NO_STEPS: PlanStep[] = [];

/**
 * Regressed needs an earlier pass in `broken` and takes precedence over Flaky, so a card never has
 * both. At most three newly failing steps are named.
 */
function PlanCard({ history, paths }: { history: PlanHistory; paths: DashboardPaths }) {
  const { planId, plan, title, points, latest, passRate, isFlaky, broken } = history;
  // Called for deleted plans too, since a hook may not depend on a condition; the next statement
  // drops its answer for them.
  const known = usePlanStanding({ id: planId, steps: plan?.steps ?? NO_STEPS });
  // Of a plan that is gone, only its runs can tell.
  const standing = (plan && known) ?? { mark: VERDICTS[latest.verdict].mark, label: latest.ending };
  // A deleted plan keeps its title but gets no link.
  const path = plan && paths.plan?.(planId);
  const warnedCount = points.filter(({ verdict }) => verdict === 'warned').length;
  // An undefined passRate is left out, while 0 is still told as "0% pass"; 2/3 becomes "67% pass".
  const facts = [
    count(points.length, 'run'),
    ...(passRate === undefined ? [] : [`${Math.round(passRate * 100)}% pass`]),
    ...(warnedCount > 0 ? [`${warnedCount} with warnings`] : []),
    `last ${TIME.format(latest.run.createdAt)}`,
  ];
  return (
    <Panel className={styles.card} data-testid={`plan-history-${planId}`}>
      <h3 className={styles.planTitle}>{path ? <Link to={path}>{title}</Link> : title}</h3>
      <p className={styles.facts}>
        <span className={classNames(styles.latest, colors.marked)} data-mark={standing.mark}>
          <span aria-hidden>
            <StandingMark planId={planId} standing={standing} size={14} />
          </span>
          {standing.label}
        </span>
        {broken?.lastPass && <span className={styles.regressed}>Regressed</span>}
        {isFlaky && !broken?.lastPass && <span className={styles.flaky}>Flaky</span>}
        <span>{facts.join(' · ')}</span>
      </p>
      <RunStrip points={points} ariaLabel={`Run history for ${title}`} pathOf={paths.run} />
      {broken?.lastPass && broken.failedSteps.length > 0 && (
        <p className={styles.regressed}>Newly failing: {broken.failedSteps.slice(0, 3).join('; ')}</p>
      )}
    </Panel>
  );
}
