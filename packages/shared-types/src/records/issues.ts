import type { LayoutPreset } from './sessionConfig.ts';

/** The worst first. */
export const ISSUE_SEVERITIES = ['high', 'medium', 'low'] as const;
export type IssueSeverity = (typeof ISSUE_SEVERITIES)[number];

/** Models also write "critical", which no record has. */
const SEVERITY_WORDS: readonly string[] = [...ISSUE_SEVERITIES.toReversed(), 'critical'];
/** The higher, the worse; 0 for what is no severity. */
export const severityRank = (word?: string): number =>
  SEVERITY_WORDS.indexOf(word?.trim().toLowerCase() ?? '') + 1;
/** What a record has for a model's word. Nothing for what is no severity. */
export const knownSeverity = (word?: string): IssueSeverity | undefined =>
  ISSUE_SEVERITIES.find(severity => severityRank(severity) <= severityRank(word));

/** `environment` marks a fault of the surroundings, not of the app under test. */
export const ISSUE_CATEGORIES = ['visual', 'content', 'logical', 'ux', 'environment'] as const;
export type IssueCategory = (typeof ISSUE_CATEGORIES)[number];

/** `draft` waits in a child agent's report, `pending` for the user's decision. */
export const ISSUE_STATUSES = ['draft', 'pending', 'confirmed', 'dismissed', 'resolved'] as const;
export type IssueStatus = (typeof ISSUE_STATUSES)[number];

/** What the browser reported around one action. */
export interface ActionEventDigest {
  consoleErrors?: { text: string }[];
  pageErrors?: { name: string; message: string }[];
  /** `status` is 0 when the request got no response. */
  recentWrites?: { method: string; url: string; status: number; durationMs: number }[];
  failedRequests?: { method: string; url: string; error: string }[];
}

/** How long the agent really worked before it reported. */
export interface MeasuredElapsed {
  /** Counted from 1. */
  stepIndex: number;
  stepMs: number;
  runMs?: number;
}

/** Account of the one retry that an action gets when the environment had stalled. */
export interface EnvironmentRetry {
  attempts: 1 | 2;
  attemptTimestamps: number[];
  /** The actions seen at each attempt. */
  attemptDigests: IssueEvidenceAction[][];
  notRetriedReason?: 'budget_exhausted';
  /** The category that the agent had given before the issue became an `environment` one. */
  originalCategory?: string;
}

/** The part of an agent's action that a stored issue is read for; writers may store more. */
export interface IssueEvidenceAction {
  timestamp: number;
  toolName: string;
  intent?: string;
  url?: string;
  status?: string;
  error?: string;
  events?: ActionEventDigest;
}

export interface IssueEvidence {
  capturedAt: number;
  actions: IssueEvidenceAction[];
  retry?: EnvironmentRetry;
  measuredElapsed?: MeasuredElapsed;
  /** The model that compares reports with what the pages showed gave no answer. */
  isUnweighed?: true;
  /** In which it was seen: what shows on a phone alone is not there in a large window. */
  layout?: LayoutPreset;
  /** Controls that were used on its page before it was reported, the last one last. */
  used?: string[];
  /** The stored account with which its agent had signed in by then: "" for none, and missing where nobody knows. */
  account?: string;
}

/** A defect of the app under test that an agent reported. */
export interface IssueRecord {
  id: string;
  projectId: string;
  status: IssueStatus;
  title: string;
  description: string;
  severity: IssueSeverity;
  category: IssueCategory;
  /** 0 to 1. */
  confidence: number;
  reproSteps: string[];
  hasScreenshot: boolean;
  /** Remote copy of the picture, where there is one. */
  screenshotUrl?: string;
  /** Page on which it was seen; empty on a phone. */
  url: string;
  detectedAt: number;
  detectedInSessionId: string;
  detectedInRunId?: string;
  relatedTestPlanId?: string;
  /** Counted from 1. */
  relatedStepIndex?: number;
  evidence?: IssueEvidence;
  /** Kept when the issue is reopened. */
  resolvedAt?: number;
  /** By the user; 0 when the agent that reported it has taken it back. */
  dismissedAt?: number;
  createdAt: number;
  updatedAt: number;
}
