// The browser that the agents drive: its actions, its profiles, its live picture, extensions under test. Nothing in the page
// listens to `onStarted` and `onStopped`: its recordings begin and end with the answers.
import type {
  BrowserActionRequest,
  EnvState,
  ExtensionManifest,
  ProjectProfile,
  SeededCredential,
  StorageState,
} from '@zorvanta/engine-core';
import type { AuthCheck } from '@zorvanta/shared-types';
import type { InstalledExtension, PickedExtension, SessionFrame } from '../records.ts';
import { event, nothing, record, request, text, textFields } from './rows.ts';

const ofSession = (sessionId: string) => [sessionId] as const;
const ofProject = (projectId: string) => [{ projectId }] as const;

export const computerUse = {
  invoke: request(
    'computer-use:invoke',
    (action: BrowserActionRequest) => [action],
    record('computerUse.invoke missing payload'),
  ).answers<EnvState>(),
  /** Closes every session and the browser itself. */
  cleanup: request('computer-use:cleanup', nothing).answers<void>(),
  cleanupSession: request('computer-use:cleanup-session', ofSession, text('sessionId')).answers<void>(),
  /** Keeps the session's extension profile, so that later sessions of its project start from it. */
  saveExtensionTemplate: request(
    'computer-use:save-extension-template',
    ofSession,
    text('sessionId'),
  ).answers<void>(),

  /** Replaces the secrets that the session may type. */
  seedCredentials: request(
    'computer-use:seed-credentials',
    (sessionId: string, credentials: SeededCredential[]) => [sessionId, credentials],
  ).answers<void>(),
  clearCredentials: request('computer-use:clear-credentials', ofSession).answers<void>(),

  getProjectProfile: request(
    'browser-profile:get',
    ofProject,
    textFields(['projectId']),
  ).answers<ProjectProfile | null>(),
  saveProjectProfile: request(
    'browser-profile:save',
    (projectId: string, storageState: ProjectProfile) => [{ projectId, storageState }],
    textFields(['projectId']),
  ).answers<void>(),
  clearProjectProfile: request('browser-profile:clear', ofProject, textFields(['projectId'])).answers<void>(),

  getStorageState: request(
    'computer-use:get-storage-state',
    ofSession,
    text('sessionId'),
  ).answers<StorageState>(),
  checkAuthState: request(
    'computer-use:check-auth-state',
    (sessionId: string, check: AuthCheck) => [sessionId, check],
    text('sessionId'),
  ).answers<boolean>(),
  evaluate: request(
    'computer-use:evaluate',
    (sessionId: string, expression: string) => [sessionId, expression],
    text('sessionId'),
    text('expression', 1),
  ).answers<unknown>(),

  /** True when the testing browser starts to be installed, false when that has ended, well or not. */
  onBrowserInstallStatus: event('computer-use:browser-install-status').carries<boolean>(),
};

export const screencast = {
  start: request('screencast:start', ofSession, text('sessionId')).answers<void>(),
  stop: request('screencast:stop', ofSession, text('sessionId')).answers<void>(),
  onFrame: event('screencast:frame').carries<SessionFrame>(),
  onStarted: event('screencast:started').carries<{ sessionId: string }>(),
  onStopped: event('screencast:stopped').carries<{ sessionId: string }>(),
};

export const extension = {
  /** Null when the user cancels. */
  pickDirectory: request('extension:pick-directory', nothing).answers<PickedExtension | null>(),
  /** What the user's own browsers have installed. */
  listInstalled: request('extension:list-installed', nothing).answers<InstalledExtension[]>(),
  /** Null for a folder without a manifest. */
  readManifest: request(
    'extension:read-manifest',
    (extensionPath: string) => [extensionPath],
    text('extensionPath'),
  ).answers<ExtensionManifest | null>(),
  /** The next session of the extension starts from a fresh profile. */
  clearState: request(
    'extension:clear-state',
    (extensionPath: string, projectId?: string) => [{ extensionPath, projectId }],
    textFields(['extensionPath']),
  ).answers<void>(),
};
