/*
 * Puts the chat history behind a button with a clock icon, in a popover.
 */
import { History } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../kit/Button.tsx';
import { Popover } from '../kit/Popover.tsx';
import { ChatHistory } from './ChatHistory.tsx';

/** All chats of a project, the closed ones too. */
export function ChatHistoryPopover({ projectId }: { projectId: string }) {
  // Held here and not in the popover, because two sides close it: the popover itself, and the
  // history through onClose once a chat has been opened.
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover
      ariaLabel="Chat history"
      align="end"
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        <IconButton label="Chat history">
          <History size={18} />
        </IconButton>
      }
    >
      <ChatHistory projectId={projectId} onClose={() => setOpen(false)} />
    </Popover>
  );
}
