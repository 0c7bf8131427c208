import {
  type ActiveBatchRun,
  appStore,
  batchMemoryAtom,
  batchRunAtom,
  isBatchEntryDone,
  stopBatch,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { type PlanStanding, usePlanStandings } from '../../parts/run/planStandings.ts';
import styles from './BatchBar.module.css';

/** How far the project's batch is, or how it went. It lies above the page, so that the list stays where it is. */
export function BatchBar({ projectId }: { projectId: string }) {
  const batch = useAtomValue(batchRunAtom);
  const isShown = batch?.projectId === projectId && batch.status !== 'cancelled';
  const isRunning = batch?.status === 'running';
  const standings = usePlanStandings();
  return (
    <div className={styles.place}>
      {/* Screen readers only hear what changes in an element that was there before. */}
      <span role="status" className="visually-hidden">
        {isShown && !isRunning && resultOf(batch, standings)}
      </span>
      {isShown && (isRunning ? <Running batch={batch} /> : <Ended result={resultOf(batch, standings)} />)}
    </div>
  );
}

function Running({ batch: { entries } }: { batch: ActiveBatchRun }) {
  const memory = Object.entries(useAtomValue(batchMemoryAtom));
  const [isStopping, setIsStopping] = useState(false);
  return (
    <div className={styles.bar}>
      <Spinner size={16} />
      <p className={styles.words}>
        Running process{' '}
        <span className={styles.count}>
          {entries.filter(isBatchEntryDone).length}/{entries.length} done
        </span>
      </p>
      <Button
        size="sm"
        loading={isStopping}
        data-testid="batch-stop-btn"
        onClick={() => {
          setIsStopping(true);
          void stopBatch();
        }}
      >
        {isStopping ? 'Stopping' : 'Stop'}
      </Button>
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

const Ended = ({ result }: { result: string }) => (
  <div className={styles.bar}>
    <p aria-hidden className={styles.words}>
      {result}
    </p>
    <Button size="sm" onClick={() => appStore.set(batchRunAtom, null)}>
      Dismiss
    </Button>
  </div>
);

function resultOf({ entries }: ActiveBatchRun, standings: ReadonlyMap<string, PlanStanding>): string {
  const marks = entries.map(({ testPlanId, status }) => standings.get(testPlanId)?.mark ?? status);
  const count = (wanted: string) => marks.filter(mark => mark === wanted).length;
  const [passed, failed] = [count('passed'), count('failed')];
  const others = entries.length - passed - failed;
  return `Batch complete: ${passed} passed, ${failed} failed${others > 0 ? `, ${others} other` : ''}`;
}
