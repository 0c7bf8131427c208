// What the rules and judges behind a verdict work with: what a screen shows, what a check asks of it, what came of it.
import type { CaptureMode, CriterionMatchType, FactKind } from '@zorvanta/shared-types';
import type { MeteringContext } from './metering.ts';

// ---- What a screen shows ----

/** An inventory of one screen, taken without knowing what is checked. */
export interface GroundedStateFacts {
  /** Distinct visible objects, shapes and elements. */
  objects: string[];
  /** Visible texts, letter by letter. */
  text: string[];
  /** Names of controls, nodes and fields. */
  labels: string[];
  /** Whole numbers, by the kind of thing that was counted. */
  counts: Record<string, number>;
}

/** Nothing in this system reads them off a page yet; forms about them abstain without. */
export interface ElementStateFact {
  role: string;
  name: string;
  disabled?: boolean;
  checked?: boolean | 'mixed';
  selected?: boolean;
  expanded?: boolean;
  value?: string;
}

export interface Frame extends GroundedStateFacts {
  elementStates?: ElementStateFact[];
}

/** The page before and after what a step did. */
export interface Frames {
  before?: Frame;
  after: Frame;
}

// ---- What is found ----

/** What deciding without acting comes to: these verdicts are logged, or weighed by somebody else. */
export type ShadowVerdict = 'would_pass' | 'would_fail' | 'inconclusive';
export type DecidedVerdict = Exclude<ShadowVerdict, 'inconclusive'>;
/** How a shadow verdict compares with the grade that the agent gave. */
export type Parity = 'agree' | 'disagree' | 'inconclusive';

export type AssertionKind = Extract<FactKind, 'presence' | 'absence' | 'modification' | 'count'>;

export interface GroundedStateVerdict {
  verdict: 'present' | 'absent' | 'inconclusive';
  reason:
    | 'all_target_tokens_matched'
    | 'target_absent'
    | 'no_target_tokens'
    | 'empty_extraction'
    | 'ambiguous_partial_match';
  matchedFact?: string;
}

export interface VerdictSpectrum {
  /** "assessed": somebody's estimate, which may warn and never fails a step. */
  band: 'verified' | 'assessed' | 'inconclusive';
  verdict?: DecidedVerdict;
  /** 0 to 1. */
  confidence?: number;
  reason: string;
}

/** Why the text of the page could not decide. */
export type EscalationReason = 'canvas_dominant' | 'thin' | 'incremental' | 'non_full' | 'dom_groundable';

export interface GroundedStateCandidate {
  /** From 1. */
  stepIndex: number;
  assertionKind: AssertionKind;
  reason: EscalationReason;
  captureMode?: CaptureMode;
  matchType?: CriterionMatchType;
}

// ---- A check as a logical form ----

export type FrameName = 'before' | 'after';

export type PredicateTerm =
  | { kind: 'count-of'; ref?: string; kindTokens: readonly string[]; when: FrameName }
  | { kind: 'value-at'; ref: string; when: FrameName }
  | { kind: 'literal-number'; value: number }
  | { kind: 'arith'; op: '+' | '-'; left: PredicateTerm; right: PredicateTerm }
  | { kind: 'observed-string'; value: string }
  | { kind: 'literal-string'; value: string };

export type ElementDimension = 'enabled' | 'checked' | 'selected' | 'expanded' | 'value';

/** Compiled by a model outside, so an evaluator expects members that it does not know. */
export type PredicateForm =
  | { op: 'abstain'; reason: string }
  | {
      op: 'comparison';
      cmp: '==' | '!=' | '<' | '>' | '>=' | '<=';
      left: PredicateTerm;
      right: PredicateTerm;
      tolerance?: 'typed' | 'semantic' | 'exact';
      matchType?: CriterionMatchType;
    }
  | { op: 'transition'; mode: 'count-changed'; kindTokens: readonly string[]; expected: number }
  | { op: 'transition'; mode: 'appeared' | 'disappeared'; ref: string }
  | { op: 'presence'; observation: { ref: string; when: FrameName } }
  | {
      op: 'element-state';
      observation: { ref: string; dimension: ElementDimension; when: FrameName };
      expected: boolean | string;
    };

/** What a form comes to over the frames of a step. */
export interface Denotation {
  verdict: ShadowVerdict;
  reason: string;
  /** The operands as they were read. */
  detail?: Record<string, unknown>;
}

export type TypedComparison = 'match' | 'mismatch' | 'abstain';
export type TypedComparator = (
  observed: string,
  expected: string,
  matchType: CriterionMatchType | undefined,
) => TypedComparison;

/** Not groundable: the check could not be compiled. */
export type VerifyBucket = 'not-groundable' | 'semantic' | 'dom' | 'vision-canvas';

export interface PredicateBasisDecision extends VerdictSpectrum {
  bucket: VerifyBucket;
  /** Only then may the decision change a step. */
  enforce: boolean;
  via: 'deterministic' | 'semantic' | 'none';
  denotationReason?: string;
  denotationDetail?: Record<string, unknown>;
}

// ---- Judges: models that are asked one small question ----
// The host binds them to a model and hands them to the Runner. None of them throws: what goes wrong is an abstention,
// which counts as "could not tell" and never as a pass.

export interface Abstention {
  kind: 'abstain';
  reason: string;
}

type Judge<Request, Outcome> = (request: Request, meter?: MeteringContext) => Promise<Outcome>;

export interface PictureQuestion {
  question: string;
  /** Base64 PNG. */
  images: string[];
}

export type StateExtractionOutcome = { kind: 'extracted'; facts: GroundedStateFacts } | Abstention;
export type StateExtractor = Judge<PictureQuestion, StateExtractionOutcome>;

export interface ConceptClassification {
  classification: 'match' | 'contradiction' | 'ambiguous' | 'abstain';
  /** 0 to 1. */
  confidence?: number;
  /** Of an ambiguous one. */
  lean?: DecidedVerdict;
  reason?: string;
}
export type ConceptClassifier = Judge<{ concept: string; observation: string }, ConceptClassification>;

export type BlindReadOutcome = { kind: 'observed'; observed: string } | Abstention;
/** `canvasDelta`: the first picture shows the canvas before, and only what is new counts. */
export type BlindReader = Judge<PictureQuestion & { canvasDelta: boolean }, BlindReadOutcome>;

export type NeverGradedRegrade =
  { kind: 'graded'; passed: boolean; observed: string; note: string } | Abstention;
export type CriterionRegrader = Judge<
  { check: string; expected: string; images: string[] },
  NeverGradedRegrade
>;

/** A check whose expected value, remembered from earlier, is not what this run has observed. */
export interface DriftItem {
  checkText: string;
  pinnedValue: string;
  observedValue: string;
  provenance: DriftProvenance;
}

/** Where the expected value comes from: so many earlier passes in a row, or the plan's author. */
export type DriftProvenance = { kind: 'confirmed-grounding'; greens?: number } | { kind: 'pinned' };

export interface DriftVerdict {
  /** "cosmetic": the same meaning in other words. */
  relation: 'cosmetic' | 'critical';
  reason: string;
  /** The judge has said nothing of it. Who cannot do without a verdict takes the difference for critical. */
  isUnanswered?: true;
}

/** The i-th verdict answers the i-th item. */
export type DriftJudge = Judge<readonly DriftItem[], DriftVerdict[]>;

/** Nothing when compiling is switched off. May throw. */
export type PredicateBasisCompiler = (
  assertion: string,
  meter?: MeteringContext,
) => Promise<{ status: 'abstain'; reason: string } | { predicate: PredicateForm } | null | undefined>;

/** Whatever is missing here is not asked, and the pure rules decide alone. */
export interface GradingJudges {
  stateExtractor?: StateExtractor;
  conceptClassifier?: ConceptClassifier;
  blindReader?: BlindReader;
  criterionRegrader?: CriterionRegrader;
  driftJudge?: DriftJudge;
  predicateBasisCompiler?: PredicateBasisCompiler;
}
