// A run that its agent has praised and a missing text has failed is shown as an issue, too.
import { type IssueRecord, newId } from '@zorvanta/shared-types';
import { clientWaitFailureEvidence } from '../../../errors/waitToolCoaching.ts';
import { unlessAborted, within } from '../../../ground/abort.ts';
import { postModelMessage } from '../../../ground/postMessage.ts';
import { pageOf } from '../../evidence/outlines.ts';
import { STORE_PATIENCE_MS } from '../../runRecord.ts';
import type { Report, Stage, StepReport } from '../report.ts';
import { absenceIn, reasonOf } from './settleConflicts.ts';

/** Comes last: until then the report may go back to the agent, which may mend it. */
export const fileConflictIssue: Stage = async report => {
  // The ruling must come from settleConflicts and cap the step at failed. A milder cap, such as a
  // warning, files nothing, and neither does a failure that another ruling has caused.
  const failed = report.steps.filter(({ rulings }) =>
    rulings.some(({ by, atMost }) => by === 'settleConflicts' && atMost === 'failed'),
  );
  if (failed.length === 0) return;
  // Stands before the attempt to store, so that a full disk or a slow store cannot change how the
  // run ends.
  report.isBlockedByIssue = true;
  const { runtime, signal, messageHost, record } = report.run;
  // Built once, outside the closure, so that the stored record and the message to the chat carry
  // the same id and wording.
  const issue = issueOf(report, failed);
  const { id: issueId, title, description, severity, category, confidence, reproSteps } = issue;
  const shown = { issueId, title, description, severity, category, confidence, reproSteps, runId: record.id };
  const file = async () => {
    await runtime.baseDeps.issuesRepo.upsert(issue);
    await postModelMessage(messageHost, { text: '', actionName: 'report_issue', actionArgs: shown });
  };
  // The wait is limited by STORE_PATIENCE_MS and bound to the run's signal, so a store that hangs
  // does not hold up the end of the run.
  await within(STORE_PATIENCE_MS, unlessAborted(signal, file));
};

function issueOf({ run }: Report, steps: readonly StepReport[]): IssueRecord {
  const { plan, record, session } = run;
  const { facts: first } = steps[0]!;
  // One reading of the clock serves all three time fields, so a new issue has equal times of
  // detection, creation and update.
  const now = Date.now();
  return {
    id: newId('issue'),
    projectId: plan.projectId,
    status: 'pending',
    ...describe(steps),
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

/**
 * Chooses one wording and one weight for the whole issue, however many steps it covers. Two steps
 * without proof of absence give "Verifications not confirmed (2)", medium, 0.6.
 */
function describe(
  steps: readonly StepReport[],
): Pick<IssueRecord, 'title' | 'description' | 'severity' | 'confidence'> {
  const isOne = steps.length === 1;
  const count = isOne ? '' : ` (${steps.length})`;
  const lines = steps.map(lineOf);
  // A single step with such evidence is enough to make the whole issue high with full confidence,
  // even if the others are merely unconfirmed.
  if (steps.some(({ facts }) => absenceIn(facts))) {
    const beginning =
      'The run was reported as passed, but the following verification step(s) were not confirmed on the page:';
    const title = `Verification step${isOne ? '' : 's'} not satisfied${count}`;
    return { title, description: [beginning, ...lines].join('\n'), severity: 'high', confidence: 1 };
  }
  // All checks of these steps have passed, or they would have failed before. So it may be a mere question of wording.
  const [these, them] = isOne ? ['this step', 'it'] : ['these steps', 'them'];
  const beginning = 'The run was reported as passed, but the text below never appeared on the page:';
  const end = `Nothing else about ${these} was reported as failing — every check the test plan defines for ${them} came back passed (or the plan defines none). This is an unconfirmed verification, not a confirmed defect.`;
  return {
    title: `Verification${isOne ? '' : 's'} not confirmed${count}`,
    description: [beginning, ...lines, end].join('\n'),
    severity: 'medium',
    confidence: 0.6,
  };
}

function lineOf(step: StepReport): string {
  const { index, step: planned, openCheck } = step.facts;
  // From the strongest evidence to the weakest: what absenceIn finds, then what the failed wait
  // says, then the reason of the ruling. A step may have no open check, hence the optional access.
  const evidence = absenceIn(step.facts) ?? clientWaitFailureEvidence(openCheck?.error) ?? reasonOf(step);
  return `Step ${index} ("${planned.text}"): ${evidence}`;
}
