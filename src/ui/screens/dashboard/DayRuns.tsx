/*
 * Puts the chart of days above the list of what ran on one of them. The points are counted per day
 * for DayChart and grouped into entries for DayList, both from the same midnight, shownDay. A
 * press in the chart changes `chosen`, shownDay follows from it, and the entries, the heading and
 * the list follow from shownDay. Each entry becomes a DayRow, with a RunChip for each of its runs.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { ClipboardList, Layers } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Link } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { ListRow, RowList } from '../../kit/ListRow.tsx';
import { Panel } from '../../kit/Panel.tsx';
import type { RunPoint } from '../../parts/run/runHistory.ts';
import { VERDICTS } from '../../parts/run/runMarks.ts';
import { VERDICT_TONE, VerdictMark } from '../../parts/run/VerdictMark.tsx';
import { DayChart } from './DayChart.tsx';
import styles from './dashboard.module.css';
import { type DayEntry, type DeletedTitles, entriesOfDay, runsPerDay } from './dashboardModel.ts';
import type { DashboardPaths } from './dashboardPaths.ts';
import { clockTime, count, dayName } from './dayWords.ts';

interface DayRunsProps {
  points: readonly RunPoint[];
  plans: readonly TestPlanRecord[];
  deletedTitles?: DeletedTitles;
  now: number;
  /**
   * At least 1, because the shown day falls back to the last day of the chart.
   */
  days: number;
  paths: DashboardPaths;
}

/**
 * The chart can stack five verdicts; the last label here also speaks for runs that ended without
 * one.
 */
const LEGEND = [
  ['pass', 'Passed'],
  ['fail', 'Failed'],
  ['warned', 'Warnings, or no verdict'],
] as const;

/** All runs by day, and those of one day by name. */
export function DayRuns({ points, plans, deletedTitles, now, days, paths }: DayRunsProps) {
  // Keeps the same array until its inputs change, so a press on a day does not count the runs
  // again.
  const perDay = useMemo(() => runsPerDay(points, now, days), [points, now, days]);
  // The midnight of a day, or undefined to follow the last day of the chart. Pressing the shown
  // day sets it back to undefined, so the view moves along when `now` reaches a new day.
  const [chosen, choose] = useState<number>();
  // A day that has left the chart gives way to today.
  const shownDay = (perDay.find(({ start }) => start === chosen) ?? perDay.at(-1)!).start;
  // Works on the unfiltered points; entriesOfDay picks those whose midnight equals shownDay.
  const entries = useMemo(
    () => entriesOfDay(points, plans, shownDay, deletedTitles),
    [points, plans, shownDay, deletedTitles],
  );
  // Counts runs and not rows: a batch of 3 and a plan that ran twice are 2 entries, but 5 runs.
  const runCount = entries.reduce((sum, entry) => sum + entry.points.length, 0);
  return (
    <section aria-labelledby="runs-daily">
      <h2 id="runs-daily" className={styles.heading}>
        Test plans runs daily
      </h2>
      <Panel>
        <DayChart
          days={perDay}
          shownDay={shownDay}
          onChoose={start => choose(start === shownDay ? undefined : start)}
        />
        <ul className={styles.legend}>
          {LEGEND.map(([verdict, label]) => (
            <li key={verdict}>
              <VerdictMark verdict={verdict} />
              {label}
            </li>
          ))}
        </ul>
        <h3 className={styles.day} aria-live="polite">
          {dayName(shownDay)} <span className={styles.quiet}>{count(runCount, 'run')}</span>
        </h3>
        {entries.length === 0 ? (
          <p className={styles.quiet}>No runs on this day.</p>
        ) : (
          <DayList
            key={shownDay}
            entries={entries}
            paths={paths}
            ariaLabel={`Runs of ${dayName(shownDay)}`}
          />
        )}
      </Panel>
    </section>
  );
}

/** So many fill the list until somebody scrolls it. */
const SHOWN_AT_FIRST = 20;

interface DayListProps {
  entries: readonly DayEntry[];
  paths: DashboardPaths;
  ariaLabel: string;
}

function DayList({ entries, paths, ariaLabel }: DayListProps) {
  // DayRuns keys this list by the shown day, so another day starts with the short list again.
  const [showsAll, setShowsAll] = useState(false);
  // Of 25 entries 20 are shown, with a button for all 25; with exactly 20 there is no button.
  const shown = showsAll ? entries : entries.slice(0, SHOWN_AT_FIRST);
  return (
    <div className={styles.entries}>
      <RowList ariaLabel={ariaLabel}>
        {shown.map(entry => (
          <DayRow key={entry.batchRunId ?? entry.planId} entry={entry} paths={paths} />
        ))}
      </RowList>
      {shown.length < entries.length && (
        <Button size="sm" variant="ghost" onClick={() => setShowsAll(true)}>
          Show all {entries.length}
        </Button>
      )}
    </div>
  );
}

/** So many chips leave the title its room, and the row a line less. */
const MOST_BESIDE = 7;

/**
 * A row for a batch or for a plan that ran by itself. The chips are built once and placed either
 * beside the title or below it.
 */
function DayRow({ entry, paths }: { entry: DayEntry; paths: DashboardPaths }) {
  const { batchRunId, planId, title, isPlanGone, points, latestAt } = entry;
  const time = clockTime(latestAt);
  // 7 runs still fit beside the title, 8 go below it.
  const isBeside = points.length <= MOST_BESIDE;
  const runs = (
    <span className={styles.chips}>
      {points.map(point => (
        <RunChip key={point.run.id} point={point} paths={paths} />
      ))}
    </span>
  );
  // entriesOfDay leaves batchRunId undefined for a plan by itself, so this tells the two kinds of
  // row apart. A batch has no title of its own; the plan titles are in its chips.
  if (batchRunId) {
    return (
      <ListRow
        testId={`day-entry-batch-${batchRunId}`}
        mark={<Layers size={16} />}
        title="Batch run"
        to={paths.batch?.(batchRunId)}
        facts={[count(points.length, 'plan'), time]}
        showTools
        tools={isBeside && runs}
      >
        {!isBeside && runs}
      </ListRow>
    );
  }
  return (
    <ListRow
      testId={`day-entry-plan-${planId}`}
      mark={<ClipboardList size={16} />}
      title={title}
      to={isPlanGone ? undefined : paths.plan?.(planId)}
      facts={[time]}
      showTools
      tools={isBeside && runs}
    >
      {!isBeside && runs}
    </ListRow>
  );
}

/**
 * Uses the title of the run's own plan, since the chips of one batch can belong to different
 * plans.
 */
function RunChip({
  point: { run, verdict, ending, title },
  paths,
}: {
  point: DayEntry['points'][number];
  paths: DashboardPaths;
}) {
  const { letter } = VERDICTS[verdict];
  // Shared by both forms, so a chip looks and reads the same with or without a link. The tone
  // class is the same for every verdict; data-verdict carries the difference.
  const look = {
    className: `${styles.chip} ${VERDICT_TONE}`,
    'data-verdict': verdict,
    'data-testid': `day-run-chip-${run.id}`,
    title: `${title}: ${ending} · ${clockTime(run.createdAt)}`,
  };
  // Without a path the chip becomes a span, whose role lets the label stand for the single letter.
  const path = paths.run?.(run);
  return path ? (
    <Link {...look} to={path} aria-label={look.title}>
      {letter}
    </Link>
  ) : (
    <span {...look} role="img" aria-label={look.title}>
      {letter}
    </span>
  );
}
