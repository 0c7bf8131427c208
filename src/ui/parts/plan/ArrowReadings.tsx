import type { PlanStep } from '@zorvanta/shared-types';
import { useDeferredValue, useMemo } from 'react';
import { matchEditedSteps } from './editedSteps.ts';
import { readArrows } from './exactValues.ts';
import styles from './StepsEditor.module.css';

interface ArrowReadingsProps {
  /** As it stands in the editor. */
  text: string;
  /** Of the plan. */
  steps: readonly PlanStep[];
}

/** An arrow may be meant in more than one way, and what a run compares hangs on it. */
export function ArrowReadings({ text, steps }: ArrowReadingsProps) {
  // Typing goes first.
  const written = useDeferredValue(text);
  const readings = useMemo(() => readArrows(matchEditedSteps(written, steps), steps), [written, steps]);
  if (readings.length === 0) return null;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to scroll a long list.
    <ul aria-label="How arrows are read" className={styles.readings} tabIndex={0}>
      {readings.map(({ step, words, value, isOfAction }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two may be alike.
        <li key={place}>
          Step {step}: {words} —{' '}
          {value ? (
            <>
              must be exactly <code>{value}</code>
            </>
          ) : (
            `no exact value${isOfAction ? ': only a step that begins with “Verify” compares one' : ''}`
          )}
        </li>
      ))}
    </ul>
  );
}
