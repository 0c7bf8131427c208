// The steps of a test plan as each agent may write them. All of them end up in one stored `PlanStep`.
import {
  AUTH_CHECK_KINDS,
  AUTH_ROLES,
  FACT_KINDS,
  PLAN_STEP_TYPES,
  type PlanStep,
} from '@zorvanta/shared-types';
import { z } from 'zod';
import { withoutDescriptions } from './defineTool.ts';

// How steps and checks are written well stands in the prompt (`prompts/testPlan.ts`). The fields tell only what their
// names leave open.

// ---- Criteria ----

const factKind = z.enum(FACT_KINDS).optional();
const expectedValue = z.string().optional();

/** Saved criteria hold more than agents write. Loose, so that an agent which hands one back does not wipe it out. */
export const criteria_schema = z.looseObject({
  check: z.string(),
  strict: z.boolean(),
  expectedValue,
  factKind,
});

const saved_criteria_schema = z.looseObject({
  check: z.string(),
  strict: z.boolean().optional().describe('True unless false is given'),
  expectedValue: expectedValue.describe(
    'In a changed plan "" takes it away, and without it the old one stays',
  ),
  factKind,
});

/** A check without criteria would pass whatever the app does. */
export const MISSING_CRITERIA = 'A "verify" step needs a criterion that says what must be true.';

// ---- Fields that all steps share ----

const stepType = z.enum(PLAN_STEP_TYPES);

export const auth_check_schema = z.object({
  kind: z.enum(AUTH_CHECK_KINDS),
  pattern: z.string().optional().describe('A regex for an address that only signed-in users see'),
  text: z
    .string()
    .optional()
    .describe('Letter by letter: textVisible is there only after signing in, textAbsent only before'),
});

const signInFields = {
  authRole: z
    .enum(AUTH_ROLES)
    .optional()
    .describe(
      'For setup steps of a plan that tests something else than signing in or up: "login" signs in, "probe" finds out by authCheck whether that is needed',
    ),
  authCheck: auth_check_schema.optional(),
  credentialRole: z.string().trim().min(1).optional().describe('The account role that a "login" step uses'),
};

const stepFields = {
  text: z.string(),
  type: stepType,
  verbatimInput: z.string().optional(),
  criteria: z.array(criteria_schema).optional(),
  ...signInFields,
};

/** Whoever drafts a plan has put them in already, and the system knows which. */
const changedStepFields = {
  ...stepFields,
  files: z
    .array(z.string())
    .optional()
    .describe(
      'Names of the files that it uploads, for each step that is new or has new words; [] for none. Files of the project stand in the text, as {{name}}',
    ),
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

export const step_schema = z.object(stepFields).superRefine((step, context) => {
  if (step.type === 'verify' && !step.criteria?.length)
    context.addIssue({ code: 'custom', path: ['criteria'], message: MISSING_CRITERIA });
  checkCredentialRole(step, context);
}) satisfies z.ZodType<PlanStep>;

/** For plans that only open pages. */
export const simple_step_schema = z.object({
  text: z.string(),
  type: stepType,
  criteria: z.array(z.object({ check: z.string(), strict: z.boolean() })).optional(),
}) satisfies z.ZodType<PlanStep>;

// ---- The Runner's edits of a saved plan ----

export const step_with_criteria_schema = z
  .object(changedStepFields)
  .superRefine(checkCredentialRole) satisfies z.ZodType<PlanStep>;

const further_step_schema = withoutDescriptions(step_with_criteria_schema);

/** Where an edit applies and what it does there: one entry of a proposal, or a whole proposal of one edit. */
export const stepEditFields = {
  stepIndex: z
    .number()
    .describe(
      'From 1, by the numbers that the plan has now, whatever else you change. "add" puts new steps in front of it',
    ),
  action: z.enum(['update', 'add', 'remove']),
  newStep: step_with_criteria_schema.optional().describe('The changed or added step, whole'),
  newSteps: z
    .array(further_step_schema)
    .optional()
    .describe('For "add": several steps in a row, each written like newStep'),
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

/** Loose as its criteria are: a plan that is loaded, changed and saved keeps the sources of its steps. */
export const saved_step_schema = z
  .looseObject({
    ...changedStepFields,
    type: stepType.optional(),
    criteria: z.array(saved_criteria_schema).optional(),
  })
  .superRefine(checkCredentialRole) satisfies z.ZodType<Omit<PlanStep, 'type'>>;

/** The same steps on a card: another tool has explained them already. */
export const draft_step_schema = withoutDescriptions(saved_step_schema.safeExtend({ type: stepType }));
