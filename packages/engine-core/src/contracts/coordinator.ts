// What the lead agent of a chat is given, and what it keeps for its next turn.
import type { ChildInfo, TestPlanV2Run } from '@zorvanta/shared-types';
import type { LanguageModel } from '../llm/modelClient.ts';
import type { ExplorerDeps, ExplorerResult, UserPause } from './explorer.ts';
import type { PlanRunner, RunnerDeps } from './runner.ts';
import type { BaseDeps } from './runtime.ts';
import type { TestPlanRepo, TestPlanRunRepo } from './services.ts';

/** The lead agent hands its children what it is given itself. */
export interface AgentDependencies
  extends Omit<ExplorerDeps, 'isChildAgent' | 'isDiscoveryRun' | 'spawnedByCoordinator'>,
    Pick<RunnerDeps, 'driftJudge' | 'blindReader' | 'testAssetStorageService'>,
    SessionModels {
  /** Asked at the start of each turn, since the user may choose others in between; without it they stay. */
  selectSessionModels?(): Promise<SessionModels>;
  /** How many children may work in the background at once; 4 when absent. */
  maxConcurrentChildren?: number;
  testPlanV2Repo?: TestPlanRepo;
  testPlanV2RunRepo?: TestPlanRunRepo;
  /** Without it plans cannot run yet, and the agent says so. */
  createRunner?(sessionId: string, deps: RunnerDeps): PlanRunner;
  /** Address of a remote engine; without it no other machine is ever offered. */
  engineUrl?: string;
}

export interface SessionModels extends Pick<BaseDeps, 'model' | 'llmProvider'> {
  /** Leads the chat in place of `model`, which then works for the children only. */
  coordinatorModel?: LanguageModel;
}

/** What `ChatSession.unfinishedWork` holds, so that neither a failure nor a restart loses it. */
export interface UnfinishedWork {
  wait?: ResumableWaitPause;
  /** Of all children whose findings no card has shown yet, in the order in which they ended. */
  results: ChildResult[];
}

/** With its drafts and issues; the run's own record tells the rest. */
export type ChildResult =
  | { child: ChildInfo; result: ExplorerResult }
  | { child: ChildInfo; run: Pick<TestPlanV2Run, 'id' | 'status' | 'summary'> };

/** A child's work stands still until the user replies. */
export type ResumableWaitPause = UserPause & {
  /** Its result tells how far it came. */
  childId: string;
  /** How often in a row the user was asked again. */
  reAskCount: number;
};
