import type { FindingsIssue } from '@zorvanta/engine-core';
import { type ChatMessage, severityRank } from '@zorvanta/shared-types';
import { atom, useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { type ChatNews, chatNewsAtom } from '../turns/turnEndings.ts';

interface Findings {
  /** They were read for these news; the next turn has others. */
  news: ChatNews;
  /** Of the worst issue that its agents have shown and the user has not dismissed. */
  severity?: string;
}

/** By session, for chats that the user has not read yet. */
const findingsAtom = atom<Readonly<Record<string, Findings | undefined>>>({});

export const unreadSeveritiesAtom = atom(get => {
  const news = get(chatNewsAtom);
  const known = Object.entries(get(findingsAtom));
  return new Map(known.map(([id, found]) => [id, found?.news === news[id] ? found?.severity : undefined]));
});

/** The card of the findings is among the last things said in a turn. */
const LAST_MESSAGES = 20;

/** Looks into the unread ones for what they have found. */
export function useUnreadFindings(sessionIds: readonly string[]): void {
  const news = useAtomValue(chatNewsAtom);
  useEffect(() => {
    for (const id of sessionIds) {
      const ofChat = news[id];
      if (ofChat?.isUnread && appStore.get(findingsAtom)[id]?.news !== ofChat) void read(id, ofChat);
    }
  }, [sessionIds, news]);
}

async function read(sessionId: string, news: ChatNews): Promise<void> {
  const keep = (severity?: string) =>
    appStore.set(findingsAtom, all => ({ ...all, [sessionId]: { news, severity } }));
  // Several marks may show the same chat.
  keep();
  try {
    keep(worstOf(await chatRepo.listMessages(sessionId, { withOutlines: false, newest: LAST_MESSAGES })));
  } catch (error) {
    console.warn('[chats] What a chat has found could not be read:', error);
  }
}

interface FindingsArgs {
  data?: { reported_issues?: FindingsIssue[] };
  reported_issues?: FindingsIssue[];
  /** Of an issue that stands by itself. */
  issueId?: string;
  severity?: string;
  issueDecisions?: Record<string, string>;
}

/** Of the last turn alone. What a card tells of stands among an agent's steps as well. */
export function worstOf(messages: readonly ChatMessage[]): string | undefined {
  const turn = messages
    .slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
    .filter(({ childAgent }) => !childAgent);
  const issues = turn.flatMap(({ actionName, actionArgs = {} }) => {
    const {
      data,
      reported_issues = data?.reported_issues,
      issueDecisions = {},
      ...args
    } = actionArgs as FindingsArgs;
    const single = { id: args.issueId ?? '', severity: args.severity ?? '' };
    // A card repeats what is still open from earlier, and that is no news.
    const news = reported_issues?.filter(({ carriedForward }) => !carriedForward);
    const found = actionName === 'report_issue' ? [single] : (news ?? []);
    return found.filter(({ id }) => issueDecisions[id] !== 'dismissed');
  });
  return issues.map(({ severity }) => severity).sort((a, b) => severityRank(b) - severityRank(a))[0];
}
