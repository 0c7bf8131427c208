/*
 * Lists the failures of one step result as pairs of expected and actual text. `stepFailureLines`
 * supplies the pairs, and each is compared word by word so that the differing words can be marked.
 * An outdated result keeps its lines but gets an introduction and its own `data-state`.
 */
import { displayedStepStatus, type TestPlanV2StepResult } from '@zorvanta/shared-types';
import styles from './StepFailures.module.css';
import { type StepFailureLine, stepFailureLines } from './stepGrades.ts';
import { type DiffToken, shouldHighlightWordDiff, wordDiff } from './wordDiff.ts';

interface StepFailuresProps {
  result: TestPlanV2StepResult;
  /** The step says something else by now. */
  isOutdated?: boolean;
}

/** What a step should have shown, and what it did. */
export function StepFailures({ result, isOutdated }: StepFailuresProps) {
  return (
    <div className={styles.failures} data-state={isOutdated ? 'outdated' : displayedStepStatus(result)}>
      {isOutdated && <p>Failed before this step was changed:</p>}
      {stepFailureLines(result).map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change.
        <Failure key={index} {...line} />
      ))}
    </div>
  );
}

function Failure({ expected, actual }: StepFailureLine) {
  // A diff needs both sides. With only one of them, or an empty string for the other, the one
  // there is stands as plain text.
  const diff = expected && actual ? wordDiff(expected, actual) : undefined;
  const isMarked = diff && shouldHighlightWordDiff(expected!, actual!, diff);
  return (
    <div>
      {expected && (
        <p className={actual ? styles.expected : undefined}>
          Expected: {isMarked ? <Tokens tokens={diff.expected} /> : expected}
        </p>
      )}
      {actual && (
        <p>
          {expected && 'Actual: '}
          {isMarked ? <Tokens tokens={diff.actual} /> : actual}
        </p>
      )}
    </div>
  );
}

/**
 * Tokens are joined by a space before each but the first: "Total" and "5" read "Total 5".
 */
const Tokens = ({ tokens }: { tokens: readonly DiffToken[] }) =>
  tokens.map(({ text, changed }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: they never change.
    <span key={index}>
      {index > 0 && ' '}
      {changed ? <mark>{text}</mark> : <span className={styles.same}>{text}</span>}
    </span>
  ));
