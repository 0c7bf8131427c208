/*
 * Lists the criteria of a step, each with a mark, its check and, where needed, its expected value.
 * The state of each criterion comes from the grading helper, which is also given the step's result
 * if there is one. That state picks the mark and decides whether "warning only" is added.
 */
import type { PlanCriterion, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { TriangleAlert } from 'lucide-react';
import styles from './CriteriaList.module.css';
import { criterionAdvisoryState, expectedValueInCheck, withoutWarningNote } from './stepGrades.ts';

interface CriteriaListProps {
  criteria: readonly PlanCriterion[];
  /**
   * Optional: the list can be drawn without a result.
   */
  result?: TestPlanV2StepResult;
}

/** What has to be true at a step, with the marks that the text of the plan has too. */
export function CriteriaList({ criteria, result }: CriteriaListProps) {
  return (
    <ul className={styles.criteria}>
      {criteria.map((criterion, place) => {
        // A missing expected value becomes an empty string, so it can be trimmed below. The arrow
        // appears only for a value that is not blank and that the check does not already contain.
        const { check, expectedValue = '' } = criterion;
        // One value settles all marks: a triangle for 'advisory-failed', a dot for 'strict' and a
        // circle for anything else.
        const state = criterionAdvisoryState(criterion, place, criteria.length, result);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a check is its place.
          <li key={place} data-state={state}>
            <span className={styles.mark} aria-hidden>
              {state === 'advisory-failed' ? <TriangleAlert size={14} /> : state === 'strict' ? '•' : '○'}
            </span>
            <span>
              {withoutWarningNote(check)}
              {expectedValue.trim() && !expectedValueInCheck(check, expectedValue) && (
                <>
                  {' → '}
                  <code>{expectedValue}</code>
                </>
              )}
              {state !== 'strict' && (
                <em title="Warning only — a failure here does not fail the test"> warning only</em>
              )}
            </span>
          </li>
        );
      })}
    </ul>
  );
}
