// A Runner executes saved plans: what it is given, and what others know of it.
import type {
  AttachmentMeta,
  ChatSession,
  CredentialRoleOverride,
  TestPlanRecord,
} from '@zorvanta/shared-types';
import type { TypedEmitter } from '../ground/emitter.ts';
import type { IComputerUseService } from './browserService.ts';
import type { ITestAssetStorageService } from './files.ts';
import type { GradingJudges } from './grading.ts';
import type { AgentSessionEvents, StopReason, TesterDeps } from './runtime.ts';
import type { ISecretsService, TestPlanRepo, TestPlanRunRepo } from './services.ts';

export interface RunnerDeps extends TesterDeps, GradingJudges {
  computerUseService: IComputerUseService;
  secretsService: ISecretsService;
  testPlanV2RunRepo: TestPlanRunRepo;
  /** Without it a run changes no saved plan. */
  testPlanV2Repo?: Pick<TestPlanRepo, 'change'>;
  /** The files of saved plans. */
  testAssetStorageService?: ITestAssetStorageService;
}

export interface StartRunOptions {
  /** For this run only; the saved plan stays as it is. */
  credentialRoleOverrides?: readonly CredentialRoleOverride[];
  /** What the user has written until asking for it: "run my tests, but place no orders". */
  userWords?: string;
  /** What others have done for the same request, with which the run shares what the user allows only so often. */
  otherAgents?: string;
  /** What earlier plans of a batch have saved, by key. */
  initialMemory?: Record<string, string>;
  /** Gets the whole memory whenever the run saves something. */
  onMemoryUpdate?(memory: Record<string, string>): void;
  /** Of the run's record; a new one when absent. */
  runId?: string;
  /** Refuses a `runId` that was used before. */
  requireFreshRunId?: boolean;
  batchRunId?: string;
  /** Position in the batch, counted from 0. */
  batchSeq?: number;
  suppressNotifications?: boolean;
}

/** A Runner as the lead agent sees it; "run:started" names the run. */
export interface PlanRunner extends Pick<TypedEmitter<AgentSessionEvents>, 'on'> {
  /** With a run, or with an answer. */
  readonly isRunning: boolean;
  /** Resolves when the run has ended or may not begin, and rejects only when it cannot be recorded. */
  startRun(session: ChatSession, testPlan: TestPlanRecord, options?: StartRunOptions): Promise<void>;
  /** Joins whatever is in progress; starts a run when the user just says so; otherwise answers. Never fails. */
  sendMessage(
    session: ChatSession,
    testPlan: TestPlanRecord,
    text: string,
    attachments?: AttachmentMeta[],
  ): Promise<void>;
  stop(reason?: StopReason): Promise<void>;
}
