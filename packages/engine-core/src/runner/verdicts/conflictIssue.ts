// A run that its agent has praised, and that fails over a text which never came, is shown as an issue, too.
import { type IssueRecord, newId } from '@zorvanta/shared-types';
import { unlessAborted, within } from '../../ground/abort.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { pageOf } from '../evidence/outlines.ts';
import { STORE_PATIENCE_MS } from '../runRecord.ts';
import type { Report, Stage, StepReport } from './report.ts';

/** Comes last: until then the report may go back to the agent, which may mend it. */
export const fileConflictIssue: Stage = async report => {
  // A step counts only when both signs meet: a text is missing from it, and reviewPasses has
  // refused at least one of its grades. Either sign alone files nothing.
  const failed = report.steps.filter(
    ({ facts, grades }) =>
      facts.missingTexts.length > 0 && grades.some(({ refusal }) => refusal?.by === 'reviewPasses'),
  );
  if (failed.length === 0) return;
  // Set before the store is tried, so the run stays blocked even if the issue cannot be saved in
  // time.
  report.isBlockedByIssue = true;
  const { runtime, signal, messageHost, record } = report.run;
  const issue = issueOf(report, failed);
  const { id: issueId, title, description, severity, category, confidence, reproSteps } = issue;
  const shown = { issueId, title, description, severity, category, confidence, reproSteps, runId: record.id };
  // The order matters: the message goes out only once the upsert has succeeded, so the chat never
  // shows an issue whose id the store has refused.
  const file = async () => {
    await runtime.baseDeps.issuesRepo.upsert(issue);
    await postModelMessage(messageHost, { text: '', actionName: 'report_issue', actionArgs: shown });
  };
  await within(STORE_PATIENCE_MS, unlessAborted(signal, file));
};

/**
 * Needs at least one step, which the early return above ensures. The page and the related step
 * index come from the first one, while the description and the reproduction steps cover them all.
 */
function issueOf({ run }: Report, steps: readonly StepReport[]): IssueRecord {
  const { plan, record, session } = run;
  const { facts: first } = steps[0]!;
  const now = Date.now();
  const isOne = steps.length === 1;
  return {
    id: newId('issue'),
    projectId: plan.projectId,
    status: 'pending',
    title: `Verification step${isOne ? '' : 's'} not satisfied${isOne ? '' : ` (${steps.length})`}`,
    description: [
      'The run was reported as passed, but the following verification step(s) were not confirmed on the page:',
      ...steps.flatMap(linesOf),
    ].join('\n'),
    severity: 'high',
    confidence: 1,
    category: 'logical',
    reproSteps: steps.map(({ facts }) => `Run step ${facts.index}: ${facts.step.text}`),
    hasScreenshot: false,
    url: pageOf(first)?.url ?? '',
    detectedAt: now,
    createdAt: now,
    updatedAt: now,
    detectedInRunId: record.id,
    detectedInSessionId: session.id,
    relatedTestPlanId: plan.id,
    relatedStepIndex: first.index,
  };
}

const linesOf = ({ facts: { index, step, missingTexts }, grades }: StepReport): string[] => {
  // Refusals by others are left out, since they did not bring the step here. The line puts the
  // missing texts first and then these reasons, joined by spaces.
  const refusals = grades.flatMap(({ refusal }) => (refusal?.by === 'reviewPasses' ? refusal.because : []));
  return [
    `Step ${index} ("${step.text}"): ${[...missingTexts.map(({ told }) => told), ...refusals].join(' ')}`,
  ];
};
