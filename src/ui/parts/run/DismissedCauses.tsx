import { canRunPlans, dismissedIssuesAtom } from '@zorvanta/platform';
import type { DismissedCause, PlanStep, TestPlanV2Run } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { hasPlanChangedSince } from '../plan/stepResults.ts';
import styles from './DismissedCauses.module.css';

interface DismissedCausesProps {
  run: Pick<TestPlanV2Run, 'projectId' | 'dismissedCauses' | 'stepResults'>;
  /** Of the plan as it is now. */
  planSteps: readonly PlanStep[];
  /** Takes what the plan's agent is to do. */
  onAsk: (text: string) => unknown;
}

/** A plan that expects the opposite of what the user has called right goes on failing until it is changed. */
export function DismissedCauses({ run, planSteps, onAsk }: DismissedCausesProps) {
  const { projectId, dismissedCauses: causes = [], stepResults } = run;
  const dismissed = useAtomValue(dismissedIssuesAtom)[projectId];
  // The user may have taken it back since.
  const isDismissed = ({ issueId }: DismissedCause) => dismissed?.some(({ id }) => id === issueId);
  if (causes.length === 0 || !causes.every(isDismissed) || hasPlanChangedSince(planSteps, stepResults, true))
    return null;
  const titles = quoted(causes.map(({ title }) => title));
  const checks = quoted(causes.map(({ expected }) => expected));
  const order = `The app is right: ${titles}. Change this plan, which still expects ${checks}.`;
  return (
    <Notice
      role="note"
      className={styles.causes}
      title="You have dismissed what fails here"
      actions={
        canRunPlans() && (
          <Button size="sm" onClick={() => onAsk(order)}>
            Change the plan
          </Button>
        )
      }
    >
      <p>
        {titles} is meant to be so, and the plan still expects {checks}.
      </p>
    </Notice>
  );
}

const quoted = (texts: readonly string[]): string => [...new Set(texts)].map(text => `“${text}”`).join(', ');
