import {
  appStore,
  chatRepo,
  isUnnamedChat,
  setChatTitleOverrideAction,
  uniqueChatTitleAction,
} from '@zorvanta/platform';
import type { ChatSession } from '@zorvanta/shared-types';
import { withoutRetestMark } from '../../parts/issue/retestRequest.ts';
import { quickChatTitle } from '../../parts/project/chatTitle.ts';
import { generateChatTitle, NO_TITLE } from './chatTitleService.ts';

/**
 * Names a new chat after its first message: at once by its first words, and by its subject when a model has found one.
 * Ends with the first name, because the agent must not begin before it is stored.
 */
export async function nameChat(
  session: ChatSession,
  firstMessage: string,
  onNamed: (session: ChatSession) => void,
): Promise<void> {
  const firstText = withoutRetestMark(firstMessage);
  const quickTitle = quickChatTitle(firstText);
  if (!isUnnamedChat(session) || !quickTitle) return;
  const named = await storeTitle(session, quickTitle);
  if (!named) return;
  onNamed(named);
  void nameBySubject(named, firstText, onNamed);
}

async function nameBySubject(
  session: ChatSession,
  firstText: string,
  onNamed: (session: ChatSession) => void,
): Promise<void> {
  const title = await generateChatTitle(session.projectId, firstText);
  if (title === NO_TITLE) return;
  // What the user has called it meanwhile stays.
  const stored = await chatRepo.getSession(session.id).catch(() => null);
  if (stored?.title !== session.title) return;
  const named = await storeTitle(session, title);
  if (named) onNamed(named);
}

/** Null when it could not be stored; until the window closes it shows all the same. */
async function storeTitle({ id: sessionId, projectId }: ChatSession, desired: string) {
  const title = await appStore.set(uniqueChatTitleAction, { projectId, sessionId, desired });
  appStore.set(setChatTitleOverrideAction, { sessionId, title });
  return chatRepo.updateSessionTitle(sessionId, title).catch(() => null);
}
