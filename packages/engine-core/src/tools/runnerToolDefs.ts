// What a Runner can do besides acting on the app under test.
import { z } from 'zod';
import { blockFields, checkEmail, readSourceDocument, report_issue_schema } from './agentToolDefs.ts';
import {
  BROWSER_TOOL_SET_WITH_INTENT,
  BROWSER_TOOL_SET_WITH_INTENT_SNAPSHOT_ONLY,
} from './browserToolDefs.ts';
import { type AiToolDefinition, type DefinedTool, defineTool, toToolSet } from './defineTool.ts';
import { getMobileToolSetWithIntentForPlatform } from './mobileToolDefs.ts';
import { checkUpdatedSteps, step_edit_schema, stepEditFields } from './planStepSchemas.ts';

// ---- Running the plan ----

export const signal_step_schema = z.object({
  stepIndex: z.number().describe('1-based step number from the test plan (step 1, 2, 3...)'),
});
export const signalStep = defineTool(
  'signal_step',
  'Signal that you are starting work on a specific step. Call this BEFORE performing actions for each step to track progress.',
  signal_step_schema,
);

export const criteria_result_schema = z.object({
  stepIndex: z
    .number()
    .int()
    .describe(
      'The 1-based step number this criterion belongs to. MUST equal the stepIndex of the step result it is listed under.',
    ),
  criterionIndex: z
    .number()
    .int()
    .describe(
      "WHICH criterion of that step this grades: the 1-based number the plan prints in front of the bullet (the step's first criterion is 1). This number identifies the criterion, not the check text. Only the numbers the plan printed exist: grading another number is rejected, and the whole run_complete must be resubmitted. Put a problem the plan does not check into the step note or an issue; no criterion can be added.",
    ),
  check: z
    .string()
    .describe(
      'The criterion text, echoed for the human-readable report. Purely descriptive: the criterion is identified by stepIndex and criterionIndex, so paraphrasing changes nothing and invented text grades nothing.',
    ),
  passed: z.boolean(),
  note: z
    .string()
    .optional()
    .describe(
      'For criteria about messages or text: the exact on-screen text (e.g. "Actual text: Incorrect code. Try again."), to capture real UI copy for QA records. When the criterion pins an expected value (an exact count, number or literal), the note MUST state the observed value verbatim in quotes (e.g. Observed value "7"): a passed grade whose note omits the quoted value is treated as unconfirmed.',
    ),
  observed: z
    .string()
    .optional()
    .describe(
      'The value SEEN on screen for this criterion, independent of the expectation: the raw field or value string as rendered (a country "France", an amount "€42.00", a count "7"). No judgement and no restated expectation. Omit when the criterion has no single scalar value to read.',
    ),
});

export const step_result_schema = z.object({
  stepIndex: z.number().describe('1-based test-plan step number (step 1, 2, 3...)'),
  status: z.enum(['passed', 'failed', 'warning', 'skipped']),
  note: z.string().optional(),
  criteriaResults: z
    .array(criteria_result_schema)
    .optional()
    .describe(
      'One entry per criterion that the plan printed for THIS step, identified by its printed number. At most one entry per number, and no number the step does not have: the plan defines the complete set of criteria, and you may not extend it.',
    ),
});

export const run_complete_schema = z.object({
  status: z.enum(['passed', 'failed']),
  summary: z.string(),
  stepResults: z
    .array(step_result_schema)
    .describe(
      'Exactly one entry per test-plan step, covering EVERY step — including setup steps and steps that passed trivially. A run_complete missing any step verdict is rejected.',
    ),
  reflection: z
    .string()
    .describe('Brief self-assessment: wrong clicks, retries, confusing UI elements during the test run.'),
});
export const runComplete = defineTool(
  'run_complete',
  'Complete test run with results.',
  run_complete_schema,
  {
    declaration: {
      omit: ['stepResults.criteriaResults.stepIndex', 'stepResults.criteriaResults.criterionIndex'],
    },
  },
);

export const save_to_memory_schema = z.object({
  key: z.string().describe('A name for the value (e.g. "last short-term booking contract number")'),
  value: z.string().describe('The value to save'),
});
/** For running turns only, so it stands in no fixed set. */
export const saveToMemory = defineTool(
  'save_to_memory',
  'Save a value to run memory. The value will be visible under RUN MEMORY in the system prompt for the remainder of this run (and subsequent plans in a sequential batch). Use whenever the test plan asks you to save data to memory.',
  save_to_memory_schema,
  { declaration: false },
);

// ---- Reporting ----

export const reportIssue = defineTool(
  'report_issue',
  'Report a quality issue detected in the current screenshot. Use for visual glitches, content problems, logical inconsistencies, or UX issues.',
  report_issue_schema,
);

export const exploration_blocked_schema = z.object({
  stepIndex: z.number().describe('1-based step number that is blocked (step 1, 2, 3...)'),
  ...blockFields,
});
export const explorationBlocked = defineTool(
  'exploration_blocked',
  'Report that a step cannot be completed and you need user guidance. Use when an element is unresponsive, expected content is missing, step instructions are unclear, an action failed or the application returned an error. Report the issue first with report_issue, then call this tool. Do NOT improvise workarounds. Do NOT state how long you waited — you have no clock; the runtime measures and records the elapsed time itself. Describe WHAT you observed, not for how long.',
  exploration_blocked_schema,
);

// ---- Changing the plan ----

export const propose_update_schema = z
  .object({
    reason: z.string().describe('Why this change is needed'),
    stepIndex: stepEditFields.stepIndex
      .optional()
      .describe(
        '1-based step to insert or update. For "add", the steps are inserted starting here. Omit when you use updates.',
      ),
    action: stepEditFields.action.optional().describe('Omit when you use updates.'),
    newStep: stepEditFields.newStep,
    newSteps: stepEditFields.newSteps,
    updates: z
      .array(step_edit_schema)
      .optional()
      .describe(
        'For a multi-step rework: one entry per step to change, each with its own stepIndex, action and newStep. Use it instead of several separate proposals when the user asks to change several steps at once.',
      ),
  })
  .superRefine(checkUpdatedSteps);
export const proposeUpdate = defineTool(
  'propose_update',
  'Propose changes to the test plan. User must approve before applying. Use the newSteps array to add multiple contiguous steps, or the updates array to change several steps (update/add/remove) in one proposal. For a durable login-role change, update the existing login step and include both newStep.authRole="login" and newStep.credentialRole.',
  propose_update_schema,
  {
    declaration: {
      omit: ['updates', 'newStep.criteria.factKind', 'newSteps.criteria.factKind'],
      required: ['stepIndex', 'action'],
      description:
        'Propose changes to the test plan. User must approve before applying. Use newSteps array for adding multiple steps. For a durable login-role change, update the existing login step and include both newStep.authRole="login" and newStep.credentialRole.',
    },
  },
);

export const run_with_credential_role_schema = z.object({
  stepIndex: z
    .number()
    .int()
    .min(1)
    .optional()
    .describe(
      '1-based index of the saved authRole:"login" step to override. Always give it. When there is more than one login step and the user named none, ask which step instead of guessing.',
    ),
  role: z.string().trim().min(1).describe('Exact logical account-role name requested for this run only.'),
});
export const runWithCredentialRole = defineTool(
  'run_with_credential_role',
  'Request a non-persistent account-role override for one saved login step. Use ONLY when the user explicitly says the role applies once / only to this run. This does not edit the saved plan; normal role changes must use propose_update and wait for Apply.',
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

export const RUNNER_META_TOOL_SET = toToolSet(runnerMetaTools);

export const RUNNER_TOOL_SET: Record<string, AiToolDefinition> = {
  ...BROWSER_TOOL_SET_WITH_INTENT,
  ...RUNNER_META_TOOL_SET,
};
export const RUNNER_TOOL_SET_SNAPSHOT_ONLY: Record<string, AiToolDefinition> = {
  ...BROWSER_TOOL_SET_WITH_INTENT_SNAPSHOT_ONLY,
  ...RUNNER_META_TOOL_SET,
};
export const getMobileRunnerToolSet = (platform: string): Record<string, AiToolDefinition> => ({
  ...getMobileToolSetWithIntentForPlatform(platform),
  ...RUNNER_META_TOOL_SET,
});

/** In a saved plan's chat the Runner answers requests for changes with proposals and nothing else. */
export const RUNNER_TOOL_SET_EDIT_ONLY = toToolSet([proposeUpdate, runWithCredentialRole]);
/** A run that was halted gets one more turn to say how far it came. */
export const RUNNER_TOOL_SET_CONCLUDE_ONLY = toToolSet([runComplete]);
