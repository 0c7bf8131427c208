/*
 * Shows the batch run of one project as a strip: progress and a Stop button while it runs, then a
 * sentence with the result until the user dismisses it. The batch comes from a shared atom, so
 * whatever changes that atom changes the strip, and dismissing it sets the atom to null. The
 * visible result and the one for screen readers come from the same function, so they cannot
 * differ.
 */
import {
  type ActiveBatchRun,
  appStore,
  batchMemoryAtom,
  batchRunAtom,
  getWebClient,
  isBatchEntryDone,
  modelWaitAtom,
  stopBatch,
  verdictOfEntry,
} from '@zorvanta/platform';
import { countVerdicts } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { Link } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { routePaths } from '../../routePaths.ts';
import styles from './BatchBar.module.css';

/** How far the project's batch is, or how it went. It lies above the page, so that the list stays where it is. */
export function BatchBar({ projectId }: { projectId: string }) {
  const batch = useAtomValue(batchRunAtom);
  // Without a batch the left side is undefined and matches no project. A batch of another project
  // stays hidden here, and so does one that was cancelled as a whole.
  const isShown = batch?.projectId === projectId && batch.status !== 'cancelled';
  const isRunning = batch?.status === 'running';
  return (
    <div className={styles.place}>
      {/* Screen readers only hear what changes in an element that was there before. */}
      <span role="status" className="visually-hidden">
        {isShown && !isRunning && resultOf(batch)}
      </span>
      {isShown && (isRunning ? <Running batch={batch} /> : <Ended batch={batch} />)}
    </div>
  );
}

function Running({ batch }: { batch: ActiveBatchRun }) {
  const { entries } = batch;
  const memory = Object.entries(useAtomValue(batchMemoryAtom));
  const wait = useAtomValue(modelWaitAtom);
  const [isStopping, setIsStopping] = useState(false);
  return (
    <div className={styles.bar}>
      <Spinner size={16} />
      <p className={styles.words}>
        {wait ?? 'Running process'}{' '}
        <span className={styles.count}>
          {entries.filter(isBatchEntryDone).length}/{entries.length} done
        </span>
      </p>
      <Button
        size="sm"
        loading={isStopping}
        data-testid="batch-stop-btn"
        onClick={() => {
          // Nothing sets this back. Once the status is no longer 'running', this component gives
          // way to the result and its state goes with it.
          setIsStopping(true);
          void stopBatch();
        }}
      >
        {isStopping ? 'Stopping' : 'Stop'}
      </Button>
      <ViewBatch batch={batch} testId="batch-view-running" />
      {memory.length > 0 && (
        <details className={styles.memory}>
          <summary>Shared memory ({memory.length})</summary>
          <dl>
            {memory.map(([key, value]) => (
              <div key={key}>
                <dt>{key}:</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
        </details>
      )}
    </div>
  );
}

/**
 * The paragraph is hidden from screen readers because the status element in the bar already speaks
 * the same sentence.
 */
const Ended = ({ batch }: { batch: ActiveBatchRun }) => (
  <div className={styles.bar}>
    <p aria-hidden className={styles.words}>
      {resultOf(batch)}
    </p>
    <ViewBatch batch={batch} testId="batch-view-completed" />
    <Button size="sm" onClick={() => appStore.set(batchRunAtom, null)}>
      Dismiss
    </Button>
  </div>
);

/** Only a web service keeps a record of a batch. */
const ViewBatch = ({ batch: { projectId, batchRunId }, testId }: { batch: ActiveBatchRun; testId: string }) =>
  getWebClient() && (
    <Link to={routePaths.batchRun(projectId, batchRunId)} data-testid={testId}>
      View batch
    </Link>
  );

/** Nobody may take a batch that broke off for a whole one. */
function resultOf({ entries }: ActiveBatchRun): string {
  // A cancelled entry that has a run id had already begun, so it counts as tried. Of 5 entries
  // with 2 cancelled before they got a run, 3 are tried and the text ends in "2 did not run".
  const tried = entries.filter(({ status, runId }) => status !== 'cancelled' || runId);
  const left = entries.length - tried.length;
  const counts = countVerdicts(tried.map(verdictOfEntry));
  return left === 0 ? `Batch complete: ${counts}` : `Batch ended: ${counts}, ${left} did not run`;
}
