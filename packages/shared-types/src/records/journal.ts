import type { IssueSeverity } from './issues.ts';
import type { PlanStepType, TestPlanV2Criterion } from './plans.ts';
import type { TurnLane } from './turnIntent.ts';

/** What a child agent tested of one area. */
export interface AreaCoverage {
  area: string;
  tested: string[];
  /** What was skipped, and why. */
  notTested?: string[];
}

export interface JournalStep {
  type: PlanStepType;
  text: string;
  area?: string;
  criteria?: (Pick<TestPlanV2Criterion, 'check' | 'expectedValue' | 'grounding' | 'factKind'> & {
    strict: boolean;
  })[];
}

export interface JournalFindings {
  summary: string;
  verdict?: 'ship' | 'conditional_ship' | 'inconclusive' | 'do_not_ship';
  rationale?: string;
  /** What was verified. */
  scenarios: string[];
  issues: { title: string; severity: IssueSeverity }[];
  areas: string[];
  steps?: JournalStep[];
}

export const SMART_ACTION_KINDS = ['reverify_finding', 'cover_gap', 'next_test', 'rerun'] as const;

/** A proposal for the next test, resting on a fact of its journal entry. */
export interface SmartAction {
  label: string;
  why: string;
  /** Sent as the user's message when the proposal is picked. */
  prompt: string;
  entryId: string;
  kind: (typeof SMART_ACTION_KINDS)[number];
  /** The title of the one that it would look at again. */
  issue?: string;
}

export interface AppMapDelta {
  surfacesAdded: number;
  entitiesAdded: number;
  flowsAdded: number;
  statesUpdated: number;
}

/** What the lead agent did in one turn of a chat. */
export interface JournalEntry {
  id: string;
  projectId: string;
  sessionId: string;
  turnIndex: number;
  timestamp: number;
  /** Set by the stores that keep the entry. */
  createdAt?: number;
  goal: string;
  /** Empty when the turn was never routed. */
  lane: TurnLane | '';
  /** Something was to be tested. The entry is there from the beginning, and without findings that may have broken off. */
  isTask?: boolean;
  coverage: AreaCoverage[];
  /** Both lists are part of the stored form and always empty. */
  entityStatesReached: unknown[];
  skipped: unknown[];
  appMapDelta: AppMapDelta;
  /** Follow-up tests, in the words of the agent. */
  proposals: string[];
  findings?: JournalFindings;
  smartActions?: SmartAction[];
}
