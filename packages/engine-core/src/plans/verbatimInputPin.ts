// A pinned step types a text of the user's exactly as they wrote it, in every run of the plan. Agents draft the pins,
// so each needs proof: the text has to be the user's own and, where the run recorded its writes, the text of exactly
// one recorded write. Without proof it becomes a part of the step's text; a plan is never refused for it.
import {
  hasInputBelow,
  isRecord,
  type PlanStep,
  VERBATIM_INPUT_ROLES,
  type VerbatimInputRole,
  type VerbatimInputSource,
  withInputNamed,
} from '@zorvanta/shared-types';
import type { CapturedTypedInput } from '../contracts/loop.ts';
import {
  type CorpusMatch,
  canonicalizeToUserSpan,
  deEscapeLiteralWhitespace,
  looksLikeSecretValue,
  matchAgainstCorpus,
  normalizedEquals,
  normalizeForProvenance,
  proseContainsCandidate,
} from './verbatimText.ts';

/** The only role whose text may be pinned. */
const PINNABLE_INPUT_ROLE: VerbatimInputRole = 'user_supplied_payload';

export type StripReason =
  | 'non_text_entry_step'
  | 'invalid_source'
  | 'role_not_pinnable'
  | 'unresolvable_source_trace'
  | 'duplicate_claim'
  | 'secret_shaped'
  | 'field_identity_mismatch'
  | 'no_matching_capture'
  | 'value_conflict'
  | 'missing_source'
  | 'corpus_miss'
  | 'empty_pin';

export interface StrippedPin {
  /** From 0. */
  stepIndex: number;
  reason: StripReason;
  sourceActionId?: string;
}

export interface PinArgs {
  steps: PlanStep[];
  /** The user's chat messages and the contents of the text files they attached. */
  userCorpus: readonly string[];
  /** What the run typed. */
  typedValues?: readonly string[];
  /** The run's writes with their sources. Once given, even empty, every pin has to name one of them. */
  typedInputs?: readonly CapturedTypedInput[];
  /** The corpus could not be read completely, so that a text missing in it proves nothing. */
  provenanceUncheckable?: boolean;
}

export function pinVerbatimInputStepsWithDiagnostics(given: PinArgs): {
  steps: PlanStep[];
  strippedPins: StrippedPin[];
} {
  const strippedPins: StrippedPin[] = [];
  if (!Array.isArray(given.steps) || given.steps.length === 0) return { steps: given.steps, strippedPins };

  const args = bindToWrites(given);
  const proof = gatherProof(args);
  const steps = args.steps.map((step, stepIndex) => {
    if (typeof step !== 'object' || step === null) return step;
    const decision = decidePin(step, proof);
    if (typeof decision !== 'string') return withInputNamed({ ...withoutVerbatim(step), ...decision });
    if (hasPinField(step)) {
      const sourceActionId = asVerbatimInputSource(step.verbatimInputSource)?.sourceActionId;
      strippedPins.push({ stepIndex, reason: decision, ...(sourceActionId && { sourceActionId }) });
    }
    return withoutPin(step);
  });
  const isComplete = proof.corpusUnreadable || proof.typedInputs !== undefined;
  return { steps: isComplete ? steps : placeLastValue(steps, proof), strippedPins };
}

/**
 * Agents say which text is the user's. Which write typed it, the run knows by itself, also where the agent gave that
 * write no role. Of several equal writes each step gets one of its own.
 */
function bindToWrites(args: PinArgs): PinArgs {
  if (!args.typedInputs) return args;
  const typedInputs = [...args.typedInputs];
  const claimed = new Set(
    args.steps.map(step => asVerbatimInputSource(step?.verbatimInputSource)?.sourceActionId),
  );
  const steps = args.steps.map(step => {
    const pin = step?.verbatimInput;
    if (typeof pin !== 'string' || isSet(step.verbatimInputSource) || !isTextEntryStep(step)) return step;
    const index = typedInputs.findIndex(
      ({ value, source }) =>
        (source.inputRole === PINNABLE_INPUT_ROLE || source.inputRole === 'other') &&
        !claimed.has(source.sourceActionId) &&
        normalizedEquals(deEscapeLiteralWhitespace(value), deEscapeLiteralWhitespace(pin)),
    );
    const write = typedInputs[index];
    if (!write) return step;
    const verbatimInputSource = { ...write.source, inputRole: PINNABLE_INPUT_ROLE };
    typedInputs[index] = { ...write, source: verbatimInputSource };
    claimed.add(verbatimInputSource.sourceActionId);
    return { ...step, verbatimInputSource };
  });
  return { ...args, steps, typedInputs };
}

// ---- What is proven ----

/** A typed text that the user wrote. */
interface ConfirmedValue extends CorpusMatch {
  /** As it was typed. */
  raw: string;
}
interface ConfirmedInput extends ConfirmedValue {
  source: VerbatimInputSource;
}

interface Proof {
  userCorpus: readonly string[];
  corpusUnreadable: boolean;
  typedLiterals: readonly string[];
  typedValues: ConfirmedValue[];
  typedInputs?: ConfirmedInput[];
  /** How many steps claim each write. */
  claims: Map<string, number>;
}

function gatherProof(args: PinArgs): Proof {
  const { userCorpus, typedValues = [], typedInputs, provenanceUncheckable = false } = args;
  const claims = new Map<string, number>();
  for (const step of args.steps) {
    const id = asVerbatimInputSource(step?.verbatimInputSource)?.sourceActionId;
    if (id) claims.set(id, (claims.get(id) ?? 0) + 1);
  }
  return {
    userCorpus,
    corpusUnreadable: provenanceUncheckable,
    typedLiterals: typedValues,
    typedValues: typedValues.flatMap(raw => confirm(raw, userCorpus) ?? []),
    typedInputs: typedInputs?.flatMap(input => {
      const source = asVerbatimInputSource(input.source);
      if (source?.inputRole !== PINNABLE_INPUT_ROLE) return [];
      const confirmed = confirm(input.value, userCorpus, provenanceUncheckable);
      return confirmed ? { ...confirmed, source } : [];
    }),
    claims,
  };
}

function confirm(raw: unknown, corpus: readonly string[], unchecked = false): ConfirmedValue | undefined {
  if (typeof raw !== 'string' || looksLikeSecretValue(raw)) return undefined;
  const match = unchecked ? { candidate: raw, viaDeEscape: false } : matchAgainstCorpus(raw, corpus);
  return match && { raw, ...match };
}

/** The text to pin: as typed, or as the user wrote it where the agent typed written-out line breaks. */
function resolveConfirmedValue(candidate: ConfirmedValue, corpus: readonly string[]): string {
  return candidate.viaDeEscape ? canonicalizeToUserSpan(candidate.candidate, corpus) : candidate.raw;
}

// ---- One step ----

type Pin = Pick<PlanStep, 'verbatimInput' | 'verbatimInputSource'> & { text?: string };

function decidePin(step: PlanStep, proof: Proof): Pin | StripReason {
  if (!isTextEntryStep(step)) return 'non_text_entry_step';
  const source = asVerbatimInputSource(step.verbatimInputSource);
  if (isSet(step.verbatimInputSource) && !source) return 'invalid_source';
  if (source) {
    if (source.inputRole !== PINNABLE_INPUT_ROLE) return 'role_not_pinnable';
    if (!proof.typedInputs) return 'unresolvable_source_trace';
    if ((proof.claims.get(source.sourceActionId) ?? 0) > 1) return 'duplicate_claim';
  }
  const pin = typeof step.verbatimInput === 'string' ? step.verbatimInput : '';
  if (looksLikeSecretValue(pin)) return 'secret_shaped';
  if (proof.typedInputs && source) return pinFromWrite(step, pin, source, proof.typedInputs, proof);
  if (proof.typedInputs) return pin ? 'missing_source' : 'empty_pin';
  if (proof.corpusUnreadable) return pin ? { verbatimInput: asTyped(pin, proof) } : 'empty_pin';
  return (
    (pin && pinFromUserText(step, pin, proof)) ||
    pinFromStepText(step, proof) ||
    (pin ? 'corpus_miss' : 'empty_pin')
  );
}

function pinFromWrite(
  step: PlanStep,
  pin: string,
  source: VerbatimInputSource,
  writes: ConfirmedInput[],
  { userCorpus, corpusUnreadable }: Proof,
): Pin | StripReason {
  const write = writes.find(candidate => sameSourceBinding(candidate.source, source));
  if (!write) {
    const isKnown = writes.some(({ source: { sourceActionId } }) => sourceActionId === source.sourceActionId);
    return isKnown ? 'field_identity_mismatch' : 'no_matching_capture';
  }
  const verbatimInput = resolveConfirmedValue(write, userCorpus);
  const proven = { verbatimInput, verbatimInputSource: write.source };
  if (!pin) return proven;
  const isWritten =
    normalizedEquals(pin, write.raw) ||
    (!corpusUnreadable &&
      [pin, deEscapeLiteralWhitespace(pin)].some(form => normalizedEquals(form, write.candidate)));
  if (!isWritten) return 'value_conflict';
  const isEscaped = !corpusUnreadable && matchAgainstCorpus(pin, userCorpus)?.viaDeEscape;
  return isEscaped ? { ...proven, text: replaceIn(step, pin, verbatimInput) } : proven;
}

/**
 * Typed letter by letter or not, the next run has to know what to enter: a code that the user wrote in small letters, a text
 * that the agent made up, or what went into a password field, which is never pinned.
 */
function withoutPin(step: PlanStep): PlanStep {
  const { verbatimInput: given, text } = step;
  const isLost =
    isTextEntryStep(step) &&
    typeof given === 'string' &&
    given.trim() !== '' &&
    !looksLikeSecretValue(given) &&
    !proseContainsCandidate(text, given);
  const bare = withoutVerbatim(step);
  if (!isLost) return bare;
  const named = withInputNamed({ ...bare, verbatimInput: given });
  // What a long text says must not be read as what the step wants.
  return hasInputBelow(named) ? named : withoutVerbatim(named);
}

function asTyped(pin: string, { typedLiterals }: Proof): string {
  return typedLiterals.find(typed => normalizedEquals(typed, pin)) ?? pin;
}

function pinFromUserText(step: PlanStep, pin: string, proof: Proof): Pin | undefined {
  const match = matchAgainstCorpus(pin, proof.userCorpus);
  if (!match) return undefined;
  const typed = proof.typedValues.find(value => normalizedEquals(value.candidate, match.candidate));
  const verbatimInput = typed
    ? resolveConfirmedValue(typed, proof.userCorpus)
    : canonicalizeToUserSpan(match.candidate, proof.userCorpus);
  return match.viaDeEscape ? { verbatimInput, text: replaceIn(step, pin, verbatimInput) } : { verbatimInput };
}

/** The longest typed text that the step names: a shorter one is often only a part of it. */
function pinFromStepText(step: PlanStep, { typedValues, userCorpus }: Proof): Pin | undefined {
  const named = typedValues.filter(({ candidate }) => proseContainsCandidate(step.text ?? '', candidate));
  if (named.length === 0) return undefined;
  const value = named.reduce((best, other) =>
    other.candidate.length > best.candidate.length ? other : best,
  );
  const verbatimInput = resolveConfirmedValue(value, userCorpus);
  return value.viaDeEscape
    ? { verbatimInput, text: replaceIn(step, value.raw, verbatimInput) }
    : { verbatimInput };
}

function replaceIn(step: PlanStep, written: string, meant: string): string {
  return (step.text ?? '').replaceAll(written, () => meant);
}

/** One typed text that no step has, and one step that types something unnamed: they belong together. */
function placeLastValue(steps: PlanStep[], { typedValues, userCorpus }: Proof): PlanStep[] {
  const placed = new Set(steps.map(step => normalizeForProvenance(step?.verbatimInput ?? '')));
  const unplaced = typedValues.filter(({ candidate }) => !placed.has(normalizeForProvenance(candidate)));
  const open = steps.filter(
    step => isTextEntryStep(step) && !step.verbatimInput && looksLikeTextEntryStep(step),
  );
  if (unplaced.length !== 1 || open.length !== 1) return steps;
  const verbatimInput = resolveConfirmedValue(unplaced[0], userCorpus);
  return steps.map(step => (step === open[0] ? withInputNamed({ ...step, verbatimInput }) : step));
}

// ---- Steps, sources and fields ----

function isTextEntryStep(step: PlanStep): boolean {
  return step?.type === 'setup' || step?.type === 'action';
}

function looksLikeTextEntryStep(step: PlanStep): boolean {
  return /\b(?:type|enter|fill|paste|input|write|compose)\b/i.test(step.text);
}

function withoutVerbatim(step: PlanStep): PlanStep {
  if (!('verbatimInput' in step) && !('verbatimInputSource' in step)) return step;
  const { verbatimInput: _pin, verbatimInputSource: _source, ...rest } = step;
  return rest;
}

function hasPinField(step: PlanStep): boolean {
  return isSet(step.verbatimInput) || isSet(step.verbatimInputSource);
}

/** Models write null for a field that they leave out. */
function isSet(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/** The value as a source, or nothing when it is none: models write these records. */
function asVerbatimInputSource(value: unknown): VerbatimInputSource | undefined {
  if (!isRecord(value)) return undefined;
  const { sourceActionId, inputRole, fieldIdentity } = value;
  if (typeof sourceActionId !== 'string' || sourceActionId === '') return undefined;
  const role = VERBATIM_INPUT_ROLES.find(known => known === inputRole);
  if (!role || (fieldIdentity !== undefined && typeof fieldIdentity !== 'string')) return undefined;
  return { sourceActionId, inputRole: role, ...(fieldIdentity && { fieldIdentity }) };
}

function sameSourceBinding(captured: VerbatimInputSource, declared: VerbatimInputSource): boolean {
  return (
    captured.sourceActionId === declared.sourceActionId &&
    captured.inputRole === declared.inputRole &&
    (!declared.fieldIdentity || captured.fieldIdentity === declared.fieldIdentity)
  );
}
