import type { ChatMessage } from '@zorvanta/shared-types';
import type { ReactNode } from 'react';
import { Markdown } from '../../kit/Markdown.tsx';
import styles from './AgentMessage.module.css';
import { MessageFeedback } from './MessageFeedback.tsx';
import { spaceNumberedItems } from './messageText.ts';
import { useTranscript } from './transcriptContext.ts';

/** Something an agent said: its text, or what the page makes of it. */
export function AgentMessage({ message, children }: { message: ChatMessage; children: ReactNode }) {
  return (
    <div className={styles.message}>
      {children}
      <MessageFeedback messageId={message.id} sessionId={message.sessionId} />
    </div>
  );
}

/** An agent's words as Markdown. */
export function AgentText({ text }: { text: string }) {
  const { onOpenLink } = useTranscript();
  return <Markdown text={spaceNumberedItems(text)} onOpenLink={onOpenLink} />;
}
