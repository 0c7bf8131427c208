// Whether an issue is gone. Pages call their defects intended, so only a later test can tell.
import {
  type ChatSession,
  displayedStepStatus,
  type IssueRecord,
  type IssueStatus,
  isDecisive,
  runVerdict,
} from '@zorvanta/shared-types';
import { kindOf } from '../../contracts/actionKinds.ts';
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { issueFromCard } from '../../issues/issueFromCard.ts';
import { copiesToChange, isOpen, isSettled } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { isMetAgain, isSevere, routeOf } from '../../issues/sameIssues.ts';
import { extractUrlLiterals, pageKey } from '../../reading/urls.ts';
import { textOf } from '../../reading/words.ts';
import { cardsOf, issuesOnCards } from '../chat/cards.ts';
import { areInOneSize, asItFaresNow, lastRunElsewhere, layoutOfRun } from '../chat/runsElsewhere.ts';
import { areInOnePlace, verdictOf } from '../chat/runsInWords.ts';
import { layoutsOf, layoutToSee } from '../hearing/foundInSize.ts';
import type { LeadAgent } from '../lead.ts';
import { hasAnyTokenMatch } from '../project/areaNames.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { issuesAlone } from './cardIssues.ts';
import { controlBehind, hasUsed } from './childIssues.ts';
import { type RetestOutcome, readOutcome, wouldHaveMet } from './retestOutcome.ts';
import { calledFixed } from './sameWork.ts';

interface Resolution {
  /** As it is stored now. */
  issue: IssueRecord;
  isRetested: boolean;
}

/** Marks the issue as resolved if a test bears that out. Nothing when there is no such issue. */
export async function resolveIfRetested(
  runtime: LeadAgent,
  session: ChatSession,
  id: string,
  /** As the agents tell it, where that was read before. */
  outcome?: RetestOutcome,
): Promise<Resolution | undefined> {
  const { issuesRepo } = runtime.baseDeps;
  const { projectId } = session;
  const stored = await issuesRepo.list(projectId);
  const record = stored.find(each => each.id === id);
  const known = record ?? issueOnCard(runtime, projectId, id);
  if (!known) return undefined;
  const isRetested = ['gone', 'not_met'].includes(
    await outcomeSince(runtime, session, known, stored, outcome),
  );
  const now = Date.now();
  const settle = (issue: IssueRecord): IssueRecord =>
    // Agents never report a dismissed one again. What was mended may break once more, whoever had confirmed it.
    issue.status === 'dismissed' || isRetested
      ? {
          ...issue,
          status: issue.status === 'dismissed' ? 'dismissed' : 'resolved',
          resolvedAt: now,
          updatedAt: now,
        }
      : issue;
  // The user may have deleted it meanwhile.
  const issue = record ? await issuesRepo.change(id, settle) : settle(known);
  if (!issue) return undefined;
  if (!record && isRetested) await issuesRepo.upsert(issue);
  if (issue.status === 'resolved') {
    if (isRetested) runtime.turn.gone.add(issue.title);
    for (const { copy, status } of copiesToChange(issue, 'resolved', stored)) {
      await issuesRepo.change(copy.id, each => ({ ...each, status, resolvedAt: now, updatedAt: now }));
    }
  }
  return { issue, isRetested };
}

/** What the user has said of it in the chat. On its cards that counts like a click, and can be taken back there. */
export async function decideForUser(
  runtime: LeadAgent,
  { projectId }: ChatSession,
  issue: IssueRecord,
  decision: 'dismissed' | 'confirmed',
): Promise<void> {
  const { baseDeps, sessionId, turn } = runtime;
  const { issuesRepo, chatRepo } = baseDeps;
  const now = Date.now();
  const as = (status: IssueStatus) => (each: IssueRecord) => ({
    ...each,
    ...{ status, updatedAt: now },
    ...(decision === 'dismissed' && { dismissedAt: now }),
  });
  const copies = copiesToChange(issue, decision, await issuesRepo.list(projectId));
  if (!(await issuesRepo.change(issue.id, as(decision)))) await issuesRepo.upsert(as(decision)(issue));
  for (const { copy, status } of copies) await issuesRepo.change(copy.id, as(status));
  const isOn = ({ data }: FindingsMessageArgs) => data.reported_issues?.some(({ id }) => id === issue.id);
  for (const card of turn.messages.filter(message => cardsOf([message], 'findings').some(isOn))) {
    const message = await chatRepo.changeMessage(sessionId, card.id, ({ actionArgs, ...stored }) => {
      const { issueDecisions } = actionArgs as unknown as FindingsMessageArgs;
      return {
        ...stored,
        actionArgs: { ...actionArgs, issueDecisions: { ...issueDecisions, [issue.id]: decision } },
      };
    });
    if (message) runtime.emit('message:added', { sessionId, message });
  }
}

interface SecondLook {
  /** Titles of all that is gone. */
  gone: string[];
  /** Ids of those that agents did not meet who had come for something else. Nothing is settled by that alone. */
  notMet: ReadonlySet<string>;
}

/**
 * "Test the cart again" asks for this as well, and no lead agent has to remember it. Who says that something is fixed may
 * mean what another chat has found.
 */
export async function lookAgain(runtime: LeadAgent, session: ChatSession): Promise<SecondLook> {
  const { turn, baseDeps } = runtime;
  const notMet = new Set<string>();
  const gone: string[] = [];
  const isNews = [...turn.childStates.values()].some(({ isEarlier }) => !isEarlier);
  if (turn.retested || (!turn.isAfterFix && (!isNews || isSeenOtherwise(turn)))) return { gone, notMet };
  const stored = await baseDeps.issuesRepo.list(session.projectId);
  const shown = [
    ...(cardsOf(turn.messages, 'findings').at(-1)?.data.reported_issues ?? []),
    ...issuesAlone(turn).map(({ issue }) => issue),
  ];
  const open = [
    ...stored.filter(issue => isSevere(toReportedIssue(issue)) && isOpen(issue, stored)),
    ...shown.filter(({ id }) => !stored.some(issue => issue.id === id && isSettled(issue))),
  ];
  const fixed = turn.isAfterFix ? calledFixed(turn, open).map(({ id }) => id) : [];
  const looks = [...new Set(open.map(issue => issue.id))].map(async id => {
    const issue = stored.find(each => each.id === id) ?? issueOnCard(runtime, session.projectId, id);
    // Of what only other chats know, the user has not asked. Its own plan tells by itself.
    const told = turn.isAfterFix || shown.some(each => each.id === id) ? undefined : 'unclear';
    const outcome = issue && (await outcomeSince(runtime, session, issue, stored, told));
    // After "I fixed the total" a mere word about the voucher does not close that as well.
    const isMereWord = issue && outcome === 'gone' && turn.isAfterFix && !fixed.includes(id);
    const isDoubted = isMereWord && !(await hasOwnPlanPassed(runtime, issue));
    return { id, outcome: isDoubted ? 'not_met' : outcome };
  });
  for (const { id, outcome } of await Promise.all(looks)) {
    if (outcome === 'gone' || (outcome === 'not_met' && fixed.includes(id))) {
      const resolution = await resolveIfRetested(runtime, session, id, outcome);
      if (resolution?.issue.status === 'resolved') gone.push(resolution.issue.title);
    } else if (outcome === 'not_met') notMet.add(id);
  }
  return { gone: [...new Set(gone)], notMet };
}

/** What a guest does not meet may be there still for all others. */
const isSeenOtherwise = ({ asked }: CoordinatorTurn): boolean => asked.at(-1)?.seenAs !== undefined;

/** A broken control is stored only when somebody decides on it. What an agent has filed was deleted, if it is not there. */
function issueOnCard({ turn, sessionId }: LeadAgent, projectId: string, id: string): IssueRecord | undefined {
  const shown = issuesOnCards(turn).findLast(({ issue }) => issue.id === id && issue.source);
  return shown && issueFromCard(shown.issue, { projectId, sessionId, seenAt: shown.shownAt });
}

/** Agents of the turn were told of these. */
export const knownBefore = (
  { startedAt }: CoordinatorTurn,
  stored: readonly IssueRecord[],
): readonly IssueRecord[] => stored.filter(({ createdAt = 0 }) => createdAt < startedAt);

/** A plan that fails again may fail for this very issue. */
const isDoubtful = ({ run }: ChildState): boolean => run !== undefined && verdictOf(run) !== 'pass';

/** Of agents that were sent there later. `told` is what they tell of it, where that was read before. */
async function outcomeSince(
  runtime: LeadAgent,
  session: ChatSession,
  issue: IssueRecord,
  stored: readonly IssueRecord[],
  told?: RetestOutcome,
): Promise<RetestOutcome> {
  const { turn } = runtime;
  const { createdAt = 0 } = issue;
  if (createdAt >= turn.startedAt) return 'unclear';
  const known = toReportedIssue(issue);
  const children = [...turn.earlierRuns, ...turn.childStates.values()];
  const others = knownBefore(turn, stored);
  const meetings = children.filter(({ result }) =>
    result?.issues.some(other => isMetAgain(known, other, others)),
  );
  if (meetings.some(({ isEarlier }) => !isEarlier)) return 'there';
  const lastSeen = Math.max(createdAt, ...meetings.map(({ endTime = 0 }) => endTime));
  const later = children.filter(
    child =>
      child.startTime >= lastSeen &&
      child.endTime !== undefined &&
      hasTested(child) &&
      !isDoubtful(child) &&
      // A plan has its own size, and repeats in it what has failed there.
      (child.run || layoutsOf(child, session.config).includes(layoutToSee(known, session.config))) &&
      // A plan does its steps and no more, whatever pages it passes.
      (!child.run || turn.retested || turn.isAfterFix || isAbout(child, issue)),
  );
  if (await hasOwnPlanPassed(runtime, issue)) {
    if (await hasFailedForIt(runtime, issue)) return 'gone';
    // What it met beside its steps may be there still, though they pass. But who has just run it again has looked.
    if (later.some(({ planId, isEarlier }) => planId === issue.relatedTestPlanId && !isEarlier))
      return 'not_met';
  }
  if (told === 'unclear' || later.length === 0 || !(await haveRepeated(runtime, issue, later)))
    return 'unclear';
  return told ?? readOutcome(runtime, known, later);
}

/** It repeats the steps by itself. What passes on production may fail on staging. */
async function hasOwnPlanPassed(runtime: LeadAgent, issue: IssueRecord): Promise<boolean> {
  const { url, createdAt = 0, updatedAt = createdAt, relatedTestPlanId: planId } = issue;
  if (!planId) return false;
  const { earlierRuns, childStates } = runtime.turn;
  const latest = [...earlierRuns, ...childStates.values()].findLast(
    child => child.planId === planId && child.run && isDecisive(verdictOf(child.run)),
  );
  const last = latest && (await asItFaresNow(runtime, latest));
  const { detectedInRunId: runId = '' } = issue;
  const isThere =
    areInOnePlace(url, last?.run?.startUrl) &&
    areInOneSize(await layoutOfRun(runtime, last?.run?.id ?? ''), await layoutOfRun(runtime, runId));
  if (last && !isDoubtful(last) && last.startTime >= createdAt && isThere) return true;
  const since = Math.max(updatedAt, last && isDoubtful(last) ? (last.endTime ?? 0) : 0);
  const elsewhere = await lastRunElsewhere(runtime, planId, { address: url, runId, since });
  return elsewhere !== undefined && runVerdict(elsewhere) === 'pass';
}

/** A run also reports what it meets beside its steps, and they may pass whatever becomes of that. */
async function hasFailedForIt(
  { baseDeps }: LeadAgent,
  { detectedInRunId = '', relatedStepIndex }: IssueRecord,
): Promise<boolean> {
  const run = await baseDeps.testPlanV2RunRepo?.get?.(detectedInRunId).catch(() => undefined);
  const step = run?.stepResults?.findLast(({ stepIndex }) => stepIndex === relatedStepIndex);
  return step !== undefined && displayedStepStatus(step) === 'failed';
}

/** By the names of what it has tested. */
const isAbout = ({ label, result }: ChildState, { title, description = '' }: IssueRecord): boolean =>
  hasAnyTokenMatch(`${title} ${description}`, [
    label,
    ...(result?.coverage ?? []).flatMap(({ area, tested }) => [area, ...tested]),
  ]);

/** Whether the records show that an agent did what it takes to see the defect, whatever agents and judges say. */
async function haveRepeated(
  runtime: LeadAgent,
  issue: IssueRecord,
  agents: readonly ChildState[],
): Promise<boolean> {
  const { baseDeps, sessionId, turn } = runtime;
  const { id, url } = issue;
  const control = controlBehind(issue);
  const isAskedFor = turn.retested === id;
  const page = pageKey(url ?? '');
  // Whoever repeats the steps may make an order of a number of its own.
  const isOfItsKind = (address: string) =>
    URL.parse(address)?.origin === URL.parse(url)?.origin && routeOf(address) === routeOf(url);
  const isThere = (address = '') => pageKey(address) === page || (isAskedFor && isOfItsKind(address));
  const isOpened = (before: string | undefined, pages: readonly string[]) =>
    pages.some((address, at) => isThere(address) && !isThere(at > 0 ? pages[at - 1] : before));
  const messages = await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false });
  const stepsOf = (agent: ChildState) => messages.filter(({ childAgent }) => childAgent?.id === agent.id);
  const seenBy = (agent: ChildState) => stepsOf(agent).flatMap(step => step.url ?? []);
  const hasUsedIt = (agent: ChildState, control: string) => {
    const { deeds, visitedUrls = [] } = agent.result ?? {};
    const uses = deeds ?? stepsOf(agent).map(({ actionArgs }) => textOf(actionArgs?.label));
    return hasUsed(uses, control) && (!page || [...visitedUrls, ...seenBy(agent)].some(isThere));
  };
  const hasOpened = ({ result, intent, startTime }: ChildState, seen: readonly string[]) => {
    const visited = result?.visitedUrls ?? [];
    // A page that was left open in the browser may be from before the fix.
    const isSentThere = extractUrlLiterals(intent?.taskText).some(isThere);
    const last = messages.findLast(step => step.childAgent && step.url && step.timestamp < startTime);
    return isOpened(isSentThere ? undefined : last?.url, visited) || isOpened(visited[0], seen);
  };
  const isReloaded = (agent: ChildState) =>
    stepsOf(agent).some(step => kindOf(step.actionName ?? '') === 'navigate' && isThere(step.url));
  // A phone has no addresses, and neither has an issue that only its card told of.
  const near = agents.filter(agent =>
    page ? hasOpened(agent, seenBy(agent)) || isReloaded(agent) : isAskedFor || isAbout(agent, issue),
  );
  if (!control) return near.length > 0;
  const isUsed = agents.some(agent => hasUsedIt(agent, control) && (page || near.includes(agent)));
  return isUsed || (near.length > 0 && (await wouldHaveMet(runtime, toReportedIssue(issue), control, near)));
}
