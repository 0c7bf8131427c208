// A fault that an agent tells of, and never files, would be forgotten with the next card, and no other chat would hear of
// it. It is filed for the agent: from then on people and later agents know it like any other.
import { type ChatSession, displayedStepStatus, type IssueRecord, newId } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { issueFromCard } from '../../issues/issueFromCard.ts';
import { isOfDefect, isTakenBack } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { titleApart } from '../../issues/sameIssues.ts';
import { layoutsOf } from '../hearing/foundInSize.ts';
import type { LeadAgent } from '../lead.ts';
import { brokenControls } from './childIssues.ts';
import type { OwnWords } from './ownWords.ts';

/** All that is missing follows from the work of its agent. */
type Told = Pick<ReportedIssue, 'title' | 'description' | 'severity'> &
  Partial<ReportedIssue> & { control?: string };

export async function fileToldFaults(
  runtime: LeadAgent,
  session: ChatSession,
  faults: OwnWords['faults'],
): Promise<void> {
  for (const [place, { says, severity, child, known }] of faults.entries()) {
    const title = says.replace(/\.$/, '');
    // "Save does nothing" may be said of two forms.
    const isTaken = faults.slice(0, place).some(other => other.says === says && other.child !== child);
    const told: Told = {
      title: isTaken ? titleApart(title, child.label) : title,
      description: `The agent of "${child.label}" tells of this in its report.`,
      severity,
    };
    await fileFor(runtime, session, child, known ?? told);
  }
}

/** Some reports have a list of them. */
export async function fileBrokenControls(runtime: LeadAgent, session: ChatSession): Promise<void> {
  for (const child of runtime.turn.childStates.values()) {
    if (!child.result?.observedControlMalfunctions) continue;
    for (const told of brokenControls(child.label, child.result))
      await fileFor(runtime, session, child, told);
    delete child.result.observedControlMalfunctions;
  }
}

async function fileFor(
  runtime: LeadAgent,
  { projectId, config }: ChatSession,
  child: ChildState,
  { control, ...told }: Told,
): Promise<void> {
  const { sessionId } = runtime;
  const { issuesRepo } = runtime.baseDeps;
  const { run, result } = child;
  // Of several nobody knows which one shows it.
  const [only, ...others] = result?.visitedUrls ?? [run?.startUrl];
  // Whoever looks for it there as well misses nothing.
  const layout = layoutsOf(child, config).findLast(each => each !== undefined);
  const reported: ReportedIssue = {
    id: newId('issue'),
    repro_steps: result?.draftTestCase?.steps.map(({ text }) => text) ?? [],
    hasScreenshot: false,
    ...(only && others.length === 0 && { url: only }),
    evidence: {
      capturedAt: Date.now(),
      actions: [],
      ...(layout && { layout }),
      ...(control && { used: [control] }),
      ...(result?.account !== undefined && { account: result.account }),
      // Also of a control that an agent calls broken: there it may put what was refused as an issue.
      isUnweighed: true,
    },
    ...told,
  };
  const stored = await issuesRepo.list(projectId);
  // What was taken back with an old message, or was mended, is news when somebody meets it again.
  const known = stored.find(
    each => each.status !== 'resolved' && !isTakenBack(each) && isOfDefect(reported, each),
  );
  const issue = known ?? {
    ...issueFromCard(reported, { projectId, sessionId }),
    ...(await placeInRun(runtime, child)),
  };
  if (!known) await issuesRepo.upsert(issue);
  if (result) child.result = { ...result, issues: [...result.issues, toReportedIssue(issue)] };
}

/** What a plan has failed for is gone when it passes. */
async function placeInRun(
  { baseDeps }: LeadAgent,
  { planId, run }: ChildState,
): Promise<Pick<IssueRecord, 'detectedInRunId' | 'relatedTestPlanId' | 'relatedStepIndex'>> {
  if (!run) return {};
  const record = await baseDeps.testPlanV2RunRepo?.get?.(run.id).catch(() => undefined);
  const failed = record?.stepResults?.find(step => displayedStepStatus(step) === 'failed');
  return {
    detectedInRunId: run.id,
    ...(failed && { relatedTestPlanId: planId, relatedStepIndex: failed.stepIndex }),
  };
}
