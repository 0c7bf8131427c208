import type { ChatMessage, PlanStep, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { createContext, useContext } from 'react';

export type ProposalDecision = 'apply' | 'cancel' | 'undo';

/** What the cards of a run's transcript know of the page around them. */
export interface RunPage {
  /** Of the run that a message belongs to, where the message itself has none. */
  stepResultsOf: (runId: string | undefined) => readonly TestPlanV2StepResult[] | undefined;
  /** Of the plan as it is now. */
  steps: readonly PlanStep[];
  /** Absent where a plan cannot be changed. It never fails: the page tells what went wrong. */
  decideProposal?: (message: ChatMessage, decision: ProposalDecision) => Promise<void>;
}

export const RunPageContext = createContext<RunPage>({ stepResultsOf: () => undefined, steps: [] });

export const useRunPage = (): RunPage => useContext(RunPageContext);
