import {
  type CaptureMode,
  type ChatMessage,
  type ChatSession,
  type FileAsset,
  isUploadStep,
  type PlanStep,
  type ProjectMemoryItem,
  type SnapshotKind,
  type TestPlanRecord,
  type TestPlanV2Run,
  type TracePart,
} from '@zorvanta/shared-types';
import { tokenValuesOf } from '../accounts/testingEmailPolicy.ts';
import type { EnvState } from '../contracts/browserService.ts';
import type { ReportedIssue } from '../contracts/explorer.ts';
import type { PlanRunner, RunnerDeps, StartRunOptions } from '../contracts/runner.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { type MessageHost, messageHostOf } from '../ground/postMessage.ts';
import { newTimestamp, type TokenValues } from '../ground/textTokens.ts';
import type { IssueLedger, RefusedIssue } from '../issues/issueHost.ts';
import type { Admission } from '../runtime/admission.ts';
import type { BaseRuntime } from '../runtime/baseRuntime.ts';
import type { ShownPage } from '../runtime/startState.ts';

/** The app as one action's answer showed it. */
export interface Look {
  /** The active step, from 1; none before the first one began. */
  step: number | undefined;
  actionName: string;
  intent?: string;
  /** Milliseconds. */
  at: number;
  /** How many actions had touched the app by then: between equal numbers it has only been looked at. */
  epoch: number;
  /** Empty when the answer had none. */
  outline: string;
  outlineKind?: SnapshotKind;
  /** The page could not be read. Without an outline it is otherwise the same as before. */
  unread?: EnvState['unread'];
  /** By a script or a request of the agent's own, so that it proves nothing. */
  isChangedByAgent?: true;
  /** The page draws itself, so that its outline does not tell what it shows. */
  canvasDominant: boolean;
  /** More lies further down, where the agent has not looked. */
  goesOn?: boolean;
  /** Empty on a phone. */
  url: string;
  /** Base64. */
  picture?: string;
  captureMode?: CaptureMode;
  /** Of the chat message that shows the picture. */
  messageId?: string;
}

export interface MissingText {
  text: string;
  /** A sentence for people. */
  told: string;
}

/** What the user has said to the question of an earlier run. */
export interface UserAnswer extends Pick<ChatMessage, 'timestamp' | 'attachments'> {
  /** Why that run had stopped, in its own words. */
  question: string;
  text: string;
}

/** What is known of one step of the plan. */
export class StepFacts {
  /** From 1. */
  readonly index: number;
  readonly step: PlanStep;

  /** When it last became the active one, in milliseconds. */
  startedAt: number | undefined;
  /** Actions that reached the app while it was active. */
  actions = 0;
  /** Actions in a row that were answered in the app's place. */
  heldBack = 0;

  /** Pages that speak for it, oldest first, also those that an earlier step has left behind. The last one judges it. */
  readonly looks: Look[] = [];
  /** Somebody has looked at the app for this step. Without that, a verify step cannot pass. */
  isObserved = false;
  /** An action has left its page behind, which the model has read with the answer. */
  wasShown = false;
  /** It is looked at once more, by who came back to it or had a claim refused: its pages are of different moments. */
  wasReopened = false;
  /** The agent has forgotten to begin it, and was sent to it in the end. */
  lacksMarker = false;
  /** Texts that were waited for and did not come, until a page shows them. */
  missingTexts: readonly MissingText[] = [];

  readonly actionErrors: { actionName: string; error: string }[] = [];
  /** Absolute paths of the files that go with it. */
  files: readonly string[] = [];
  /** Signing in was not needed, or the Runner has looked itself whether it is: the agent leaves it out. */
  isSkipped = false;

  constructor(index: number, step: PlanStep) {
    this.index = index;
    this.step = step;
  }

  /** Those without which it is not done. Other steps may only name a file that the app has. */
  get uploads(): readonly string[] {
    return isUploadStep(this.step) ? this.files : [];
  }

  get isVerify(): boolean {
    return this.step.type === 'verify';
  }
}

/** Why a report was sent back. Each reason counts once a run, and the next report is taken as it is. */
export type SendBackReason =
  | 'unauthored_criterion_grades'
  | 'only_warnings_missed'
  | 'ungraded_verify_criteria'
  | 'changed_by_agent'
  | 'failure_in_doubt'
  | 'failed_without_step'
  | 'step_not_done'
  | 'server_failed'
  | 'incomplete_step_results'
  | 'pages_say_otherwise'
  | 'used_up'
  | 'user_has_written';

/** The agent that executes plans, as its parts see it. */
export interface Runner extends BaseRuntime<RunnerDeps>, PlanRunner {
  /** Made by `startRun`, gone after "run:completed". */
  run: PlanRun | null;
  /** Made anew for every message of the user that starts no run. */
  chat: PlanChat | null;
  /** By the user, to any message. */
  readonly attachedFiles: FileAsset[];
  /** What is in progress. Only asked for by its own tools and stages. */
  readonly turn: PlanTurn;
  readonly admission: Admission;
  /** Whose browser the latest turn has used: in a batch, each plan has a session of its own. */
  browserSessionId: string;
}

interface RunIssue extends ReportedIssue {
  /** During which it was reported. */
  stepIndex?: number;
}

/** What a run has in common with a conversation about a plan. */
export abstract class PlanTurn implements IssueLedger {
  readonly runtime: Runner;
  session: ChatSession;
  plan: TestPlanRecord;
  /** Ends every wait, stage and judge. */
  readonly signal: AbortSignal;
  /** No other run has it. */
  readonly timestamp = newTimestamp();
  /** What the user has written meanwhile: in the chat already, but not yet in the conversation. */
  readonly userMessages: TracePart[][] = [];
  /** Settles when no message is on its way there. */
  joining: Promise<unknown> | undefined;

  /** The project's test accounts, without their secrets. */
  accounts: readonly CredentialSummary[] = [];
  startPage: ShownPage | undefined;
  readonly reportedIssues: RunIssue[] = [];
  refusedIssues: RefusedIssue[] = [];
  hasRefusedBlock = false;

  constructor(runtime: Runner, { session, plan, signal }: Pick<PlanTurn, 'session' | 'plan' | 'signal'>) {
    this.runtime = runtime;
    this.session = session;
    this.plan = plan;
    this.signal = signal;
  }

  /** What the plan's tokens stand for. */
  get tokenValues(): TokenValues {
    return tokenValuesOf(this.session.config, this.timestamp);
  }

  /** Where its messages go: `addMessage`, `postModelMessage` and `postUserMessage` take it. */
  get messageHost(): MessageHost {
    return messageHostOf(this.runtime, this.session);
  }
}

/** One message of the user and what comes of it. */
export class PlanChat extends PlanTurn {
  /** The change can be written from the request and the plan alone, so the model only proposes it. */
  isEdit = false;
  /** The user wants another account for one run. */
  wantsOtherAccount = false;
  /** Proposals that would have changed nothing. */
  emptyProposals = 0;
  /** The model need not call a tool: it may have to ask the user, or knows of no change. */
  mayAnswerInWords = false;
  /** What the last run has stopped to ask, if it did. */
  openQuestion = '';
  memoryItems: ProjectMemoryItem[] = [];
}

type Beginning = Pick<
  PlanRun,
  'session' | 'plan' | 'signal' | 'record' | 'authoredPlan' | 'options' | 'appHost'
>;

/**
 * Everything that one run of a plan knows. It is made when the run begins and gone after "run:completed", so nothing of
 * it can pass for a result of the next one. What a single file needs to remember stays there: see `ownNotes`.
 */
export class PlanRun extends PlanTurn {
  /** As it stands in the store; only `runRecord` writes to it. */
  readonly record: TestPlanV2Run;
  /** As it is saved; `plan` has the accounts that this run signs in with. */
  readonly authoredPlan: TestPlanRecord;
  readonly options: StartRunOptions;
  /** Of the app under test as the run began. Values learned in the run belong to it. */
  readonly appHost: string;
  /** Values that the plan has saved, by key, those of earlier plans of the batch included. */
  readonly memory: Map<string, string>;
  readonly steps: readonly StepFacts[];
  answers: readonly UserAnswer[] = [];
  /** What earlier runs have entered may still be in the app, and reads like what this one enters. */
  hasRunBefore = false;

  /** None before the first step. `beginStep` sets it. */
  currentStep: StepFacts | undefined;
  /** When which step became the active one, oldest first: agents come back to some. */
  readonly beginnings: { step: number; at: number }[] = [];
  /** Every page that was seen, oldest first. */
  readonly looks: Look[] = [];
  /** How many actions have touched the app. */
  epoch = 0;

  /** The browser has brought a sign-in along, so that the steps that sign in are left out. */
  beganSignedIn = false;
  /** Whose sign-in the browser has brought along, where that is known. */
  beganAs: string | undefined;
  /** Whether the signed-in browser may be kept for the project's next run. */
  mayKeepProfile = false;
  /** Whether the plan may learn from this run how its sign-in goes. */
  mayLearnSignIn = false;

  readonly sentBack = new Set<SendBackReason>();
  /** The run was halted, and its agent says once more how far it came. */
  isConcluding = false;
  /** Somebody outside has given the run up, with these words for the user. */
  givenUp: string | undefined;

  constructor(runtime: Runner, beginning: Beginning) {
    super(runtime, beginning);
    this.record = beginning.record;
    this.authoredPlan = beginning.authoredPlan;
    this.options = beginning.options;
    this.appHost = beginning.appHost;
    this.memory = new Map(Object.entries(beginning.options.initialMemory ?? {}));
    this.steps = beginning.plan.steps.map((step, position) => new StepFacts(position + 1, step));
  }

  /** Counted from 1; none outside of the plan. */
  step(index: number): StepFacts | undefined {
    return this.steps[index - 1];
  }

  /** The verdict stands, and nothing changes it any more. */
  get isDecided(): boolean {
    return this.record.status !== 'running';
  }
}

/**
 * What one file notes about a run or a step for itself alone: `const attempts = ownNotes(() => ({ failed: 0 }))`, then
 * `attempts(step).failed += 1`. It ends with the run, like everything else.
 */
export function ownNotes<Notes>(begin: () => Notes): (owner: PlanRun | StepFacts) => Notes {
  const notes = new WeakMap<object, Notes>();
  return owner => {
    if (!notes.has(owner)) notes.set(owner, begin());
    return notes.get(owner) as Notes;
  };
}
