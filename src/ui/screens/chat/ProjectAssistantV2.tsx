import {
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
import { ChatTranscript, type GalleryRequest } from '../../parts/transcript/ChatTranscript.tsx';
import { TranscriptGallery } from '../../parts/transcript/TranscriptGallery.tsx';
import { AssistantSessionController } from './assistantSessionController.ts';
import { ChatComposer } from './ChatComposer.tsx';
import { isDisplayed, withMessage } from './chatMessages.ts';
import styles from './ProjectAssistantV2.module.css';
import { renderResponseContent } from './renderResponse.ts';
import { useMoveToPlace } from './useMoveToPlace.ts';
import { useToggledKeys } from './useToggledKeys.ts';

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
  const { messages, isSending } = useMessagesUnderWay(state.session?.id ?? sessionId, state.messages);
  const displayMessages = useMemo(() => messages.filter(isDisplayed), [messages]);
  const isBusy = state.isRunning || isSending;
  const isEmpty = displayMessages.length === 0;

  const { service } = usePlatform();
  const messageScreenshots = useAtomValue(messageScreenshotUrlsAtom);
  const loadScreenshots = useSetAtom(loadMessageScreenshotsAction);
  const loadStepScreenshots = useCallback(
    (steps: ChatMessage[]) => loadScreenshots({ messages: steps, projectId }),
    [loadScreenshots, projectId],
  );
  const [actionGroups, toggleActionGroup] = useToggledKeys();
  const [userMessages, toggleUserMessage] = useToggledKeys();
  const [gallery, setGallery] = useState<GalleryRequest | null>(null);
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
          allMessages={messages}
          displayMessages={displayMessages}
          liveAction={state.liveAction}
          isBusy={isBusy}
          messageScreenshots={messageScreenshots}
          onScreenshotsNeeded={loadStepScreenshots}
          onScreenshotClick={setGallery}
          expandedActionGroups={actionGroups}
          onToggleActionGroup={toggleActionGroup}
          expandedUserMessages={userMessages}
          onToggleUserMessage={toggleUserMessage}
          onResubmit={
            getAgentOrchestrator() && ((messageId, text) => void controller.resubmitFrom(messageId, text))
          }
          renderResponseContent={renderResponseContent}
          onOpenLink={service.app.openExternal}
          emptyState={!isBusy && <Welcome projectId={projectId} sessionId={sessionId} />}
        />
      </div>
      <div ref={composer} className={classNames('page-col', styles.bottom)}>
        {isBusy && <AgentWorkingIndicator />}
        <ChatComposer controller={controller} state={state} isBusy={isBusy} />
      </div>
      {gallery && (
        <TranscriptGallery
          allMessages={messages}
          messageScreenshots={messageScreenshots}
          onScreenshotsNeeded={loadStepScreenshots}
          request={gallery}
          onClose={() => setGallery(null)}
        />
      )}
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
    <p className={styles.welcome}>{isFirstChat ? 'Hey! What are we testing ?' : 'What are we testing ?'}</p>
  );
}
