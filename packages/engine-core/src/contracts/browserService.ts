// What agents may ask of the browser. What they get to see stands in `envState.ts`. In the desktop application requests and
// answers cross from the page to the host as plain data; errors then arrive as text.
import type { AuthCheck, SessionConfig } from '@zorvanta/shared-types';
import type { BrowserActionName } from './browserActions.ts';
import type { EnvState } from './envState.ts';

export type * from './browserActions.ts';
export type * from './envState.ts';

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
  /** Those of them that count for the present test: what some other saved plan opens is none of its places. */
  hostsAskedFor?: string[];
  /** Whatever follows the beginning of a path in its line, and the names of files without one. */
  files: string[];
  /**
   * Where the user's stored secrets may go, the app itself included, and the logins of phone apps by the links that lead there.
   * Absent: into the app, whoever has named its address.
   */
  secretHosts?: string[];
  /** Where the user's own words enter apps. Any other page may lead elsewhere. Absent: wherever the session starts. */
  entrances?: string[];
  /** Somebody else may have written the plan, which then does not say into which fields secrets go. */
  hasOthersPlans?: boolean;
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
