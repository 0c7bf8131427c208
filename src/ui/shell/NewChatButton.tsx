import { SquarePen } from 'lucide-react';
import { IconButton } from '../kit/Button.tsx';
import { CHAT_LIMIT_REACHED } from '../parts/project/projectChats.ts';
import { useNewChat } from './useNewChat.ts';

export function NewChatButton({ projectId }: { projectId: string }) {
  const { newChat, isLimitReached } = useNewChat(projectId);
  return (
    <IconButton
      label={isLimitReached ? CHAT_LIMIT_REACHED : 'New chat'}
      disabled={isLimitReached}
      data-testid="sidebar-new-chat"
      onClick={newChat}
    >
      <SquarePen size={18} />
    </IconButton>
  );
}
