// What agents may ask of the browser, and what they get to see. In the desktop application the requests and
// answers cross from the page to the host as plain data; errors then arrive as text.
import type {
  ActionEventDigest,
  AuthCheck,
  CaptureMode,
  FileAsset,
  SessionConfig,
  SnapshotKind,
} from '@zorvanta/shared-types';
import type { BrowserActionName } from './browserActions.ts';

export type * from './browserActions.ts';
export type { CaptureMode, SnapshotKind };

/** An absent optional member is a service that this installation does not offer; callers do without it. */
export interface IComputerUseService {
  /**
   * Carries out one action and shows the page afterwards. Throws when the action cannot be carried out or a page
   * guard stops the agent; a failure that still leaves a page to look at comes back in `metadata.error`. The signal
   * ends the wait at once with its reason, and the action as soon as it can. The page stays.
   */
  invoke(request: BrowserActionRequest, signal?: AbortSignal): Promise<EnvState>;
  /**
   * Closes the session's browser context and forgets its credentials, and so for all whose id goes on behind its own and
   * a colon. An unknown session is no error.
   */
  cleanupSession(sessionId: string): Promise<void>;
  /** Never throws; an unknown session counts as drained. */
  waitForWritesDrained?(
    sessionId: string,
    timeoutMs: number,
    options?: { signal?: AbortSignal },
  ): Promise<DrainResult>;
  /** Replaces the session's credentials. The session need not have a browser yet. */
  seedCredentials?(sessionId: string, credentials: SeededCredential[]): Promise<void>;
  clearCredentials?(sessionId: string): Promise<void>;
  /** Whether the session's page shows a signed-in user. Throws for an unknown session. */
  checkAuthState?(sessionId: string, check: AuthCheck): Promise<boolean>;
  /** Throws for an unknown session. */
  getStorageState?(sessionId: string): Promise<StorageState>;
  /** The sign-in state kept for a project; null when there is none or it cannot be read. */
  getProjectProfile?(projectId: string): Promise<ProjectProfile | null>;
  /** Never throws. */
  saveProjectProfile?(projectId: string, profile: ProjectProfile): Promise<void>;
  /** Keeps the profile of an extension session for later ones. Call it while the session is open. Never throws. */
  saveExtensionTemplate?(sessionId: string): Promise<void>;
  /** True when the browser runs on the user's own machine, so that "file:" addresses make sense. */
  allowsLocalFileUrls?(): boolean;
  getSessionNotices?(sessionId: string): Promise<SessionNotice[]>;
  /** One reporter for all sessions; without an argument it is removed. */
  setStartupNavigateReporter?(reporter?: StartupNavigateReporter): void;
}

/** The browser service as the host process runs it: all that agents may use, and the host's own business. */
export interface IBrowserHostService extends Required<IComputerUseService> {
  /** Closes those that there are by now; new ones may open meanwhile. */
  closeSessions(): Promise<void>;
  /** Closes every session and the browser. Never throws. */
  cleanup(): Promise<void>;
  /** Removes what crashed extension sessions left on disk. */
  cleanupOrphanedProfiles(): void;
  clearProjectProfile(projectId: string): Promise<void>;
  clearExtensionTemplate(extensionPath: string, projectId?: string): Promise<void>;
  /** Value of the expression in the session's current page. Throws for an unknown session. */
  evaluate(sessionId: string, expression: string): Promise<unknown>;
  /** Does nothing for an unknown session or a running screencast. Never throws. */
  startScreencast(sessionId: string): Promise<void>;
  /** Drops the session's frame callbacks too. */
  stopScreencast(sessionId: string): Promise<void>;
  /** Returns a function that removes the callback. Frames are JPEG. */
  onScreencastFrame(sessionId: string, callback: (frame: ScreencastFrame) => void): () => void;
}

export interface BrowserActionRequest {
  /** Names the browser context; agents that share an id share pages and sign-in. */
  sessionId: string;
  action: BrowserActionName;
  /** As the model wrote them, so unchecked; `BrowserActionArgs` says what each action takes. */
  args: Record<string, unknown>;
  config: BrowserSessionConfig;
}

/** The chat session's configuration with what travels along. A field left out keeps the session's last value. */
export interface BrowserSessionConfig extends SessionConfig {
  projectId?: string;
  /** A saved plan is running and nobody can be asked: a doubtful navigation is held back. */
  unattendedRun?: boolean;
  /** Text of the active plan step, else of the turn's task. */
  planStepText?: string;
  /** Names the project's credential whose secret goes with an `http_request`, as its Authorization header. */
  authorizationCredential?: string;
  /**
   * Comes with actions that lead somewhere. Beyond the app, an agent gets to these addresses and files only; who does not
   * say what the user has written has no such limit.
   */
  userPlaces?: UserPlaces;
}

/** What the user has written about, and no page. `placesIn` reads it from texts. */
export interface UserPlaces {
  /** Host names, with the port where one was written. */
  hosts: string[];
  /** Whatever follows the beginning of a path in its line, and the names of files without one. */
  files: string[];
}

/** The page after an action. Screenshot, outline and canvas flag show the same moment. */
export interface EnvState {
  /** Base64 PNG; empty when none could be taken. */
  screenshot: string;
  url: string;
  /** Accessibility outline; absent when nothing changed, or for the reason that `unread` gives. */
  aiSnapshot?: string;
  /** Nothing could be read, so that no earlier outline holds: the page gave none in time, or an empty one. */
  unread?: 'late' | 'blank';
  /** Comes with an outline. */
  snapshotKind?: SnapshotKind;
  /** What appeared, vanished, scrolled or navigated since the last state, for the model to read. */
  domChanges?: string;
  /** What is other than on the last picture, whoever looked at it. Only the runtime reads it. */
  changes?: PageChange[];
  /** Every load of a page brings another one. Only the runtime reads it. */
  documentId?: string;
  /** A canvas covers much of the viewport, so the outline tells little. */
  canvasDominant?: boolean;
  /** Full-page screenshots only. */
  captureMode?: CaptureMode;
  metadata?: EnvStateMetadata;
}

/** One thing on a page that came, went or became another since the last look. */
export interface PageChange {
  /** "dialog" is one of the browser's own, such as an alert. */
  what: 'came' | 'gone' | 'text' | 'value' | 'state' | 'order' | 'address' | 'dialog' | 'download';
  /** As the outline names it; "text" for mere text. */
  role: string;
  /** Its text or label, as it is now if it is still there. */
  name: string;
  before?: string;
  after?: string;
}

/** The model reads these fields, down to the mark. */
export interface EnvStateMetadata {
  error?: string;
  note?: string;

  /** "select", "file", "download", "not-file-input" or the type of the input that was written. */
  elementType?: string;
  valueBefore?: string;
  /** Empty after a write: the field refused the format. Also what the page has made of the text, such as its suggestion. */
  valueAfter?: string;
  /** The field does not hold what was written. */
  valueMismatch?: boolean;
  /** Name of the field that received the input. */
  typedIntoField?: string;
  /** As the browser reports it; "password" keeps the value out of everything stored. */
  inputType?: string;
  /** Every option of a select. */
  availableOptions?: string[];

  /** File inputs: the allowed types, and sample files that fit them (absolute paths). */
  accept?: string;
  multiple?: boolean;
  suggestedFiles?: string[];
  fileCount?: number;
  /** Kept copies of the uploaded files, for plans that repeat the upload. */
  storedAssets?: FileAsset[];

  clickedElement?: ClickedElement;
  clickTarget?: ClickTarget;
  httpResponse?: PageHttpResponse;
  jsResult?: ScriptResult;
  /** A download was detected; nothing is saved. */
  downloadFilename?: string;
  downloadUrl?: string;

  /** Sessions with two tabs: "tab1" or "tab2", and the addresses in that order. */
  activeTab?: string;
  tabCount?: number;
  tabUrls?: string[];
  /** The extension waits for an approval. */
  pendingExtensionPopup?: boolean;

  scopedNavigation?: ScopedNavigation;
  crossEnvironmentContainment?: CrossEnvironmentContainment;
  incidentalExternalLogin?: IncidentalExternalLogin;
  navigateMeta?: NavigateMeta;
  events?: PageEvents;

  // Only the runtime reads the rest.

  /** Navigations: the page reached a ready DOM in time. */
  pageSettled?: boolean;
  /** A click at a point that hit nothing interactive and changed nothing. A wrong true invents a dead control. */
  noObservedEffect?: boolean;
  /** Whether a click had an effect; absent when nobody looked. */
  effectObserved?: boolean;
  /** Identity of the element that has focus after a write, however it was addressed. */
  elementFingerprint?: string;
  /** The write was bound to another element than the focused one, so nothing was written. */
  verbatimGuardMismatch?: boolean;
}

/** The element that a click reached. */
export interface ClickedElement {
  tag: string;
  /** At most 80 characters. */
  text: string;
  /** The role attribute, or empty. */
  role: string;
}

/**
 * The control that a click was for: the button around an icon, not the icon. `tag`, `role`, `accessibleName` and
 * `text` identify it, so they stay the same from click to click on an unchanged control.
 */
export interface ClickTarget extends ClickedElement {
  /** Empty for a control without any name. */
  accessibleName: string;
  disabled: boolean;
  nativeDisabled?: boolean;
  ariaDisabled?: boolean;
  inert?: boolean;
  disabledReason?: 'native-disabled' | 'aria-disabled' | 'inert';
  /** Links only, resolved. */
  href?: string;
  /** Signs that the page means the element to be clicked. */
  affordance?: ClickAffordance;
  /** The click was moved from a dead spot to an interactive element next to it. */
  retargeted?: boolean;
  retargetedTo?: ClickedElement & { linkHref?: string };
  /** Why a submit button may do nothing. */
  form?: {
    unmetRequiredFields: {
      label: string;
      name: string;
      type: string;
      /** What the browser says about it next to the field. */
      reason?: string;
      /** Nobody can see it, and the browser says nothing about it. */
      isHidden?: true;
    }[];
    /** The control sends the form, and the browser refuses to because of these fields. */
    isHeldBack?: true;
  };
}

export interface ClickAffordance {
  inlineHandler: boolean;
  frameworkHandler: 'react' | 'vue' | null;
  /** Null when nobody looked. */
  directListener: boolean | null;
  cursorPointer: boolean;
}

/** What the page's console and network did during one action. */
export interface PageEvents extends ActionEventDigest {
  /** Without an answer when the state was captured. */
  pendingRequests?: { url: string }[];
}

export interface PageHttpResponse {
  status: number;
  headers: Record<string, string>;
  body: string;
  truncated: boolean;
}

export interface ScriptResult {
  /** Indented JSON, or "undefined" when the script returned nothing. */
  value: string;
  truncated: boolean;
}

export interface NavigateMeta {
  /** With the protocol that was added to an address without one. */
  requestedUrl: string;
  finalUrl: string;
  originChanged: boolean;
  /** Oldest first. */
  redirectChain: string[];
  previousUrl?: string;
  /** Only the part behind the "#" has changed, so the document is the old one. */
  staysLoaded?: true;
}

/** A navigation that the session's scope does not allow, so the page stayed. */
export interface ScopedNavigation {
  status: 'blocked';
  targetUrl: string;
  reason: string;
}

/** The agent was brought back from another environment than the one under test. */
export interface CrossEnvironmentContainment {
  status: 'contained';
  destUrl: string;
  targetOrigin: string;
  reason: string;
}

/** The agent was brought back from an outside sign-in page that its task does not need. */
export interface IncidentalExternalLogin {
  externalHost: string;
  /** How the agent got back. */
  route: string;
  necessity?: { necessity: 'required' | 'incidental' | 'uncertain'; confidence: number; reason: string };
}

/** The wait for writes that the page had sent to its own origin. */
export interface DrainResult {
  drained: boolean;
  waitedMs: number;
  pendingAtStart: number;
  pendingAtEnd: number;
  /** Null when no write is pending any more. */
  oldestAgeMs: number | null;
  /** A write hangs of which no earlier wait has said so. */
  timedOut: boolean;
  aborted: boolean;
}

export interface SeededCredential {
  name: string;
  secret: string;
  login?: string;
}

/** A browser context's sign-in state, in the driver's own form. */
export interface StorageState {
  cookies: unknown[];
  origins: { origin: string; localStorage: { name: string; value: string }[] }[];
}

/** What a project's next sessions start with. */
export interface ProjectProfile extends StorageState {
  /** Name of the test account that is signed in, where it is known. */
  account?: string;
}

/** Something about a session that the user should know, though the test went on. */
export interface SessionNotice {
  /** The application was tested over HTTP because its certificate was refused. */
  kind: 'https_cert_fallback';
  message: string;
  details: { originalUrl: string; fallbackUrl: string; host: string; errorCode: string };
}

export type StartupNavigateMilestone =
  | 'goto_start'
  | 'goto_done'
  | 'first_screenshot_start'
  | 'first_screenshot_done'
  | 'boundary_judge'
  | 'slow_site_retry'
  | 'slow_site_error';

export type StartupNavigateReporter = (
  sessionId: string,
  milestone: StartupNavigateMilestone,
  data?: Record<string, unknown>,
) => void;

export interface ScreencastFrame {
  /** Base64. */
  data: string;
  /** Milliseconds since the session's screencast started. */
  timestamp: number;
}

/** Names of the errors by which the service ends an agent's turn instead of failing one action. */
export type PageGuardErrorName =
  | 'CloudflareBlockError'
  | 'CaptchaBlockError'
  | 'CredentialRejectedError'
  | 'ThirdPartyIdpLoginError'
  | 'BrowserUnobservableError';
