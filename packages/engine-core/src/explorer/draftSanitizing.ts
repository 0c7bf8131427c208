// Makes a plan out of what the agent wrote at the end of its turn: without files and addresses of this one run, and
// without what it saw on the way.

import {
  isRecord,
  type PlanStep,
  type SessionConfig,
  type TestPlanV2Criterion,
} from '@zorvanta/shared-types';
import { getCanonicalTestingEmail, tokenizeCanonicalTestingEmail } from '../accounts/testingEmailPolicy.ts';
import type { DraftTestCase, ObservedControlMalfunction } from '../contracts/explorer.ts';
import { textArgument } from '../runtime/toolAnswer.ts';
import { maskLiterals, VALID_STEP_TYPES } from '../tools/planStepValidation.ts';
import { isPlanObservationCovered } from './observationCoverage.ts';
import { normalizeObservationCoverageText, redactPII, stableFieldFillFragment } from './text.ts';

/**
 * Nothing for anything but a draft with a list of steps. Every step comes out with a text, if an empty one, so that
 * all later readers can rely on it. The noted facts keep their place in the plan.
 */
export function sanitizeDraftTestCase(
  written: unknown,
  config: SessionConfig,
  notedFacts: readonly string[] = [],
): DraftTestCase | undefined {
  if (!isRecord(written) || !Array.isArray(written.steps)) return undefined;
  const { title, steps } = written;
  return {
    ...(typeof title === 'string' && { title }),
    steps: steps.map(step => sanitizeStep(isRecord(step) ? step : {}, config, notedFacts)),
  };
}

function sanitizeStep(
  step: Record<string, unknown>,
  config: SessionConfig,
  notedFacts: readonly string[],
): PlanStep {
  // Files come from the system only: a path that a model made up could name any file of this machine.
  const { text: writtenText, criteria, fileAssets: _, ...fields } = step;
  const text = textArgument(writtenText);
  const isExecutable = step.type === 'setup' || step.type === 'action';
  const cleaned = isExecutable ? cleanStepText(text, notedFacts) : text;
  return {
    ...(fields as Pick<PlanStep, 'type'>),
    text: tokenizeCanonicalTestingEmail(cleaned, config),
    ...(Array.isArray(criteria) && {
      criteria: criteria
        .filter(isRecord)
        .map(criterion => sanitizeCriterion(criterion, config))
        // Nobody can say whether nothing is met.
        .filter(({ check, expectedValue }) => check || expectedValue),
    }),
  };
}

function sanitizeCriterion(criterion: Record<string, unknown>, config: SessionConfig): TestPlanV2Criterion {
  const { expectedValue, ...fields } = criterion;
  const address = getCanonicalTestingEmail(config);
  // The next run signs up with another address, so this one can never be expected again.
  const isOfThisRun = address !== null && String(expectedValue).toLowerCase().includes(address);
  return {
    ...fields,
    check: tokenizeCanonicalTestingEmail(textArgument(criterion.check), config),
    ...(typeof expectedValue === 'string' && !isOfThisRun && { expectedValue }),
  };
}

/**
 * For a plan that leaves without having passed all gates. A step that says nothing can be neither carried out nor shown,
 * and of one that is no "verify" step nobody would grade the checks.
 */
export function withSavableSteps(draft: DraftTestCase): DraftTestCase | undefined {
  const steps = draft.steps
    .filter(({ text }) => text !== '')
    .map(step =>
      VALID_STEP_TYPES.includes(step.type)
        ? step
        : { ...step, type: step.criteria?.length ? ('verify' as const) : ('action' as const) },
    );
  return steps.length > 0 ? { ...draft, steps } : undefined;
}

// ---- The text of a step ----

function cleanStepText(text: string, notedFacts: readonly string[]): string {
  const cleaned = sanitizeExecutableStepText(text);
  const losesFact = notedFacts.some(
    fact => isPlanObservationCovered(fact, text) && !isPlanObservationCovered(fact, cleaned),
  );
  return losesFact ? withPlainFileNames(text) : cleaned;
}

export function sanitizeExecutableStepText(text: string): string {
  const cleaned = withPlainFileNames(text)
    .replace(/(?<!\s)\s*\(([^()]*)\)\.?/g, (parenthetical, inner: string, start: number, whole: string) =>
      isObservedStateParenthetical(inner) &&
      !namesValueToEnter(text, inner) &&
      !tellsWhichOne(whole.slice(Math.max(0, start - 100), start), inner)
        ? ''
        : parenthetical,
    )
    .replace(/\s+/g, ' ')
    .replace(/ (?=[,.;:!?])/g, '')
    .trim();
  return cleaned || text.trim();
}

const withPlainFileNames = (text: string): string =>
  text.replace(/\/tmp\/zorvanta-attachments\/\d+-([^\s"'`]+)/g, '$1');

const BE = '(?:is|are|was|were)';
const STATE =
  '(?:set|shown|displayed|visible|available|entered|selected|marked|priced|saved|created|updated|present|filled|applied|enabled|disabled|checked|unchecked)';
const THING = '(?:value|number|identifier|id|record|item|entry)';
const OBSERVED_STATES = [
  `\\b${BE} ${STATE}\\b`,
  `\\b(?:filter|field|password|comment|value|status|request|button|message|toast|modal)\\b[^.]*\\b${BE}\\b`,
  '\\b(?:approval|amount|department|request|status|submitted after) ?: ?[^,)]',
  `\\b(?:actual )?${THING} used: ?[^,)]`,
  `\\bused ${THING}: ?[^,)]`,
].map(state => new RegExp(state));

/** A remark is short. On longer texts the patterns would be slow. */
const MAX_REMARK_CHARS = 500;

/** Whether the text tells what the agent saw, not what to do. */
export function isObservedStateParenthetical(inner: string): boolean {
  const text = normalizeObservationCoverageText(inner);
  return text.length <= MAX_REMARK_CHARS && OBSERVED_STATES.some(state => state.test(text));
}

const ENTERS_VALUE = /^(?:add|choose|create|enter|fill|pick|select|set|type)\b/i;
const BARE_STATE = new RegExp(`\\b${BE} ${STATE}$`);

/** "Enter the amount (value: 500)": without the parenthetical nobody knows what to enter. */
function namesValueToEnter(stepText: string, inner: string): boolean {
  return ENTERS_VALUE.test(stepText) && !BARE_STATE.test(normalizeObservationCoverageText(inner));
}

const ONE_OF_MANY = /\b(?:the|an?|any|one)\s+[\p{L} -]{1,40}$/iu;
const KNOWN_ONE = /["“'‘\d]|\b(?:first|second|third|last|next|new|newest|latest)\b/i;
const DESCRIPTION = /^[^:]{1,30}: ?\S/;

/** "Open the order (status: paid)": without the parenthetical another order may be opened. */
function tellsWhichOne(before: string, inner: string): boolean {
  if (/\b(?:whose|with|that|which)\b/i.test(inner)) return true;
  return (
    DESCRIPTION.test(inner) && !/\bused\b/i.test(inner) && ONE_OF_MANY.test(before) && !KNOWN_ONE.test(before)
  );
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
