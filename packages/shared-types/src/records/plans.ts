import type { SessionConfig } from './sessionConfig.ts';
import type { AuthMode } from './turnIntent.ts';

export const PLAN_STEP_TYPES = ['setup', 'action', 'verify'] as const;
export type PlanStepType = (typeof PLAN_STEP_TYPES)[number];

/** Why a value was written into a field, judged by the purpose of the field, not by the look of the value. */
export const VERBATIM_INPUT_ROLES = [
  'credential_identifier',
  'user_supplied_payload',
  'generated_test_value',
  'other',
] as const;
export type VerbatimInputRole = (typeof VERBATIM_INPUT_ROLES)[number];

/** What kind of fact a check asserts. */
export const FACT_KINDS = ['value', 'count', 'presence', 'absence', 'modification', 'relation'] as const;
export type FactKind = (typeof FACT_KINDS)[number];

/** How an observed value is compared with a criterion's expected value. */
export type CriterionMatchType =
  'literal' | 'text-normalized' | 'presence' | 'url' | 'semantic' | 'country' | 'currency' | 'number';

/** The value that earlier passing runs saw for a criterion, learned for one environment. */
export interface CriterionGrounding {
  value: string;
  /** What the page showed. */
  evidence: string;
  /** Host of the app under test, and what the plan had done there by then; values of different ones never agree. */
  envKey: string;
  /** Only a confirmed value is enforced. */
  status: 'candidate' | 'confirmed';
  /** ISO time. */
  observedAt: string;
  runId: string;
  /** How many runs in a row agreed. */
  greens: number;
}

/** One check of a verify step. Tools and run results name it by its position, counted from 1. */
export interface TestPlanV2Criterion {
  /** The expected outcome in words. */
  check: string;
  /** `false` only warns; absent counts as must-pass. */
  strict?: boolean;
  /** The literal the check pins; the observed value has to match it. */
  expectedValue?: string;
  /** Absent: inferred when the step is graded. */
  factKind?: FactKind;
  grounding?: CriterionGrounding;
  matchType?: CriterionMatchType;
  /** Compiled form of the assertion, written and read by the grading code only. */
  basis?: unknown;
}
/** The same record under the name that the screens use. */
export type PlanCriterion = TestPlanV2Criterion;

/** The write of an earlier run that typed a step's `verbatimInput`. */
export interface VerbatimInputSource {
  sourceActionId: string;
  inputRole: VerbatimInputRole;
  fieldIdentity?: string;
}

export const AUTH_CHECK_KINDS = ['urlMatches', 'textVisible', 'textAbsent'] as const;

/** Tells without a model whether the session is signed in. */
export interface AuthCheck {
  kind: (typeof AUTH_CHECK_KINDS)[number];
  /** For `urlMatches`: a regular expression that fits a signed-in address. */
  pattern?: string;
  /** For `textVisible`: text shown only when signed in; for `textAbsent`: only when signed out. */
  text?: string;
}

/** A file that an upload step needs. */
export interface FileAsset {
  /** Storage key or local path of the stored copy. */
  storedPath: string;
  originalName: string;
  /** Durable download address; without it the step cannot be replayed on another machine. */
  r2Url?: string;
}

/** The others lie with the host, and go when nothing needs them. */
export const isProjectFileAsset = ({ storedPath }: Pick<FileAsset, 'storedPath'>): boolean =>
  storedPath.startsWith('pf_');

/** What a set-up step does that only prepares sign-in: `probe` carries `authCheck`, `login` signs in. */
export const AUTH_ROLES = ['probe', 'login'] as const;

/** One step of a test plan. Tools and run results name it by its position, counted from 1. */
export interface PlanStep {
  /** What to do, as an instruction to a user. */
  text: string;
  type: PlanStepType;
  /** Text the user supplied, typed character for character. */
  verbatimInput?: string;
  verbatimInputSource?: VerbatimInputSource;
  /** At least one on a verify step. */
  criteria?: TestPlanV2Criterion[];
  authRole?: (typeof AUTH_ROLES)[number];
  authCheck?: AuthCheck;
  /** Logical account that a `login` step signs in as. */
  credentialRole?: string;
  /** Set by the system, never written by a model. */
  fileAssets?: FileAsset[];
}

/** A saved test plan. */
export interface TestPlanRecord {
  id: string;
  projectId: string;
  title: string;
  steps: PlanStep[];
  /** `under_test`: signing in is the subject itself, so runs start signed out. */
  authMode?: AuthMode;
  /** Chat in which the plan was drafted. */
  sourceSessionId?: string;
  /** Chat in which the plan is edited and run. */
  chatSessionId?: string;
  /** Laid over the project's configuration when the plan gets a session. */
  config?: Partial<SessionConfig>;
  /** Label ids. */
  labels?: string[];
  /** Sort scope (`_global` or `lbl_<labelId>`) to position, lowest first; a plan may lack a position. */
  sortIndices?: Record<string, number>;
  /** Absent counts as true. */
  teamAccess?: boolean;
  /** User id. */
  lastEditedBy?: string;
  lastEditedByName?: string;
  createdAt: number;
  updatedAt: number;
}
