import {
  type AppMapDelta,
  type AttachmentMeta,
  type ChatMessage,
  type JournalFindings,
  type LayoutPreset,
  newId,
  type TestPlanRecord,
  type TurnIntent,
} from '@zorvanta/shared-types';
import type { FindingsIssue, FindingsSuggestion, TestedArea } from '../contracts/checkpoints.ts';
import type { AskedFor, ChildState, ResumableWaitPause } from '../contracts/coordinator.ts';
import type { CoverageEntry, ReportedIssue } from '../contracts/explorer.ts';
import { ChildWork } from './childWork.ts';

export interface Said {
  text: string;
  /** "No" forbids something only together with "Shall I place the order?" */
  repliesTo?: string;
}

/** What a child's end tells the model, until the conversation takes it in. */
export interface PendingChildResult {
  childId: string;
  message: string;
}

/** What a findings card says so far. */
export interface TestRecord {
  /** What was asked for. */
  request: string;
  summary: string;
  areas: readonly TestedArea[];
  /** All that agents tell of their work; an area of the card has only what goes by its name. */
  coverage: readonly CoverageEntry[];
  /** Areas, as the card lists them. */
  notTested: readonly string[];
  issues: readonly FindingsIssue[];
}

interface CardToComplete {
  /** Of its message. */
  id: string;
  given: readonly FindingsSuggestion[];
  record: TestRecord;
}

/**
 * Everything that belongs to one turn. It is made anew and never reset, and a child keeps the turn that sent it out, so
 * what comes late never lands in the next one.
 */
export class CoordinatorTurn {
  readonly startedAt = Date.now();
  readonly #ending = new AbortController();
  /** Ends every model call, timer, wait and child of the turn. Comes with each end, and first of all with a stop. */
  readonly signal = this.#ending.signal;
  /** It has settled, or was left behind. */
  isOver = false;

  // What the user wants.
  goal = '';
  /** The messages that it is made of. */
  asked: readonly AskedFor[] = [];
  /** Id of the issue of which a click on "Re-test issue" asks whether it is still there. */
  retested: string | undefined;
  lane: TurnIntent['lane'] | '' = '';
  scope: TurnIntent['scope'];
  intent: TurnIntent | undefined;
  attachments: readonly AttachmentMeta[] = [];
  /** The size in which the agents are to see the app, when it is not the chat's own. */
  layout: LayoutPreset | undefined;
  /** Nobody may sign in. */
  isAsGuest = false;
  /** The user has said how long it may take. */
  isTimed = false;
  /** Before the message came, nobody knew where the user wants the tests to run. */
  wasPlaceOpen = false;
  /** The user means another place than the chat's own address, and nobody knows yet where that is. */
  isPlaceUnclear = false;
  /** It was so when the message came, and the lead agent may have found the place since. */
  wasPlaceUnclear = false;
  /** Besides the chat's own address: "here and on staging". */
  alsoAt: readonly string[] | undefined;
  /** The `timestamp` of the user's message, if the turn began with one. */
  messageAt: number | undefined;
  /** The newest part of the chat before that message, without page outlines and typed passwords. Read once a turn. */
  messages: readonly ChatMessage[] = [];
  /** All that the user has written, from the chat's beginning, without typed passwords. */
  userTexts: readonly Said[] = [];
  /** What the user wants heeded in all tests of the project. */
  notes: readonly string[] = [];
  /** Until somebody knows whether the user's newest messages let the agents at work go on. Otherwise the turn ends. */
  beingRead: Promise<unknown> | undefined;
  /** Made fit for the turn at the first need. */
  conversation: Promise<void> | undefined;

  // The agents that were sent out.
  readonly childStates = new Map<string, ChildState>();
  /** Saved plans as they last fared in earlier turns. The user has read that, and it is no work of this turn. */
  earlierRuns: readonly ChildState[] = [];
  /** Keys of the model's own calls in this turn: the same one again is a slip. */
  readonly spawnKeys = new Set<string>();
  readonly spawnScopeBouncedSignatures = new Set<string>();
  pendingChildResults: PendingChildResult[] = [];
  /** Of earlier turns that broke off; the conversation may not know of them. */
  earlierChildResults: PendingChildResult[] = [];
  readonly childWork = new ChildWork();

  // What they brought back.
  /** As each of them filed it: the same defect may stand there more than once. */
  get childReportedIssues(): ReportedIssue[] {
    return [...this.childStates.values()].flatMap(({ result }) => result?.issues ?? []);
  }
  /** Also in the foreground, and those that wait for a place. */
  get hasAgentsAtWork(): boolean {
    return [...this.childStates.values()].some(({ endTime }) => endTime === undefined);
  }
  /** Approved areas that no child was started for, with the true reason. */
  readonly untestedAreas = new Map<string, string>();
  /** Titles of issues that tests of this turn have shown to be mended, whoever has settled them. */
  readonly gone = new Set<string>();
  /** A findings card or an "Agent Blocked" card stands in the chat. */
  findingsPresented = false;
  /** The user has read what came of it all. Proposals may still be on their way, and nobody waits for them. */
  isConcluded = false;
  /** The model has presented findings although nobody had tested anything. */
  hasClaimedTests = false;
  /** The message wants saved plans to be run. */
  asksForRuns = false;
  /** And something else tested. */
  asksBesidesRuns = false;
  /** Where plans run that begin elsewhere than agents work, by both origins. */
  readonly planPlaces = new Map<string, Promise<URL | undefined>>();
  /** The message wants something tested: "anew", or "further" what was begun or done before. Saved plans are no test. */
  asksForTest: 'anew' | 'further' | undefined;
  /**
   * A scope that the turn's own loop presents is tested at once ("due"), but only one, and neither while it sums up nor
   * when the user wants to see it first ("closed").
   */
  scopeRun: 'open' | 'due' | 'closed' = 'open';
  /** The turn waits for the user, and asks only once. */
  isPaused = false;
  /** What it waits for stops every agent, such as a wrong address. A wait of `chat` is for something else, and older. */
  isHalted = false;
  /** The user has answered this one while other agents were at work, so that the turn sums up after all of them. */
  answeredWait: ResumableWaitPause | undefined;
  /** Of so many runs of saved plans the model has read how they ended. */
  countedRuns = 0;
  /** How they fared, in words for the user. */
  runCounts: string | undefined;
  /** The user has seen something of it. */
  hasAnswered = false;
  /** What the agent itself said last, its cards included. */
  lastWord: ChatMessage | undefined;

  /** Whatever was found before may be gone, if its agents do not meet it again. */
  isAfterFix = false;
  /** "Run my plans, can we release then?" */
  asksForVerdict = false;
  /** "Save that as a plan", and no new test. */
  savesEarlier = false;
  /** The user wants a saved plan, an issue or a note to be another one afterwards. */
  asksForChange = false;
  /** Any of them is. */
  hasChangedRecords = false;
  /** New ones, in this turn. */
  readonly savedPlans: Pick<TestPlanRecord, 'id' | 'steps'>[] = [];

  /** The latest findings card, as long as it offers nothing to go on with. */
  cardToComplete: CardToComplete | undefined;

  // What the journal keeps of it, under this id.
  readonly journalId = newId('jrn');
  findings: JournalFindings | undefined;
  proposals: string[] = [];
  readonly appMapDelta: AppMapDelta = { surfacesAdded: 0, entitiesAdded: 0, flowsAdded: 0, statesUpdated: 0 };

  end(): void {
    this.#ending.abort();
  }
}
