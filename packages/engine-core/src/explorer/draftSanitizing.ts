// Makes a plan out of what the agent wrote at the end of its turn, without files and addresses of this one run. Its words stay:
// what reads like a remark may tell which row is meant, or which value.

import {
  isRecord,
  PLAN_STEP_TYPES,
  type PlanStep,
  type SessionConfig,
  type TestPlanV2Criterion,
} from '@zorvanta/shared-types';
import { tokenizeCanonicalTestingEmail } from '../accounts/testingEmailPolicy.ts';
import type { DraftTestCase, ObservedControlMalfunction } from '../contracts/explorer.ts';
import { withOwnChecks } from '../plans/planCriteria.ts';
import { asMeant } from '../plans/writtenSteps.ts';
import { textArgument } from '../runtime/toolAnswer.ts';
import { maskLiterals } from '../tools/planStepValidation.ts';
import { normalizeObservationCoverageText, redactPII, stableFieldFillFragment } from './text.ts';

/**
 * Nothing for anything but a draft with a list of steps. Every step comes out with a text, if an empty one, so that
 * all later readers can rely on it.
 */
export function sanitizeDraftTestCase(written: unknown, config: SessionConfig): DraftTestCase | undefined {
  const draft = asMeant(written, 'draftTestCase');
  if (!isRecord(draft) || !Array.isArray(draft.steps)) return undefined;
  const { title, steps } = draft;
  return {
    ...(typeof title === 'string' && { title }),
    steps: steps.map(step => sanitizeStep(isRecord(step) ? step : {}, config)),
  };
}

function sanitizeStep(step: Record<string, unknown>, config: SessionConfig): PlanStep {
  // Files come from the system only: a path that a model made up could name any file of this machine.
  const { text, verbatimInput, criteria, fileAssets: _, ...fields } = step;
  const forAnyRun = (written: string) => tokenizeCanonicalTestingEmail(withPlainFileNames(written), config);
  return {
    ...(fields as Pick<PlanStep, 'type'>),
    text: forAnyRun(textArgument(text)),
    ...(typeof verbatimInput === 'string' && { verbatimInput: forAnyRun(verbatimInput) }),
    ...(Array.isArray(criteria) && {
      criteria: criteria
        .filter(isRecord)
        .map(criterion => sanitizeCriterion(criterion, config))
        // Nobody can say whether nothing is met.
        .filter(({ check, expectedValue }) => check || expectedValue),
    }),
  };
}

const withPlainFileNames = (text: string): string =>
  text.replace(/\/tmp\/zorvanta-attachments\/\d+-([^\s"'`]+)/g, '$1');

function sanitizeCriterion(criterion: Record<string, unknown>, config: SessionConfig): TestPlanV2Criterion {
  const { expectedValue, ...fields } = criterion;
  return {
    ...fields,
    check: tokenizeCanonicalTestingEmail(textArgument(criterion.check), config),
    ...(typeof expectedValue === 'string' && {
      expectedValue: tokenizeCanonicalTestingEmail(expectedValue, config),
    }),
  };
}

/**
 * For a plan that leaves, perhaps without having passed all gates. A step that says nothing can be neither carried out nor
 * shown, and of one that is no "verify" step nobody would grade the checks.
 */
export function withSavableSteps(draft: DraftTestCase): DraftTestCase | undefined {
  const steps = draft.steps
    .filter(({ text }) => text !== '')
    .flatMap(step =>
      PLAN_STEP_TYPES.includes(step.type)
        ? withOwnChecks(step)
        : { ...step, type: step.criteria?.length ? ('verify' as const) : ('action' as const) },
    );
  return steps.length > 0 ? { ...draft, steps } : undefined;
}

// ---- Filling in a form ----

/** One step for neighbouring fields of one form: a run then fills them in without looking in between. */
export function compactStableFieldFillSteps(steps: readonly PlanStep[]): PlanStep[] {
  const compacted: PlanStep[] = [];
  let group: PlanStep[] = [];
  const closeGroup = () => {
    const fragments = group.map(({ text }) => stableFieldFillFragment(text));
    if (group.length < 2) compacted.push(...group);
    else compacted.push({ ...group[0], text: `Fill in the form: ${fragments.join('; ')}.` });
    group = [];
  };
  for (const step of steps) {
    if (!isStableFieldFillStep(step)) {
      closeGroup();
      compacted.push(step);
      continue;
    }
    // A second value for the same field is tried to see what the app says to the first.
    if (group.some(({ text }) => filledField(text) === filledField(step.text))) closeGroup();
    group.push(step);
  }
  closeGroup();
  return compacted;
}

/** "Enter 12 into the phone field", "Fill the phone field with 12". */
const FIELD_NAMES = [/\b(?:into|in|as) (?:the )?(.+)$/, /^\w+ (?:in )?(?:the )?(.+?) (?:with|to)\b/];

function filledField(text: string): string {
  const normalized = normalizeObservationCoverageText(maskLiterals(text)).replace(/[.!?]$/, '');
  return FIELD_NAMES.map(form => form.exec(normalized)?.[1]).find(Boolean) ?? normalized;
}

const FILLS = /\b(?:enter|fill|set|type)\b/;
const CHANGES_PAGE =
  /\b(?:navigate|click|submit|save|apply|confirm|upload|wait|verify|select|open|filter|search|press)\b/;
/** What the app is to refuse: it may say so as soon as the field is left. */
const TRIES_VALIDATION = /\b(?:invalid|wrong|malformed|incorrect|empty|blank|too (?:long|short|many|few))\b/;
/** Such fields are often pickers, or change others. */
const DELICATE_FIELD =
  /\b(?:date|time|calendar|picker|amount|price|currency|deposit|total|subtotal|quantity|count)\b/;
const PLAIN_FIELD = /\b(?:field|comment|name|email|username|identifier|id|number|text)\b|#/;

export function isStableFieldFillStep(step: PlanStep): boolean {
  const { type, text, ...others } = step;
  // All but the text is lost when steps become one.
  const holdsMore = Object.values(others).some(value => value !== undefined && value !== '');
  if (type !== 'action' || holdsMore) return false;
  const normalized = normalizeObservationCoverageText(text);
  return (
    FILLS.test(normalized) &&
    !CHANGES_PAGE.test(normalized) &&
    !DELICATE_FIELD.test(normalized) &&
    !TRIES_VALIDATION.test(normalized) &&
    (PLAIN_FIELD.test(normalized) || /\{\{(?:unique|timestamp)\}\}/.test(text))
  );
}

// ---- Broken controls ----

const MAX_MALFUNCTIONS = 5;

export function sanitizeObservedControlMalfunctions(written: unknown): ObservedControlMalfunction[] {
  if (!Array.isArray(written)) return [];
  return written.filter(isRecord).flatMap(sanitizeMalfunction).slice(0, MAX_MALFUNCTIONS);
}

function sanitizeMalfunction(written: Record<string, unknown>): ObservedControlMalfunction[] {
  const control = redactPII(textArgument(written.control)).slice(0, 120);
  const expectedOutcome = redactPII(textArgument(written.expectedOutcome)).slice(0, 200);
  const observedOutcome = redactPII(textArgument(written.observedOutcome)).slice(0, 200);
  if (!control || !expectedOutcome || !observedOutcome) return [];
  const attempts = Number.isInteger(written.attempts) ? (written.attempts as number) : 0;
  const isCounted = attempts >= 1 && attempts <= 5;
  return [{ control, expectedOutcome, observedOutcome, ...(isCounted && { attempts }) }];
}
