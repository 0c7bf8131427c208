import {
  appStore,
  chatLimitReachedAtom,
  chatRepo,
  chatTabsOfProjectAtom,
  MAX_OPEN_CHATS,
  newChatTabAction,
  showToast,
} from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { useLocation, useNavigate } from 'react-router';
import { routePaths } from '../routePaths.ts';

/** Opens an empty chat. One that is empty already serves as well. */
export function useNewChat(projectId: string) {
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const openNewChat = useSetAtom(newChatTabAction);
  const isLimitReached = useAtomValue(chatLimitReachedAtom)(projectId);

  const newChat = async () => {
    const { activeSessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
    const isUnused = activeSessionId !== null && (await chatRepo.countMessages([activeSessionId])) === 0;
    if (!isUnused && (await openNewChat(projectId)) === null) {
      showToast(appStore, `Maximum ${MAX_OPEN_CHATS} chats open. Close one to start another.`);
      return;
    }
    const chatPage = routePaths.projectAssistant(projectId);
    if (pathname !== chatPage) await navigate(chatPage);
  };
  return { newChat, isLimitReached };
}
