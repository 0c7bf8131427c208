// Files the defects that an agent reports, once they have stood up to what the page shows.
import {
  type ChatSession,
  type IssueEvidence,
  type IssueEvidenceAction,
  type IssueRecord,
  layoutAt,
  newId,
} from '@zorvanta/shared-types';
import type { EnvState } from '../contracts/browserService.ts';
import type { ReportedIssue } from '../contracts/explorer.ts';
import type { EvidenceAction, ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { namesOf } from '../evidence/claims/interactions.ts';
import type { Refutation } from '../evidence/claims/rule.ts';
import { within } from '../ground/abort.ts';
import { messageHostOf, postModelMessage } from '../ground/postMessage.ts';
import { wordsOnly } from '../reading/words.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { reportIssue } from '../tools/agentToolDefs.ts';
import { readToolArgs } from '../tools/readToolArgs.ts';
import { lookAtPage } from './issueCapture.ts';
import type { IssueHost } from './issueHost.ts';
import { type Weighed, weighReport } from './issueRejection.ts';
import { isOfDefect, isSettled, isTakenBack } from './oneDefect.ts';
import { noteRefusal, settleRefusals } from './refusedIssues.ts';
import { titleOfSame } from './sameDefect.ts';
import { areOfDifferentPages, graverOf, haveSameTitle, routeOf, titleApart } from './sameIssues.ts';
import { accountAfter } from './seenAs.ts';
import { whereItShows } from './whereItShows.ts';
import { withdrawIssues } from './withdrawIssues.ts';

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
  /** It has the title of another report about the same defect. */
  isKnown?: boolean;
  /** Base64. */
  screenshotBase64?: string;
  /** Address of the page that shows the defect. */
  screenshotUrl?: string;
  /** What the chat shows in place of the issue's own fields. */
  chatActionArgs?: Record<string, unknown>;
  /** Of the message that tells of it. The same one again takes the place of the first. */
  messageId?: string;
}

interface Judged extends Pick<Weighed, 'isUnweighed'> {
  /** As it was when the report was judged. */
  page?: EnvState;
  /** Under which others have filed it. */
  title?: string;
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
  const messageId = newId('msg');
  const file = async ({ page, title, isUnweighed }: Judged) => {
    const { url, picture } = await whereItShows(runtime, session, args, page);
    const evidenceActions = runtime.loopEvidence.actionsOnScreen(url);
    // Without any, nobody could repeat it.
    const isUnexplained = !args.reproSteps.some(step => step.trim());
    const done = isUnexplained && {
      reproSteps: runtime.secrets.hideIn(evidenceActions.flatMap(({ intent }) => intent ?? [])),
    };
    const known = title && { title };
    return recordIssue(
      runtime,
      { ...args, ...done, ...corrected, ...known, confidence: Math.min(Math.max(args.confidence, 0), 1) },
      {
        ...details,
        isKnown: known !== undefined,
        evidence: { ...details.evidence, ...(isUnweighed && { isUnweighed }) },
        session,
        evidenceActions,
        screenshotBase64: runtime.loopEvidence.pictureBeforeLoss ?? picture,
        screenshotUrl: url,
        chatActionArgs: { ...call.args, ...done, ...corrected, ...known },
        messageId,
      },
    );
  };
  const judge = async () => {
    // A page may go on for seconds, and a judge may think for as long.
    const page = await lookAtPage(runtime, session, { fullSnapshot: true, afterLoading: true });
    const [weighed, title] = await Promise.all([
      weighReport(runtime, args, context, page),
      titleOfSame(runtime, session.projectId, args, page?.url ?? ''),
    ]);
    return { ...weighed, page, title };
  };
  const judging = judge();
  // The page of a run has no card that could go again.
  const isLate = !details.place && !(await within(PATIENCE_MS, judging));
  const early =
    isLate && (await isNews(runtime, session, args)) ? await file({ isUnweighed: true }) : undefined;
  const judged = await judging;
  const { refusal, doubt, title } = judged;
  if (early && (refusal || title)) await takeBack(runtime, session, early, messageId);
  if (refusal) {
    noteRefusal(runtime, args, refusal);
    return reject(refusal);
  }
  const issue = await file(judged);
  settleRefusals(runtime, args);
  const note =
    doubt &&
    `Filed. But this speaks against a part of it: ${doubt} If a sentence is wrong, report it again under the same title: the new words take the place of these.`;
  return {
    ...answer({ status: 'reported', issueId: issue.id, ...(note && { note }) }),
    finding: issue.title,
  };
}

/** What an agent files is shown within a second, and outlives a stop or a closed window while it is judged. */
const PATIENCE_MS = 700;

/** What is known stands there already, and what was taken back once is not shown in a hurry. */
async function isNews(
  { baseDeps }: IssueHost,
  { projectId }: ChatSession,
  args: IssueArgs,
): Promise<boolean> {
  const stored = await baseDeps.issuesRepo.list(projectId).catch(() => []);
  return !stored.some(issue => haveSameTitle(issue, args));
}

async function takeBack(
  runtime: IssueHost,
  session: ChatSession,
  { id: issueId }: IssueRecord,
  messageId: string,
): Promise<void> {
  await withdrawIssues(runtime, session, [issueId]);
  const message = { text: '', actionName: 'report_issue', actionArgs: { issueId, isWithdrawn: true } };
  await postModelMessage(messageHostOf(runtime, session), message, messageId);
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
  const { place, evidence: measured, isKnown, messageId } = options;
  const { description, severity, category, confidence, reproSteps } = args;
  const { issuesRepo, isChildAgent } = runtime.baseDeps;
  const isRun = place?.detectedInRunId !== undefined;
  const { reportedIssues } = runtime.turn;
  const { known, title } = await identify(runtime, session, args, { evidenceActions, url, isRun, isKnown });
  const id = known?.id ?? newId('issue');
  const picture = await storeScreenshot(runtime, session.projectId, id, screenshotBase64);
  const now = Date.now();
  const actions = evidenceActions.map(storedPart);
  const used = runtime.secrets.hideIn(usedOnPage(evidenceActions));
  const { platform, screenWidth } = session.config;
  const layout = platform === 'mobile' ? undefined : layoutAt(runtime.loopEvidence.width ?? screenWidth);
  const account = accountAfter(runtime);
  const earlier = reportedIssues.findIndex(each => each.id === id);
  const sight = (found: IssueRecord): IssueRecord => ({
    ...found,
    severity: graverOf(found.severity, severity),
    // The agent corrects itself.
    ...(earlier >= 0 && { description, severity, category, reproSteps }),
    // A sighting without a picture leaves the old one.
    ...(picture.hasScreenshot && { ...picture, url }),
    updatedAt: now,
    // Until the user has judged it, it belongs to the chat that has found it.
    detectedInSessionId: isUnjudged(found) ? found.detectedInSessionId : session.id,
    ...place,
    ...((actions.length > 0 || measured || layout) && {
      evidence: {
        capturedAt: now,
        actions: runtime.secrets.hideIn(actions),
        ...measured,
        ...(layout && { layout }),
        ...(used.length > 0 && { used }),
        ...(account !== undefined && { account }),
      },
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
  const shown = chatActionArgs ?? { description, severity, category, confidence, reproSteps };
  const message = {
    text: '',
    actionName: 'report_issue',
    actionArgs: { ...shown, title, issueId: id, evidence, screenshotUrl },
  };
  await postModelMessage(messageHostOf(runtime, session), message, messageId);
  return issue;
}

const isUnjudged = ({ status }: IssueRecord): boolean => status === 'pending' || status === 'draft';

interface Sighting {
  evidenceActions: EvidenceAction[];
  url: string;
  isRun: boolean;
  isKnown?: boolean;
}

/**
 * One that is still there is the same issue, and does not ask for the user's judgement again. Titles tell issues apart:
 * agents know them, and report under its title what they meet again. An agent that finds the same title for something else
 * does not know of the other one, so its issue gets a title of its own.
 */
async function identify(
  { baseDeps, turn }: IssueHost,
  { projectId }: ChatSession,
  args: IssueArgs,
  { evidenceActions, url, isRun, isKnown }: Sighting,
): Promise<{ known?: IssueRecord; title: string }> {
  const stored = await baseDeps.issuesRepo.list(projectId).catch(() => []);
  const evidence = { capturedAt: 0, actions: evidenceActions };
  const seen = { ...args, id: '', repro_steps: args.reproSteps, hasScreenshot: false, url, evidence };
  const tellsOf = ({ title, description, reproSteps }: IssueArgs, control: string) =>
    ` ${wordsOnly([title, description, ...reproSteps].join(' '))} `.includes(` ${control} `);
  // What the report is about, as far as one can tell: the steps before the last one only lead there.
  const ending = { ...args, reproSteps: args.reproSteps.slice(-1) };
  const control = evidenceActions.flatMap(controlsOf).findLast(name => tellsOf(ending, name));
  const namesakes = stored.filter(issue => haveSameTitle(issue, args) && !isTakenBack(issue));
  const isTaken =
    !isKnown &&
    namesakes.length > 0 &&
    namesakes.every(
      issue => !isOfDefect(seen, issue) || (control && !isToldAlone(issue) && !tellsOf(issue, control)),
    );
  const isHere = namesakes.some(issue => !areOfDifferentPages(seen, toReportedIssue(issue)));
  const place = isHere ? control : routeOf(url);
  const title = isTaken && place ? titleApart(args.title, place) : args.title;
  const same = stored.filter(
    issue =>
      !isSettled(issue) &&
      // A run has no findings card, on which those that nobody has judged yet would come together.
      (isRun || issue.status === 'confirmed' || turn.reportedIssues.some(({ id }) => id === issue.id)) &&
      // In other words it may tell of more, and keeps them: the findings card knows that it is the same.
      (isRun || haveSameTitle(issue, { title })) &&
      isOfDefect({ ...seen, title }, issue),
  );
  return { known: same.find(issue => issue.status === 'confirmed') ?? same[0], title };
}

/** In one sentence of a report, which may name no control. What the user has dismissed hides nothing that is in doubt. */
const isToldAlone = ({ status, evidence, reproSteps }: IssueRecord): boolean =>
  status !== 'dismissed' && evidence?.isUnweighed === true && reproSteps.length === 0;

/** Links only lead to a page. */
const controlsOf = (action: EvidenceAction): string[] =>
  action.clickTarget?.tag === 'a' ? [] : namesOf(action);

/** On the page itself: how one gets there, its address tells. */
const usedOnPage = (actions: readonly EvidenceAction[]): string[] =>
  actions
    .filter(({ changes }) => !changes?.some(({ what }) => what === 'address'))
    .flatMap(action => controlsOf(action).at(-1) ?? []);

export function toReportedIssue(issue: IssueRecord): ReportedIssue {
  const { id, title, severity, category, description, reproSteps, hasScreenshot } = issue;
  const { screenshotUrl, evidence, url } = issue;
  return {
    id,
    title,
    severity,
    category,
    description,
    repro_steps: reproSteps,
    hasScreenshot,
    screenshotUrl,
    evidence,
    ...(url && { url }),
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
