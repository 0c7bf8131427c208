import type { ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { chatRepo } from '../../records/index.ts';
import { chatDraftOfSessionAtom, EMPTY_DRAFT } from '../sending/chatDrafts.ts';
import { changeTabsAction, chatTabsOfProjectAtom } from './chatTabs.ts';
import { isUnstoredChat, storedChat } from './newChats.ts';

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
  // Of a chat that was killed with its window nothing may be stored but what the user has written there.
  const hasWords = (id: string) => get(chatDraftOfSessionAtom)(id) !== EMPTY_DRAFT;
  const known = new Set(sessions.map(({ id }) => id));
  for (const id of openBefore) {
    if (known.has(id) || !(isUnstoredChat(id) || hasWords(id))) continue;
    shown.add(id);
    storedChat(projectId, id).catch(() => {});
  }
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
