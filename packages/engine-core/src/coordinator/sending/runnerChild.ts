// A Runner executes one saved plan for the Coordinator.
import {
  type ChatSession,
  type LayoutPreset,
  newId,
  runVerdict,
  type SessionConfig,
  screenOf,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import type { AgentDependencies, ChildState } from '../../contracts/coordinator.ts';
import type { PlanRunner } from '../../contracts/runner.ts';
import { messageOf } from '../../errors/errorText.ts';
import { movedTo, resolveSavedPlanInitialUrl } from '../../plans/planAddresses.ts';
import { nextChildId } from '../chat/childNumbers.ts';
import { labelOfRun, tellSize } from '../chat/runsInWords.ts';
import { keepChildResult } from '../chat/unfinishedWork.ts';
import { isSameSite } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { distinctName } from '../project/areaNames.ts';
import { findPlan, planNotFound } from '../project/savedPlans.ts';
import { isAlsoMeant } from '../scoping/ownSite.ts';
import { settlePlace } from '../scoping/settlePlace.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { startAside } from './background.ts';
import { type ChildEnd, endChild, recordEnd } from './child/childEnd.ts';
import { announceStart, forwardEvents, senderOf } from './child/childEvents.ts';
import { childResultMessage } from './child/childResult.ts';
import { type RunEnd, runAgent } from './child/childRun.ts';
import { childDeps, childSession } from './child/childSession.ts';
import { showFindings } from './child/findingCards.ts';
import { notStarted } from './decideOrder.ts';
import type { EnteredChild, SpawnOutcome, SpawnRequest } from './order.ts';
import { describeOtherAgents } from './otherAgents.ts';
import { inPlace } from './planPlace.ts';
import { wordsBehindRun } from './userWords.ts';

/**
 * Turns a request to run a saved plan into a child of the turn, or into a refusal that says why
 * nothing started. The plan is first looked up and tied to an address; only then is a child
 * registered in turn.childStates and announced, because a refusal must leave no running child
 * behind. runPlan then drives the runner and folds its events, stored record and errors into one
 * ChildEnd. A foreground child is awaited here, while a background one is handed to startAside
 * with the same work. turn.untestedAreas carries a refused address from one attempt to the next.
 */
export async function spawnRunner(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  { session: chat, args, iteration, isModelCall }: SpawnRequest,
): Promise<SpawnOutcome> {
  const { test_plan_id, prompt, scope } = args;
  const layout = turn.layout ?? args.layout;
  const refuse = (reason: string): SpawnOutcome => ({ kind: 'refused', reason });
  if (!test_plan_id) return refuse('No test_plan_id specified — required for runner type');
  const saved = await findPlan(runtime, chat, test_plan_id);
  if (!saved) return refuse(planNotFound(test_plan_id));
  // Only calls by the model have their scope checked here; other callers skip it.
  const unsettled = isModelCall && (await settlePlace(runtime, chat, scope));
  if (unsettled) return refuse(notStarted(unsettled));
  const place = scope?.find(address => isAlsoMeant(runtime, address));
  // A copy, so the chat keeps its own address. Only the origin is taken: a scope entry ending in
  // /login?x=1 loses that path and query.
  const session = place ? { ...chat, config: { ...chat.config, initialUrl: new URL(place).origin } } : chat;
  const address = resolveSavedPlanInitialUrl(session.config.initialUrl, saved);
  const { initialUrl: there = '' } = session.config;
  const label = labelOfRun(saved.title);
  // URL.parse gives null where new URL would throw, so a plan without a usable address goes on to
  // inPlace.
  const begin = URL.parse(address ?? '');
  const whyNot = `begins at ${begin?.origin}; name that address to have it run there`;
  // The stored reason must match word for word. If the plan now begins at another origin, the text
  // differs and the earlier refusal no longer counts.
  const wasRefused = turn.untestedAreas.get(label) === whyNot;
  // Only who has read why it did not run says with `scope` that it is meant for there.
  const isMeantThere = wasRefused && scope?.some(entry => isSameSite(entry, there));
  // The plan is moved outright only on a second attempt that names the address after a refusal. A
  // first attempt goes through inPlace even if its scope names the address, and a falsy answer
  // there means refusal.
  const placed =
    begin && isMeantThere
      ? movedTo(saved, begin, new URL(there))
      : await inPlace(runtime, session, saved, { title: saved.title, address });
  const name = [label, place && new URL(place).host, tellSize(layout)].filter(Boolean).join(', ');
  if (!placed) {
    turn.untestedAreas.set(label, whyNot);
    // The refusal is kept as a failed child result as well, since the untestedAreas entry lives on
    // the turn.
    await keepChildResult(runtime, notRun(saved, name, whyNot));
    return refuse(notStarted(`"${saved.title}" ${whyNotThere(begin?.origin, there)}`));
  }
  // Removes only the refusal written below for this same origin; an entry with another reason
  // under this label stays.
  if (wasRefused) turn.untestedAreas.delete(label);
  // Steps and config come from the placed plan, the rest from the saved one, so the id still
  // points to the stored plan.
  const plan = { ...saved, steps: placed.steps, config: placed.config };
  // Compared by identity with placed, because plan is a new object even when nothing was moved.
  const isMoved = placed !== saved;
  const tools = toolsForRuns(runtime.baseDeps);
  if (!tools) return refuse('Saved plans cannot be run yet in this installation. Tell the user so.');

  // There is one phone.
  const background = args.background === true && session.config.platform !== 'mobile';
  const id = await nextChildId(runtime);
  // Earlier runs of this same plan are left out, so running it again does not count as a clash of
  // names.
  const others = [...turn.earlierRuns, ...turn.childStates.values()].filter(
    ({ planId }) => planId !== plan.id,
  );
  const child: ChildState = {
    id,
    // Plans may have the same title, or begin alike, and one may run in several places and sizes.
    label: distinctName(name, others),
    type: 'runner',
    planId: plan.id,
    status: background ? 'pending' : 'running',
    background,
    startTime: Date.now(),
  };
  // Entered after the label is chosen, so the child is not compared with itself, and before the
  // announcement and the run.
  turn.childStates.set(child.id, child);
  const entered = { child, sender: senderOf(child, iteration) };
  await announceStart(runtime, entered, { prompt, test_plan_id });

  const work = async () => {
    const end = await runPlan(runtime, turn, { session, plan, isMoved, layout, tools }, entered);
    // Only a background child gets a result message; a foreground one is returned to the caller in
    // the outcome.
    endChild(runtime, turn, child, end, background ? childResultMessage : undefined);
    await recordEnd(runtime, turn, entered);
  };
  if (background) return startAside(runtime, turn, entered, work);
  await work();
  return { kind: 'ended', child, halted: false };
}

/** Later turns must not take it for one that is well. */
const notRun = ({ id }: TestPlanRecord, label: string, error: string): ChildState => ({
  ...{ id: newId('refused'), label, type: 'runner', planId: id, status: 'failed', background: false, error },
  ...{ startTime: Date.now(), endTime: Date.now() },
});

const whyNotThere = (origin: string | undefined, there: string): string =>
  `begins at ${origin}. As far as anybody knows, the user wants it to run neither there nor at ${there}. Run the others, and tell the user that this one did not run. Only if the user has said that the app of this very plan is at ${there}, send it again with that address in \`scope\`.`;

interface PlanOrder {
  session: ChatSession;
  plan: TestPlanRecord;
  /** It is not the plan that is stored. */
  isMoved: boolean;
  layout: LayoutPreset | undefined;
  tools: NonNullable<ReturnType<typeof toolsForRuns>>;
}

/** Nothing where this installation cannot run plans. */
function toolsForRuns(deps: AgentDependencies) {
  // All four or nothing, so runPlan needs no checks of its own for them.
  const { createRunner, computerUseService, secretsService, testPlanV2RunRepo } = deps;
  if (!createRunner || !computerUseService || !secretsService || !testPlanV2RunRepo) return undefined;
  return { createRunner, computerUseService, secretsService, testPlanV2RunRepo };
}

async function runPlan(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  { session, plan, isMoved, layout, tools }: PlanOrder,
  entered: EnteredChild,
): Promise<ChildEnd> {
  const { child, sender } = entered;
  const { createRunner, ...services } = tools;
  const { testPlanV2Repo } = runtime.baseDeps;
  const own = childSession(session, {
    id: `${runtime.sessionId}:${child.id}`,
    kind: 'test_run',
    config: inSizeOf(layout ? screenOf(layout) : plan.config, session.config),
  });
  // Declared outside the try so that finally can reach it; it is still empty if createRunner
  // throws.
  const listening: (() => void)[] = [];
  try {
    const runner = createRunner(own.id, {
      ...childDeps(runtime, own),
      ...services,
      // Each registers with an address of its own, or the app knows it from the test that made the plan.
      emailPolicyResolver: runtime.baseDeps.emailPolicyResolver,
      // Runs that go on side by side change no plan.
      testPlanV2Repo: child.background || isMoved ? undefined : testPlanV2Repo,
    });
    listening.push(forwardEvents(runtime, runner, sender), showFindings(runtime, entered, runner));
    // Must come before startRun, or a run:started event could pass unheard.
    const heard = listenTo(runner);
    const userWords = wordsBehindRun(turn);
    const otherAgents = await describeOtherAgents(runtime, turn, child);
    const work = () => runner.startRun(own, plan, { suppressNotifications: true, userWords, otherAgents });
    const how = await runAgent(runtime, turn, runner, work);
    // The record from run:completed wins. A run that began but never reported completion is looked
    // up by the id it announced, and without an id there is no record.
    const run = heard.run ?? (heard.runId && (await services.testPlanV2RunRepo.get?.(heard.runId)));
    const { run: ended, ...end } = endOfRun(how, run || undefined, heard.refusal);
    const { initialUrl } = own.config;
    return ended
      ? { ...end, run: { ...ended, startUrl: resolveSavedPlanInitialUrl(initialUrl, plan) ?? initialUrl } }
      : end;
  } catch (thrown) {
    const error = messageOf(thrown);
    runtime.log('error', 'CoordinatorRuntime', 'Runner child failed', { childId: child.id, error });
    return { status: 'failed', error };
  } finally {
    for (const stop of listening) stop();
  }
}

/** That of the plan, if the user wants no other: a defect that only a phone shows would pass in the size of the chat. */
function inSizeOf(wanted: Partial<SessionConfig> | undefined, config: SessionConfig): SessionConfig {
  // Both sides are needed: a width of 1280 without a height leaves the session's config as it is.
  // Otherwise just the preset and the two sides are taken over, so the plan's address does not
  // slip in here.
  if (!wanted?.screenWidth || !wanted.screenHeight) return config;
  const { layoutPreset, screenWidth, screenHeight } = wanted;
  return { ...config, layoutPreset, screenWidth, screenHeight };
}

/** Which run was this one's, the Runner itself says: the plan's newest record may be that of another. */
function listenTo(runner: PlanRunner) {
  // The handlers fill this object later, so read its fields after the run and do not destructure
  // it early.
  const heard: { runId?: string; run?: TestPlanV2Run; refusal?: string } = {};
  runner.on('run:started', ({ runId }) => {
    heard.runId = runId;
  });
  runner.on('run:completed', ({ run }) => {
    heard.run = run;
  });
  runner.on('session:error', ({ error }) => {
    heard.refusal = error;
  });
  return heard;
}

function endOfRun(how: RunEnd, record: TestPlanV2Run | undefined, refusal: string | undefined): ChildEnd {
  const run = record && {
    id: record.id,
    status: record.status,
    summary: record.summary,
    dismissedCauses: record.dismissedCauses,
    verdict: runVerdict(record),
  };
  // A finished record counts even if the agent was stopped just afterwards. Here completed means
  // that the run reached its end; whether the tests passed is told by the verdict.
  if (run && run.status !== 'running' && run.status !== 'cancelled') return { status: 'completed', run };
  // Reached with a record still running or cancelled, or with a stop before any record existed.
  // What is left for the last line is a run without a record that nobody stopped.
  if (how === 'stopped' || run)
    return { status: 'interrupted', run, error: 'Stopped before the run was done' };
  return { status: 'failed', error: refusal ?? 'The run did not begin' };
}
