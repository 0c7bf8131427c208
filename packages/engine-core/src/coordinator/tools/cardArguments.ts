// What the model wrote of a card, in a form to rely on. Models leave fields out, send a record as text or a name in place
// of a record, and have words of their own for fixed values. What can be read of it counts.
import { isRecord } from '@zorvanta/shared-types';
import { z } from 'zod';
import { type PlanItem, type ScopeCheckpointData, SUGGESTION_TYPES } from '../../contracts/checkpoints.ts';
import type { ToolCall } from '../../contracts/loop.ts';
import { readJsonAnswer } from '../../llm/jsonAnswer.ts';
import { asMeant } from '../../plans/writtenSteps.ts';
import { textArgument } from '../../runtime/toolAnswer.ts';
import {
  findings_tested_area_schema,
  findings_verdict_schema,
  plan_item_schema,
  scope_area_schema,
  scope_need_schema,
} from '../../tools/checkpointSchemas.ts';
import { saved_step_schema } from '../../tools/planStepSchemas.ts';
import type { FindingsClaims } from '../findings/claims.ts';
import { toPlanStep } from '../project/savedPlans.ts';

/** Some models put the fields beside the card's type. */
export function cardData({ data, ...fields }: ToolCall['args']): Record<string, unknown> {
  const written = parsed(data ?? fields);
  return isRecord(written) ? written : {};
}

// ---- Forgiving forms of what the tool asks for

const MAX_CHARS = 1000;
const MAX_ENTRIES = 100;

const tidied = (value: unknown): string => textArgument(value).slice(0, MAX_CHARS);
const text = z.unknown().optional().transform(tidied);
const someText = text.pipe(z.string().min(1));
const optionalText = someText.optional().catch(undefined);

/** Some models write lists and records as text. */
const parsed = (written: unknown): unknown =>
  typeof written === 'string' && /^\s*[[{]/.test(written) ? (readJsonAnswer(written) ?? written) : written;

/** Entries that cannot be read are left out. One alone may stand without its list. */
const listOf = <Entry extends z.ZodType>(entry: Entry) =>
  z
    .unknown()
    .optional()
    .transform(list =>
      [parsed(list) ?? []]
        .flat()
        .slice(0, MAX_ENTRIES)
        .flatMap((written): z.output<Entry>[] => {
          const { success, data } = entry.safeParse(written);
          return success ? [data] : [];
        }),
    );

/** A text stands for the record's main field. */
const recordOr = <Shape extends z.ZodRawShape>(field: keyof Shape & string, shape: Shape) =>
  z.preprocess(written => {
    const value = parsed(written);
    return typeof value === 'string' ? { [field]: value } : value;
  }, z.object(shape));

const { risk, origin } = scope_area_schema.shape;
const area = recordOr('name', {
  name: someText,
  url: text,
  risk: risk.catch('medium'),
  reason: text,
  requires_auth: z.boolean().catch(false),
  origin: origin.catch(undefined),
});

const need = recordOr('description', {
  description: someText,
  type: scope_need_schema.shape.type.catch('test_data'),
  nameLabel: optionalText,
  secretLabel: optionalText,
});

const { authMode, authSurfaceKind, identityPosture, requiredCapabilities, allowExternalNavigation } =
  plan_item_schema.shape;
const plan = z.object({
  area: someText,
  url: text,
  focus: listOf(someText),
  skip: optionalText,
  authMode: authMode.catch(undefined),
  authSurfaceKind: authSurfaceKind.catch(undefined),
  identityPosture: identityPosture.catch(undefined),
  requiredCapabilities: requiredCapabilities.catch(undefined),
  allowExternalNavigation: allowExternalNavigation.catch(undefined),
});

const scope = z.object({
  areas: listOf(area),
  needs: listOf(need),
  initial_plans: listOf(plan),
  testEmailNeeded: z.literal(true).optional().catch(undefined),
});

const plans = z.object({ plans: listOf(plan) });

const WORD_FOR_NOTHING = /^\W*(?:none|nothing(?: else)?|no(?: other| further)? concerns?|n\/?a|null)\W*$/i;

const findings = z.object({
  areas: listOf(
    recordOr('name', {
      name: someText,
      status: findings_tested_area_schema.shape.status.optional().catch(undefined),
      draft_steps: listOf(
        z
          .preprocess(step => asMeant(step), saved_step_schema)
          .transform(step => toPlanStep({ ...step, text: step.text.slice(0, MAX_CHARS) })),
      ),
    }),
  ),
  verdict: recordOr('recommendation', {
    recommendation: z
      .preprocess(
        value =>
          textArgument(value)
            .toLowerCase()
            .replace(/[\s-]+/g, '_'),
        findings_verdict_schema.shape.recommendation,
      )
      .optional()
      .catch(undefined),
    rationale: optionalText,
    not_tested: listOf(recordOr('area', { area: someText, reason: someText.catch('Not part of this run.') })),
    // "" says that there are none; a model that leaves it out has said nothing.
    other_concerns: z
      .string()
      .transform(written => tidied(written).replace(WORD_FOR_NOTHING, ''))
      .optional()
      .catch(undefined),
  }).catch({ not_tested: [] }),
  suggestions: listOf(
    recordOr('text', {
      text: someText,
      type: z.enum(SUGGESTION_TYPES).catch('test'),
      retestScope: optionalText,
      viewport: z.object({ width: z.number(), height: z.number() }).optional().catch(undefined),
    }),
  ),
});

export const readScopeClaims = (data: Record<string, unknown>): ScopeCheckpointData => scope.parse(data);
export const readPlanClaims = (data: Record<string, unknown>): PlanItem[] => plans.parse(data).plans;
export const readFindingsClaims = (data: Record<string, unknown>): FindingsClaims =>
  findings.parse({ ...data, areas: data.tested_areas });
