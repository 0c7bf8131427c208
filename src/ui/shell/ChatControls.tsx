import { ChatHistoryPopover } from './ChatHistoryPopover.tsx';
import { NewChatButton } from './NewChatButton.tsx';

/** The ways to the chats that are not on the screen. */
export function ChatControls({ projectId }: { projectId: string }) {
  return (
    <>
      <ChatHistoryPopover projectId={projectId} />
      <NewChatButton projectId={projectId} />
    </>
  );
}
