import type { StepStatus } from '@zorvanta/shared-types';
import { Ban, Circle, CircleAlert, CircleCheck, Dot, TriangleAlert } from 'lucide-react';
import { Spinner } from '../../kit/Spinner.tsx';
import styles from './PlanSteps.module.css';

/** "done": a run has left the step behind and said nothing of it. */
export type StepState = StepStatus | 'running' | 'done';

const MARKS = {
  passed: { Icon: CircleCheck, label: 'Passed' },
  failed: { Icon: CircleAlert, label: 'Failed' },
  warning: { Icon: TriangleAlert, label: 'Warning' },
  skipped: { Icon: Ban, label: 'Skipped' },
  done: { Icon: Dot, label: 'Done, not judged' },
};

/** "none": no run has come to the step. Absent where the plan shows no marks at all. */
export type ShownMark = StepState | 'none' | undefined;

export function StepMark({ state }: { state: ShownMark }) {
  if (!state) return null;
  if (state === 'none') {
    return (
      <span className={styles.mark} data-state={state}>
        <Circle size={16} />
      </span>
    );
  }
  const { Icon, label } = state === 'running' ? { Icon: undefined, label: 'Running' } : MARKS[state];
  return (
    <span role="img" aria-label={label} title={label} className={styles.mark} data-state={state}>
      {Icon ? <Icon size={16} /> : <Spinner size={14} />}
    </span>
  );
}
