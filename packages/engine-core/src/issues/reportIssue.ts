// Files the defects that an agent reports, once they have stood up to what the page shows.
import {
  type ChatSession,
  type IssueEvidence,
  type IssueEvidenceAction,
  type IssueRecord,
  type IssueStatus,
  newId,
} from '@zorvanta/shared-types';
import type { ReportedIssue } from '../contracts/explorer.ts';
import type { EvidenceAction, ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import type { Refutation } from '../evidence/claims/rule.ts';
import { messageHostOf, postModelMessage } from '../ground/postMessage.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { reportIssue } from '../tools/agentToolDefs.ts';
import { readToolArgs } from '../tools/readToolArgs.ts';
import { lookAtPage } from './issueCapture.ts';
import type { IssueHost } from './issueHost.ts';
import { weighReport } from './issueRejection.ts';
import { isOfDefect } from './oneDefect.ts';
import { noteRefusal, settleRefusals } from './refusedIssues.ts';
import { whereItShows } from './whereItShows.ts';

export type IssueArgs = Pick<
  IssueRecord,
  'title' | 'description' | 'severity' | 'category' | 'confidence' | 'reproSteps'
>;

/** What is known besides while a plan runs. */
export interface IssueDetails {
  place?: Pick<IssueRecord, 'detectedInRunId' | 'relatedTestPlanId' | 'relatedStepIndex'>;
  evidence?: Pick<IssueEvidence, 'retry' | 'measuredElapsed' | 'isUnweighed'>;
}

export interface RecordIssueOptions extends IssueDetails {
  session: ChatSession;
  evidenceActions: EvidenceAction[];
  /** Base64. */
  screenshotBase64?: string;
  /** Address of the page that shows the defect. */
  screenshotUrl?: string;
  /** What the chat shows in place of the issue's own fields. */
  chatActionArgs?: Record<string, unknown>;
}

export async function handleReportIssue(
  runtime: IssueHost,
  call: ToolCall,
  context: ToolCallContext,
  /** `corrected` is stored and shown in place of the agent's own words, which alone are judged. */
  { corrected, ...details }: IssueDetails & { corrected?: Partial<IssueArgs> } = {},
): Promise<ToolCallResult> {
  const { session } = context;
  const { args, refusal: mistake } = readToolArgs(reportIssue, call.args, { reproSteps: [] });
  if (!args) {
    const refusal = { reason: 'invalid_arguments', instruction: mistake };
    // The agent's last report may stand in the same answer.
    noteRefusal(runtime, call.args, refusal);
    return reject(refusal);
  }
  const page = await lookAtPage(runtime, session, { fullSnapshot: true, afterLoading: true });
  const { refusal, isUnweighed, doubt } = await weighReport(runtime, args, context, page);
  if (refusal) {
    noteRefusal(runtime, args, refusal);
    return reject(refusal);
  }
  const { url, picture } = page ? await whereItShows(runtime, session, args, page) : {};
  const evidenceActions = runtime.loopEvidence.actionsOnScreen(url);
  // Without any, nobody could repeat it.
  const isUnexplained = !args.reproSteps.some(step => step.trim());
  const done = isUnexplained && {
    reproSteps: runtime.secrets.hideIn(evidenceActions.flatMap(({ intent }) => intent ?? [])),
  };
  const issue = await recordIssue(
    runtime,
    { ...args, ...done, ...corrected, confidence: Math.min(Math.max(args.confidence, 0), 1) },
    {
      ...details,
      ...(isUnweighed && { evidence: { ...details.evidence, isUnweighed } }),
      session,
      evidenceActions,
      screenshotBase64: runtime.loopEvidence.pictureBeforeLoss ?? picture,
      screenshotUrl: url,
      chatActionArgs: { ...call.args, ...done, ...corrected },
    },
  );
  settleRefusals(runtime, args);
  const note =
    doubt &&
    `Filed. But this speaks against a part of it: ${doubt} If a sentence is wrong, report it again under the same title: the new words take the place of these.`;
  return {
    ...answer({ status: 'reported', issueId: issue.id, ...(note && { note }) }),
    finding: issue.title,
  };
}

const reject = ({ reason, instruction }: Refutation): ToolCallResult =>
  answer({ status: 'issue_rejected', reason, instruction });

/** Whole pages and what was really looked for are for gates alone. */
export const storedPart = ({
  timestamp,
  toolName,
  intent,
  url,
  status,
  error,
  events,
}: IssueEvidenceAction): IssueEvidenceAction => ({
  timestamp,
  toolName,
  intent,
  url,
  status,
  error,
  events,
});

/** Stores the issue and shows it in the chat, whoever found it. */
export async function recordIssue(
  runtime: IssueHost,
  args: IssueArgs,
  options: RecordIssueOptions,
): Promise<IssueRecord> {
  const { session, evidenceActions, screenshotBase64, screenshotUrl: url = '', chatActionArgs } = options;
  const { place, evidence: measured } = options;
  const { title, description, severity, category, confidence, reproSteps } = args;
  const { issuesRepo, isChildAgent } = runtime.baseDeps;
  const isRun = place?.detectedInRunId !== undefined;
  const known = await findKnown(runtime, session, args, { evidenceActions, url, isRun });
  const id = known?.id ?? newId('issue');
  const picture = await storeScreenshot(runtime, session.projectId, id, screenshotBase64);
  const now = Date.now();
  const actions = evidenceActions.map(storedPart);
  const { reportedIssues } = runtime.turn;
  const earlier = reportedIssues.findIndex(each => each.id === id);
  const sight = (found: IssueRecord): IssueRecord => ({
    ...found,
    // The agent corrects itself.
    ...(earlier >= 0 && { description, severity, category, reproSteps }),
    // A sighting without a picture leaves the old one.
    ...(picture.hasScreenshot && { ...picture, url }),
    updatedAt: now,
    // Until the user has judged it, it belongs to the chat that has found it.
    detectedInSessionId: isUnjudged(found) ? found.detectedInSessionId : session.id,
    ...place,
    ...((actions.length > 0 || measured) && {
      evidence: { capturedAt: now, actions: runtime.secrets.hideIn(actions), ...measured },
    }),
  });
  const store = async (issue: IssueRecord): Promise<IssueRecord> => {
    await issuesRepo.upsert(issue);
    return issue;
  };
  // The user may be deciding on it at this moment.
  const seenAgain =
    known && (issuesRepo.change ? await issuesRepo.change(id, sight) : await store(sight(known)));
  const issue =
    seenAgain ??
    (await store(
      sight({
        id,
        projectId: session.projectId,
        status: isChildAgent ? 'draft' : 'pending',
        title,
        description,
        severity,
        category,
        confidence,
        reproSteps,
        ...picture,
        url,
        detectedAt: now,
        createdAt: now,
        updatedAt: now,
        detectedInSessionId: session.id,
      }),
    ));
  const { screenshotUrl, evidence } = issue;
  if (earlier >= 0) reportedIssues.splice(earlier, 1);
  reportedIssues.push(toReportedIssue(issue));
  const shown = chatActionArgs ?? { title, description, severity, category, confidence, reproSteps };
  await postModelMessage(messageHostOf(runtime, session), {
    text: '',
    actionName: 'report_issue',
    actionArgs: { ...shown, issueId: id, evidence, screenshotUrl },
  });
  return issue;
}

const isUnjudged = ({ status }: IssueRecord): boolean => status === 'pending' || status === 'draft';

/** One that is still there is the same issue, and does not ask for the user's judgement again. */
async function findKnown(
  { baseDeps, turn }: IssueHost,
  { projectId }: ChatSession,
  { title, description, severity, reproSteps }: IssueArgs,
  { evidenceActions, url, isRun }: { evidenceActions: EvidenceAction[]; url: string; isRun: boolean },
): Promise<IssueRecord | undefined> {
  const status: IssueStatus[] = ['confirmed', 'pending', 'draft'];
  const stored = await baseDeps.issuesRepo.list(projectId, { status }).catch(() => []);
  const wanted = title.trim().toLowerCase();
  const seen = { id: '', title, description, severity, repro_steps: reproSteps, hasScreenshot: false, url };
  const evidence = { capturedAt: 0, actions: evidenceActions };
  const same = stored.filter(
    issue =>
      status.includes(issue.status) &&
      // A run has no findings card, on which those that nobody has judged yet would come together.
      (isRun || issue.status === 'confirmed' || turn.reportedIssues.some(({ id }) => id === issue.id)) &&
      // In other words it may tell of more, and keeps them: the findings card knows that it is the same.
      (isRun || issue.title.trim().toLowerCase() === wanted) &&
      isOfDefect({ ...seen, evidence }, issue),
  );
  return same.find(issue => issue.status === 'confirmed') ?? same[0];
}

export function toReportedIssue(issue: IssueRecord): ReportedIssue {
  const { id, title, severity, description, reproSteps, hasScreenshot, screenshotUrl, evidence } = issue;
  return {
    id,
    title,
    severity,
    description,
    repro_steps: reproSteps,
    hasScreenshot,
    screenshotUrl,
    evidence,
  };
}

/** An issue without its picture is still worth having. */
async function storeScreenshot(
  runtime: IssueHost,
  projectId: string,
  issueId: string,
  base64: string | undefined,
): Promise<Pick<IssueRecord, 'hasScreenshot' | 'screenshotUrl'>> {
  const { imageStorageService } = runtime.baseDeps;
  if (!base64 || !imageStorageService) return { hasScreenshot: false };
  try {
    const stored = await imageStorageService.save({ projectId, issueId, type: 'issue', base64 });
    return { hasScreenshot: true, ...(stored?.url && { screenshotUrl: stored.url }) };
  } catch (error) {
    runtime.log('error', runtime.runtimeName, 'Failed to save issue screenshot', { error: messageOf(error) });
    return { hasScreenshot: false };
  }
}
