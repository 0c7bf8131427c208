// The steps of a test plan as each agent may write them. All of them end up in one stored `PlanStep`.
import { FACT_KINDS, type PlanStep, VERBATIM_INPUT_ROLES } from '@zorvanta/shared-types';
import { z } from 'zod';
import { withoutDescriptions } from './defineTool.ts';
import {
  buildCriteriaArrayGuidance,
  buildCriteriaCheckGuidance,
  buildCriteriaExpectedValueGuidance,
  buildCriteriaFactKindGuidance,
  buildOneCriterionPerVerifyStepGuidance,
  buildStepTextGuidance,
  buildVerbatimInputGuidance,
  buildVerbatimInputSourceGuidance,
  buildVerifyCriteriaGuidance,
} from './planStepGuidance.ts';

// ---- Criteria ----

const expectedValue = z.string().optional().describe(buildCriteriaExpectedValueGuidance());
const factKind = z.enum(FACT_KINDS).optional().describe(buildCriteriaFactKindGuidance());

/** Saved criteria hold more than agents write. Loose, so that an agent which hands one back does not wipe it out. */
export const criteria_schema = z.looseObject({
  check: z.string().describe(buildCriteriaCheckGuidance()),
  strict: z
    .boolean()
    .describe(
      'true=must pass (test data checks). false=warning only (generic UI text like success messages, empty states).',
    ),
  expectedValue,
  factKind,
});

const edited_criteria_schema = z.looseObject({ check: z.string(), strict: z.boolean(), factKind });

const saved_criteria_schema = z.looseObject({
  check: z
    .string()
    .describe(
      'Concrete check describing the expected outcome. Focus on observable results, not implementation details.',
    ),
  strict: z
    .boolean()
    .optional()
    .describe(
      'true=must pass, false=warning only. An omitted value counts as must-pass, so set false explicitly on a warning-only check.',
    ),
  expectedValue,
  factKind,
});

// ---- Fields that all steps share ----

const stepType = z.enum(['setup', 'action', 'verify']);

export const auth_check_schema = z.object({
  kind: z
    .enum(['urlMatches', 'textVisible', 'textAbsent'])
    .describe('Which deterministic signal proves the authenticated state.'),
  pattern: z
    .string()
    .optional()
    .describe('For kind "urlMatches": a regex matching an authenticated URL (e.g. "/dashboard").'),
  text: z
    .string()
    .optional()
    .describe(
      'For "textVisible": text only present when logged IN (e.g. the account-menu label). For "textAbsent": text only present when logged OUT (e.g. "Sign in").',
    ),
});

const signInFields = {
  authRole: z
    .enum(['probe', 'login'])
    .optional()
    .describe(
      'Marks an auth-precondition step (only on type "setup"). "login" = a login action; "probe" = a deterministic authenticated-state check carrying authCheck. Used only when login is incidental to the plan. Never set on signup/account-creation steps or login-under-test plans.',
    ),
  authCheck: auth_check_schema
    .optional()
    .describe(
      'Required on the single authRole "probe" step. Deterministic authenticated-state check the runner evaluates with no LLM and no screenshot — so it must be exact, not a paraphrase.',
    ),
  credentialRole: z
    .string()
    .trim()
    .min(1)
    .optional()
    .describe('Logical credential role required by an authRole "login" step.'),
};

/** Takes a step as the model wrote it. The step's type is not asked: sign-in can stand among the actions too. */
export function credentialRoleLoginIssue(step: {
  authRole?: unknown;
  credentialRole?: unknown;
}): string | undefined {
  const { authRole, credentialRole } = step;
  if (typeof credentialRole !== 'string' || credentialRole.trim() === '' || authRole === 'login')
    return undefined;
  return 'credentialRole requires authRole "login" on a setup step';
}

function checkCredentialRole(step: Partial<PlanStep>, context: z.RefinementCtx): void {
  const message = credentialRoleLoginIssue(step);
  if (message) context.addIssue({ code: 'custom', path: ['credentialRole'], message });
}

// ---- The Explorer's draft ----

export const buildStepSchema = (isMobile = false) =>
  z
    .object({
      text: z.string().describe(buildStepTextGuidance({ isMobile })),
      type: stepType.describe('setup=reusable preconditions, action=test actions, verify=assertions'),
      verbatimInput: z.string().optional().describe(buildVerbatimInputGuidance()),
      verbatimInputSource: z
        .object({
          sourceActionId: z.string().min(1),
          inputRole: z.enum(VERBATIM_INPUT_ROLES),
          fieldIdentity: z.string().min(1).max(200).optional(),
        })
        .optional()
        .describe(buildVerbatimInputSourceGuidance()),
      criteria: z.array(criteria_schema).optional().describe(buildCriteriaArrayGuidance()),
      ...signInFields,
    })
    .superRefine((step, context) => {
      if (step.type === 'verify' && !step.criteria?.length)
        context.addIssue({ code: 'custom', path: ['criteria'], message: buildVerifyCriteriaGuidance() });
      checkCredentialRole(step, context);
    }) satisfies z.ZodType<PlanStep>;

export const step_schema = buildStepSchema();

// ---- The Runner's edits of a saved plan ----

export const step_with_criteria_schema = z
  .object({
    text: z
      .string()
      .describe(
        'Describe WHAT to do, not HOW. NEVER include tool names, coordinates, or implementation details. For relative dates (today, tomorrow, next week) use only the relative term, never the specific date. For values that must be unique per run use "{{unique}}" in name and text fields (e.g. "John{{unique}}") and "{{timestamp}}" in email addresses and ids (e.g. "order-{{timestamp}}"). Never hard-code example values for unique fields. Steps must read like user instructions.',
      ),
    type: stepType,
    criteria: z.array(edited_criteria_schema).optional(),
    ...signInFields,
  })
  .superRefine(checkCredentialRole) satisfies z.ZodType<PlanStep>;

const further_step_schema = withoutDescriptions(step_with_criteria_schema);

/** Where an edit applies and what it does there: one entry of a proposal, or a whole proposal of one edit. */
export const stepEditFields = {
  stepIndex: z
    .number()
    .describe('1-based step to insert or update. For "add", the steps are inserted starting here.'),
  action: z.enum(['update', 'add', 'remove']),
  newStep: step_with_criteria_schema
    .optional()
    .describe('For "update": the updated step. For "add": a single new step.'),
  newSteps: z
    .array(further_step_schema)
    .optional()
    .describe(
      'For "add": several new steps at once, each written like newStep. Preferred for extending test coverage.',
    ),
};

export const step_edit_schema = z
  .object({ ...stepEditFields, newStep: further_step_schema.optional() })
  .superRefine(checkUpdatedSteps);

/**
 * An update replaces one step by one. Of two new steps the second would be lost after the user has approved both.
 * Takes arguments as the model wrote them.
 */
export function surplusUpdateStepsIssue(edit: { action?: unknown; newSteps?: unknown }): string | undefined {
  const { action, newSteps } = edit;
  if (action !== 'update' || !Array.isArray(newSteps) || newSteps.length < 2) return undefined;
  return `"update" replaces one step by one step, but newSteps holds ${newSteps.length}. Update the step with the first one and propose the others as an "add" at the following position.`;
}

export function checkUpdatedSteps(
  edit: { action?: unknown; newSteps?: unknown },
  context: z.RefinementCtx,
): void {
  const message = surplusUpdateStepsIssue(edit);
  if (message) context.addIssue({ code: 'custom', path: ['newSteps'], message });
}

// ---- The Coordinator's saved plan ----

/** Loose as its criteria are: a plan that is loaded, changed and saved keeps the files and sources of its steps. */
export const saved_step_schema = z
  .looseObject({
    text: z
      .string()
      .describe(
        'The step as a user instruction. It governs the structure of the step (which action, which control), never the identity of a payload the user supplied verbatim. Action sentences carry the exact values of stable inputs that the agent generated. A payload the user gave verbatim stays at intent level here and goes whole into verbatimInput. Never include coordinates, tool names or implementation details.',
      ),
    type: stepType
      .optional()
      .describe('setup=reusable preconditions, action=test actions, verify=assertions'),
    verbatimInput: z.string().optional().describe(buildVerbatimInputGuidance()),
    criteria: z
      .array(saved_criteria_schema)
      .optional()
      .describe(
        `For verify steps only. Concrete checks the runner should perform.${buildOneCriterionPerVerifyStepGuidance()}`,
      ),
    ...signInFields,
  })
  .superRefine(checkCredentialRole) satisfies z.ZodType<Omit<PlanStep, 'type'>>;
