// What the lead agent of a chat is given, and what it keeps for its next turn.
import type {
  AttachmentMeta,
  ChatMessage,
  ChildInfo,
  ChildIntent,
  IssueRecord,
  LayoutPreset,
  RunVerdict,
  SessionConfig,
  TestPlanV2Run,
} from '@zorvanta/shared-types';
import type { LanguageModel } from '../llm/modelClient.ts';
import type { PlanItem } from './checkpoints.ts';
import type { ExplorerDeps, ExplorerResult, UserPause } from './explorer.ts';
import type { GradingJudges } from './grading.ts';
import type { PlanRunner, RunnerDeps } from './runner.ts';
import type { BaseDeps } from './runtime.ts';
import type { ChatRepo, IssuesRepo, TestPlanRepo, TestPlanRunRepo } from './services.ts';

/** The lead agent hands its children what it is given itself. */
export interface AgentDependencies
  extends Omit<ExplorerDeps, 'isChildAgent' | 'isDiscoveryRun' | 'spawnedByCoordinator'>,
    GradingJudges,
    Pick<RunnerDeps, 'testAssetStorageService'>,
    SessionModels {
  chatRepo: LeadChatRepo;
  issuesRepo: LeadIssuesRepo;
  /** Asked at the start of each turn, since the user may choose others in between; without it they stay. */
  selectSessionModels?(): Promise<SessionModels>;
  /** How many children may work in the background at once; 4 when absent. */
  maxConcurrentChildren?: number;
  testPlanV2Repo?: TestPlanRepo;
  testPlanV2RunRepo?: TestPlanRunRepo;
  /** Without it plans cannot run yet, and the agent says so. */
  createRunner?(sessionId: string, deps: RunnerDeps): PlanRunner;
  /** What the product's public pages say of it, where there are any. */
  getProductInfo?(): Promise<string | null>;
  /** Address of a remote engine; without it no other machine is ever offered. */
  engineUrl?: string;
}

/** Cards are written to by their users as well. */
export interface LeadChatRepo extends ChatRepo {
  /** Changes a message as it is stored at this moment. Null when it is gone. */
  changeMessage(
    sessionId: string,
    id: string,
    change: (stored: ChatMessage) => ChatMessage,
  ): Promise<ChatMessage | null>;
}

export interface LeadIssuesRepo extends Required<IssuesRepo> {
  /**
   * What the user says of a defect, for all records of it. Fails in words for the user where somebody else has decided
   * otherwise since the user last heard of it.
   */
  decide(issue: IssueRecord, decision: 'dismissed' | 'confirmed'): Promise<void>;
}

export interface SessionModels extends Pick<BaseDeps, 'model' | 'llmProvider'> {
  /** Leads the chat in place of `model`, which then works for the children only. */
  coordinatorModel?: LanguageModel;
}

/** "pending" waits for a free place; only "running" counts against the limit. */
export type ChildStatus =
  'pending' | 'running' | 'completed' | 'blocked' | 'interrupted' | 'failed' | 'timed_out';

/** One child agent of a turn, from the request for it to its end. */
export interface ChildState extends ChildInfo {
  status: ChildStatus;
  background: boolean;
  /** When it was asked for, so that a wait for a free place counts. */
  startTime: number;
  endTime?: number;
  /** The task as the child was given it. Absent for a Runner. */
  intent?: ChildIntent;
  /** Of an Explorer, also when it ended badly and had found something. */
  result?: ExplorerResult;
  /** What a Runner executes. */
  planId?: string;
  /** It asks the user something, who has not seen it yet: there is one question at a time. */
  isUnheard?: true;
  /** Its own browser, which stays open until the user has answered. Otherwise it is gone, or the one that all share. */
  browserId?: string;
  /** Of a Runner. */
  run?: EndedRun;
  error?: string;
  /** Issues that stand in the chat until a card tells of them: their ids, with those of the messages. */
  shownIssues?: Readonly<Record<string, string>>;
  /** Ended in an earlier turn, whose findings nobody has shown yet. */
  isEarlier?: true;
  /** Of a run: its turn has not come to the words that tell how it ended. */
  isUntold?: true;
}

export interface EndedRun extends Pick<TestPlanV2Run, 'id' | 'status' | 'summary' | 'dismissedCauses'> {
  /** Where it began. */
  startUrl?: string;
  /** What its whole record says of the app: the status alone would hide warnings. Older ones have none. */
  verdict?: RunVerdict;
}

/** What `ChatSession.unfinishedWork` holds, so that neither a failure nor a restart loses it. */
export interface UnfinishedWork {
  /** What the user wants at this moment, message by message, each with its time. */
  asked?: readonly AskedFor[];
  /** What the user had written in another chat before the task that this one goes on with. */
  earlierTexts?: readonly AskedFor[];
  wait?: ResumableWaitPause;
  /** When the wait began. */
  waitSince?: number;
  /** All whose findings no card has shown yet, in the order in which they ended. */
  children: ChildState[];
  /** The plans of the scope whose findings are due. */
  approved?: ApprovedPlan[];
  approvedSince?: number;
  /** Files that the user attached, which agents still need. */
  attachments?: readonly AttachmentMeta[];
  /** Those before them, the latest last: "once more with the first file". */
  earlierAttachments?: readonly AttachmentMeta[];
  /** While nobody knows yet where the tests are meant to be: the addresses that the user has named since, perhaps none. */
  places?: readonly string[];
  placesSince?: number;
  /** Where the user wants nothing tested. */
  forbiddenPlaces?: readonly ForbiddenPlace[];
  /** Where this chat has tested, once the user has named a second place. */
  testedPlaces?: readonly TestedPlace[];
  /** For each message that has moved the tests, where they ran before it, the oldest first. */
  moves?: readonly Move[];
}

export interface Move extends Pick<SessionConfig, 'initialUrl' | 'replacedUrl'> {
  at: number;
}

export interface ForbiddenPlace {
  url: string;
  /** The time of the message that says so. */
  at: number;
}

export interface TestedPlace {
  url: string;
  /** A number that all places of one product have: its new port, its staging. Nothing where nobody knows which it is. */
  product?: number;
  /** Nobody has said that it is that product. */
  isGuess?: true;
}

export interface AskedFor {
  text: string;
  at: number;
  /** What the lead agent had asked or offered: without that a "yes" asks for nothing. */
  repliesTo?: string;
  /** It wants nothing tested. */
  concernsRecords?: true;
  /** What is tested for it becomes a saved plan, without a further word. */
  savesPlan?: true;
  /** The user wants to see what is to be tested before anything is. */
  showsFirst?: true;
  /** The user says that something which was found is mended, or asks whether it is. */
  isFixed?: true | 'all';
  /** Besides the chat's own address it is to be tested there. */
  alsoAt?: readonly string[];
  /** The size in which the app is to be seen for it. */
  layout?: LayoutPreset;
  /** How the app is to be seen for it, where the user says so. */
  seenAs?: 'guest' | 'member';
}

/** An agent is sent there, unless a reason says why nobody is. */
export interface ApprovedPlan {
  plan: PlanItem;
  /** In words for the user. */
  whyUntested?: string;
}

/** A child's work stands still until the user replies. */
export type ResumableWaitPause = UserPause & {
  /** Its result tells how far it came. */
  childId: string;
  /** What the user had asked for, in their own words. */
  task: string;
  /** How often in a row the user was asked for the same again. */
  reAskCount: number;
};

/** The browser in which a chat's agents work one after the other. The lead agent itself has none. */
export const childBrowserOf = (sessionId: string): string => `${sessionId}:child-browser`;
