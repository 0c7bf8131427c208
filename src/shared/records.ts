// Records that only cross between the page and its host. What the engine also uses is declared in its packages.
import type {
  ActionMarker,
  ExtensionManifest,
  ModelAnswer,
  ModelCallOptions,
  ModelMessage,
  ScreencastFrame,
} from '@zorvanta/engine-core';
import type { ApiKeyRecord } from '@zorvanta/shared-types';

// ---- Questions of the host

export interface HostQuestion {
  id: number;
  title: string;
  /** Paragraphs with an empty line between them. */
  text: string;
  /** What the button says that agrees; without it there is nothing to decide. */
  accept?: string;
}

// ---- Sign-in and secrets

export interface AuthUser {
  id: string;
  email: string;
  name?: string;
  role: string;
}

export interface SignInTokens {
  accessToken: string;
  /** Empty when the web service issued none. */
  refreshToken: string;
}

export interface AuthData extends SignInTokens {
  user: AuthUser;
  /** When the access token ends, in milliseconds since the epoch. */
  expiresAt: number;
}

export interface AuthConfig {
  /** Empty in local-only use. */
  webApiUrl: string;
  authDisabled: boolean;
}

export interface ManagedKey {
  key: string;
  /** When the key was stored, in milliseconds since the epoch; 0 when unknown. */
  timestamp: number;
}

/** A test account as the web service stores it, but for its secret. */
export interface AccountToSend {
  id: string;
  projectId: string;
  name: string;
}

/** A stored test account without its secret. */
export interface ProjectCredentialSummary {
  name: string;
  createdAt: number;
  updatedAt: number;
}

/** What the server of a project's application asks for before it shows any page. */
export interface SiteSignIn {
  /** Nobody else is told. */
  origin: string;
  username: string;
  password: string;
}

// ---- Model calls

/** One raw generation step. Model ids read "provider:name"; without a colon they name a Google model. */
export interface ModelCallRequest {
  modelId: string;
  apiKeys: ApiKeyRecord;
  /** Without the abort signal: that is handed to the bridge's method, beside the request. */
  options: Omit<ModelCallOptions, 'abortSignal'>;
}

/** What model calls wait for, when that takes long. */
export interface ModelWait {
  /** For the user. */
  text: string;
  /** No agent gets on meanwhile. Else an answer is on its way, and only slow. */
  isStandstill: boolean;
}

export interface TextGenerationRequest {
  modelId: string;
  apiKeys: ApiKeyRecord;
  system?: string;
  messages: ModelMessage[];
  /** The schemas are plain JSON Schema. Calls are answered, not carried out. */
  tools?: Record<string, { description?: string; inputSchema: Record<string, unknown> }>;
  temperature?: number;
  maxOutputTokens?: number;
}

export type TextGenerationResult = Pick<ModelAnswer, 'text' | 'toolCalls' | 'usage' | 'responseMessages'>;

export interface GeminiRequest {
  /** Without it the host uses the user's own stored key. */
  apiKey?: string;
  model: string;
  contents: { role: string; parts: Record<string, unknown>[] }[];
  generationConfig?: Record<string, unknown>;
  safetySettings?: unknown[];
  tools?: unknown[];
}

// ---- The testing browser

/** One picture of a session's screencast. */
export interface SessionFrame extends ScreencastFrame {
  sessionId: string;
}

export interface PickedExtension {
  path: string;
  name: string;
  manifest: ExtensionManifest;
}

export interface InstalledExtension {
  id: string;
  name: string;
  version: string;
  /** The folder that holds the manifest. */
  path: string;
  description?: string;
  browser: 'Chrome' | 'Brave' | 'Edge' | 'Chromium' | 'Arc' | 'Opera' | 'Vivaldi';
}

// ---- Stored pictures and videos

export interface ImageStorageSettings {
  /** Above this size the clean-up deletes the oldest pictures. */
  limitBytes: number;
  /** Whether the clean-up runs at each start. */
  autoCleanupEnabled: boolean;
}

export interface ProjectImageStats {
  projectId: string;
  messageImageCount: number;
  issueImageCount: number;
  totalSizeBytes: number;
}

export interface ImageStorageStats {
  totalSizeBytes: number;
  limitBytes: number;
  projects: ProjectImageStats[];
}

export interface ImageCleanupResult {
  deletedCount: number;
  freedBytes: number;
}

export interface VideoTurnRef {
  projectId: string;
  sessionId: string;
  /** The id of the user's message that began the turn, "latest", or "child-video:<child id>". */
  turnId: string;
}

export type VideoFormat = 'webm' | 'mp4';

export interface StoredVideo {
  base64: string;
  format: VideoFormat;
}

/** A page stands still while it hands over a long text, so it hands over a video in pieces, one after the other. */
export interface VideoPiece {
  index: number;
  isLast: boolean;
}

export interface VideoMetadata {
  turnId: string;
  sessionId: string;
  format: VideoFormat;
  durationMs: number;
  /** When it was stored. Older recordings do not say it. */
  recordedAt?: number;
  actionMarkers: ActionMarker[];
}

/** Where the video comes from; `filename` is what the save dialog suggests. */
export type VideoSaveRequest = { filename: string } & (
  | { kind: 'buffer'; buffer: Uint8Array }
  | { kind: 'localPath'; localPath: string }
  | { kind: 'url'; url: string }
);

export type VideoSaveResult =
  { ok: true; savedPath: string } | { ok: false; canceled: true } | { ok: false; error: string };

// ---- Phones, emulators and simulators

export interface AndroidDevice {
  id: string;
  displayName: string;
  /** "device" when usable, else the reason, such as "offline" or "unauthorized". */
  status: string;
  /** What else the device list tells, such as `model` and `product`. */
  details: Record<string, string>;
}

export interface IosSimulator {
  name: string;
  udid: string;
  /** "Booted" or "Shutdown". */
  state: string;
  /** For instance "iOS 17.2". */
  runtime: string;
}

export interface RealIosDevice {
  udid: string;
  name: string;
  osVersion: string;
  connectionType: string;
}

/** State of WebDriverAgent, which drives a real iOS device. */
export interface WdaStatus {
  running: boolean;
  installed: boolean;
}

// ---- Analytics and updates

export interface AnalyticsRequest {
  /** Path on the web service, with its leading "/". */
  path: string;
  method?: string;
  body?: string;
}

export interface ProductEvent {
  name: string;
  properties?: Record<string, unknown>;
  sessionId?: string;
  /** A time that `Date` reads. */
  occurredAt?: string | number;
}

export interface UpdateSummary {
  version: string;
  releaseDate?: string;
  releaseNotes?: string;
  releaseName?: string;
}

export interface DownloadProgress {
  bytesPerSecond: number;
  percent: number;
  transferred: number;
  total: number;
}

export interface UpdateCheck {
  updateAvailable: boolean;
  /** The version that the release feed offers, when it answered. */
  version?: string;
  currentVersion: string;
}

export interface UpdateState {
  currentVersion: string;
  updateAvailable: boolean;
  updateInfo: UpdateSummary | null;
  /** Percent of the running or last download. */
  downloadProgress: number;
  isDownloading: boolean;
}

export type VisibleUpdateCheck =
  | { success: true; updateAvailable: boolean; currentVersion: string; result: UpdateSummary | null }
  | { success: false; error: string; currentVersion: string };
