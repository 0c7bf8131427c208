/*
 * Lists the open chats of a project, without the drafts, and lets the user switch to one or close
 * it. The section takes the session ids from the shared tab state and hands each row its stored
 * title. A row works out for itself whether its chat is on the screen, and changes the tabs
 * through shared actions, so the list follows from the store and keeps no copy.
 */
import {
  activateChatTabAction,
  chatTabsOfProjectAtom,
  closeChat,
  openNonDraftSessionIds,
} from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { rowText } from '../kit/rowText.ts';
import { ChatMark } from '../parts/project/ChatMark.tsx';
import { useShownChatTitle } from '../parts/project/useShownChatTitle.ts';
import { routePaths } from '../routePaths.ts';
import { ChatControls } from './ChatControls.tsx';
import styles from './Sidebar.module.css';
import { useChatKeys } from './useChatKeys.ts';
import { useChatTitles } from './useChatTitles.ts';

export function SidebarChatsSection({ projectId }: { projectId: string }) {
  const { openSessionIds, draftSessionIds } = useAtomValue(chatTabsOfProjectAtom)(projectId);
  // With a, b and c open and b a draft, the rows are a and c. If nothing is left, the list is not
  // drawn, but the heading and its controls stay.
  const recent = openNonDraftSessionIds(openSessionIds, draftSessionIds);
  const titleOf = useChatTitles(projectId);
  return (
    <section className={styles.section} aria-labelledby="sidebar-chats">
      <div className={styles.sectionHead}>
        <h2 id="sidebar-chats" className={styles.heading}>
          Chats
        </h2>
        <ChatControls projectId={projectId} />
      </div>
      {recent.length > 0 && (
        <ul className={styles.rows} aria-label="Recent">
          {recent.map(sessionId => (
            <ChatItem
              key={sessionId}
              projectId={projectId}
              sessionId={sessionId}
              title={titleOf(sessionId)}
            />
          ))}
        </ul>
      )}
    </section>
  );
}

interface ChatItemProps {
  projectId: string;
  sessionId: string;
  title: string;
}

/**
 * One row: a button that opens the chat, its mark, and a button that closes it.
 */
function ChatItem({ projectId, sessionId, title: storedTitle }: ChatItemProps) {
  const title = useShownChatTitle(sessionId, storedTitle);
  const navigate = useNavigate();
  const activate = useSetAtom(activateChatTabAction);
  const chatPage = routePaths.projectAssistant(projectId);
  const isOnChatPage = useLocation().pathname === chatPage;
  const isActive = useAtomValue(chatTabsOfProjectAtom)(projectId).activeSessionId === sessionId;

  // A tab stays the active one while the user is on another page, so being active is not enough to
  // count as shown.
  const isShown = isOnChatPage && isActive;
  const withChatKeys = useChatKeys(projectId);

  const item = useRef<HTMLLIElement>(null);
  // A chat can also be opened from elsewhere, and its row may then lie outside the visible part of
  // the list. With "nearest" a row that is in view already does not move.
  useEffect(() => {
    if (isShown) item.current?.scrollIntoView({ block: 'nearest' });
  }, [isShown]);

  return (
    <li ref={item} className={styles.row}>
      <button
        type="button"
        className={styles.rowTitle}
        title={title}
        aria-current={isShown ? 'page' : undefined}
        data-testid="sidebar-chat-item"
        onClick={() => {
          // The chat is made active before the page changes, so that the page opens with this chat
          // and not the previous one. On the chat page itself there is nowhere to go, and no extra
          // step is added to the history.
          activate({ projectId, sessionId });
          if (!isOnChatPage) navigate(chatPage);
        }}
      >
        {rowText(title)}
      </button>
      <ChatMark sessionId={sessionId} />
      {/* The keyboard has a key of its own for this, and would otherwise stop twice at every chat. */}
      <button
        type="button"
        tabIndex={-1}
        // The key closes the chat on the screen.
        title={isShown ? withChatKeys('Close chat', 'Mod+W') : 'Close chat'}
        className={styles.rowAction}
        onClick={() => closeChat({ projectId, sessionId })}
      >
        <X size={14} />
      </button>
    </li>
  );
}
