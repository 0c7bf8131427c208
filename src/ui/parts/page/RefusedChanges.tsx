import {
  appStore,
  giveUp,
  hostFailureText,
  refusedChangesAtom,
  sendAgain,
  showToast,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { renderStepsText } from '../plan/stepsText.ts';
import styles from './RefusedChanges.module.css';

interface RefusedChangesProps {
  /** Without any: of all records. */
  recordId?: string;
  /** With the labels and notes of the project, which have no page of their own. */
  projectId?: string;
}

/** The user's changes that the web service did not take, at the record that they are about. */
export function RefusedChanges({ recordId, projectId }: RefusedChangesProps) {
  const changes = useAtomValue(refusedChangesAtom).filter(
    change =>
      (!recordId || change.recordId === recordId) &&
      (!projectId || (change.projectId === projectId && !change.hasPage)),
  );
  return changes.map(change => (
    <Notice
      key={change.id}
      tone="warning"
      actions={
        <>
          <Button size="sm" variant="ghost" onClick={() => act(giveUp(change))}>
            Give up
          </Button>
          <Button size="sm" onClick={() => act(sendAgain(change))}>
            Send again
          </Button>
        </>
      }
    >
      {change.text}
      {change.steps && (
        <details>
          <summary>Your steps</summary>
          <pre className={styles.steps}>{renderStepsText(change.steps)}</pre>
        </details>
      )}
    </Notice>
  ));
}

function act(work: Promise<void>): void {
  work.catch((error: unknown) => showToast(appStore, hostFailureText(error), { kind: 'error' }));
}
