/*
 * Shows one batch: a summary of its verdicts, filters by label and a row for each run. Rows and
 * label options are derived from the data on every render, and only the id of the chosen label is
 * state, so a refresh needs no syncing. The filter narrows the list alone; the summary goes on
 * counting all rows. Summary and rows both pass isRunLost along when they judge a run, so that a
 * lost one is treated alike in both places.
 */
import { deletedPlanTitlesAtom, isRunLost } from '@zorvanta/platform';
import { displayedStepStatus, type RunVerdict, runVerdict } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { type CSSProperties, useEffect, useState } from 'react';
import { ListRow, RowList } from '../../kit/ListRow.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { StatusPill } from '../../kit/StatusPill.tsx';
import { TIME } from '../../kit/times.ts';
import { StepFailures } from '../../parts/plan/StepFailures.tsx';
import { RefreshFailure } from '../../parts/run/RefreshFailure.tsx';
import { RunMark } from '../../parts/run/RunMark.tsx';
import { useRunOutcome } from '../../parts/run/RunStatusBanner.tsx';
import { formatDuration } from '../../parts/run/runTimes.ts';
import { routePaths } from '../../routePaths.ts';
import {
  BATCH_STATUS,
  type BatchRow,
  type BatchRun,
  batchDuration,
  batchRows,
  type LabelOption,
  labelOptions,
  plansLeftOut,
} from './batchModel.ts';
import styles from './runs.module.css';

interface BatchRunViewProps {
  projectId: string;
  data: BatchRun;
  /** Why it could not be refreshed. */
  failure?: string;
  /**
   * Of use only together with a failure, as the retry is offered nowhere else in this view.
   */
  onRetry?: () => void;
  onBack?: () => void;
}

/** Plans that were run together. */
export function BatchRunView({ projectId, data, failure, onRetry, onBack }: BatchRunViewProps) {
  const { batch, labels, hasAllPlans, hiddenRunCount } = data;
  const rows = batchRows(data);
  const options = labelOptions(rows, labels);
  // Holds the id and not the option, because the options are built anew on each render and an old
  // object would match none of them.
  const [labelId, setLabelId] = useState<string>();
  // A label that no plan has any more filters nothing.
  const chosen = options.find(({ id }) => id === labelId);
  // Each option carries its own rows, so choosing a label needs no further filtering. With 3 of 8
  // rows under the chosen label, the count beside the buttons reads 3/8.
  const shown = chosen?.rows ?? rows;
  return (
    <PageColumn>
      <PageHeader title="Batch run" divider={false} onBack={onBack} />
      {failure && <RefreshFailure failure={failure} hasData onRetry={onRetry} />}
      <Summary data={data} rows={rows} />
      {hiddenRunCount > 0 && (
        <p
          className={styles.note}
          title="These runs belong to test plans that are not shared with your team"
          data-testid="batch-hidden-runs"
        >
          {hiddenRunCount} hidden run{hiddenRunCount !== 1 && 's'}
        </p>
      )}
      {options.length > 0 && (
        <fieldset
          aria-label="Filter runs by label"
          className={styles.labels}
          data-testid="batch-label-filters"
        >
          {options.map(option => (
            <LabelButton
              key={option.id}
              option={option}
              isChosen={option === chosen}
              onClick={() => setLabelId(option === chosen ? undefined : option.id)}
            />
          ))}
          {chosen && (
            <span role="status" data-testid="batch-label-filter-count">
              {shown.length}/{rows.length}
            </span>
          )}
        </fieldset>
      )}
      {rows.length === 0 && (
        <p className={styles.note}>
          {batch.status === 'running' ? 'No runs have started yet.' : 'This batch recorded no runs.'}
        </p>
      )}
      <RowList ariaLabel="Runs of the batch">
        {shown.map(row => (
          <RunOfBatch
            key={row.run.id}
            row={row}
            projectId={projectId}
            isPlanGone={hasAllPlans && !row.plan}
          />
        ))}
      </RowList>
    </PageColumn>
  );
}

function Summary({ data, rows }: { data: BatchRun; rows: readonly BatchRow[] }) {
  const { batch } = data;
  // A newer web service may know of others.
  const { label, tone } = BATCH_STATUS[batch.status] ?? BATCH_STATUS.cancelled;
  const isRunning = batch.status === 'running';
  // Moves on each second while the batch runs, which renders the elapsed time again without any
  // new data.
  const now = useClock(isRunning);
  // Judged once for all rows, then counted by verdict. A row that is none of the three counted
  // below still adds to the total, so the counts need not sum up to it.
  const verdicts = rows.map(({ run }) => runVerdict(run, isRunLost(run)));
  const count = (wanted: RunVerdict) => verdicts.filter(verdict => verdict === wanted).length;
  // Runs with warnings are not among the passed ones. The pill keeps a pass tone only if every row
  // passed: at 4/5 it turns neutral, though its label stays the same. With no rows, 0 is not less
  // than 0 and the tone is kept.
  const [passedCount, warnedCount, failedCount] = [count('pass'), count('warned'), count('fail')];
  const leftCount = plansLeftOut(data);
  return (
    <p className={styles.summary}>
      <StatusPill label={label} tone={tone === 'pass' && passedCount < rows.length ? 'neutral' : tone} />
      <strong>
        {passedCount}/{rows.length} passed
      </strong>
      {warnedCount > 0 && <strong>{warnedCount} passed with warnings</strong>}
      {failedCount > 0 && <strong className={styles.broke}>{failedCount} failed</strong>}
      {leftCount > 0 && <strong className={styles.broke}>{leftCount} did not run</strong>}
      <span>{batch.mode === 'parallel' ? 'Parallel' : 'Sequential'}</span>
      <span title="Batch started">{TIME.format(batch.createdAt)}</span>
      <span title={isRunning ? 'Elapsed' : 'Duration'}>{formatDuration(batchDuration(batch, now))}</span>
    </p>
  );
}

/**
 * Gives the time of mounting at first, then a new reading each second while ticking. Once ticking
 * ends, the last reading stays and causes no more renders.
 */
function useClock(isTicking: boolean): number {
  // The function itself is passed, not its result, so React calls it for the first render only.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isTicking) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isTicking]);
  return now;
}

interface LabelButtonProps {
  option: LabelOption;
  isChosen: boolean;
  onClick: () => void;
}

/**
 * The number on the button counts all rows with this label, whichever filter is on. The colour
 * goes to the stylesheet as a custom property, which CSSProperties does not know, hence the cast.
 * Without a colour the property is left unset.
 */
const LabelButton = ({ option: { id, name, color, rows }, isChosen, onClick }: LabelButtonProps) => (
  <button
    type="button"
    aria-pressed={isChosen}
    title={isChosen ? 'Remove this filter' : 'Show only runs with this label'}
    className={styles.label}
    style={color ? ({ '--label': color } as CSSProperties) : undefined}
    data-testid={`batch-label-filter-${id}`}
    onClick={onClick}
  >
    {name} {rows.length}
  </button>
);

interface RunOfBatchProps {
  row: BatchRow;
  projectId: string;
  /**
   * True only if the service sent the plans itself and this one was not among them. With the
   * project's own list as the source, a missing plan is not enough to call it deleted.
   */
  isPlanGone: boolean;
}

function RunOfBatch({ row: { run, plan, retriedCount }, projectId, isPlanGone }: RunOfBatchProps) {
  const { id, testPlanId, batchSeq, stepResults = [] } = run;
  const { mark, title, text } = useRunOutcome(run, isRunLost(run));
  // Looked up by project, then by plan. A project without an entry gives undefined here and does
  // not throw.
  const deletedTitle = useAtomValue(deletedPlanTitlesAtom)[projectId]?.[testPlanId];
  // Only the first failed step is shown in the row, even if several failed.
  const failed = stepResults.find(result => displayedStepStatus(result) === 'failed');
  // Counts from zero, so 0 becomes "#1 ". The check is against undefined because the first run
  // would otherwise lose its number.
  const place = batchSeq === undefined ? '' : `#${batchSeq + 1} `;
  const attempts = `${retriedCount} earlier attempt${retriedCount === 1 ? '' : 's'}`;
  // The name falls back from the plan's title to the remembered title of a deleted plan, then to
  // the id of the run. With batchSeq 2, no plan and the remembered title "Login", the row reads
  // "#3 Login (test plan deleted)". If neither title is known, the suffix depends on isPlanGone
  // alone.
  return (
    <ListRow
      testId={`batch-run-row-${id}`}
      mark={<RunMark mark={mark} />}
      title={`${place}${plan?.title ?? deletedTitle ?? id}${isPlanGone || (!plan && deletedTitle) ? ' (test plan deleted)' : ''}`}
      to={routePaths.testPlanRunDetail(projectId, testPlanId, id)}
      state={{ testPlanTitle: plan?.title ?? deletedTitle }}
      facts={[
        title,
        text,
        retriedCount > 0 && (
          <span
            key="retried"
            title={`${attempts} was superseded by an automatic retry`}
            data-testid={`batch-run-retried-${id}`}
          >
            retried
          </span>
        ),
      ]}
    >
      {failed && <StepFailures result={failed} />}
    </ListRow>
  );
}
