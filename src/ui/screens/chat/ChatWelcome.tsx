/*
 * Greets the user in an empty chat and puts the proposals below; the longer greeting appears only
 * when no other open chat has been used.
 */
import { chatTabsOfProjectAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { ChatProposals } from './ChatProposals.tsx';
import styles from './LoadedChat.module.css';

/** Stands in a chat until something is said. */
export function ChatWelcome({ projectId, sessionId }: { projectId: string; sessionId: string }) {
  const { openSessionIds, draftSessionIds } = useAtomValue(chatTabsOfProjectAtom)(projectId);
  // Open chats that are still drafts do not count as others. With a and b open and b a draft, a is
  // greeted as the first chat; once b is used, it no longer is.
  const isFirstChat = !openSessionIds.some(id => id !== sessionId && !draftSessionIds.includes(id));
  return (
    <>
      <p className={styles.welcome}>{isFirstChat ? 'Hey! What are we testing?' : 'What are we testing?'}</p>
      <ChatProposals />
    </>
  );
}
