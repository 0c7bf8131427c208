// The project's saved plans, and what came of their runs.
import type {
  ChatSession,
  TestPlanRecord,
  TestPlanV2Run,
  TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';

export async function handleListTestPlans(
  runtime: CoordinatorRuntime,
  _call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  // The store and its `list` are both optional. Without them the model sees an empty list and no
  // error.
  const plans = (await runtime.baseDeps.testPlanV2Repo?.list?.(session.projectId)) ?? [];
  return answer({
    plans: plans.map(({ id, title, steps }) => ({ id, title, stepCount: steps?.length ?? 0 })),
  });
}

export async function handleLoadTestPlan(
  runtime: CoordinatorRuntime,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  // An id from another project ends up as "not found" too, because `findPlan` compares projects.
  const plan = await findPlan(runtime, session, textArgument(args.id));
  if (!plan) return answer({ status: 'error', error: planNotFound(args.id) });
  return answer(showPlan(runtime, plan));
}

/** The model changes a plan by what it has read of it. */
export function showPlan({ chat }: CoordinatorRuntime, plan: TestPlanRecord) {
  // The wording is noted at the moment of reading, under the plan's id, and a later reading
  // replaces it. Any tool that shows a plan to the model should go through here, or the note falls
  // behind what the model has seen.
  const { id, title, authMode, steps } = plan;
  chat.readPlans.set(id, wordsOfPlan(plan));
  return { id, title, authMode, steps };
}

/** What people write of a plan. Runs add to the rest. */
export const wordsOfPlan = ({ title, steps }: TestPlanRecord): string =>
  JSON.stringify([
    title,
    ...steps.map(({ type, text, criteria = [] }) => [
      type,
      text,
      ...criteria.map(({ check, expectedValue }) => [check, expectedValue]),
    ]),
  ]);

/**
 * Takes the raw argument, which may be anything a model writes. If no text comes of it, the
 * message says "(no id)" instead of ending in a gap.
 */
export const planNotFound = (id: unknown): string =>
  `Test plan not found: ${textArgument(id) || '(no id)'}. \`list_test_plans\` shows all.`;

/** Models mix up ids, also with those of other projects. */
export async function findPlan(
  { baseDeps: { testPlanV2Repo } }: CoordinatorRuntime,
  { projectId }: Pick<ChatSession, 'projectId'>,
  id: string,
): Promise<TestPlanRecord | undefined> {
  // `get` is preferred where the store has it, and otherwise the project's list is searched. As
  // `get` knows nothing of the project, the comparison below is needed for it.
  const plan = testPlanV2Repo?.get
    ? await testPlanV2Repo.get(id)
    : (await testPlanV2Repo?.list?.(projectId))?.find(each => each.id === id);
  return plan?.projectId === projectId ? plan : undefined;
}

// ---- Runs

const MOST_RUNS = 5;

export async function handleListRuns(
  runtime: CoordinatorRuntime,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  // The run store is asked by plan id alone, so finding the plan within this project first is what
  // confines the runs to the project.
  const plan = await findPlan(runtime, session, textArgument(args.test_plan_id));
  if (!plan) return answer({ status: 'error', error: planNotFound(args.test_plan_id) });
  const runs = (await runtime.baseDeps.testPlanV2RunRepo?.list?.(plan.id)) ?? [];
  // A limit of -3 becomes 0 and gives no runs. Without the `Math.max`, `slice(0, -3)` would drop
  // the last three instead. Anything that is not a number, such as "10", falls back to
  // `MOST_RUNS`. The runs are taken from the front, in the order in which the store lists them.
  const limit = typeof args.limit === 'number' ? Math.max(args.limit, 0) : MOST_RUNS;
  return answer({
    runs: runs.slice(0, limit).map(({ id, status, createdAt, endedAt, summary, stepResults = [] }) => ({
      id,
      status,
      createdAt,
      endedAt,
      summary,
      stepCount: stepResults.length,
    })),
  });
}

export async function handleGetRunResults(
  runtime: CoordinatorRuntime,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  // A run is fetched by its id alone, hence the check of its project. A run of another project
  // gets the same answer as one that does not exist.
  const run = await runtime.baseDeps.testPlanV2RunRepo?.get?.(textArgument(args.run_id));
  return answer(
    run?.projectId === session.projectId
      ? describeRun(run)
      : { status: 'error', error: 'Run not found. `list_runs` shows the runs of a plan.' },
  );
}

/** A record also holds the run's whole chat and what its grading learned. */
const describeRun = ({ id, testPlanId, status, summary, errorMessage, stepResults = [] }: TestPlanV2Run) => ({
  run_id: id,
  test_plan_id: testPlanId,
  status,
  summary,
  errorMessage,
  steps: stepResults.map(describeStep),
});

/**
 * `step` and `criteriaResults` may be missing from a stored result. Their fields are then
 * undefined, and the step still shows its status and note.
 */
const describeStep = ({ stepIndex, status, note, step, criteriaResults }: TestPlanV2StepResult) => ({
  step_index: stepIndex,
  text: step?.text,
  status,
  note,
  criteria: criteriaResults?.map(result => ({
    check: result.check,
    strict: result.strict,
    passed: result.passed,
    note: result.note,
    observed: result.observed,
  })),
});
