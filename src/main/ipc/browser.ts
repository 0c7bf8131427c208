/*
 * Passes requests for an agent browser on to a service that is loaded on demand. Handlers call
 * `load` when a request arrives, so building them needs no service yet, and a failed load rejects
 * the request that met it. The screencast handlers and the cleanup of a session share one map,
 * through which the cleanup reaches forwarding that a screencast has begun.
 */
import type { IBrowserHostService } from '@zorvanta/engine-core';
import type { Handlers, MemberHandlers } from '@zorvanta/shared/channels';
import type { Emit } from './register.ts';
import { createScreencastHandlers, type ScreencastUnregisterMap, stopForwarding } from './screencast.ts';

/** All channels of the agents' browser. */
export function createBrowserHandlers(
  load: () => Promise<IBrowserHostService>,
  emit: Emit,
): MemberHandlers<'computerUse'> & MemberHandlers<'screencast'> & Pick<Handlers, 'extension:clear-state'> {
  // Belongs to one set of handlers. The screencast handlers and `computer-use:cleanup-session`
  // must get the same map, or the cleanup would find nothing to stop.
  const screencastUnregisterMap: ScreencastUnregisterMap = new Map();
  return {
    ...createScreencastHandlers(load, emit, screencastUnregisterMap),

    'computer-use:invoke': async (request, signal) => (await load()).invoke(request, signal),
    'computer-use:cleanup': async () => (await load()).cleanup(),
    'computer-use:cleanup-session': async sessionId => {
      // Comes before the first await, so forwarding is dealt with even when loading the service or
      // cleaning the session then fails.
      stopForwarding(screencastUnregisterMap, sessionId);
      await (await load()).cleanupSession(sessionId);
    },
    'computer-use:save-extension-template': async sessionId =>
      (await load()).saveExtensionTemplate(sessionId),

    'computer-use:seed-credentials': async (sessionId, credentials) =>
      (await load()).seedCredentials(sessionId, credentials),
    'computer-use:clear-credentials': async sessionId => (await load()).clearCredentials(sessionId),

    'browser-profile:get': async ({ projectId }) => (await load()).getProjectProfile(projectId),
    'browser-profile:save': async ({ projectId, storageState }) =>
      (await load()).saveProjectProfile(projectId, storageState),
    'browser-profile:clear': async ({ projectId }) => (await load()).clearProjectProfile(projectId),

    'computer-use:get-storage-state': async sessionId => (await load()).getStorageState(sessionId),
    'computer-use:check-auth-state': async (sessionId, check) =>
      (await load()).checkAuthState(sessionId, check),
    'computer-use:evaluate': async (sessionId, expression) => (await load()).evaluate(sessionId, expression),

    'extension:clear-state': async ({ extensionPath, projectId }) =>
      (await load()).clearExtensionTemplate(extensionPath, projectId),
  };
}
