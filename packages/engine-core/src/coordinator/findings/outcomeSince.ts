// Whether tests show that an issue is gone since it was found. The records tell whether anybody has done what it takes to
// see it, and a model what has come of that.
import {
  type ChatMessage,
  type ChatSession,
  displayedStepStatus,
  type IssueRecord,
  isDecisive,
  runVerdict,
} from '@zorvanta/shared-types';
import { INPUTS, kindOf } from '../../contracts/actionKinds.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { areOnOneServer, isMetAgain, routeOf } from '../../issues/sameIssues.ts';
import { pageKey } from '../../reading/urls.ts';
import { textOf } from '../../reading/words.ts';
import { asItFaresNow, lastRunElsewhere, layoutOfRun } from '../chat/runsElsewhere.ts';
import { areInOnePlace, verdictOf } from '../chat/runsInWords.ts';
import { areInOneSize } from '../chat/settledFailures.ts';
import { layoutsOf, layoutToSee } from '../hearing/foundInSize.ts';
import type { LeadAgent } from '../lead.ts';
import { hasAnyTokenMatch } from '../project/areaNames.ts';
import { withOwnDeeds } from '../sending/child/stitchPlan.ts';
import { hasTested } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { controlBehind, hasUsed } from './childIssues.ts';
import { onCurrentPort } from './places.ts';
import { type Repetition, type RetestOutcome, readOutcome, wouldHaveMet } from './retestOutcome.ts';

/** Agents of the turn were told of these. */
export const knownBefore = (
  { startedAt }: CoordinatorTurn,
  stored: readonly IssueRecord[],
): readonly IssueRecord[] => stored.filter(({ createdAt = 0 }) => createdAt < startedAt);

/** A plan that fails again may fail for this very issue. */
const isDoubtful = ({ run }: ChildState): boolean => run !== undefined && verdictOf(run) !== 'pass';

/** What the user wants of the turn, as far as it concerns the issue. */
export type Errand =
  /** To know whether this one is gone. */
  | 'this'
  /** To have its part of the app tested again. */
  | 'its part'
  /** To know that of others: a word in passing closes none. */
  | 'others'
  /** Nothing: it is of another chat, and only its own plan tells. */
  | 'none';

/** All that it takes to judge issues. Whoever judges many reads it once. */
export interface Records {
  session: ChatSession;
  stored: readonly IssueRecord[];
  /** Of the whole chat. */
  messages: readonly ChatMessage[];
}

export async function readRecords(
  { baseDeps, sessionId }: LeadAgent,
  session: ChatSession,
): Promise<Records> {
  const [stored, messages] = await Promise.all([
    baseDeps.issuesRepo.list(session.projectId),
    baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false }),
  ]);
  return { session, stored, messages };
}

/** Of agents that were there later. */
export async function outcomeSince(
  runtime: LeadAgent,
  records: Records,
  issue: IssueRecord,
  errand: Errand,
): Promise<RetestOutcome> {
  const { session, stored } = records;
  const isSent = errand === 'this';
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
  const later = children
    // The agent from which one took over may have met it by what it did, and in a size that nobody has seen since.
    .map(child => (meetings.length > 0 ? withOwnDeeds(child) : child))
    .filter(
      child =>
        child.startTime >= lastSeen &&
        child.endTime !== undefined &&
        hasTested(child) &&
        !isDoubtful(child) &&
        // A plan has its own size, and repeats in it what has failed there.
        (child.run || layoutsOf(child, session.config).includes(layoutToSee(known, session.config))) &&
        // A plan does its steps and no more, whatever pages it passes.
        (!child.run || isSent || isAbout(child, issue)),
    );
  const byPlan = await outcomeByPlan(runtime, issue, later);
  const isAskedFor = turn.retested === issue.id;
  if (byPlan && !isAskedFor) return byPlan;
  const repetition =
    errand !== 'none' && !byPlan && later.length > 0
      ? await findRepetition(runtime, records, issue, later, isSent)
      : undefined;
  if (!isAskedFor) {
    const told = repetition ? await readOutcome(runtime, known, later, repetition) : 'not_tried';
    return told === 'gone' && errand === 'others' ? 'not_met' : told;
  }
  // Whoever was sent for it is believed wherever it was met. That it is gone takes a proof.
  const fresh = children.filter(({ isEarlier }) => !isEarlier);
  const told = await readOutcome(runtime, known, fresh, repetition);
  return told === 'there' || told === 'unclear' || byPlan || repetition ? told : 'not_tried';
}

async function outcomeByPlan(
  runtime: LeadAgent,
  issue: IssueRecord,
  later: readonly ChildState[],
): Promise<'gone' | 'not_met' | undefined> {
  if (!(await hasOwnPlanPassed(runtime, issue))) return undefined;
  if (await hasFailedForIt(runtime, issue)) return 'gone';
  // What it met beside its steps may be there still, though they pass. But who has just run it again has looked.
  const isRunAgain = later.some(({ planId, isEarlier }) => planId === issue.relatedTestPlanId && !isEarlier);
  return isRunAgain ? 'not_met' : undefined;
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

/** How the records show that an agent did what it takes to see the defect, whatever agents and judges say. */
async function findRepetition(
  runtime: LeadAgent,
  { messages, session }: Records,
  issue: IssueRecord,
  agents: readonly ChildState[],
  isSent: boolean,
): Promise<Repetition | undefined> {
  const url = onCurrentPort(runtime, session, issue.url);
  const control = controlBehind(issue);
  const page = pageKey(url);
  // Whoever repeats the steps may make an order of a number of its own. Others may have come to another one by chance.
  const isOfItsKind = (address: string) =>
    isSent && areOnOneServer(address, url) && routeOf(address) === routeOf(url);
  const isThere = (address = '') => pageKey(address) === page || isOfItsKind(address);
  const isOpened = (before: string | undefined, pages: readonly string[]) =>
    pages.some((address, at) => isThere(address) && !isThere(at > 0 ? pages[at - 1] : before));
  const stepsOf = (agent: ChildState) => messages.filter(({ childAgent }) => childAgent?.id === agent.id);
  const seenBy = (agent: ChildState) => stepsOf(agent).flatMap(step => step.url ?? []);
  const hasUsedIt = (agent: ChildState, control: string) => {
    const { deeds, visitedUrls = [] } = agent.result ?? {};
    const uses = deeds ?? stepsOf(agent).map(({ actionArgs }) => textOf(actionArgs?.label));
    return hasUsed(uses, control) && (!page || [...visitedUrls, ...seenBy(agent)].some(isThere));
  };
  const hasOpened = ({ result, startTime }: ChildState, seen: readonly string[]) => {
    const { visitedUrls: visited = [], hasLoadedFirst } = result ?? {};
    // A page that was left open in the browser may be from before the fix.
    const last = messages.findLast(step => step.childAgent && step.url && step.timestamp < startTime);
    return isOpened(hasLoadedFirst ? undefined : last?.url, visited) || isOpened(visited[0], seen);
  };
  const isReloaded = (agent: ChildState) =>
    stepsOf(agent).some(step => kindOf(step.actionName ?? '') === 'navigate' && isThere(step.url));
  // A phone has no addresses, and neither has an issue that only its card told of.
  const near = agents.filter(agent =>
    page ? hasOpened(agent, seenBy(agent)) || isReloaded(agent) : isSent || isAbout(agent, issue),
  );
  if (!control && near.length > 0) return 'as_before';
  if (control && agents.some(agent => hasUsedIt(agent, control) && (page || near.includes(agent))))
    return 'as_before';
  // Where a dead link or a failed payment has led to, nobody comes any more once that is mended.
  const [way] = issue.evidence?.actions ?? [];
  const isLedThere = way !== undefined && INPUTS.includes(kindOf(way.toolName)!);
  const used = control ?? way?.intent;
  const witnesses = isLedThere ? agents : near;
  const isSame =
    used && witnesses.length > 0 && (await wouldHaveMet(runtime, toReportedIssue(issue), used, witnesses));
  return isSame ? 'otherwise' : undefined;
}

/** For the user and the lead agent, where nobody has done it. */
export function tellWhatIsMissing(issue: IssueRecord): string {
  const control = controlBehind(issue);
  const { url } = issue;
  return control
    ? `Nobody has looked: it shows when "${control}" is used${url && ` at ${url}`}, and no agent has done that.`
    : `Nobody has looked: no agent has opened ${url || 'its page'}, where it was found.`;
}
