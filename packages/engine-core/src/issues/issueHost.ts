import type { ExplorerDeps, ReportedIssue } from '../contracts/explorer.ts';
import type { TesterDeps } from '../contracts/runtime.ts';
import type { BaseRuntime } from '../runtime/baseRuntime.ts';
import type { ShownPage } from '../runtime/startState.ts';
import type { RefusedIssue } from './refusedIssues.ts';

/** An agent that reports issues. */
export interface IssueHost
  extends Pick<
    BaseRuntime,
    | 'sessionId'
    | 'runtimeName'
    | 'isRunning'
    | 'runAbortSignal'
    | 'conversationTrace'
    | '_currentTaskDescription'
    | 'model'
    | 'sessionAuxMeter'
    | 'emailState'
    | 'loopEvidence'
    | 'secrets'
    | 'persistMessage'
    | 'emit'
    | 'log'
  > {
  readonly baseDeps: TesterDeps & Pick<ExplorerDeps, 'isChildAgent' | 'takesOverPage'>;
  readonly turn: IssueLedger;
}

/** What a turn knows of its issues. */
export interface IssueLedger {
  /** The page on which the turn began; no action's answer tells of it. */
  readonly startPage: ShownPage | undefined;
  readonly reportedIssues: ReportedIssue[];
  /** Neither filed in other words nor given up since. */
  refusedIssues: RefusedIssue[];
  hasRefusedBlock: boolean;
}
