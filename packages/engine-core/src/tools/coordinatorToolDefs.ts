// What the lead agent can do. It never drives a browser itself.
import { LAYOUT_PRESETS } from '@zorvanta/shared-types';
import { z } from 'zod';
import type { CheckpointMessageArgs } from '../contracts/checkpoints.ts';
import { update_app_map_schema } from './appMapSchemas.ts';
import { areaIntentFields, authMode } from './areaIntentFields.ts';
import {
  findings_checkpoint_schema,
  plan_checkpoint_schema,
  scope_checkpoint_schema,
} from './checkpointSchemas.ts';
import { type DefinedTool, defineTool, toToolSet } from './defineTool.ts';
import { saved_step_schema } from './planStepSchemas.ts';

/** The lead agent is driven through the model library only. */
const coordinatorTool = <Schema extends z.ZodObject>(
  name: string,
  description: string,
  schema: Schema,
): DefinedTool<Schema> => defineTool(name, description, schema, { declaration: false });

/**
 * For tools that take nothing. `coordinatorTool` accepts only an object schema, so they get an
 * empty one instead of none. Zod drops unknown keys from such an object, so a stray argument is no
 * error.
 */
const noArguments = z.object({});

// ---- Child agents ----

export const spawn_agent_schema = z.object({
  type: z
    .enum(['explorer', 'runner'])
    .describe(
      '"explorer": tests or maps something. "runner": runs a saved plan, always as it stands: what the user wants otherwise this time, such as another value or one more check, takes an explorer with its steps.',
    ),
  label: z.string().describe('What the user sees: the name of the area, without the site or "Testing"'),
  prompt: z
    .string()
    .describe(
      'What to test and where to begin. Only what the user wants now: what earlier turns have done is history. Addresses and file names of the user letter by letter.',
    ),
  scope: z
    .array(z.string())
    .optional()
    .describe(
      'Addresses that the child stays within, or screens of a phone: only such as were seen or given by the user',
    ),
  context: z
    .string()
    .optional()
    .describe('What earlier children have learned and this one needs, such as the way to a page'),
  layout: z
    .enum(LAYOUT_PRESETS)
    .optional()
    .describe('Size of its view, only when the user wants another one than the current viewport'),
  max_iterations: z
    .number()
    .optional()
    .describe('How many actions the child should stay within. Leave it out for an ordinary task.'),
  background: z.boolean().optional().describe('Do not wait for the result'),
  test_plan_id: z.string().optional().describe('For a runner'),
  is_discovery: z
    .boolean()
    .optional()
    .describe(
      'The child maps the whole app and changes nothing. It knows how: `prompt` only needs the address, or the name of an app on a phone.',
    ),
  tests_logged_out: z.boolean().optional().describe('Older form of authMode "under_test"'),
  ...areaIntentFields,
  allowAuthStateMutation: z
    .boolean()
    .optional()
    .describe(
      'true ONLY when the user asked this exact child to test whether changed cookies or stored values get around a login or role. Never to reach a page.',
    ),
});
/**
 * One schema serves both types of child, so what only one of them needs is optional: a runner
 * without `test_plan_id` still parses, and whoever carries out the call has to deal with it. In
 * the schema `allowAuthStateMutation` stands after the spread of the shared fields, so its
 * definition holds even if they had one of that name.
 */
export const spawnAgent = coordinatorTool(
  'spawn_agent',
  `Send out a child agent. It knows nothing of this chat but what you tell it.
Answers with the result when the child is done. With \`background\` it answers at once, and the result comes as a [CHILD_RESULT] message; children without a free place wait for one.`,
  spawn_agent_schema,
);

// ---- The user ----

type CheckpointType = CheckpointMessageArgs['type'];

/**
 * The one place that ties a type of card to its schema; the enum and the union of
 * `present_checkpoint` are both made from it. `satisfies` refuses to compile when a type of the
 * contract has no entry here or an entry has no such type, and it keeps the exact type of each
 * schema, which an annotation would widen.
 */
const CHECKPOINTS = {
  scope: scope_checkpoint_schema,
  plan: plan_checkpoint_schema,
  findings: findings_checkpoint_schema,
} satisfies Record<CheckpointType, z.ZodType>;

/**
 * `Object.keys` is typed as plain strings, hence the cast, which holds because CHECKPOINTS has
 * exactly the keys of the contract. The union is tried in the order scope, plan, findings, and the
 * first match wins, whatever `type` says. Data of `{ plans: [] }` fails as a scope for want of
 * `areas` and then matches as a plan. Data with the fields of both would be taken as a scope and
 * lose `plans`, since Zod drops unknown keys. So `type` and `data` can disagree after parsing.
 */
export const present_checkpoint_schema = z.object({
  type: z.enum(Object.keys(CHECKPOINTS) as CheckpointType[]),
  title: z.string(),
  data: z.union(Object.values(CHECKPOINTS)).describe('Follows `type`'),
});
export const presentCheckpoint = coordinatorTool(
  'present_checkpoint',
  'Show the user a card with what is to be tested, or with what came of it. Ends your turn.',
  present_checkpoint_schema,
);

/**
 * Only the question is required. Without `expectsFile` the parsed value has no such member, so a
 * reader should treat undefined like false.
 */
export const ask_user_schema = z.object({
  question: z.string(),
  context: z.string().optional().describe('Why you ask'),
  expectsFile: z.boolean().optional().describe('true when the answer is a file'),
});
/**
 * Like `present_checkpoint` it ends the turn, so the answer comes as the next message of the user
 * and not as a result that the same turn could work on.
 */
export const askUser = coordinatorTool(
  'ask_user',
  'Ask what only the user can decide and nothing else tells you. Ends your turn; the reply goes on with the same task.',
  ask_user_schema,
);

// ---- What is known of the project ----

export const updateAppMap = coordinatorTool(
  'update_app_map',
  'Add what children have learned about how the app is built: send only what is new or changed, in the same answer as your next call.',
  update_app_map_schema,
);
/**
 * The counterpart of `update_app_map`: that one takes only changes, this one gives the whole, so
 * it needs no arguments to choose a part.
 */
export const readAppMap = coordinatorTool(
  'read_app_map',
  'The whole map as it is now: surfaces, entities with their states and endpoints, flows.',
  noArguments,
);

export const remember_for_user_schema = z.object({
  text: z.string().describe('In the words of the user, letter by letter'),
});
/**
 * Takes nothing but the text, since the user's word is enough. A fact that a run has to prove
 * belongs in `save_verified_memory`, which asks for the run and the evidence.
 */
export const rememberForUser = coordinatorTool(
  'remember_for_user',
  'Keep a note for all later chats of the project, only when the user asks you to remember something.',
  remember_for_user_schema,
);

/**
 * Which fields are needed depends on `kind`, yet the object is flat and marks all but `kind`,
 * `text` and `run_id` as optional. Parsing therefore lets a flake-counter without counts through;
 * the demands for each kind stand in the descriptions only. For "fails on 3 of 9 attempts" the
 * counts are 3 and 9, and the text has to state both. By the strict bounds 0 of 9 and 9 of 9 are
 * no flake: the one never failed, the other always did.
 */
export const save_verified_memory_schema = z.object({
  kind: z
    .enum(['selector-repair', 'regression-oracle', 'flake-counter'])
    .describe(
      '"selector-repair": a stale selector or label was corrected. "regression-oracle": a confirmed bug to watch for on later runs. "flake-counter": an observed nondeterminism rate. These are the ONLY writable kinds.',
    ),
  text: z.string().describe('The fact, concise and self-contained'),
  run_id: z.string().describe('The COMPLETED run whose step confirmed the fact'),
  target: z
    .string()
    .optional()
    .describe(
      'Required for selector-repair and regression-oracle: the repaired selector or label, or the bug target. text MUST contain it.',
    ),
  step_index: z
    .number()
    .optional()
    .describe(
      "Required for selector-repair and regression-oracle: the exact step number of the confirming step as the run's step results record it (numbered from 1, as get_run_results shows them). A PASSED step for selector-repair, a FAILED step for regression-oracle. A mismatched or omitted step is rejected.",
    ),
  criterion: z
    .string()
    .optional()
    .describe(
      'Required for selector-repair and regression-oracle: the strict criterion the fact was confirmed against. Its anchor (expected value, reference code or quoted label) must appear in text.',
    ),
  observed_fails: z
    .number()
    .optional()
    .describe(
      'Required for flake-counter: an integer with 0 < observed_fails < observed_total, stated in text',
    ),
  observed_total: z
    .number()
    .optional()
    .describe(
      'Required for flake-counter: the total runs observed, stated in text too (e.g. "fails on 3 of 9 attempts")',
    ),
});
/** Offered only where agents may write to memory, so it stands in no fixed set. */
export const saveVerifiedMemory = coordinatorTool(
  'save_verified_memory',
  `Persist a VERIFIED, machine-checkable fact. Use it only after a run confirms the fact, never speculatively or free-form. The evidence you cite is machine-checked per kind:
- selector-repair: cite the PASSED step_index with a PASSING strict criterion, and pass the repaired selector or label as target. text names both the criterion's anchor and the target.
- regression-oracle: cite the FAILED step and its FAILED strict criterion, with the bug as target. A fully-passing run cannot back an oracle.
- flake-counter: pass both counts (0 < fails < total) and state both in text.
Distinct from remember_for_user.`,
  save_verified_memory_schema,
);

// ---- Plans, runs and issues ----

export const listTestPlans = coordinatorTool(
  'list_test_plans',
  'All saved test plans as they are now: id, title, number of steps, labels.',
  noArguments,
);

export const load_test_plan_schema = z.object({ id: z.string() });
/**
 * The answer has all the steps because `save_test_plan` wants all of them back, also the unchanged
 * ones. A change made from memory would risk leaving some out.
 */
export const loadTestPlan = coordinatorTool(
  'load_test_plan',
  'A saved test plan with all its steps. Read it before you change it.',
  load_test_plan_schema,
);

/**
 * The `id` decides between two acts: with it a saved plan is changed, without it a new one comes
 * into being, even under a title that exists. `authMode` is the shared schema; `optional` and
 * `describe` return new schemas, so the text given here does not reach the other places that use
 * it.
 */
export const save_test_plan_schema = z.object({
  id: z.string().optional().describe('Of the plan to change. Without it a new one is saved.'),
  title: z.string(),
  steps: z.array(saved_step_schema).describe('All of them, also those that stay the same'),
  authMode: authMode
    .optional()
    .describe('"under_test" when signing in is what the plan tests. Otherwise leave it out.'),
  layout: z
    .enum(LAYOUT_PRESETS)
    .optional()
    .describe('Size in which it runs from now on, only when the user wants another one for this plan'),
});
/**
 * What was saved can hold more than what was sent, so a further change should start from the
 * answer and not from the steps of the call.
 */
export const saveTestPlan = coordinatorTool(
  'save_test_plan',
  'Save a test plan, or change a saved one. The answer has it as it was saved: with files, texts and checks of the user that your steps lacked.',
  save_test_plan_schema,
);

export const get_run_results_schema = z.object({ run_id: z.string() });
export const getRunResults = coordinatorTool(
  'get_run_results',
  'How each step of a run went, and each of its checks.',
  get_run_results_schema,
);

/**
 * The 5 stands in the description alone and is no default of the schema. A call without `limit`
 * parses to arguments without it, and the code that runs the tool has to supply the number.
 */
export const list_runs_schema = z.object({
  test_plan_id: z.string(),
  limit: z.number().optional().describe('5 when left out'),
});
export const listRuns = coordinatorTool(
  'list_runs',
  'The runs of a plan, the latest first.',
  list_runs_schema,
);

/**
 * The values are `unknown`, so null, lists and nested objects all pass. Neither the names of the
 * members nor the endpoint are compared with the map here.
 */
export const call_service_endpoint_schema = z.object({
  entity_id: z.string(),
  endpoint_name: z.string().describe('As APP MAP has it'),
  body_overrides: z
    .record(z.string(), z.unknown())
    .optional()
    .describe('Members of the body that are other than in the map'),
});
/**
 * The order matters: a child sent out first could look at the app before its state has changed.
 * And since a child knows only what it is told, the new state has to be in its prompt or context.
 */
export const callServiceEndpoint = coordinatorTool(
  'call_service_endpoint',
  'Bring the app into a state that its pages cannot reach, such as a refunded order, by an endpoint of the map. Do it before you send out the Explorer that needs it, and tell it so.',
  call_service_endpoint_schema,
);

/**
 * One schema for two opposite acts. With an id and a reason alone the issue is closed; `is_defect:
 * true` opens it again. The boolean also admits false, though the description asks for true only.
 * As `issue_id` may hold a title, a lookup by id alone would not find every issue.
 */
export const resolve_issue_schema = z.object({
  issue_id: z.string().describe('Its id, or its title where no list tells the id'),
  reason: z.string().describe('For example "Not reproduced on re-test"'),
  is_defect: z
    .boolean()
    .optional()
    .describe('Only true, and only to open a closed one again, because the user calls it a defect after all'),
});
export const resolveIssue = coordinatorTool(
  'resolve_issue',
  'Close an issue that a new test has not reproduced, or that the user calls no defect. Or open it again.',
  resolve_issue_schema,
);

/**
 * A tool defined above reaches the lead agent through this set only when it is listed here. The
 * set is keyed by the names of the tools. As these were defined with `declaration: false`,
 * `toDeclarations` would pass over them, so the set is the form to use.
 */
export const COORDINATOR_TOOL_SET = toToolSet([
  spawnAgent,
  presentCheckpoint,
  askUser,
  updateAppMap,
  readAppMap,
  rememberForUser,
  listTestPlans,
  loadTestPlan,
  saveTestPlan,
  getRunResults,
  listRuns,
  callServiceEndpoint,
  resolveIssue,
]);
