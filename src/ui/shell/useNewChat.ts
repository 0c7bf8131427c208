/*
 * Gives a control for new chats its action, and tells whether the project's limit is reached.
 */
import { chatLimitReachedAtom, startNewChat } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useLocation, useNavigate } from 'react-router';
import { routePaths } from '../routePaths.ts';

export function useNewChat(projectId: string) {
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const isLimitReached = useAtomValue(chatLimitReachedAtom)(projectId);

  const newChat = async () => {
    const chatPage = routePaths.projectAssistant(projectId);
    // The page changes only after a chat was started, and not if it is the chat page already.
    if ((await startNewChat(projectId)) && pathname !== chatPage) await navigate(chatPage);
  };
  return { newChat, isLimitReached };
}
