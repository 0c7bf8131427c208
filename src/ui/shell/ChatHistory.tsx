/*
 * Lists the stored chats of a project by age, and lets the user search, open, rename and delete
 * them. useStoredChats reads the list and keeps it as local state. Renaming and deleting first
 * wait for the stored change and then patch that state, so a failure leaves the list as it was and
 * ends in a toast. Each ChatEntry decides by itself whether it shows the row, the title field or
 * the question before deletion.
 */
import {
  appStore,
  archiveChatSessionAction,
  chatActivityOf,
  chatRepo,
  chatTabsOfProjectAtom,
  hostFailureText,
  isUsersChat,
  openChatTabAction,
  setChatTitleOverrideAction,
  showChatLimit,
  showToast,
} from '@zorvanta/platform';
import type { ChatSession } from '@zorvanta/shared-types';
import { useAtomValue, useSetAtom } from 'jotai';
import { Pencil, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button, IconButton } from '../kit/Button.tsx';
import { Input } from '../kit/Input.tsx';
import { Notice } from '../kit/Notice.tsx';
import { rowText } from '../kit/rowText.ts';
import { ChatMark } from '../parts/project/ChatMark.tsx';
import { useShownChatTitle } from '../parts/project/useShownChatTitle.ts';
import styles from './ChatHistory.module.css';
import { groupChatsByAge } from './chatAges.ts';

interface ChatHistoryProps {
  projectId: string;
  onClose: () => void;
}

export function ChatHistory({ projectId, onClose }: ChatHistoryProps) {
  const { sessions, setSessions, failure, readAgain } = useStoredChats(projectId);
  const [search, setSearch] = useState('');
  const openChat = useSetAtom(openChatTabAction);
  const archive = useSetAtom(archiveChatSessionAction);
  const setShownTitle = useSetAtom(setChatTitleOverrideAction);
  const { openSessionIds } = useAtomValue(chatTabsOfProjectAtom)(projectId);

  const wanted = search.trim().toLowerCase();
  // Blank input keeps every chat, and " LOG " finds "Login test". While the list loads, found is
  // empty as well, so the text for an empty list also checks that sessions is there.
  const found = sessions?.filter(session => !wanted || session.title.toLowerCase().includes(wanted)) ?? [];

  // A falsy result means that the chat was not opened. The history then stays open and the user is
  // told about the limit.
  const open = (sessionId: string) => {
    if (openChat({ projectId, sessionId })) onClose();
    else showChatLimit('open');
  };
  const rename = (sessionId: string, title: string) =>
    tellingFailure('renamed', async () => {
      const renamed = await chatRepo.updateSessionTitle(sessionId, title);
      // An empty result is no exception by itself. Throwing skips the two updates below and sends
      // the reason to the toast.
      if (!renamed) throw new Error('It has been deleted.');
      setShownTitle({ sessionId, title });
      // The stored record takes the place of the old one by id. The list is not sorted again here,
      // so the chat keeps its position in it.
      setSessions(all => all?.map(session => (session.id === sessionId ? renamed : session)));
    });
  const remove = (sessionId: string) =>
    tellingFailure('deleted', async () => {
      // What the user sees as deleting is archiving in the store. The row goes only once that has
      // succeeded.
      await archive({ projectId, sessionId });
      setSessions(all => all?.filter(session => session.id !== sessionId));
    });

  return (
    <div className={styles.history}>
      <Input
        type="search"
        aria-label="Search chats"
        placeholder="Search…"
        value={search}
        onChange={event => setSearch(event.target.value)}
      />
      {failure && (
        <Notice tone="danger" title="The chats could not be read" onRetry={readAgain}>
          {failure}
        </Notice>
      )}
      {sessions && found.length === 0 && (
        <p className={styles.empty}>{wanted ? 'No matching chats' : 'No chat history yet'}</p>
      )}
      {groupChatsByAge(found).map(group => (
        <section key={group.label} aria-label={group.label}>
          <div aria-hidden className={styles.age}>
            {group.label}
          </div>
          <ul className={styles.chats}>
            {group.sessions.map(session => (
              <ChatEntry
                key={session.id}
                session={session}
                isOpen={openSessionIds.includes(session.id)}
                onOpen={() => open(session.id)}
                onRename={title => rename(session.id, title)}
                onDelete={() => remove(session.id)}
              />
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}

/**
 * Callers do not wait for this promise, so failures are handled here. The first argument completes
 * the sentence: "renamed" gives "The chat was not renamed: …".
 */
async function tellingFailure(done: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    showToast(appStore, `The chat was not ${done}: ${hostFailureText(error)}`, { kind: 'error' });
  }
}

/**
 * sessions stays undefined until the first read succeeds, which tells loading from an empty
 * history. setSessions is handed out so that changes need no second read.
 */
function useStoredChats(projectId: string) {
  const [sessions, setSessions] = useState<ChatSession[]>();
  const [failure, setFailure] = useState<string>();
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew.
  useEffect(() => {
    setFailure(undefined);
    // filter makes a new array, so the sort in place does not touch the one that the repository
    // returned. The latest change comes first.
    chatRepo.listSessions(projectId).then(
      all => setSessions(all.filter(isUsersChat).sort((a, b) => b.updatedAt - a.updatedAt)),
      (error: unknown) => setFailure(hostFailureText(error)),
    );
  }, [projectId, attempt]);
  return { sessions, setSessions, failure, readAgain: () => setAttempt(count => count + 1) };
}

interface ChatEntryProps {
  session: ChatSession;
  isOpen: boolean;
  onOpen: () => void;
  onRename: (title: string) => void;
  onDelete: () => void;
}

function ChatEntry({ session, isOpen, onOpen, onRename, onDelete }: ChatEntryProps) {
  const title = useShownChatTitle(session.id, session.title);
  const { isRunning } = useAtomValue(chatActivityOf(session.id));
  const [isRenaming, setRenaming] = useState(false);
  const [isDeleting, setDeleting] = useState(false);
  if (isRenaming) {
    // Closes the field in any case, but passes on only a real change: with the title "Login", both
    // "  Login " and a blank field rename nothing.
    const finish = (next: string) => {
      setRenaming(false);
      if (next.trim() && next.trim() !== title) onRename(next.trim());
    };
    return (
      <li>
        <TitleField title={title} onFinish={finish} onCancel={() => setRenaming(false)} />
      </li>
    );
  }
  if (isDeleting) {
    // Focus starts on Cancel, so Enter pressed right away deletes nothing. A click reports 0 from
    // the keyboard, 1 for a single click and 2 for the second of a double click; only the first
    // two delete. The question is not closed on Delete: it goes with its row, and stays if the
    // deletion fails.
    return (
      <li className={styles.question}>
        <div>
          <span>{`Delete "${rowText(title)}"?`}</span>
          {isRunning && <p>Its agent is still working, and would be stopped.</p>}
        </div>
        <Button size="sm" autoFocus onClick={() => setDeleting(false)}>
          Cancel
        </Button>
        {/* It stands where the bin stood, and a double click there deletes nothing. */}
        <Button size="sm" variant="danger" onClick={({ detail: clicks }) => clicks < 2 && onDelete()}>
          Delete
        </Button>
      </li>
    );
  }
  return (
    <li className={styles.chat}>
      <button type="button" className={styles.title} title={title} onClick={onOpen}>
        <span>{rowText(title)}</span>
        <ChatMark sessionId={session.id} />
        {isOpen && <span className={styles.badge}>Open</span>}
      </button>
      <IconButton label="Rename" size="sm" className={styles.action} onClick={() => setRenaming(true)}>
        <Pencil size={14} />
      </IconButton>
      <IconButton label="Delete" size="sm" className={styles.action} onClick={() => setDeleting(true)}>
        <Trash2 size={14} />
      </IconButton>
    </li>
  );
}

interface TitleFieldProps {
  title: string;
  onFinish: (title: string) => void;
  onCancel: () => void;
}

/**
 * The input keeps its own text, and leaving the field is what finishes the edit.
 */
function TitleField({ title, onFinish, onCancel }: TitleFieldProps) {
  return (
    <Input
      autoFocus
      aria-label="Title"
      defaultValue={title}
      onFocus={event => event.target.select()}
      onBlur={event => onFinish(event.target.value)}
      onKeyDown={event => {
        // Enter may only confirm a word in an input method, and must not end the edit then.
        if (event.nativeEvent.isComposing) return;
        // Goes through blur, so that onFinish is called from one place and not twice.
        if (event.key === 'Enter') event.currentTarget.blur();
        if (event.key !== 'Escape') return;
        // The popover would close as well.
        event.stopPropagation();
        onCancel();
      }}
    />
  );
}
