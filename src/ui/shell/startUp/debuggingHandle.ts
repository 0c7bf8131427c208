/*
 * Puts an object on the window whose functions read the location and the store at each call, so
 * the console sees the present state and not that of start-up.
 */
import { appStore, chatSessionCacheAtom, chatTabsOfProjectAtom } from '@zorvanta/platform';
import { projectIdOfLocation } from '../../routePaths.ts';

/** For the developer console: what is on the screen, and the store behind it. */
const handle = {
  projectId: () => projectIdOfLocation(location),
  chatSessionId() {
    const projectId = handle.projectId();
    return projectId && appStore.get(chatTabsOfProjectAtom)(projectId).activeSessionId;
  },
  chatSession() {
    const sessionId = handle.chatSessionId();
    // Null without an open chat, and also for one that the cache does not hold.
    return (sessionId && appStore.get(chatSessionCacheAtom)[sessionId]) || null;
  },
  store: appStore,
};

declare global {
  interface Window {
    __zorvanta?: typeof handle;
  }
}

export function installDebuggingHandle(): void {
  window.__zorvanta = handle;
}
