// What a Runner can do besides acting on the app under test.
import { STEP_STATUSES } from '@zorvanta/shared-types';
import { z } from 'zod';
import { blockFields, checkEmail, readSourceDocument, reportIssue } from './agentToolDefs.ts';
import {
  BROWSER_TOOL_SET_WITH_INTENT,
  BROWSER_TOOL_SET_WITH_INTENT_SNAPSHOT_ONLY,
} from './browserToolDefs.ts';
import { type AiToolDefinition, type DefinedTool, defineTool, toToolSet } from './defineTool.ts';
import { getMobileToolSetWithIntentForPlatform } from './mobileToolDefs.ts';
import { checkUpdatedSteps, step_edit_schema, stepEditFields } from './planStepSchemas.ts';

// ---- Running the plan ----

export const signal_step_schema = z.object({ stepIndex: z.number().describe('From 1') });
/**
 * Stands in the sets for running only; the sets for editing and for concluding leave it out, since
 * no step is begun there.
 */
export const signalStep = defineTool('signal_step', 'Begin a step of the plan.', signal_step_schema);

/**
 * The two indexes tie a result to its numbered check. They are required here but left out of the
 * declared form of run_complete, where a result is recognised by the text of its check alone.
 */
export const criteria_result_schema = z.object({
  stepIndex: z.number().int().describe('Of the step that it stands under'),
  criterionIndex: z.number().int().describe('The number that the plan prints in front of the check'),
  check: z.string().describe('The text of the check'),
  passed: z.boolean(),
  note: z.string().optional().describe('What the page showed, in quotes and letter by letter'),
  observed: z
    .string()
    .optional()
    .describe('If the check is about a single value: just that, as the page shows it, such as "€42.00"'),
});

/**
 * criteriaResults is optional because setup and action steps have no numbered checks to answer.
 */
export const step_result_schema = z.object({
  stepIndex: z.number(),
  status: z
    .enum(STEP_STATUSES)
    .describe('"warning", not "failed", if only checks marked "(warning only)" are missed: the run may pass'),
  note: z.string().optional(),
  criteriaResults: z
    .array(criteria_result_schema)
    .optional()
    .describe('For verify steps: one for each check that the plan numbers, and no others'),
});

/**
 * The run as a whole has two outcomes, so a step's "warning" must be settled as passed or failed
 * here. An array of any length fits stepResults; one entry for each step is asked for in the
 * description only.
 */
export const run_complete_schema = z.object({
  status: z.enum(['passed', 'failed']),
  summary: z.string(),
  stepResults: z.array(step_result_schema).describe('One for each step of the plan, setup steps included'),
  reflection: z
    .string()
    .describe('What would make the next run faster: wrong clicks, second tries, confusing controls'),
});
/**
 * The omitted paths name fields straight through the arrays, without an item position. They change
 * the declaration alone: run_complete_schema itself still requires both indexes.
 */
export const runComplete = defineTool(
  'run_complete',
  'End the run with your verdict on every step. If it comes back, its answer says what is missing: do that, then send the whole report again.',
  run_complete_schema,
  {
    declaration: {
      omit: ['stepResults.criteriaResults.stepIndex', 'stepResults.criteriaResults.criterionIndex'],
    },
  },
);

/**
 * Both fields are strings, so a number is saved as text. The key has to repeat the plan's wording
 * for a later step or plan to find the value under it.
 */
export const save_to_memory_schema = z.object({
  key: z.string().describe('As the plan names it, such as "last contract number"'),
  value: z.string(),
});
/** For running turns only, so it stands in no fixed set. */
export const saveToMemory = defineTool(
  'save_to_memory',
  'Save a value for later steps and for the plans that run after this one. Only when the plan asks for it.',
  save_to_memory_schema,
  { declaration: false },
);

// ---- Reporting ----

export const exploration_blocked_schema = z.object({
  stepIndex: z.number().describe('The step that cannot be done'),
  ...blockFields,
  failedSteps: z
    .array(z.object({ stepIndex: z.number(), note: z.string().describe('What the app did') }))
    .describe(
      'Steps at which the app itself did something wrong: with any, the run has failed. A step that only lacks something from the user is none of them',
    ),
});
/**
 * failedSteps is required, so a run that is merely blocked sends an empty array. One entry or more
 * turns the missing verdict into a failure.
 */
export const explorationBlocked = defineTool(
  'exploration_blocked',
  'End the run early, because the rest of the plan cannot be done without the user. It has no verdict then, unless a step has failed. Report the defects behind it first. How long it took is measured: say nothing of it.',
  exploration_blocked_schema,
);

// ---- Changing the plan ----

export const propose_update_schema = z
  .object({
    reason: z.string().describe('For the user'),
    stepIndex: stepEditFields.stepIndex.optional(),
    action: stepEditFields.action.optional(),
    newStep: stepEditFields.newStep,
    newSteps: stepEditFields.newSteps,
    updates: z
      .array(step_edit_schema)
      .optional()
      .describe('For changes in several places: one entry for each, in place of the four fields above'),
  })
  .superRefine(checkUpdatedSteps);
/**
 * A call takes one of two shapes: a single edit in the top-level fields, or several in updates.
 * That is why the schema leaves stepIndex and action optional. The declared form drops updates, so
 * only the single edit remains and both fields become required there. The flatMap yields three
 * paths for newStep and the same three for newSteps, which must be kept in step with each other.
 */
export const proposeUpdate = defineTool(
  'propose_update',
  'Propose changes of the plan, which the user applies or not, and end your turn.',
  propose_update_schema,
  {
    declaration: {
      omit: [
        'updates',
        ...['newStep', 'newSteps'].flatMap(steps => [
          `${steps}.verbatimInput`,
          `${steps}.criteria.expectedValue`,
          `${steps}.criteria.factKind`,
        ]),
      ],
      required: ['stepIndex', 'action'],
    },
  },
);

/**
 * The role is trimmed before its length is checked, so a role of spaces alone is refused. A
 * stepIndex that is given must be a whole number from 1, in line with the count of the plan's
 * steps.
 */
export const run_with_credential_role_schema = z.object({
  stepIndex: z
    .number()
    .int()
    .min(1)
    .optional()
    .describe('The sign-in step. Leave it out only if there are several and the user named none'),
  role: z.string().trim().min(1).describe('The account role, as the user named it'),
});
/**
 * Missing from runnerMetaTools on purpose of its use: it starts a run from the chat, so it stands
 * in the edit-only set and not among the tools of a run in progress.
 */
export const runWithCredentialRole = defineTool(
  'run_with_credential_role',
  'Run the plan once with another account. The plan itself stays as it is.',
  run_with_credential_role_schema,
);

// ---- The sets ----

export const runnerMetaTools: DefinedTool[] = [
  signalStep,
  runComplete,
  proposeUpdate,
  reportIssue,
  explorationBlocked,
  checkEmail,
  readSourceDocument,
];

/**
 * Built once and spread into the browser and mobile sets below, so a tool added to runnerMetaTools
 * reaches all of them.
 */
export const RUNNER_META_TOOL_SET = toToolSet(runnerMetaTools);

/**
 * The actions come first and the Runner's own tools after them. The tests rely on this order, and
 * with equal names the later spread would win.
 */
export const RUNNER_TOOL_SET: Record<string, AiToolDefinition> = {
  ...BROWSER_TOOL_SET_WITH_INTENT,
  ...RUNNER_META_TOOL_SET,
};
/**
 * Differs from the set above only in its browser part, which offers the snapshot tool and no
 * full-page screenshot.
 */
export const RUNNER_TOOL_SET_SNAPSHOT_ONLY: Record<string, AiToolDefinition> = {
  ...BROWSER_TOOL_SET_WITH_INTENT_SNAPSHOT_ONLY,
  ...RUNNER_META_TOOL_SET,
};
/**
 * A function, because the actions depend on the platform: iOS, for one, accepts no BACK button.
 */
export const getMobileRunnerToolSet = (platform: string): Record<string, AiToolDefinition> => ({
  ...getMobileToolSetWithIntentForPlatform(platform),
  ...RUNNER_META_TOOL_SET,
});

/** In a saved plan's chat the Runner answers requests for changes with proposals and nothing else. */
export const RUNNER_TOOL_SET_EDIT_ONLY = toToolSet([proposeUpdate, runWithCredentialRole]);
/** A run that was halted gets one more turn to say how far it came. */
export const RUNNER_TOOL_SET_CONCLUDE_ONLY = toToolSet([runComplete]);
