/*
 * Lays out a loaded chat: transcript above, composer below, device preview at the side. The
 * controller's state supplies the stored and heard messages, `useLiveMessages` turns them into
 * what is shown and tells whether work is going on, and most of the page follows from these two
 * results. The providers have to enclose the transcript and the composer, since the composer and
 * the proposals read the card context, and the composer also asks whether a question is open.
 */
import type { AssistantSessionController, AssistantSessionState } from '@zorvanta/platform';
import { emptyChatAtom, shownAs } from '@zorvanta/platform';
import type { ChatSession } from '@zorvanta/shared-types';
import { useSetAtom } from 'jotai';
import { useEffect, useMemo, useRef } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { LiveDevicePreview } from '../../parts/devices/LiveDevicePreview.tsx';
import { useAgentVideos } from '../../parts/media/useAgentVideos.tsx';
import { AgentWorkingIndicator } from '../../parts/transcript/AgentWorkingIndicator.tsx';
import { ChatTranscript } from '../../parts/transcript/ChatTranscript.tsx';
import { useExportFromConsole } from '../../parts/transcript/chatExport.ts';
import { useMessageScreenshots } from '../../parts/transcript/useMessageScreenshots.ts';
import { AutopilotNotice } from './AutopilotNotice.tsx';
import { CardChatProvider } from './CardChatProvider.tsx';
import { ChatComposer } from './ChatComposer.tsx';
import { ChatWelcome } from './ChatWelcome.tsx';
import styles from './LoadedChat.module.css';
import { NotificationOffer } from './NotificationOffer.tsx';
import { WithoutPanel } from './panels/ChatPanel.tsx';
import { QuestionsPlaceProvider } from './panels/QuestionsPlace.tsx';
import { useLiveMessages } from './useLiveMessages.ts';
import { useMoveToPlace } from './useMoveToPlace.ts';
import { useTranscriptHost } from './useTranscriptHost.ts';

interface LoadedChatProps {
  controller: AssistantSessionController;
  /**
   * Passed in beside the controller, so the parent subscribes to the atom and this component is
   * drawn again with each change.
   */
  state: AssistantSessionState;
  session: ChatSession;
}

/** The conversation, and below it what the user can say. */
export function LoadedChat({ controller, state, session }: LoadedChatProps) {
  const { projectId, id: sessionId } = session;
  const { messages, activity } = useLiveMessages(sessionId, state.messages);
  const isBusy = activity.isRunning;
  // Counts only messages that are shown as something. A chat whose messages are all hidden is
  // still empty and gets the welcome.
  const isEmpty = useMemo(() => !messages.some(shownAs), [messages]);
  const noteEmptyChat = useSetAtom(emptyChatAtom);
  // Publishes the id of this chat while it is empty. The cleanup sets null, so a chat that was
  // left is not taken for the empty one on the screen.
  useEffect(() => {
    noteEmptyChat(isEmpty ? sessionId : null);
    return () => noteEmptyChat(null);
  }, [isEmpty, sessionId, noteEmptyChat]);

  // One ref for the composer, the transcript host and the card context: a click on a proposal can
  // focus the box without knowing the composer.
  const messageBox = useRef<HTMLTextAreaElement>(null);
  // `watching` is everything but the opened video. The host gets it for the transcript, while the
  // video itself is placed directly on the page.
  const { openedVideo, ...watching } = useAgentVideos(projectId, sessionId, messages);
  // One live video among the agents is enough.
  const isAgentLive = Object.values(watching.videos).includes('live');
  const host = useTranscriptHost(controller, messageBox, watching);
  // Gets the messages of the controller's state, not the list that `useLiveMessages` made for
  // display.
  useExportFromConsole({ sessionId, messages: state.messages, projectId });
  const composer = useRef<HTMLDivElement>(null);
  // `isEmpty` also switches the page's `empty` class, so this hook and the layout change in the
  // same render.
  useMoveToPlace(composer, isEmpty);

  return (
    <CardChatProvider controller={controller} sessionId={sessionId} messageBox={messageBox}>
      <QuestionsPlaceProvider messages={messages}>
        <div className={styles.sides}>
          <div className={classNames(styles.page, isEmpty && styles.empty)}>
            <h1 className="visually-hidden">{session.title}</h1>
            {openedVideo}
            <div className={styles.transcript}>
              <ChatTranscript
                messages={messages}
                activity={activity}
                host={host}
                {...useMessageScreenshots(projectId)}
                emptyState={!isBusy && <ChatWelcome projectId={projectId} sessionId={sessionId} />}
              />
            </div>
            <div ref={composer} className={classNames('page-col', styles.bottom)}>
              {isBusy && (
                <WithoutPanel>
                  <AgentWorkingIndicator />
                  <NotificationOffer />
                </WithoutPanel>
              )}
              <WithoutPanel>{session.config.autoApprove && <AutopilotNotice />}</WithoutPanel>
              <ChatComposer
                sender={controller.sender}
                state={state}
                session={session}
                isBusy={isBusy}
                messageBox={messageBox}
              />
            </div>
          </div>
          <LiveDevicePreview className={styles.device} projectId={projectId} isAgentLive={isAgentLive} />
        </div>
      </QuestionsPlaceProvider>
    </CardChatProvider>
  );
}
