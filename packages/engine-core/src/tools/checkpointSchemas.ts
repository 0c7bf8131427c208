// What the lead agent lays before the user: the scope of its work, the plan of an area, and the findings.
import { z } from 'zod';
import {
  AREA_ORIGINS,
  AREA_RISKS,
  type FindingsCheckpointData,
  NEED_TYPES,
  type PlanItem,
  RECOMMENDATIONS,
  type ScopeCheckpointData,
  SUGGESTION_TYPES,
  TESTED_AREA_STATUSES,
} from '../contracts/checkpoints.ts';
import { areaIntentFields } from './areaIntentFields.ts';
import { withoutDescriptions } from './defineTool.ts';
import { draft_step_schema } from './planStepSchemas.ts';

// ---- Scope and plan ----

export const scope_area_schema = z.object({
  name: z.string(),
  url: z.string().describe('As it was found, or letter by letter as the user gave it'),
  risk: z.enum(AREA_RISKS),
  reason: z.string().describe('For the risk'),
  requires_auth: z.boolean(),
  origin: z
    .enum(AREA_ORIGINS)
    .optional()
    .describe(
      '"user_scope": the user named it, be it ever so small. "discovered": found beyond that. Decides what is tested first.',
    ),
});

/**
 * Only `description` and `type` have to be there. The two labels belong to needs for credentials,
 * but the schema does not tie them to `type`, so a need of another type with labels parses as
 * well.
 */
export const scope_need_schema = z.object({
  description: z.string(),
  type: z.enum(NEED_TYPES),
  nameLabel: z
    .string()
    .optional()
    .describe('For credentials: what the page calls the field for the account, such as "Email"'),
  secretLabel: z.string().optional().describe('And the one for its secret, such as "Password"'),
});

/**
 * The shared fields are spread in through `.shape`, so they lie beside `area` and `url` and not in
 * an object of their own. They come last, so a shared field that bore one of the names above would
 * replace it.
 */
export const plan_item_schema = z.object({
  area: z.string(),
  url: z.string().describe('Where the test begins'),
  focus: z.array(z.string()).describe('Goals, not clicks'),
  skip: z.string().optional().describe('What is left out, and why'),
  // The tool that sends out a child explains them.
  ...withoutDescriptions(z.object(areaIntentFields)).shape,
});

/**
 * Areas and plans belong together by position alone, as the description asks: the plan at index 2
 * is for the area at index 2. The schema does not compare the two lengths, so whoever pairs them
 * has to allow for three areas with two plans. `satisfies` makes the compiler hold the schema
 * against the contract and still keeps its own exact type.
 */
export const scope_checkpoint_schema = z.object({
  areas: z.array(scope_area_schema).describe('High risk first'),
  needs: z.array(scope_need_schema).describe('What only the user can provide'),
  initial_plans: z.array(plan_item_schema).describe('One for each area, in the same order'),
  testEmailNeeded: z
    .boolean()
    .optional()
    .describe(
      'true when an account may be created: there is a way to register, or an area asks for a login and no account is stored. The user can then name an address for it.',
    ),
}) satisfies z.ZodType<ScopeCheckpointData>;

/**
 * The same items as `initial_plans` of the scope card, so a field added to `plan_item_schema`
 * turns up in both. An empty list parses.
 */
export const plan_checkpoint_schema = z.object({
  plans: z.array(withoutDescriptions(plan_item_schema)),
}) satisfies z.ZodType<{ plans: PlanItem[] }>;

// ---- Findings ----

export const findings_tested_area_schema = z.object({
  name: z.string(),
  status: z.enum(TESTED_AREA_STATUSES),
  draft_steps: z
    .array(draft_step_schema)
    .optional()
    .describe('Only to change a plan of an earlier card: all its steps, as in save_test_plan'),
});

/**
 * All four fields are required. When nothing was left out, `not_tested` is an empty array; a
 * verdict without it fails to parse. That the recommendation agrees with that list is asked for in
 * the descriptions and not checked here.
 */
export const findings_verdict_schema = z.object({
  recommendation: z
    .enum(RECOMMENDATIONS)
    .describe(
      '"ship": everything that was to be tested was tested, and nothing went wrong. "do_not_ship": a defect keeps users from what they came for. "ship_with_known_risks": lesser defects. "conditional_ship": only after something named. "inconclusive": too little could be tested, which is no defect.',
    ),
  rationale: z.string().describe('One sentence'),
  not_tested: z
    .array(z.object({ area: z.string(), reason: z.string() }))
    .describe('Every area that was to be tested and was not, or not to the end'),
  other_concerns: z
    .string()
    .describe('What speaks against a release besides reported issues and untested areas. Mostly "".'),
});

/**
 * Areas and verdict are required, suggestions may be absent. `retestScope` and `viewport` are
 * optional for both types of suggestion, so a reader cannot count on them even for a "test".
 */
export const findings_checkpoint_schema = z.object({
  tested_areas: z.array(findings_tested_area_schema),
  verdict: findings_verdict_schema,
  suggestions: z
    .array(
      z.object({
        text: z.string(),
        type: z
          .enum(SUGGESTION_TYPES)
          .describe('"test": an order that agents could carry out. "ask": a question to the user.'),
        retestScope: z.string().optional().describe('For a test: the address or area'),
        viewport: z
          .object({ width: z.number(), height: z.number() })
          .optional()
          .describe('For a test on another view'),
      }),
    )
    .optional()
    .describe('What the user could do next. Areas of the scope that were left out are offered anyway.'),
}) satisfies z.ZodType<FindingsCheckpointData>;
