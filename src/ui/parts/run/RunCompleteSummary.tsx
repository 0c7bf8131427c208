import type { TestPlanV2StepResult } from '@zorvanta/shared-types';
import { classNames } from '../../kit/classNames.ts';
import { Markdown } from '../../kit/Markdown.tsx';
import { formatStepResultSummary } from '../plan/stepResults.ts';
import { spaceNumberedItems } from '../transcript/messageText.ts';
import colors from './markColors.module.css';
import styles from './RunCompleteSummary.module.css';
import { RunMark } from './RunMark.tsx';
import { type RunMark as Mark, notGradedTitle } from './runOutcome.ts';

interface RunCompleteSummaryProps {
  /** As the message says it; older ones say nothing. */
  status?: string;
  text?: string;
  stepResults?: readonly TestPlanV2StepResult[];
  onOpenLink?: (url: string) => void;
}

/** How a run ended, where it is told in its transcript. */
export function RunCompleteSummary({ status, text = '', stepResults, onOpenLink }: RunCompleteSummaryProps) {
  const graded = status === 'passed' || status === 'failed' ? status : undefined;
  const verdict = graded && formatStepResultSummary(graded, stepResults);
  if (!verdict && !text.trim()) return null;
  const mark: Mark = graded ?? (status ? 'warning' : 'failed');
  return (
    <div className={styles.result}>
      <h3
        className={classNames(styles.title, colors.marked)}
        data-mark={mark}
        data-testid="run-complete-title"
      >
        <RunMark mark={mark} />
        {status && !graded ? notGradedTitle(status) : `Test ${mark}`}
      </h3>
      {verdict ? (
        <>
          <p data-testid="run-complete-verdict">{verdict}.</p>
          <p className={styles.hint}>Each step's result is marked in the Steps panel.</p>
        </>
      ) : (
        <Markdown text={spaceNumberedItems(text)} onOpenLink={onOpenLink} />
      )}
    </div>
  );
}
