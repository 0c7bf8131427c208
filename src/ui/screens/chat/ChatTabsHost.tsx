/*
 * Opens the stored chats of a project, then shows the active one or, if there is none, a page that
 * offers a new chat. Which chats are open and which is active is kept in the app store; this
 * component reads it and changes it through platform actions. The keyboard shortcuts act on the
 * same store. Opening runs once per mount, so another project needs a new instance, which the
 * route page gets by using the project id as key.
 */
import {
  activateChatTabAction,
  chatTabsOfProjectAtom,
  closeChat,
  noteProjectVisitAction,
  openProjectChats,
  startNewChat,
  useIsNarrowScreen,
} from '@zorvanta/platform';
import { useAtomValue, useSetAtom, useStore } from 'jotai';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { IS_MAC } from '../../kit/keyNames.ts';
import { windowKeys } from '../../parts/page/windowKeys.ts';
import styles from './ChatTabsHost.module.css';
import { type ChatShortcut, chatShortcutOf, neighbourTab } from './chatShortcuts.ts';
import { ProjectAssistantV2 } from './ProjectAssistantV2.tsx';

export interface ChatTabsHostProps {
  projectId: string;
}

/** A project's open chats, one of them on the screen. The tabs themselves are in the sidebar. */
export function ChatTabsHost({ projectId }: ChatTabsHostProps) {
  // The hooks come before the early returns, so they also run with an empty project id;
  // `useOpenedChats` then does nothing.
  const isReady = useOpenedChats(projectId);
  const { activeSessionId } = useAtomValue(chatTabsOfProjectAtom)(projectId);
  useChatShortcuts(projectId);
  useNotedVisit(projectId);
  if (!projectId) return <EmptyState title="Missing project id." />;
  if (!isReady) return null;
  if (!activeSessionId) return <NoChat projectId={projectId} />;
  // The key gives each chat a fresh instance. `ProjectAssistantV2` creates its controller only
  // once, so without the key it would stay with the previous chat.
  return <ProjectAssistantV2 key={activeSessionId} projectId={projectId} sessionId={activeSessionId} />;
}

/** False until the chats are there. */
function useOpenedChats(projectId: string): boolean {
  const [isReady, setIsReady] = useState(false);
  // A ref, not state: it has to hold at once when the effect runs twice, as it does in React's
  // strict mode during development. It is never reset, so there is one attempt per mount.
  const isOpening = useRef(false);

  const open = useEffectEvent(async () => {
    if (isOpening.current || !projectId) return;
    isOpening.current = true;
    try {
      await openProjectChats(projectId);
    } catch (error) {
      console.error('[ChatTabsHost] The chats could not be opened:', error);
    }
    // Reached after a failure too. The page then shows whatever the store knows instead of staying
    // blank.
    setIsReady(true);
  });
  useEffect(() => void open(), []);
  return isReady;
}

/** At the beginning and at the end: people stay for hours. */
function useNotedVisit(projectId: string): void {
  const noteVisit = useSetAtom(noteProjectVisitAction);
  useEffect(() => {
    noteVisit(projectId);
    // Runs on leaving, and also before the effect starts again for another project.
    return () => noteVisit(projectId);
  }, [projectId, noteVisit]);
}

function useChatShortcuts(projectId: string): void {
  // The tabs are read from the store when a key is pressed, so the listener need not be replaced
  // whenever a tab opens or closes.
  const store = useStore();
  useEffect(() => {
    const act = (shortcut: ChatShortcut) => {
      const { openSessionIds, activeSessionId } = store.get(chatTabsOfProjectAtom)(projectId);
      if (shortcut === 'new') return void startNewChat(projectId);
      if (shortcut === 'close') {
        if (activeSessionId) closeChat({ projectId, sessionId: activeSessionId });
        return;
      }
      // 1 asks for the tab after the active one, -1 for the one before. Without a neighbour
      // nothing happens.
      const sessionId = neighbourTab(openSessionIds, activeSessionId, shortcut === 'next' ? 1 : -1);
      if (sessionId) store.set(activateChatTabAction, { projectId, sessionId });
    };
    const handleKey = (event: KeyboardEvent) => {
      const shortcut = chatShortcutOf(event, IS_MAC);
      // In a dialog the keys would act on what lies behind it.
      if (!shortcut || (event.target as Element).closest('[role="dialog"]')) return;
      // Also for repeated events: a key held down acts once, but the browser must not answer the
      // repeats with its own shortcut.
      event.preventDefault();
      if (!event.repeat) act(shortcut);
    };
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, [projectId, store]);
}

function NoChat({ projectId }: { projectId: string }) {
  // On a narrow screen the list of keys is left out.
  const isNarrow = useIsNarrowScreen();
  return (
    <div className={styles.none}>
      <EmptyState
        title="No chat open. Start a new chat from the sidebar."
        action={<Button onClick={() => startNewChat(projectId)}>New chat</Button>}
      >
        Closed chats are in the chat history.
      </EmptyState>
      {!isNarrow && (
        <dl className={styles.keys}>
          {windowKeys().map(({ keys, meaning }) => (
            <div key={keys}>
              <dt>
                <kbd>{keys}</kbd>
              </dt>
              <dd>{meaning}</dd>
            </div>
          ))}
        </dl>
      )}
    </div>
  );
}
