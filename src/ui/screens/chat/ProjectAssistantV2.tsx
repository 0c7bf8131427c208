import {
  chatActivityOf,
  chatTabsOfProjectAtom,
  getAgentOrchestrator,
  loadMessageScreenshotsAction,
  messageScreenshotUrlsAtom,
  outgoingOfSessionAtom,
  usePlatform,
} from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useAtomValue, useSetAtom } from 'jotai';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { AgentWorkingIndicator } from '../../parts/transcript/AgentWorkingIndicator.tsx';
import { ChatTranscript } from '../../parts/transcript/ChatTranscript.tsx';
import type { TranscriptHost } from '../../parts/transcript/transcriptContext.ts';
import { shownAs } from '../../parts/transcript/turnBlocks.ts';
import { AssistantSessionController } from './assistantSessionController.ts';
import { ChatComposer } from './ChatComposer.tsx';
import { withMessage } from './chatMessages.ts';
import styles from './ProjectAssistantV2.module.css';
import { useMoveToPlace } from './useMoveToPlace.ts';

export interface ProjectAssistantV2Props {
  projectId: string;
  sessionId: string;
}

/** One chat with the lead agent. Another chat is another instance. */
export function ProjectAssistantV2({ projectId, sessionId }: ProjectAssistantV2Props) {
  const [controller] = useState(() => new AssistantSessionController(projectId, sessionId));
  const [attempt, setAttempt] = useState(1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads the chat anew.
  useEffect(() => controller.open(), [controller, attempt]);
  const state = useAtomValue(controller.stateAtom);
  const currentId = state.session?.id ?? sessionId;
  const { messages, isSending } = useMessagesUnderWay(currentId, state.messages);
  const agentActivity = useAtomValue(chatActivityOf(currentId));
  const isBusy = agentActivity.isRunning || isSending;
  const activity = useMemo(() => ({ ...agentActivity, isRunning: isBusy }), [agentActivity, isBusy]);
  const isEmpty = useMemo(() => !messages.some(shownAs), [messages]);

  const { service } = usePlatform();
  const screenshots = useAtomValue(messageScreenshotUrlsAtom);
  const loadScreenshots = useSetAtom(loadMessageScreenshotsAction);
  const loadStepScreenshots = useCallback(
    (steps: ChatMessage[]) => loadScreenshots({ messages: steps, projectId }),
    [loadScreenshots, projectId],
  );
  const messageBox = useRef<HTMLTextAreaElement>(null);
  const { openExternal } = service.app;
  const host = useMemo((): TranscriptHost => {
    if (!getAgentOrchestrator()) return { openLink: openExternal };
    return {
      openLink: openExternal,
      // Both controls go away, and the keyboard would begin at the top of the window.
      resubmit(messageId, text) {
        void controller.resubmitFrom(messageId, text);
        messageBox.current?.focus();
      },
      resume(how) {
        void controller.resume(how);
        messageBox.current?.focus();
      },
    };
  }, [controller, openExternal]);
  const composer = useRef<HTMLDivElement>(null);
  useMoveToPlace(composer, isEmpty);

  // A welcome that gives way to a long chat in the next moment would only flicker.
  if (state.loading === 'under way') return null;
  if (state.loading === 'failed') {
    return (
      <EmptyState
        title="This chat could not be loaded"
        action={<Button onClick={() => setAttempt(attempt + 1)}>Try again</Button>}
      />
    );
  }
  return (
    <div className={classNames(styles.page, isEmpty && styles.empty)}>
      <h1 className="visually-hidden">{state.session?.title ?? 'Chat'}</h1>
      <div className={styles.transcript}>
        <ChatTranscript
          messages={messages}
          activity={activity}
          host={host}
          screenshots={screenshots}
          onScreenshotsNeeded={loadStepScreenshots}
          emptyState={!isBusy && <Welcome projectId={projectId} sessionId={sessionId} />}
        />
      </div>
      <div ref={composer} className={classNames('page-col', styles.bottom)}>
        {isBusy && <AgentWorkingIndicator />}
        <ChatComposer controller={controller} state={state} isBusy={isBusy} messageBox={messageBox} />
      </div>
    </div>
  );
}

/** The chat's messages, with those the agent has not taken yet. */
function useMessagesUnderWay(sessionId: string, stored: ChatMessage[]) {
  const outgoingOfSession = useAtomValue(outgoingOfSessionAtom);
  return useMemo(() => {
    const outgoing = outgoingOfSession(sessionId);
    const messages = outgoing.reduce<ChatMessage[]>(
      (known, message) => withMessage(known, { ...message, role: 'user' }),
      stored,
    );
    return { messages, isSending: outgoing.length > 0 };
  }, [outgoingOfSession, sessionId, stored]);
}

function Welcome({ projectId, sessionId }: ProjectAssistantV2Props) {
  const { openSessionIds, draftSessionIds } = useAtomValue(chatTabsOfProjectAtom)(projectId);
  const isFirstChat = !openSessionIds.some(id => id !== sessionId && !draftSessionIds.includes(id));
  return (
    <p className={styles.welcome}>{isFirstChat ? 'Hey! What are we testing?' : 'What are we testing?'}</p>
  );
}
