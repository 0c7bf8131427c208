import { type ChatNews, chatActivityOf, chatNewsAtom } from '@zorvanta/platform';
import { atom, useAtomValue } from 'jotai';
import { CircleAlert, CircleHelp } from 'lucide-react';
import { useMemo } from 'react';
import { Spinner } from '../../kit/Spinner.tsx';
import { endingOf } from '../transcript/endings.ts';
import styles from './ChatMark.module.css';

/** The most urgent first. */
const MARKS = ['needsUser', 'working', 'failed', 'unread'] as const;
type Mark = (typeof MARKS)[number];

/** What a list of chats shows beside a chat: that it works, needs the user, has failed or has news. */
export function ChatMark({ sessionId }: { sessionId: string }) {
  return <ChatsMark sessionIds={[sessionId]} />;
}

/** One mark for several chats, such as those of a project. */
export function ChatsMark({ sessionIds }: { sessionIds: readonly string[] }) {
  const key = sessionIds.join(' ');
  const markAtom = useMemo(
    () =>
      atom(get => {
        const news = get(chatNewsAtom);
        const marks = key.split(' ').map(id => markOf(get(chatActivityOf(id)).isRunning, news[id]));
        return MARKS.find(mark => marks.includes(mark));
      }),
    [key],
  );
  const mark = useAtomValue(markAtom);
  switch (mark) {
    case 'needsUser':
      return <CircleHelp size={14} role="img" aria-label="Needs you" className={styles.needsUser} />;
    case 'working':
      return <Spinner size={12} label="Working" className={styles.working} />;
    case 'failed':
      return <CircleAlert size={14} role="img" aria-label="Failed" className={styles.failed} />;
    case 'unread':
      return <span role="img" aria-label="Unread" className={styles.unread} />;
    default:
      return null;
  }
}

function markOf(isRunning: boolean, { isAsking, endKind, isUnread }: ChatNews = {}): Mark | undefined {
  const outcome = endKind && endingOf(endKind).outcome;
  if (isAsking || outcome === 'needsUser') return 'needsUser';
  if (isRunning) return 'working';
  if (outcome === 'failed') return 'failed';
  return isUnread ? 'unread' : undefined;
}
