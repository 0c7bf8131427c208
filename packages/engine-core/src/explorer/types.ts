// What an Explorer remembers while it works.
import type { AttachmentMeta, ChatSession, FileAsset } from '@zorvanta/shared-types';
import type { SessionNotice } from '../contracts/browserService.ts';
import type {
  AgentInteractionBlock,
  ExplorerDeps,
  ExplorerResult,
  ReportedIssue,
} from '../contracts/explorer.ts';
import type { ScreencastState } from '../contracts/runtime.ts';
import type { ClassifiedBrowserError } from '../errors/browserErrors.ts';
import type { DeviceInitError } from '../errors/deviceErrors.ts';
import type { RefusedIssue } from '../issues/issueHost.ts';
import type { BaseRuntime } from '../runtime/baseRuntime.ts';
import type { ShownPage } from '../runtime/startState.ts';

/** The agent that explores, as its parts see it. */
export interface Explorer extends BaseRuntime<ExplorerDeps> {
  turn: ExplorerTurn;

  currentProjectId: string | null;
  /** Null when the project has no name to show, and then nobody is notified. */
  currentProjectName: string | null;
  currentSessionKind: string | null;
  /** What this agent has done with the app since it exists, each thing once. Looking is none of it. */
  readonly deeds: Set<string>;
  /** Reloads, waits and the like. */
  readonly moves: Set<string>;
  /** All files that the user attached since this agent exists. */
  knownAttachments: AttachmentMeta[];

  // How the latest failed turn failed; the lead agent decides by it whether to go on.
  lastClassifiedError: ClassifiedBrowserError | undefined;
  lastProviderRegionUnsupported: boolean;
  lastDeviceInitError: DeviceInitError | undefined;
}

/**
 * State of one turn, under the names that its readers know. Every turn begins with a new one, so nothing of an
 * earlier turn can pass for a result of this one. Only a wait goes on.
 */
export class ExplorerTurn {
  /** The session as the turn works with it; none while that is not known. */
  session: ChatSession | undefined;
  /** The chat message that asked for the turn. */
  messageId: string | undefined;
  screencast: ScreencastState | undefined;
  /** The page on which the turn began; no action's answer tells of it. */
  startPage: ShownPage | undefined;
  /** The agent cannot go on without somebody's help. A question to the user is no block. */
  endedBlocked = false;
  /** What the user should know about the browser session, though the test went on. */
  notices: SessionNotice[] = [];

  /** Null until a handler, the end of the loop or a failure has settled how the turn ended. */
  lastResult: ExplorerResult | null = null;
  reportedIssues: ReportedIssue[] = [];
  /** Neither filed in other words nor given up since. */
  refusedIssues: RefusedIssue[] = [];
  hasReturnedRefusedIssues = false;
  hasReturnedAddresses = false;
  hasReturnedChecks = false;
  /** Its plan checks all that the user wants to know. */
  hasUserChecks = false;
  /** Somebody has found that out, and none of its steps is missing. */
  hasReadUserChecks = false;
  /** Its summary was searched for faults that nobody filed. */
  hasReadSummary = false;
  /** There were none in this one. */
  clearSummary: string | undefined;
  /** Its report was held against what the browser has recorded. */
  hasComparedReport = false;
  /** From the ordinary way to where others have not looked. */
  timesSentFurther = 0;
  /** Controls that it was told it has not used. */
  readonly toldControls = new Set<string>();
  hasRefusedBlock = false;
  loggedObservationCheckpoints: ObservationCheckpoint[] = [];
  /** One list for every upload that used stored files, in the order of the uploads. */
  uploadAssetBatches: FileAsset[][] = [];
  /** The project has stored accounts to sign in with. */
  hasCredentials = false;
  /** The app has opened a second tab, now or in an earlier turn. */
  hasTwoTabs = false;
  /** In a row, with nothing but looks in between. */
  secondsWaited = 0;
  /** What the user attached to this turn's message. */
  currentAttachments: AttachmentMeta[] = [];

  /** What the agent need not write again after its report was sent back. */
  keptReport: Record<string, unknown> = {};
  // How often the report was sent back, by reason: after a few times the turn ends all the same.
  _credentialRoleRejections = 0;
  _observationCoverageRejections = 0;
  _invalidDraftPlanRejections = 0;
  /** It has only looked at the app: whether that was enough, once somebody has asked. */
  isLookEnough: boolean | undefined;
  /** When the agent was told that a check of its own had failed, which happens once. */
  verificationRefusedAt: number | undefined;

  /** Latest selection of each role, by the role in lower case. */
  _credentialRoleSelections = new Map<string, CredentialRoleSelection>();
  /** Roles, in lower case, that a refused report used and that still have to be selected. */
  _pendingCredentialRoleSelections = new Set<string>();
  _lastCredentialRoleSelection: CredentialRoleSelection | undefined;

  /** The site could not be reached, as an action's result said while the turn itself went on. */
  lastUnreachableToolError: ClassifiedBrowserError | undefined;
  lastToolProviderRegionUnsupported = false;

  /** The browser session that holds the project's secrets and has to forget them when the run ends. */
  _lastSeededSessionId: string | null = null;

  // Calls of wait tools in a row. Tools that only look do not interrupt it; all others begin it anew.
  /** Milliseconds; null while the agent is not waiting. */
  _waitStreakStartedAt: number | null = null;
  /** What the agent last said it was waiting for. */
  _waitStreakIntent = '';
  /** The tool whose effect is awaited. */
  _waitStreakTriggerTool: string | null = null;
  /** The same of the turns before: when the user lets the agent wait longer, it waits for what began there. */
  readonly earlierTriggerTool: string | null = null;
  /** Its task is to leave the app alone for a while, once somebody has asked. */
  isToldToWait: boolean | undefined;
  /** How often the user was asked about this wait. */
  _waitStreakEscalationCycles = 0;
  _waitStreakHangIssueFiled = false;
  /** How often the app had done something before the agent began to wait. */
  _waitStreakProgressBaseline: number | undefined;

  /** The step whose block was looked into already; -1 before any. */
  _loopBlockIssueRecordedStep = -1;
  /** Set when the agent itself brought a block about, which then says nothing against the page. */
  _loopBlockInteractionBlock: AgentInteractionBlock | null = null;

  constructor(previous?: ExplorerTurn) {
    if (!previous) return;
    this.hasTwoTabs = previous.hasTwoTabs;
    this.earlierTriggerTool = previous._waitStreakTriggerTool ?? previous.earlierTriggerTool;
    this._waitStreakEscalationCycles = previous._waitStreakEscalationCycles;
  }

  /** Roles that this session cannot sign in as, in the order in which they were first selected. */
  selectedUnavailableCredentialRoles(): string[] {
    const selections = [...this._credentialRoleSelections.values()];
    return selections.filter(({ status }) => status !== 'configured').map(({ role }) => role);
  }

  /**
   * The role that the agent had before it asked for one that cannot be had: as that it may go on. One that it selected
   * afterwards may stand in for the missing one, which would test something else.
   */
  roleToGoOnAs(): string | undefined {
    const [first] = this._credentialRoleSelections.values();
    return first?.status === 'configured' ? first.role : undefined;
  }
}

export interface CredentialRoleSelection {
  role: string;
  /** "busy": every account of the role is in use by another run. */
  status: 'configured' | 'busy' | 'not_configured';
}

/** What the agent noted about one screen before it left it. */
export interface ObservationCheckpoint {
  page?: string;
  url?: string;
  observations: LoggedObservation[];
}

export interface LoggedObservation {
  fact: string;
  purpose: 'include_in_plan' | 'context_only';
  subject?: string;
  /** Earlier facts that no longer hold. */
  replaces?: string[];
}
