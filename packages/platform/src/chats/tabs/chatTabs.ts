import type { ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getDesktopApi } from '../../bridge/desktopApi.ts';
import { getTelemetrySink } from '../../bridge/telemetry.ts';
import { chatRepo } from '../../records/index.ts';
import { durableRecordsAtom } from '../../state/durableRecords.ts';
import type { PerProject } from '../../state/recordLists.ts';
import { shownChatAtom } from '../../state/shownChat.ts';
import { chatDraftOfSessionAtom, EMPTY_DRAFT } from '../sending/chatDrafts.ts';
import { forgetUnsentMessages, outgoingOfSessionAtom } from '../sending/outgoingMessages.ts';
import { getAgentOrchestrator } from '../turns/chatAgents.ts';
import { cacheChatSessionAction, chatSessionCacheAtom } from './chatSessions.ts';
import { isUnstoredChat, makeChat, storedChat } from './newChats.ts';

export const MAX_OPEN_CHATS = 8;

export interface ChatTabsState {
  /** In the order of the tabs. */
  openSessionIds: string[];
  activeSessionId: string | null;
  /** Open chats that nobody has written in yet. */
  draftSessionIds: string[];
}

export interface ChatTabRef {
  projectId: string;
  sessionId: string;
}

const NO_TABS: ChatTabsState = { openSessionIds: [], activeSessionId: null, draftSessionIds: [] };

/**
 * By project. Agents work in these chats, and the user looks for them where they were, whatever ended the window. Each window
 * shows the chat that was chosen in it, or a message would go to another one than the user has written it for.
 */
export const chatTabsAtom = durableRecordsAtom<ChatTabsState>('chatTabs', (changed, { activeSessionId }) =>
  activeSessionId && changed.openSessionIds?.includes(activeSessionId)
    ? { ...changed, activeSessionId }
    : changed,
);

/** A function: the tabs of a project. */
export const chatTabsOfProjectAtom = atom(get => {
  const tabs = get(chatTabsAtom);
  return (projectId: string): ChatTabsState => tabsIn(tabs, projectId);
});

/** What another version has stored may lack a field. */
function tabsIn(all: PerProject<ChatTabsState>, projectId: string): ChatTabsState {
  return { ...NO_TABS, ...all[projectId] };
}

/** A function: whether a project has as many chats open as it may have. */
export const chatLimitReachedAtom = atom(get => {
  const tabsOf = get(chatTabsOfProjectAtom);
  return (projectId: string): boolean => {
    const { openSessionIds, draftSessionIds } = tabsOf(projectId);
    return openNonDraftSessionIds(openSessionIds, draftSessionIds).length >= MAX_OPEN_CHATS;
  };
});

export function openNonDraftSessionIds(open: readonly string[], drafts: readonly string[]): string[] {
  return open.filter(id => !drafts.includes(id));
}

interface TabsChange {
  projectId: string;
  change: (tabs: ChatTabsState) => ChatTabsState;
}

/** Every change starts from the tabs as they are now, because others may have changed during a wait. */
export const changeTabsAction = atom(null, (_get, set, { projectId, change }: TabsChange) => {
  set(chatTabsAtom, all => {
    const tabs = tabsIn(all, projectId);
    const changed = change(tabs);
    return changed === tabs ? all : { ...all, [projectId]: changed };
  });
});

/** Makes an open tab the active one. */
export const activateChatTabAction = atom(null, (_get, set, { projectId, sessionId }: ChatTabRef) => {
  set(changeTabsAction, {
    projectId,
    change: tabs =>
      tabs.activeSessionId !== sessionId && tabs.openSessionIds.includes(sessionId)
        ? { ...tabs, activeSessionId: sessionId }
        : tabs,
  });
});

/** Shows a chat, in a new tab if it has none. False when no further chat may be opened. */
export const openChatTabAction = atom(null, (get, set, { projectId, sessionId }: ChatTabRef): boolean => {
  const { openSessionIds } = get(chatTabsOfProjectAtom)(projectId);
  if (!openSessionIds.includes(sessionId)) {
    if (openSessionIds.length >= MAX_OPEN_CHATS) return false;
    set(changeTabsAction, { projectId, change: tabs => withTab(tabs, sessionId) });
  }
  set(activateChatTabAction, { projectId, sessionId });
  return true;
});

function withTab(tabs: ChatTabsState, sessionId: string): ChatTabsState {
  return { ...tabs, openSessionIds: [...tabs.openSessionIds, sessionId] };
}

/** How often an unused chat has served as the new one: it may be on the screen already, which has to answer somehow. */
export const unusedChatsShownAtom = atom(0);

/** The chat on the screen, while nothing was ever said in it. */
export const emptyChatAtom = atom<string | null>(null);

/**
 * Opens an unused chat: the one that is open already, or else a new one. Null when no further chat may be opened. While a
 * chat is on the screen, the other one takes its place before the next letter is typed.
 */
export const newChatTabAction = atom(
  null,
  async (get, set, projectId: string): Promise<ChatSession | null> => {
    const tabs = () => get(chatTabsOfProjectAtom)(projectId);
    const hasNoWords = (id: string) =>
      get(chatDraftOfSessionAtom)(id) === EMPTY_DRAFT && get(outgoingOfSessionAtom)(id).length === 0;
    const { activeSessionId: active } = tabs();
    let isActiveUnused = active !== null && active === get(emptyChatAtom) && hasNoWords(active);
    if (active !== null && active !== get(shownChatAtom) && hasNoWords(active)) {
      isActiveUnused = await chatRepo.countMessages([active]).then(
        count => count === 0,
        () => false,
      );
    }

    const { openSessionIds, draftSessionIds } = tabs();
    const unused =
      openSessionIds.find(id => draftSessionIds.includes(id) && hasNoWords(id)) ??
      (isActiveUnused ? active : null);
    if (unused) {
      set(activateChatTabAction, { projectId, sessionId: unused });
      set(unusedChatsShownAtom, count => count + 1);
      return get(chatSessionCacheAtom)[unused] ?? storedChat(projectId, unused);
    }
    if (openSessionIds.length >= MAX_OPEN_CHATS) return null;
    const session = makeChat(projectId);
    set(cacheChatSessionAction, session);
    set(changeTabsAction, {
      projectId,
      change: now => ({
        ...withTab(now, session.id),
        activeSessionId: session.id,
        draftSessionIds: [...now.draftSessionIds, session.id],
      }),
    });
    return session;
  },
);

/** The first word makes a chat a used one. */
export const clearDraftFlagAction = atom(null, (_get, set, { projectId, sessionId }: ChatTabRef) => {
  set(changeTabsAction, {
    projectId,
    change: tabs =>
      tabs.draftSessionIds.includes(sessionId)
        ? { ...tabs, draftSessionIds: tabs.draftSessionIds.filter(id => id !== sessionId) }
        : tabs,
  });
});

/** Closes the tab and ends its agent. The chat stays in the history, unless nothing was ever written in it. */
export const closeChatTabAction = atom(null, (get, set, { projectId, sessionId }: ChatTabRef) => {
  getAgentOrchestrator()?.removeAgent(sessionId);
  const telemetry = getTelemetrySink();
  telemetry.emit({
    kind: 'session_end',
    ts: Date.now(),
    sessionId,
    status: 'completed',
    endKind: 'completed',
  });
  void telemetry.flush();
  // What was written and not sent would be out of reach in an archived chat.
  if (get(chatDraftOfSessionAtom)(sessionId) === EMPTY_DRAFT) {
    archiveUnusedChat({ projectId, sessionId }).catch((error: unknown) => {
      console.warn('[closeChatTab] Failed to archive the empty chat:', error);
    });
  }
  set(changeTabsAction, { projectId, change: tabs => withoutTab(tabs, sessionId) });
});

async function archiveUnusedChat({ projectId, sessionId }: ChatTabRef): Promise<void> {
  if ((await chatRepo.countMessages([sessionId])) > 0) return;
  const isOnItsWay = isUnstoredChat(sessionId);
  const session = await (isOnItsWay ? storedChat(projectId, sessionId) : chatRepo.getSession(sessionId));
  if (session && !session.isArchived) await chatRepo.updateSessionFields(sessionId, { isArchived: true });
}

/** An active tab hands over to the one that moves into its place, or to the last. */
function withoutTab(tabs: ChatTabsState, sessionId: string): ChatTabsState {
  const place = tabs.openSessionIds.indexOf(sessionId);
  const openSessionIds = tabs.openSessionIds.filter(id => id !== sessionId);
  return {
    openSessionIds,
    draftSessionIds: tabs.draftSessionIds.filter(id => id !== sessionId),
    activeSessionId:
      tabs.activeSessionId === sessionId
        ? (openSessionIds[place] ?? openSessionIds.at(-1) ?? null)
        : tabs.activeSessionId,
  };
}

/** Takes a chat out of the history, with the files that nothing else uses and what was never sent. */
export const archiveChatSessionAction = atom(null, async (get, set, tab: ChatTabRef) => {
  const { projectId, sessionId } = tab;
  await chatRepo.updateSessionFields(sessionId, { isArchived: true });
  forgetUnsentMessages([sessionId]);
  getDesktopApi()
    ?.attachments.deleteUnreferenced(sessionId, true)
    .catch((error: unknown) => {
      console.warn('[archiveSession] Failed to clean up attachments:', error);
    });
  if (get(chatTabsOfProjectAtom)(projectId).openSessionIds.includes(sessionId)) {
    set(closeChatTabAction, tab);
  }
});
