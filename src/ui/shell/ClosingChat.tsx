/*
 * Shows a question as long as chatToCloseAtom holds a chat; whoever sets that atom asks for it.
 */
import { chatToCloseAtom, closeChatTabAction } from '@zorvanta/platform';
import { useAtom, useSetAtom } from 'jotai';
import { Question } from '../kit/Question.tsx';

/** Asks before a chat is closed whose agent is at work. */
export function ClosingChat() {
  const [chat, setChat] = useAtom(chatToCloseAtom);
  const close = useSetAtom(closeChatTabAction);
  if (!chat) return null;
  return (
    <Question
      title="Stop the agent?"
      text="It is still working in this chat. What it has found so far stays in the chat history."
      accept="Stop and close"
      isDangerous
      onAnswer={accepted => {
        // Only consent closes the chat, but either answer empties the atom, or the question would
        // stay.
        if (accepted) close(chat);
        setChat(null);
      }}
    />
  );
}
