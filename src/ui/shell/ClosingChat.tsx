import { closeChatTabAction } from '@zorvanta/platform';
import { useAtom, useSetAtom } from 'jotai';
import { Button } from '../kit/Button.tsx';
import { Modal, ModalActions } from '../kit/Modal.tsx';
import { chatToCloseAtom } from '../parts/project/projectChats.ts';

/** Asks before a chat is closed whose agent is at work. */
export function ClosingChat() {
  const [chat, setChat] = useAtom(chatToCloseAtom);
  const close = useSetAtom(closeChatTabAction);
  if (!chat) return null;
  const cancel = () => setChat(null);
  return (
    <Modal open onClose={cancel} title="Stop the agent?">
      <p>It is still working in this chat. What it has found so far stays in the chat history.</p>
      <ModalActions>
        <Button onClick={cancel}>Cancel</Button>
        <Button
          variant="danger"
          onClick={() => {
            close(chat);
            cancel();
          }}
        >
          Stop and close
        </Button>
      </ModalActions>
    </Modal>
  );
}
