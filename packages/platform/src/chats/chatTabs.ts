import type { ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getTelemetrySink } from '../bridge/telemetry.ts';
import { defaultProjectSessionConfig } from '../projects/chatSessionConfig.ts';
import { chatRepo } from '../records/index.ts';
import { durableRecordsAtom } from '../state/durableRecords.ts';
import type { PerProject } from '../state/recordLists.ts';
import { getAgentOrchestrator } from './chatAgents.ts';
import { chatDraftOfSessionAtom, EMPTY_DRAFT } from './chatDrafts.ts';
import { cacheChatSessionAction, chatSessionCacheAtom } from './chatSessions.ts';
import { forgetUnsentMessages, outgoingOfSessionAtom } from './outgoingMessages.ts';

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

/** By project. Agents work in these chats, and the user looks for them where they were, whatever ended the window. */
export const chatTabsAtom = durableRecordsAtom<ChatTabsState>('chatTabs');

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

export const creatingChatAtom = atom(false);

export function openNonDraftSessionIds(open: readonly string[], drafts: readonly string[]): string[] {
  return open.filter(id => !drafts.includes(id));
}

interface TabsChange {
  projectId: string;
  change: (tabs: ChatTabsState) => ChatTabsState;
}

/** Every change starts from the tabs as they are now, because others may have changed during a wait. */
const changeTabsAction = atom(null, (_get, set, { projectId, change }: TabsChange) => {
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

/** Opens an unused chat: the one that is open already, or else a new one. Null when no further chat may be opened. */
export const newChatTabAction = atom(
  null,
  async (get, set, projectId: string): Promise<ChatSession | null> => {
    const { openSessionIds, activeSessionId, draftSessionIds } = get(chatTabsOfProjectAtom)(projectId);
    const isEmpty = (id: string) =>
      get(chatDraftOfSessionAtom)(id) === EMPTY_DRAFT && get(outgoingOfSessionAtom)(id).length === 0;
    const isUnused = async (id: string) => isEmpty(id) && (await chatRepo.countMessages([id])) === 0;
    const unused =
      openSessionIds.find(id => draftSessionIds.includes(id) && isEmpty(id)) ??
      (activeSessionId && (await isUnused(activeSessionId)) ? activeSessionId : undefined);
    if (unused) {
      set(activateChatTabAction, { projectId, sessionId: unused });
      set(unusedChatsShownAtom, count => count + 1);
      return get(chatSessionCacheAtom)[unused] ?? (await chatRepo.getSession(unused));
    }
    if (openSessionIds.length >= MAX_OPEN_CHATS) return null;
    return once(projectId, async () => {
      set(creatingChatAtom, true);
      try {
        const session = await createChat(projectId);
        set(cacheChatSessionAction, session);
        set(changeTabsAction, {
          projectId,
          change: tabs => ({
            ...withTab(tabs, session.id),
            activeSessionId: session.id,
            draftSessionIds: [...tabs.draftSessionIds, session.id],
          }),
        });
        return session;
      } finally {
        set(creatingChatAtom, false);
      }
    });
  },
);

const beingCreated = new Map<string, Promise<ChatSession>>();

/** Pressing the key for a new chat twice must not make two of them. */
function once(projectId: string, create: () => Promise<ChatSession>): Promise<ChatSession> {
  const running = beingCreated.get(projectId);
  if (running) return running;
  const creation = create().finally(() => beingCreated.delete(projectId));
  beingCreated.set(projectId, creation);
  return creation;
}

async function createChat(projectId: string): Promise<ChatSession> {
  const config = { ...(await defaultProjectSessionConfig(projectId)), highlightMouse: true };
  return chatRepo.createSession(projectId, config, { kind: 'assistant_v2' });
}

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
    archiveUnusedChat(sessionId).catch((error: unknown) => {
      console.warn('[closeChatTab] Failed to archive the empty chat:', error);
    });
  }
  set(changeTabsAction, { projectId, change: tabs => withoutTab(tabs, sessionId) });
});

async function archiveUnusedChat(sessionId: string): Promise<void> {
  if ((await chatRepo.countMessages([sessionId])) > 0) return;
  const session = await chatRepo.getSession(sessionId);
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

/** Brings the tabs in line with the stored chats, which may have changed since they were opened. */
export const reconcileChatTabsAction = atom(null, async (get, set, projectId: string) => {
  const openBefore = new Set(get(chatTabsOfProjectAtom)(projectId).openSessionIds);
  const sessions = await chatRepo.listSessions(projectId);
  const usedMainChats = await keepUsedMainChats(sessions);
  const shown = new Set(
    sessions
      .filter(session => !session.isArchived)
      .filter(({ id, kind }) => kind === 'assistant_v2' || kind === 'self_test' || usedMainChats.has(id))
      .map(session => session.id),
  );
  // A chat that was opened meanwhile may be younger than the list.
  const stays = (id: string) => shown.has(id) || !openBefore.has(id);
  set(changeTabsAction, {
    projectId,
    change: tabs => {
      const openSessionIds = tabs.openSessionIds.filter(stays);
      if (openSessionIds.length === tabs.openSessionIds.length) return tabs;
      const activeStays = tabs.activeSessionId !== null && stays(tabs.activeSessionId);
      return {
        openSessionIds,
        activeSessionId: activeStays ? tabs.activeSessionId : (openSessionIds[0] ?? null),
        draftSessionIds: tabs.draftSessionIds.filter(stays),
      };
    },
  });
});

/** A main chat only holds the project's settings; one that people wrote in becomes a chat like the others. */
async function keepUsedMainChats(sessions: readonly ChatSession[]): Promise<Set<string>> {
  const converted = new Set<string>();
  for (const session of sessions) {
    if (session.kind !== 'main' || session.isArchived) continue;
    if ((await chatRepo.countMessages([session.id])) === 0) continue;
    await chatRepo.updateSessionFields(session.id, { kind: 'assistant_v2' });
    converted.add(session.id);
  }
  return converted;
}
