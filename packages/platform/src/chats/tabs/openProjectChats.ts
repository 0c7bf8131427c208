import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { changeChatDraftAction, withReturnedMessage } from '../sending/chatDrafts.ts';
import { addOutgoingMessage } from '../sending/outgoingMessages.ts';
import { chatTabsOfProjectAtom, newChatTabAction, openChatTabAction } from './chatTabs.ts';
import { oldestChat } from './projectChats.ts';
import { reconcileChatTabsAction } from './storedTabs.ts';

/** Restores the project's tabs and makes sure that one chat is open. */
export async function openProjectChats(projectId: string): Promise<void> {
  await appStore.set(reconcileChatTabsAction, projectId);
  if (appStore.get(chatTabsOfProjectAtom)(projectId).openSessionIds.length > 0) return;
  const chat = await oldestChat(projectId);
  if (chat) appStore.set(openChatTabAction, { projectId, sessionId: chat.id });
  else await appStore.set(newChatTabAction, projectId);
}

/** Sends a new chat's first message. In a chat that is in use it waits in the message box for the user's decision. */
export async function beginChatWith(projectId: string, text: string): Promise<void> {
  const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  if (!sessionId) return;
  const message = { text, attachments: [] };
  if ((await chatRepo.countMessages([sessionId])) === 0) addOutgoingMessage(sessionId, message);
  else
    appStore.set(changeChatDraftAction, { sessionId, change: draft => withReturnedMessage(draft, message) });
}
