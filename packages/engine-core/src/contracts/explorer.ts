// What an Explorer is given, and what it hands back to the agent that sent it out.
import type { AreaCoverage, IssueRecord, PlanStep, RevealedFact } from '@zorvanta/shared-types';
import type { SessionNotice } from './browserService.ts';
import type { IFileReadService } from './files.ts';
import type { LoopBlockKind } from './loop.ts';
import type { TesterDeps } from './runtime.ts';
import type { AppMapRepo, JournalRepo, ProjectsRepo } from './services.ts';

export interface ExplorerDeps extends TesterDeps {
  /** Whether the project keeps an account, known by its name, for another app than the one under test. */
  isForeignAccount?(name: string): boolean;
  /** Sent out by another agent, which reviews its issues and speaks to the user in its place. */
  isChildAgent?: boolean;
  /** Absent: all that the user has written. */
  planRequest?: PlanRequest;
  /** Maps the app's pages instead of testing one area. */
  isDiscoveryRun?: boolean;
  /** Another agent has left its browser or phone to this one, so no address is opened when the work begins. */
  takesOverPage?: boolean;
  /** Other agents have worked in its browser, on other things. */
  isBrowserUsed?: boolean;
  /** In its browser, as `IssueEvidence.account` has it. */
  signedInAs?: string;
  /** Where the work begins, or a text that names it first. Without it that is the task. */
  startUrl?: string;
  /** Without it the project has no name, and the user gets no notification. */
  projectsRepo?: ProjectsRepo;
  /** Without it the agent reads no local files. */
  fileReadService?: IFileReadService;
  /** Without them the agent recalls its own conversation only. */
  journalRepo?: JournalRepo | null;
  appMapRepo?: AppMapRepo | null;
}

/** What the user wants of a plan, and perhaps of others. */
export interface PlanRequest {
  /** None when nobody is shown the plan. */
  texts: readonly string[];
  /** What those others are about. */
  others?: readonly string[];
  /** By the user in this chat, all of it: a limit may be older than what is asked for now. */
  said?: string;
  /** What was reported as wrong. */
  defects?: readonly string[];
  /** Where plans run that name no place. */
  projectUrl?: string;
}

export interface ExplorerResult {
  /**
   * How the turn ended, which is no verdict on the app: a turn can complete without a report, or with one that
   * says the agent was blocked. `deeds`, `reportedStatus` and `coverage` tell what was tested.
   */
  status: 'completed' | 'blocked' | 'interrupted' | 'error';
  /** What the agent itself said in its report; absent when the turn ended without one. */
  reportedStatus?: ExplorerReportStatus;
  /** For the user. A question to the user begins with "ask_user: ". */
  summary: string;
  /** It was searched for faults that nobody filed, and there are none. */
  isSummaryClear?: true;
  /** Its plan checks all that the user wants checked. */
  hasUserChecks?: true;
  issues: ReportedIssue[];
  /**
   * What it has done with the app, as recorded, or looked at where that was enough (`LOOKED_AT`). Without any it has tested
   * nothing.
   */
  deeds?: string[];
  /** What of `deeds` and `moves` is its own, where it took over from another agent. */
  own?: Pick<ExplorerResult, 'deeds' | 'moves'>;
  discoveredAreas?: DiscoveredArea[];
  coverage?: CoverageEntry[];
  /** Facts the agent noted about the screens it saw. Without any, and without coverage, its area is not tested. */
  observationCount?: number;
  observedControlMalfunctions?: ObservedControlMalfunction[];
  draftTestCase?: DraftTestCase;
  /** It took over where a verification mail was due, and left off before that was read: the plan lacks these steps. */
  isMailDue?: boolean;
  /** The check that speaks against calling the work done. */
  verificationConflict?: VerificationConflict;
  /** Set when the agent stopped to wait for the user. */
  userPause?: UserPause;
  blockKind?: ExplorerBlockKind;
  /** The last actions before a block, for people to read. */
  attemptedActions?: string[];
  /** Set when a block was the agent's own doing and says nothing against the page. */
  agentInteractionBlock?: AgentInteractionBlock;
  revealedFacts?: RevealedFact[];
  visitedUrls?: string[];
  /** The first of them was loaded for it, and not left open by another agent. */
  hasLoadedFirst?: true;
  /** With which it was signed in at last, as `IssueEvidence.account` has it. */
  account?: string;
  /** What it has done without any control of the app: "change the view to 390x844", a reload. */
  moves?: string[];
  notices?: SessionNotice[];
}

/** How a deed begins that was no more than a look. */
export const LOOKED_AT = 'look at ';
/** And a move to another size of the window. */
export const VIEWED_AT = 'change the view to ';
/** How it goes on with what the agent wanted, where nobody knows what it hit. */
export const MEANT = '(meant: ';
/** And a deed that typed a stored secret. */
export const SIGNED_IN = 'enter credential ';

export const REPORT_STATUSES = ['ok', 'blocked', 'needs_user', 'done'] as const;
export type ExplorerReportStatus = (typeof REPORT_STATUSES)[number];

/** What stood in the way: the site's own barrier, or the guard that ended the loop. */
export type ExplorerBlockKind = 'captcha' | 'cloudflare' | 'credentials' | LoopBlockKind;

/** A stored issue as it travels with results and findings. */
export interface ReportedIssue
  extends Pick<
    IssueRecord,
    'id' | 'title' | 'severity' | 'description' | 'hasScreenshot' | 'screenshotUrl' | 'evidence'
  > {
  /** Missing where only a card tells of it. */
  category?: IssueRecord['category'];
  repro_steps: string[];
  /** The page that shows it, where somebody knows. */
  url?: string;
}

/** A page of the app under test, as found while exploring. */
export interface DiscoveredArea {
  name: string;
  /** Empty when only the page's name was noted. */
  url: string;
  description: string;
  /** Controls worth testing, the page's own before those of its navigation. */
  interactive: string[];
  requires_auth: boolean;
  /** The address was visited, but nothing of its content was seen. */
  unverified?: true;
}

/** One tested area in a QA lead's words. */
export type CoverageEntry = AreaCoverage;

/** An enabled control that was used and did not do what it promises. */
export interface ObservedControlMalfunction {
  control: string;
  expectedOutcome: string;
  observedOutcome: string;
  attempts?: number;
}

/** A test plan that the user can save. */
export interface DraftTestCase {
  /** Absent when the draft was put together from the actions of a blocked turn. */
  title?: string;
  steps: PlanStep[];
}

/** A check that failed and was never made good. */
export interface VerificationConflict {
  check: string;
  /** The text or element that the check waited for. */
  target?: string;
  toolName: string;
  error: string;
  /** Milliseconds. */
  at: number;
  /** Set when no check failed, but nothing seen backs the reported result either. */
  source?: 'completion_ungrounded';
}

/** A control the agent kept clicking although a click can do nothing there. */
export interface AgentInteractionBlock {
  target: string;
  reason: 'noop-anchor' | 'non-interactive-target';
}

/** Why an agent stopped for the user, and what its work goes on with after the answer. */
export type UserPause = AwaitedResultPause | AwaitedInputPause;

/** Something is under way and not there yet: a verification email, or another result. */
export interface AwaitedResultPause extends PauseQuestion {
  kind: 'email_wait' | 'generic_wait';
}

/** Only the user can supply what is missing. */
export interface AwaitedInputPause extends PauseQuestion {
  kind: 'input_wait';
  /** The user is asked for a file or document. */
  needsSuppliedInput: boolean;
}

export interface PauseQuestion {
  waitingFor: string;
  question: string;
  /** Answers offered as buttons. */
  options?: string[];
}

/** How the end of a background child reaches the lead agent's conversation: one line of JSON. */
export type ChildResultPayload =
  ChildReportPayload | ChildFailurePayload | ChildHaltPayload | ChildNotStartedPayload;

interface ChildEndDetails extends Pick<ExplorerResult, 'blockKind' | 'userPause' | 'revealedFacts'> {
  /** From the request for the child, so that waiting for a free place counts. */
  duration_ms: number;
}

/** The child's turn ended by itself. */
export interface ChildReportPayload
  extends ChildEndDetails,
    Pick<ExplorerResult, 'status' | 'summary' | 'discoveredAreas' | 'draftTestCase' | 'issues'> {
  /** What the child left out of its area, by its own account. */
  not_tested?: string[];
}

/** The child's turn broke off. */
export interface ChildFailurePayload extends ChildEndDetails {
  status: 'interrupted' | 'timed_out' | 'failed';
  error: string;
  summary: string;
  /** What the child had found by then. */
  partialFindings?: ExplorerResult;
}

/** The child's failure stopped the lead agent's own turn. */
export interface ChildHaltPayload {
  status: 'error';
  summary: string;
  halted: true;
  duration_ms: number;
}

/** The lead agent was stopped while the child waited for a free place. */
export interface ChildNotStartedPayload {
  status: 'interrupted';
  error: string;
  summary: string;
  duration_ms: number;
  started: false;
}
