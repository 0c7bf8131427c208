import {
  appStore,
  chatLimitReachedAtom,
  chatRepo,
  chatTabsOfProjectAtom,
  newChatTabAction,
} from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { useLocation, useNavigate } from 'react-router';
import { showChatLimit } from '../parts/project/projectChats.ts';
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
      showChatLimit('start');
      return;
    }
    const chatPage = routePaths.projectAssistant(projectId);
    if (pathname !== chatPage) await navigate(chatPage);
  };
  return { newChat, isLimitReached };
}
