/*
 * Draws the newest runs of a plan as a row of bars, each with its verdict mark. The strip cuts the
 * list first, then finds the largest step total among the runs it kept, and hands that one scale
 * to every bar so their heights can be compared. Screen readers and the tip get the same wording
 * of the step counts.
 */
import { STEP_STATUSES, type TestPlanV2Run } from '@zorvanta/shared-types';
import { Link } from 'react-router';
import { ChartRow } from '../../kit/ChartRow.tsx';
import { TIME } from '../../kit/times.ts';
import styles from './RunStrip.module.css';
import { type RunPoint, totalOf } from './runHistory.ts';
import { VerdictMark } from './VerdictMark.tsx';

/** So many can still be told apart in a narrow window. */
const MOST = 40;
const HEIGHT = 56;

interface RunStripProps {
  /** Oldest first. The newest ones are shown. */
  points: readonly RunPoint[];
  ariaLabel: string;
  /** Where a click on a run leads. */
  pathOf?: (run: TestPlanV2Run) => string | undefined;
}

/** The runs of a plan side by side: how each ended, and how many of its steps passed. */
export function RunStrip({ points, ariaLabel, pathOf }: RunStripProps) {
  // Of 55 runs the first 15 drop out; a shorter list stays whole. Cutting before measuring keeps a
  // big run that is out of sight from flattening the bars in view.
  const shown = points.slice(-MOST);
  // The 1 keeps the division in the bars sound when there are no runs or none has step data.
  const tallest = Math.max(1, ...shown.map(({ steps }) => (steps ? totalOf(steps) : 0)));
  return (
    <div className={styles.strip}>
      <ChartRow
        items={shown}
        keyOf={({ run }) => run.id}
        ariaLabel={ariaLabel}
        className={styles.runs}
        renderItem={(point, tabIndex) => {
          const path = pathOf?.(point.run);
          const words = `${TIME.format(point.run.createdAt)} — ${point.ending}; ${stepWords(point)}`;
          const look = <Bar point={point} tallest={tallest} />;
          return path ? (
            <Link to={path} tabIndex={tabIndex} aria-label={words} className={styles.run}>
              {look}
            </Link>
          ) : (
            <span role="img" aria-label={words} className={styles.run}>
              {look}
            </span>
          );
        }}
        renderTip={point => (
          <>
            {TIME.format(point.run.createdAt)}
            <span className={styles.verdict}>
              <VerdictMark verdict={point.verdict} />
              {point.ending}
            </span>
            {stepWords(point)}
          </>
        )}
      />
    </div>
  );
}

function Bar({ point: { verdict, steps }, tallest }: { point: RunPoint; tallest: number }) {
  const total = steps ? totalOf(steps) : 0;
  // SVG counts y downwards, so stacking starts at the bottom edge and each status lifts `top` by
  // its own height before it is drawn.
  let top = HEIGHT;
  return (
    <>
      <svg aria-hidden width="100%" height={HEIGHT} className={styles.bar}>
        {steps && total > 0 ? (
          STEP_STATUSES.map(status => {
            // With `tallest` 8, a run of 6 passed and 2 failed gets pieces of 42 and 14, which
            // fill all 56.
            const height = (steps[status] / tallest) * HEIGHT;
            top -= height;
            return (
              height > 0 && <rect key={status} y={top} width="100%" height={height} data-status={status} />
            );
          })
        ) : (
          <rect y={HEIGHT - 3} width="100%" height={3} data-status="none" />
        )}
      </svg>
      <VerdictMark verdict={verdict} />
    </>
  );
}

function stepWords({ run, steps }: RunPoint): string {
  // The same condition under which the bar shrinks to its 3 pixel stub, so picture and words
  // agree.
  if (!steps || totalOf(steps) === 0) {
    return run.terminationReason === 'blocked_by_issue'
      ? 'blocked by a reported issue — no step data'
      : 'no step data';
  }
  const { passed, failed, warning, skipped } = steps;
  // These two are told even at zero, as in "3 passed / 0 failed / 1 warning".
  const parts = [`${passed} passed`, `${failed} failed`];
  if (warning > 0) parts.push(`${warning} warning`);
  if (skipped > 0) parts.push(`${skipped} skipped`);
  return parts.join(' / ');
}
