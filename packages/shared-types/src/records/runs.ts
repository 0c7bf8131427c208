import type { ChatMessage } from './chat.ts';
import type { PlanStep } from './plans.ts';

export const RUN_STATUSES = ['running', 'passed', 'failed', 'blocked', 'error', 'cancelled'] as const;
export type TestPlanRunStatus = (typeof RUN_STATUSES)[number];

/** Where a run can be started. */
export const RUN_ORIGINS = ['web', 'desktop', 'cli'] as const;

export type RunTerminationReason =
  | 'completed'
  | 'blocked_by_issue'
  | 'control_unresponsive'
  | 'supervisor_halted'
  | 'user_stopped'
  | 'browser_unobservable'
  | 'error'
  /** The window that it ran in went away. */
  | 'cut_off'
  /** Written by the web service on an attempt that an automatic retry replaced. */
  | 'superseded_by_retry';

/** How a full-page picture was taken; `viewport_degraded` shows only the visible part. */
export type CaptureMode = 'document_full' | 'cdp_full' | 'scroll_stitch' | 'viewport_degraded';

/** The one picture that a step was graded from. */
export interface StepEvidenceRef {
  /** Id of the chat message that carries the picture. */
  screenshotId: string;
  captureMode: CaptureMode;
  cropMode: 'uncropped';
  /** Counted from 1. */
  planStepIndex: number;
}

/** The value a passing criterion was seen with; groundings of the plan are learned from these. */
export interface GroundingObservation {
  value: string;
  evidence: string;
  envKey: string;
  /** ISO time. */
  observedAt: string;
  runId: string;
  /** Where the value was found, when that was not the criterion's own capture. */
  stepIndex?: number;
  epoch?: number;
}

/** Offers the user a new expected value after the old one changed only in form. */
export interface HealProposal {
  fromValue: string;
  toValue: string;
  evidence: string;
  envKey: string;
}

/** Marks an observed value that reads like a sentence instead of the value itself. Never decides a verdict. */
export interface ObservedShape {
  kind: 'narrative';
  reasonCode: string;
  shadow: true;
  markers: string[];
}

/** The grade of one check. */
export interface CriterionResult {
  check: string;
  strict: boolean;
  passed: boolean;
  note?: string;
  /** The raw value read from the page or screen. */
  observed?: string;
  observedShape?: ObservedShape;
  /** Position of the plan's criterion, counted from 1; absent when the grade belongs to none. */
  criterionIndex?: number;
  /** The plan never asked for this check, so it does not count for the step. */
  unauthored?: true;
  groundingObservation?: GroundingObservation;
  driftVerdict?: 'cosmetic' | 'critical';
  /** Passed only because the value changed in form and not in meaning. */
  healed?: boolean;
  healProposal?: HealProposal;
}

export const STEP_STATUSES = ['passed', 'failed', 'warning', 'skipped'] as const;
export type StepStatus = (typeof STEP_STATUSES)[number];

/** The verdict on one step. A step that the model reported twice has two. */
export interface TestPlanV2StepResult {
  /** Counted from 1. */
  stepIndex: number;
  status: StepStatus;
  note?: string;
  /** The step as it was run. */
  step?: PlanStep;
  criteriaResults?: CriterionResult[];
  evidence?: StepEvidenceRef;
  /** Filled in by the system after a run that ended without a report. */
  synthesized?: boolean;
  /** On synthesized rows: the run got as far as this step. */
  reached?: boolean;
}

/** The run's own copy of a chat message. */
export type RunMessage = Pick<
  ChatMessage,
  | 'id'
  | 'role'
  | 'text'
  | 'timestamp'
  | 'actionName'
  | 'actionArgs'
  | 'url'
  | 'hasScreenshot'
  | 'screenshotUrl'
  | 'runId'
>;

/** The user has called right what a plan still takes for a failure. */
export interface DismissedCause {
  issueId: string;
  /** Of the issue. */
  title: string;
  /** The check that has failed by it, or the step. */
  expected: string;
}

/** One execution of a saved test plan. */
export interface TestPlanV2Run {
  id: string;
  testPlanId: string;
  projectId: string;
  sessionId: string;
  /** Origin of the address at which it began: a plan may also run on staging. Older records and phones have none. */
  place?: string;
  /** In which its browser was. */
  layout?: string;
  status: TestPlanRunStatus;
  /** Only the first write of a record can set it. */
  origin?: (typeof RUN_ORIGINS)[number];
  /** Engine session of the abandoned attempt that this run repeats; only the first write can set it. */
  retryOfSessionId?: string;
  createdAt: number;
  updatedAt: number;
  endedAt?: number;
  /** Absent on a run that the local database only reserved. */
  stepResults?: TestPlanV2StepResult[];
  /** If it has failed by nothing else. None if it has, and absent where nobody has compared that. */
  dismissedCauses?: DismissedCause[];
  batchRunId?: string;
  /** Position in the batch, counted from 0. */
  batchSeq?: number;
  summary?: string;
  /** For status `error`: text that may be shown to the user. */
  errorMessage?: string;
  /** Never absent once the run has ended. */
  terminationReason?: RunTerminationReason;
  videoUrl?: string;
  messages?: RunMessage[];
  /** User id; set by the web service. */
  ranBy?: string;
  /** The automatic retry that replaced this attempt. */
  supersededByRunId?: string;
}

/** The run as it is when the user has stopped it and its agent can no longer say so. */
export function stoppedByUser(run: TestPlanV2Run): TestPlanV2Run {
  const now = Date.now();
  return { ...run, status: 'cancelled', terminationReason: 'user_stopped', endedAt: now, updatedAt: now };
}

/** Several plans started together. */
export interface BatchRunRecord {
  id: string;
  projectId: string;
  status: 'running' | 'completed' | 'partial' | 'error' | 'cancelled';
  mode: 'sequential' | 'parallel';
  planCount?: number;
  createdAt: number;
  updatedAt: number;
  endedAt?: number;
}
