import { MAX_OPEN_CHATS } from '@zorvanta/platform';
import { SquarePen } from 'lucide-react';
import { IconButton } from '../kit/Button.tsx';
import { useNewChat } from './useNewChat.ts';

export function NewChatButton({ projectId }: { projectId: string }) {
  const { newChat, isLimitReached } = useNewChat(projectId);
  return (
    <IconButton
      label={isLimitReached ? `Maximum ${MAX_OPEN_CHATS} chats open` : 'New chat'}
      disabled={isLimitReached}
      data-testid="sidebar-new-chat"
      onClick={newChat}
    >
      <SquarePen size={18} />
    </IconButton>
  );
}
