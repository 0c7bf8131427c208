/*
 * Tells in a transcript how a run ended, under a heading with its mark. The message's loose
 * strings are first shaped into a run, and `describeRun` turns that into mark, title and verdict.
 * Where the verdict is a count, that is shown with a pointer to the Steps panel; otherwise the
 * agent's own text is rendered as Markdown.
 */
import type { RunTerminationReason, TestPlanRunStatus, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { classNames } from '../../kit/classNames.ts';
import { Markdown } from '../../kit/Markdown.tsx';
import { spaceNumberedItems } from '../transcript/messageText.ts';
import colors from './markColors.module.css';
import styles from './RunCompleteSummary.module.css';
import { RunMark } from './RunMark.tsx';
import { describeRun } from './runOutcome.ts';

interface RunCompleteSummaryProps {
  /** As the message says it; older ones say nothing. */
  status?: string;
  terminationReason?: string;
  text?: string;
  stepResults?: readonly TestPlanV2StepResult[];
  onOpenLink?: (url: string) => void;
}

/** How a run ended, where it is told in its transcript. */
export function RunCompleteSummary(props: RunCompleteSummaryProps) {
  const { status, terminationReason, text = '', stepResults = [], onOpenLink } = props;
  // `||` also catches empty strings: an empty status counts as `failed`, and an empty reason as
  // none. The results are copied because the prop is read-only.
  const run = {
    status: (status || 'failed') as TestPlanRunStatus,
    terminationReason: (terminationReason || undefined) as RunTerminationReason | undefined,
    stepResults: [...stepResults],
  };
  const { mark, title, text: verdict, isCount } = describeRun(run);
  // Without a count and without text there would be a heading and nothing below it.
  if (!isCount && !text.trim()) return null;
  return (
    <div className={styles.result}>
      <h3
        className={classNames(styles.title, colors.marked)}
        data-mark={mark}
        data-testid="run-complete-title"
      >
        <RunMark mark={mark} />
        {title}
      </h3>
      {isCount ? (
        <>
          <p data-testid="run-complete-verdict">{verdict}</p>
          <p className={styles.hint}>Each step's result is marked in the Steps panel.</p>
        </>
      ) : (
        <Markdown text={spaceNumberedItems(text)} onOpenLink={onOpenLink} />
      )}
    </div>
  );
}
