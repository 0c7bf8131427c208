import type { ExplorerDeps, ReportedIssue } from '../contracts/explorer.ts';
import type { EvidenceAction } from '../contracts/loop.ts';
import type { TesterDeps } from '../contracts/runtime.ts';
import type { Refutation } from '../evidence/claims/rule.ts';
import type { BaseRuntime } from '../runtime/baseRuntime.ts';
import type { ShownPage } from '../runtime/startState.ts';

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
    | 'mobileActionExecutor'
    | 'secrets'
    | 'typedValues'
    | 'persistMessage'
    | 'emit'
    | 'log'
  > {
  readonly baseDeps: TesterDeps &
    Pick<ExplorerDeps, 'isChildAgent' | 'takesOverPage' | 'isBrowserUsed' | 'signedInAs'>;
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
  /** Earlier runs of the same plan may have used up what this one needs. */
  readonly hasRunBefore?: boolean;
}

export interface RefusedIssue {
  title: string;
  claim: string;
  refutation: Refutation;
  /** What the agent had done by the time when it last reported anything. */
  done: Done;
  /** Whether the agent had answered an earlier refusal with it. */
  isAnswer: boolean;
}

interface Done {
  last?: EvidenceAction;
  /** The names of the controls. */
  used: ReadonlySet<string | undefined>;
}
