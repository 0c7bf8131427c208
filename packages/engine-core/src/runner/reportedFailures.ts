// A run that ends early, over a question, a limit or a plan that is out of date, has a verdict all the same if its agent has
// reported that the app is broken.
import type { ChatMessage, TestPlanV2Run } from '@zorvanta/shared-types';
import { reportedIssueCapsPassedRun } from '../grading/notes/reportedIssues.ts';
import { inSentences } from '../reading/words.ts';
import type { PlanRun } from './planRun.ts';
import { unjudgedSteps } from './unjudgedSteps.ts';

interface Ended extends Pick<TestPlanV2Run, 'summary' | 'stepResults'> {
  message?: Pick<ChatMessage, 'text' | 'actionName' | 'actionArgs'>;
}

export function withReportedFailures<Outcome extends Ended>(
  run: PlanRun,
  outcome: Outcome,
): Outcome | (Outcome & { status: 'failed'; terminationReason: 'blocked_by_issue' }) {
  // A slow site says nothing against the app, and what a complete run passes with, such as a crooked picture, fails no other.
  const failures = run.reportedIssues.filter(
    ({ category = '', severity }) =>
      category !== 'environment' && reportedIssueCapsPassedRun(severity, category),
  );
  if (failures.length === 0) return outcome;
  const { message, summary, stepResults: rows = unjudgedSteps(run, 'blocked_by_issue') } = outcome;
  const stepResults = rows.map(row => {
    const own = failures.filter(({ stepIndex = 1 }) => stepIndex === row.stepIndex);
    if (own.length === 0) return row;
    const { stepIndex, step } = row;
    return { stepIndex, step, status: 'failed' as const, note: inSentences(own.map(({ title }) => title)) };
  });
  const status = 'failed';
  return {
    ...outcome,
    status,
    terminationReason: 'blocked_by_issue',
    stepResults,
    summary: inSentences([...failures.map(({ title }) => title), summary]),
    ...(message?.actionName === 'run_complete' && {
      message: { ...message, actionArgs: { ...message.actionArgs, status, stepResults } },
    }),
  };
}
