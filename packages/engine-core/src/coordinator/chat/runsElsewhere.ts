// Saved plans also run from their own pages and in other chats, and how they fare there counts in this one.
import { type ChatSession, isDecisive, runVerdict, type TestPlanV2Run } from '@zorvanta/shared-types';
import type { ChildState, EndedRun } from '../../contracts/coordinator.ts';
import { resolveSavedPlanInitialUrl } from '../../plans/planAddresses.ts';
import type { LeadAgent } from '../lead.ts';
import { labelOfRun } from './runsInWords.ts';

/** Of one plan. A project may have hundreds of them, each with years of runs. */
const MOST_RUNS = 50;

/** The last one that came to a verdict. */
export async function lastRunElsewhere(
  { baseDeps, sessionId }: LeadAgent,
  planId: string,
  since = 0,
): Promise<TestPlanV2Run | undefined> {
  const runs = (await baseDeps.testPlanV2RunRepo?.list?.(planId, MOST_RUNS).catch(() => [])) ?? [];
  return runs.find(
    run => run.createdAt > since && !run.sessionId.startsWith(`${sessionId}:`) && isDecisive(runVerdict(run)),
  );
}

/** A plan that has run in this chat, as it fares now. */
export async function asItFaresNow(runtime: LeadAgent, child: ChildState): Promise<ChildState> {
  const { planId, run, endTime } = child;
  const later = planId && run && (await lastRunElsewhere(runtime, planId, endTime));
  return later ? { ...child, run: { startUrl: run.startUrl, ...endOf(later) } } : child;
}

/** For whoever asks about a release. Of plans that have run elsewhere only a failure counts: an old pass says nothing of today. */
export async function latestRuns(
  runtime: LeadAgent,
  { projectId }: Pick<ChatSession, 'projectId'>,
): Promise<ChildState[]> {
  const { baseDeps, turn } = runtime;
  const plans = (await baseDeps.testPlanV2Repo?.list?.(projectId).catch(() => [])) ?? [];
  const others = plans.filter(({ id }) => !turn.earlierRuns.some(({ planId }) => planId === id));
  const failed = others.map(async (plan): Promise<ChildState[]> => {
    const last = await lastRunElsewhere(runtime, plan.id);
    if (!last || runVerdict(last) !== 'fail') return [];
    const startUrl = resolveSavedPlanInitialUrl(plan.config?.initialUrl, plan);
    const child = { id: last.id, label: labelOfRun(plan.title), type: 'runner', planId: plan.id } as const;
    const run = { startUrl, ...endOf(last) };
    return [{ ...child, status: 'completed', background: true, startTime: last.createdAt, run }];
  });
  const own = turn.earlierRuns.map(child => asItFaresNow(runtime, child));
  return [...(await Promise.all(own)), ...(await Promise.all(failed)).flat()];
}

const endOf = (run: TestPlanV2Run): EndedRun => ({
  ...{ id: run.id, status: run.status, summary: run.summary },
  verdict: runVerdict(run),
});
