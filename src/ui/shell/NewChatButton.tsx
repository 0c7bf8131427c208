/*
 * Draws the icon button for a new chat. One hook gives both the click handler and the limit, and
 * the limit decides the label: the notice that it is reached, or else "New chat" as the helper for
 * chat keys words it.
 */
import { CHAT_LIMIT_REACHED } from '@zorvanta/platform';
import { SquarePen } from 'lucide-react';
import { IconButton } from '../kit/Button.tsx';
import { useChatKeys } from './useChatKeys.ts';
import { useNewChat } from './useNewChat.ts';

export function NewChatButton({ projectId }: { projectId: string }) {
  const { newChat, isLimitReached } = useNewChat(projectId);
  const withChatKeys = useChatKeys(projectId);
  return (
    <IconButton
      label={isLimitReached ? CHAT_LIMIT_REACHED : withChatKeys('New chat', 'Mod+T')}
      // It can be clicked all the same, and then tells what to do.
      aria-disabled={isLimitReached}
      data-testid="sidebar-new-chat"
      onClick={newChat}
    >
      <SquarePen size={18} />
    </IconButton>
  );
}
