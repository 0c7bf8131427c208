// What the lead agent lays before the user: the scope of its work, the plan of an area, and the findings.
import { z } from 'zod';
import type { FindingsCheckpointData, PlanItem, ScopeCheckpointData } from '../contracts/checkpoints.ts';
import { areaIntentFields } from './areaIntentFields.ts';

// ---- Scope and plan ----

export const scope_area_schema = z.object({
  name: z.string(),
  url: z.string().describe('URL or route. A URL the user supplied or corrected keeps its full path.'),
  risk: z.enum(['high', 'medium', 'low']),
  reason: z.string().describe('Why this area was picked, and the risk rationale'),
  requires_auth: z.boolean(),
  origin: z
    .enum(['user_scope', 'discovered'])
    .optional()
    .describe(
      '"user_scope": an area the user named. When the user lists release changes, every named item is "user_scope", even a low-risk cosmetic one. "discovered": an area found beyond the request.',
    ),
});

export const scope_need_schema = z.object({
  description: z.string(),
  type: z.enum(['credentials', 'api_access', 'test_data']),
  nameLabel: z
    .string()
    .optional()
    .describe(
      'For credentials: the label the page uses for the identifier field, e.g. "Email", "Username" or "Phone number"',
    ),
  secretLabel: z
    .string()
    .optional()
    .describe('The label of the secret field, e.g. "Password", "API key" or "Access token"'),
});

export const plan_item_schema = z.object({
  area: z.string().describe('Area name'),
  url: z
    .string()
    .describe('Starting URL. Keep user-supplied paths exactly, unless runtime evidence proves them invalid.'),
  focus: z.array(z.string()).describe('Testing goals, one per concern. Goals, not click sequences.'),
  skip: z.string().optional().describe('What to skip in this area'),
  ...areaIntentFields,
});

export const scope_checkpoint_schema = z.object({
  areas: z.array(scope_area_schema).describe('Areas to test, ordered by risk (high first)'),
  needs: z
    .array(scope_need_schema)
    .describe('Outstanding needs, batched here instead of several ask_user interruptions'),
  initial_plans: z.array(plan_item_schema).describe('One plan per area, in the same order as areas'),
  testEmailNeeded: z
    .boolean()
    .optional()
    .describe(
      'true when at least one initial plan involves registration intent: creating an account, signing up, onboarding, or any email verification. The user is then offered an optional "Test Email to use" input. A classifier signal derived from plan intent, not a phrase match.',
    ),
}) satisfies z.ZodType<ScopeCheckpointData>;

export const plan_checkpoint_schema = z.object({
  plans: z.array(plan_item_schema).describe('The strategy for each approved area, not specific steps'),
}) satisfies z.ZodType<{ plans: PlanItem[] }>;

// ---- Findings ----

export const findings_tested_area_schema = z.object({
  name: z.string(),
  status: z.enum(['clean', 'issues_found', 'partial', 'blocked']),
});

export const findings_verdict_schema = z.object({
  recommendation: z
    .enum(['ship', 'ship_with_known_risks', 'conditional_ship', 'inconclusive', 'do_not_ship'])
    .describe(
      '"ship": no blockers. "ship_with_known_risks" and "conditional_ship": ship with known risks or conditions. "inconclusive": testing could not be completed reliably, a coverage limitation and NOT a confirmed product defect. "do_not_ship": a confirmed blocking defect.',
    ),
  rationale: z.string().describe('One sentence'),
  not_tested: z
    .array(z.object({ area: z.string(), reason: z.string() }))
    .describe('Areas left out, each with the reason: auth required, out of scope, time exceeded'),
});

export const findings_checkpoint_schema = z.object({
  tested_areas: z.array(findings_tested_area_schema),
  verdict: findings_verdict_schema,
  suggestions: z
    .array(
      z.object({
        text: z.string(),
        type: z
          .enum(['test', 'ask'])
          .describe(
            '"test": an action you can run yourself. "ask": a question to the user for information needed to go deeper.',
          ),
        retestScope: z.string().optional().describe('For a "test" suggestion: the URL or area'),
        viewport: z
          .object({ width: z.number(), height: z.number() })
          .optional()
          .describe('For a viewport-specific re-test'),
      }),
    )
    .optional(),
}) satisfies z.ZodType<FindingsCheckpointData>;
