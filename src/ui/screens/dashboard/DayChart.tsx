/*
 * Draws a button per day with a stacked bar of its outcomes, and hands the pressed day to onChoose
 * without keeping it. The scale, the bar, the tip and the hidden words all take their numbers from
 * countsOf, so they leave out the same empty verdicts and keep the same order. The day with the
 * most runs sets the scale for every Bar.
 */
import { ChartRow } from '../../kit/ChartRow.tsx';
import { VERDICTS } from '../../parts/run/runMarks.ts';
import { VERDICT_TONE, VerdictMark } from '../../parts/run/VerdictMark.tsx';
import styles from './DayChart.module.css';
import { DAY_VERDICTS, type DayOfRuns } from './dashboardModel.ts';
import { dayName, shortDay } from './dayWords.ts';

/**
 * Pixels for the day with the most runs; the other bars are fractions of it.
 */
const HEIGHT = 104;

interface DayChartProps {
  /** Oldest first. */
  days: readonly DayOfRuns[];
  /**
   * Compared by equality with `start`, so it must be the exact midnight that runsPerDay gives.
   */
  shownDay: number;
  /**
   * Also called for the day that is shown already; the parent decides what a second press means.
   */
  onChoose: (start: number) => void;
}

/** How the runs of each day ended. */
export function DayChart({ days, shownDay, onChoose }: DayChartProps) {
  // The 1 keeps the scale above 0 when there are no days or no runs.
  const most = Math.max(1, ...days.map(day => countsOf(day).reduce((sum, [, amount]) => sum + amount, 0)));
  return (
    <ChartRow
      items={days}
      keyOf={({ start }) => start}
      ariaLabel="Runs per day by outcome"
      className={styles.days}
      renderItem={(day, tabIndex) => (
        <button
          type="button"
          tabIndex={tabIndex}
          aria-pressed={day.start === shownDay}
          className={styles.day}
          onClick={() => onChoose(day.start)}
        >
          {/* Whoever cannot tell the colours apart reads where something failed. */}
          {day.fail > 0 && (
            <span aria-hidden className={styles.failed}>
              <VerdictMark verdict="fail" />
              <span className={styles.amount}>{day.fail}</span>
            </span>
          )}
          <Bar day={day} most={most} />
          <span className={styles.date}>{shortDay(day.start)}</span>
          <span className="visually-hidden">: {inWords(day)}</span>
        </button>
      )}
      renderTip={day => (
        <>
          {dayName(day.start)}
          {countsOf(day).map(([verdict, amount]) => (
            <span key={verdict} className={styles.tip}>
              <VerdictMark verdict={verdict} />
              {VERDICTS[verdict].label} {amount}
            </span>
          ))}
          {countsOf(day).length === 0 && <span className={styles.tip}>No runs</span>}
        </>
      )}
    />
  );
}

function Bar({ day, most }: { day: DayOfRuns; most: number }) {
  const counts = countsOf(day);
  // With `most` at 4, a day of 3 passes and 1 failure gets 78 and 26, together the full 104.
  const heights = counts.map(([, amount]) => (amount / most) * HEIGHT);
  const total = heights.reduce((sum, height) => sum + height, 0);
  // In SVG y grows downwards, so the stack starts at the bottom edge and climbs: in that example
  // the passes lie at y 26 and the failure at y 0.
  let top = total;
  return (
    <svg aria-hidden width="100%" height={Math.max(2, total)} className={styles.bar}>
      {counts.length === 0 && <rect width="100%" height={2} className={styles.none} />}
      {counts.map(([verdict], place) => {
        // Goes first, because y is the upper edge of a rect.
        top -= heights[place]!;
        return (
          <rect
            key={verdict}
            y={top}
            width="100%"
            height={heights[place]}
            className={VERDICT_TONE}
            data-verdict={verdict}
          />
        );
      })}
    </svg>
  );
}

/** From the ground up, without those that did not happen. */
const countsOf = (day: DayOfRuns) =>
  DAY_VERDICTS.map(verdict => [verdict, day[verdict]] as const).filter(([, amount]) => amount > 0);

/**
 * A day without runs joins to an empty string, which || replaces.
 */
const inWords = (day: DayOfRuns): string =>
  countsOf(day)
    .map(([verdict, amount]) => `${amount} ${VERDICTS[verdict].label.toLowerCase()}`)
    .join(', ') || 'no runs';
