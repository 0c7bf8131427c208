/*
 * Looks for a chat to show in three places and stops at the first that has one: the reconciled
 * tabs, the stored chats of the project, and at last a new chat.
 */
import { appStore } from '../../state/appStore.ts';
import { chatTabsOfProjectAtom, newChatTabAction, openChatTabAction } from './chatTabs.ts';
import { oldestChat } from './projectChats.ts';
import { reconcileChatTabsAction } from './storedTabs.ts';

/** Restores the project's tabs and makes sure that one chat is open. */
export async function openProjectChats(projectId: string): Promise<void> {
  await appStore.set(reconcileChatTabsAction, projectId);
  // Read only after reconciling, which can drop tabs.
  if (appStore.get(chatTabsOfProjectAtom)(projectId).openSessionIds.length > 0) return;
  const chat = await oldestChat(projectId);
  if (chat) appStore.set(openChatTabAction, { projectId, sessionId: chat.id });
  else await appStore.set(newChatTabAction, projectId);
}
