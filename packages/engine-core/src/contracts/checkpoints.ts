// What the lead agent lays before the user as cards, and what the user decides on them. Both are the arguments of one
// stored chat message: the agent writes it, its card adds the decisions, and the agent reads them in later turns.
import type {
  AuthMode,
  AuthSurfaceKind,
  CapabilitySet,
  IdentityPosture,
  LayoutPreset,
  PlanStep,
} from '@zorvanta/shared-types';
import type { SessionNotice } from './browserService.ts';
import type { ReportedIssue } from './explorer.ts';

// ---- Scope and plan ----

export interface ScopeCheckpointData {
  /** High risk first. */
  areas: ScopeArea[];
  needs: ScopeNeed[];
  /** One for each area, in the same order. */
  initial_plans: PlanItem[];
  /** Areas that are there, but of which nothing is to be approved. */
  left_out?: FindingsVerdict['not_tested'];
  /** Some plan signs up, so the user may name an address for it. */
  testEmailNeeded?: boolean;
  notices?: SessionNotice[];
  /** The size in which the user wants to see the app. */
  layout?: LayoutPreset;
  /** The project has a test account; absent when that could not be read. */
  hasExistingCredentials?: boolean;
}

export const AREA_RISKS = ['high', 'medium', 'low'] as const;
/** Named by the user, or found beyond the request. */
export const AREA_ORIGINS = ['user_scope', 'discovered'] as const;

export interface ScopeArea {
  name: string;
  url: string;
  risk: (typeof AREA_RISKS)[number];
  reason: string;
  requires_auth: boolean;
  origin?: (typeof AREA_ORIGINS)[number];
}

export const NEED_TYPES = ['credentials', 'api_access', 'test_data'] as const;

/** What the user should provide before the test. */
export interface ScopeNeed {
  description: string;
  type: (typeof NEED_TYPES)[number];
  /** What the page calls the field for the account's name, and the one for its secret. */
  nameLabel?: string;
  secretLabel?: string;
}

/** How one area is to be tested. */
export interface PlanItem {
  area: string;
  url: string;
  /** Goals, not steps. */
  focus: string[];
  skip?: string;
  authMode?: AuthMode;
  authSurfaceKind?: AuthSurfaceKind;
  identityPosture?: IdentityPosture;
  requiredCapabilities?: CapabilitySet;
  allowExternalNavigation?: boolean;
}

// ---- Findings ----

export interface FindingsCheckpointData {
  tested_areas: TestedArea[];
  /** Addresses of the app that agents were sent to. None for an app on a phone. */
  places?: string[];
  verdict: FindingsVerdict;
  /** Saved plans that had failed before, and the verdict that counts once they pass. `home` is where the chat tested. */
  failing_plans?: { ids: string[]; home?: string; once_they_pass: FindingsVerdict };
  suggestions?: FindingsSuggestion[];
  reported_issues?: FindingsIssue[];
  /** The app has something to sign in to; absent when that could not be found out. */
  has_auth_surface?: boolean;
  /** The project has a test account; absent when that could not be read. */
  hasExistingCredentials?: boolean;
  /** Agents have seen the app with an account. */
  was_signed_in?: true;
}

export const TESTED_AREA_STATUSES = ['clean', 'issues_found', 'partial', 'blocked'] as const;

export interface TestedArea {
  name: string;
  status: (typeof TESTED_AREA_STATUSES)[number];
  /** Can be saved as a test plan. */
  draft_steps?: (PlanStep & { area?: string })[];
  /** What its author calls that plan, where it is not the area's name. */
  draft_title?: string;
  /** Nobody has carried out those steps as they stand there now. */
  is_untried?: true;
  coverage_tested?: string[];
  /** What was recorded of its agent's work. By that a later card of the same request knows what was tested. */
  deeds?: string[];
  coverage_not_tested?: string[];
  /** The size in which its agent saw the app, where it was not the chat's own. */
  layout?: LayoutPreset;
}

export const RECOMMENDATIONS = [
  'ship',
  'ship_with_known_risks',
  'conditional_ship',
  'inconclusive',
  'do_not_ship',
] as const;

export interface FindingsVerdict {
  recommendation: (typeof RECOMMENDATIONS)[number];
  /** One sentence. */
  rationale: string;
  /** `is_aside`: the lead agent tells of it, and no release has to wait for it. */
  not_tested: { area: string; reason: string; is_aside?: true }[];
  /** What speaks against a release besides the card's issues, in words: it stands when the user dismisses them all. */
  other_concerns?: string;
  /** They alone are reason enough for "do_not_ship". */
  is_held_back?: true;
}

/** "test": agents can run it; "ask": only the user can answer it. */
export const SUGGESTION_TYPES = ['test', 'ask'] as const;

export interface FindingsSuggestion {
  text: string;
  type: (typeof SUGGESTION_TYPES)[number];
  /** Address or area. */
  retestScope?: string;
  viewport?: { width: number; height: number };
}

export interface FindingsIssue extends ReportedIssue {
  /** The guard that raised the issue in place of an agent. */
  source?: 'LoopDetector' | 'VerificationGate' | 'CompletionEvidenceFloor';
  /** Why the issue puts the verdict at risk. */
  risk_path?:
    | 'all_children_blocked'
    | 'partial_child_blocked'
    | 'verification_unsatisfied'
    | 'completion_ungrounded';
  /** Known from earlier findings and not checked again. */
  carriedForward?: boolean;
  /**
   * Found by an earlier part of the same work, and what has come of it since: nothing, or the work went on elsewhere, such
   * as on production, or the user says that it is fixed, or somebody has repeated its steps.
   */
  since?: 'found' | 'left_behind' | 'called_fixed' | 'not_met_again';
}

// ---- The messages ----

/** Arguments of a "present_checkpoint" message. */
export type CheckpointMessageArgs = ScopeMessageArgs | PlanMessageArgs | FindingsMessageArgs;

export interface ScopeMessageArgs {
  type: 'scope';
  title: string;
  data: ScopeCheckpointData;
  /** Nobody is asked. */
  autoApproved?: true;
  /** The test of these areas has begun. */
  autoRunActive?: true;

  // Decided by the user:
  adjustedAreas?: ScopeArea[];
  /** Win over those in `data` and over the areas that the approval names. */
  adjustedPlans?: PlanItem[];
  unselectedAreas?: ScopeArea[];
}

export interface PlanMessageArgs {
  type: 'plan';
  title: string;
  data: { plans: PlanItem[] };
  autoApproved?: true;

  // Decided by the user:
  adjustedPlans?: PlanItem[];
}

export interface FindingsMessageArgs {
  type: 'findings';
  title: string;
  data: FindingsCheckpointData;

  // Decided by the user:
  /** By issue id; an undecided issue has no entry. */
  issueDecisions?: Record<string, 'confirmed' | 'dismissed'>;
  /** By the position of the tested area that the plan was saved from, counted from 0. */
  savedPlanIdsByIndex?: Record<string, string>;
}

/** Arguments of an "ask_user" message. */
export interface AskUserMessageArgs {
  question: string;
  /** Why the agent asks. */
  context?: string;
  /** Answers offered as buttons. */
  options?: string[];
  expectsFile?: boolean;
  autoApproved?: true;
}
