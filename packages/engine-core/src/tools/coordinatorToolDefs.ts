// What the lead agent can do. It never drives a browser itself.
import { z } from 'zod';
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

const noArguments = z.object({});

// ---- Child agents ----

export const spawn_agent_schema = z.object({
  type: z
    .enum(['explorer', 'runner'])
    .describe(
      '"explorer": open-ended exploration, navigation, bug discovery. "runner": execute a structured test plan with pass/fail results.',
    ),
  label: z
    .string()
    .describe('Short UI label: the area name from the plan. No site URL and no "Testing" prefix.'),
  prompt: z
    .string()
    .describe(
      "The child's instruction: task, target URL or screen, what to look for. Keep user-supplied URL paths exactly. Include only the steps the CURRENT user message asks for: earlier turns' plans and results are read-only history, not a checklist for this child.",
    ),
  scope: z.array(z.string()).optional().describe('URL paths or screen names the child must stay within'),
  context: z
    .string()
    .optional()
    .describe(
      'Learnings from earlier children in the session: navigation tips, credentials used, known issues',
    ),
  max_iterations: z
    .number()
    .optional()
    .describe('Iteration budget the child is told to stay within. Omit for a normal task.'),
  background: z
    .boolean()
    .optional()
    .describe('true runs the child in the background, with results delivered later'),
  test_plan_id: z.string().optional().describe('The plan to run. Required when type is runner.'),
  is_discovery: z
    .boolean()
    .optional()
    .describe('Discovery or mapping run: the explorer produces structured discovered areas'),
  tests_logged_out: z
    .boolean()
    .optional()
    .describe(
      "true ONLY when login, signup or logout itself is under test. The child then starts from a clean logged-out browser instead of the project's saved signed-in session.",
    ),
  ...areaIntentFields,
  allowAuthStateMutation: z
    .boolean()
    .optional()
    .describe(
      'Security-test exception: true ONLY when the user asked this exact child to test whether changing auth, identity or role state in cookies, localStorage or sessionStorage bypasses authorization. Never set it merely to reach a role-gated page or work around insufficient credentials.',
    ),
});
export const spawnAgent = coordinatorTool(
  'spawn_agent',
  `Start a child agent with its own browser session: "explorer" discovers, "runner" executes a test plan. Give the child enough context to work alone.
By default this blocks until the child completes, and returns structured results. With background true it returns at once, and results arrive later as [CHILD_RESULT] messages. Use background for parallel testing of independent areas, max 4 concurrent.`,
  spawn_agent_schema,
);

// ---- The user ----

export const present_checkpoint_schema = z.object({
  type: z.enum(['scope', 'plan', 'findings']),
  title: z.string(),
  data: z
    .union([scope_checkpoint_schema, plan_checkpoint_schema, findings_checkpoint_schema])
    .describe(
      'Follows type. scope: {areas, needs, initial_plans}. plan: {plans}. findings: {tested_areas, verdict, suggestions}.',
    ),
});
export const presentCheckpoint = coordinatorTool(
  'present_checkpoint',
  `Pause for the user to review, edit and approve.
- "scope": after discovery, with the areas and the credential or access needs.
- "plan": before testing one area.
- "findings": after testing and before the final report.
Calling this tool ends the current turn.`,
  present_checkpoint_schema,
);

export const ask_user_schema = z.object({
  question: z.string(),
  context: z.string().optional(),
  expectsFile: z
    .boolean()
    .optional()
    .describe(
      'true when the question asks for a file. The reply that carries it continues the current task and may consist of the attachment alone.',
    ),
});
export const askUser = coordinatorTool(
  'ask_user',
  'An escape hatch for unexpected one-off needs: ambiguous instructions, unexpected app states, decisions outside the testing scope. Credential and access requests belong in a "scope" checkpoint. Ends the turn and waits for the reply.',
  ask_user_schema,
);

// ---- What is known of the project ----

export const updateAppMap = coordinatorTool(
  'update_app_map',
  'Persist structural knowledge of the app after each child completes. Patches are incremental: never rewrite the full map.',
  update_app_map_schema,
);
export const readAppMap = coordinatorTool(
  'read_app_map',
  'Return the full structured model of the app: surfaces, entities, flows.',
  noArguments,
);

export const remember_for_user_schema = z.object({
  text: z.string().describe('The note, exactly as the user requested'),
});
export const rememberForUser = coordinatorTool(
  'remember_for_user',
  'Save a USER-REQUESTED note to project memory. Use only when the user explicitly asks you to remember something, never on your own initiative and never for facts learned from runs.',
  remember_for_user_schema,
);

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
  'List the saved test plans with ids, titles and step counts. Use it to see existing coverage or to find plans to run.',
  noArguments,
);

export const load_test_plan_schema = z.object({ id: z.string() });
export const loadTestPlan = coordinatorTool(
  'load_test_plan',
  'Return a full test plan: title, steps with types and criteria.',
  load_test_plan_schema,
);

export const save_test_plan_schema = z.object({
  id: z.string().optional().describe('An existing plan to update. Omit to create a new plan.'),
  title: z.string(),
  steps: z.array(saved_step_schema).describe('The steps, in order'),
  authMode: authMode
    .optional()
    .describe(
      'Set to "under_test" only when login itself is under test. Omit for ordinary plans: auth tagging is derived from the steps.',
    ),
});
export const saveTestPlan = coordinatorTool(
  'save_test_plan',
  'Create (no id) or update (with id) a test plan of ordered setup, action and verify steps. It must be self-contained and executable from a blank browser session.',
  save_test_plan_schema,
);

export const get_run_results_schema = z.object({ run_id: z.string() });
export const getRunResults = coordinatorTool(
  'get_run_results',
  'Return per-step pass or fail, criteria results and notes of a completed run. Use it after a runner child.',
  get_run_results_schema,
);

export const list_runs_schema = z.object({
  test_plan_id: z.string(),
  limit: z.number().optional().describe('Number of runs (default 5)'),
});
export const listRuns = coordinatorTool(
  'list_runs',
  "List a plan's runs, most recent first: run ids, statuses, timestamps, summaries, step counts.",
  list_runs_schema,
);

export const call_service_endpoint_schema = z.object({
  entity_id: z.string(),
  endpoint_name: z.string().describe('Must match an endpoint registered on that entity'),
  body_overrides: z
    .record(z.string(), z.unknown())
    .optional()
    .describe('Merged over the registered body template'),
});
export const callServiceEndpoint = coordinatorTool(
  'call_service_endpoint',
  'Call an endpoint registered through update_app_map to set up an entity state that the UI cannot reach (a refunded order, a suspended account), before you spawn an explorer. Returns the HTTP status and body.',
  call_service_endpoint_schema,
);

export const resolve_issue_schema = z.object({
  issue_id: z.string(),
  reason: z.string().describe('For example "Not reproduced on re-test"'),
});
export const resolveIssue = coordinatorTool(
  'resolve_issue',
  'Close an issue after a re-test no longer reproduces it. A "confirmed" issue becomes "resolved"; a draft or pending issue becomes "dismissed".',
  resolve_issue_schema,
);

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
