import {
  addOutgoingMessage,
  appStore,
  changeChatDraftAction,
  chatActivityOf,
  chatRepo,
  chatTabsOfProjectAtom,
  isUsersChat,
  openChatTabAction,
  retestRequest,
  showChatLimit,
  showToast,
  startNewChat,
  withReturnedMessage,
} from '@zorvanta/platform';
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';

/**
 * Asks for it in the chat that has found the issue, and makes that the open one. Its agent knows the way to the defect, which
 * may be gone for whoever only opens the address. False when the user was told why there is no chat.
 */
export async function retestIssue(issue: IssueRecord): Promise<boolean> {
  const { projectId, url, reproSteps: steps } = issue;
  const chat = await chatThatFound(issue);
  if (chat && !appStore.set(openChatTabAction, { projectId, sessionId: chat.id })) {
    showChatLimit('open');
    return false;
  }
  if (!chat && !(await startNewChat(projectId))) return false;
  const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  if (!sessionId) return false;
  const text = retestRequest({ ...issue, steps, url: chat ? undefined : url });
  const message = { text, attachments: [] };
  if (appStore.get(chatActivityOf(sessionId)).isRunning) {
    appStore.set(changeChatDraftAction, { sessionId, change: draft => withReturnedMessage(draft, message) });
    showToast(appStore, 'Agents are at work in this chat. Sending the re-test stops them.');
  } else addOutgoingMessage(sessionId, message);
  return true;
}

async function chatThatFound({
  projectId,
  detectedInSessionId,
}: IssueRecord): Promise<ChatSession | undefined> {
  const chat = await chatRepo.getSession(detectedInSessionId.replace(/:child-.*$/, '')).catch(() => null);
  return chat?.projectId === projectId && isUsersChat(chat) ? chat : undefined;
}
