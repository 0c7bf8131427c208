/*
 * Draws one small mark for a chat or a group of chats, chosen from what the chats are doing and
 * what news they hold. `markOf` reduces each chat to at most one mark, and the most urgent mark in
 * the group is the one drawn. A second derived atom finds the gravest unread severity, which
 * matters only when the winning mark is `unread`. Both atoms are derived from shared state, so the
 * component renders again when its own result changes, not at every change in some chat.
 */
import {
  type ChatNews,
  chatActivityOf,
  chatNewsAtom,
  unreadSeveritiesAtom,
  useUnreadFindings,
} from '@zorvanta/platform';
import { severityRank } from '@zorvanta/shared-types';
import { atom, useAtomValue } from 'jotai';
import { CircleAlert, CircleHelp } from 'lucide-react';
import { useMemo } from 'react';
import { Spinner } from '../../kit/Spinner.tsx';
import { SeverityDot } from '../issue/SeverityDot.tsx';
import { endingOf } from '../transcript/endings.ts';
import styles from './ChatMark.module.css';

/** The most urgent first. */
const MARKS = ['needsUser', 'working', 'failed', 'unread'] as const;
type Mark = (typeof MARKS)[number];

/** What a list of chats shows beside a chat: that it works, needs the user, has failed or has news, and how bad they are. */
export function ChatMark({ sessionId }: { sessionId: string }) {
  return <ChatsMark sessionIds={[sessionId]} />;
}

/** One mark for several chats, such as those of a project. */
export function ChatsMark({ sessionIds }: { sessionIds: readonly string[] }) {
  // Callers may pass a new array at every render. The joined string compares by value, so `ids`
  // and the atoms built from it stay the same while the chats do. It relies on ids without spaces.
  const key = sessionIds.join(' ');
  const ids = useMemo(() => key.split(' '), [key]);
  useUnreadFindings(ids);
  const markAtom = useMemo(
    () =>
      atom(get => {
        const news = get(chatNewsAtom);
        const marks = ids.map(id => markOf(get(chatActivityOf(id)).isRunning, news[id]));
        // `MARKS` is searched, not `marks`, so its order decides: for chats marked `unread` and
        // `working` this gives `working`. It is undefined when no chat has a mark.
        return MARKS.find(mark => marks.includes(mark));
      }),
    [ids],
  );
  const severityAtom = useMemo(
    () =>
      atom(get => {
        const found = get(unreadSeveritiesAtom);
        const unread = ids.flatMap(id => found.get(id) ?? []);
        // Sorting in place is harmless here, since `flatMap` has made a new array. Without unread
        // findings the result is undefined.
        return unread.sort((a, b) => severityRank(b) - severityRank(a))[0];
      }),
    [ids],
  );
  const mark = useAtomValue(markAtom);
  const severity = useAtomValue(severityAtom);
  switch (mark) {
    case 'needsUser':
      return <CircleHelp size={14} role="img" aria-label="Needs you" className={styles.needsUser} />;
    case 'working':
      return <Spinner size={12} label="Working" className={styles.working} />;
    case 'failed':
      return <CircleAlert size={14} role="img" aria-label="Failed" className={styles.failed} />;
    case 'unread':
      if (!severity) return <span role="img" aria-label="Unread" className={styles.unread} />;
      return (
        <span className={styles.found}>
          <SeverityDot severity={severity} label={`Unread, with an issue of ${severity} severity`} />
        </span>
      );
    default:
      return null;
  }
}

/**
 * The order of the checks is the rule: a question goes before running, and running goes before how
 * an earlier turn ended, so a failed chat that works again shows `working`. A chat without news
 * falls back to an empty object.
 */
function markOf(isRunning: boolean, { isAsking, endKind, isUnread }: ChatNews = {}): Mark | undefined {
  const outcome = endKind && endingOf(endKind).outcome;
  if (isAsking || outcome === 'needsUser') return 'needsUser';
  if (isRunning) return 'working';
  if (outcome === 'failed') return 'failed';
  return isUnread ? 'unread' : undefined;
}
