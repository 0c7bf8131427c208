/*
 * Wraps the general chat transcript for use with runs. Two contexts carry the chat's ids and the
 * surrounding page down to the cards, while the host object tells the transcript how to open links
 * and videos and which card to draw. The values made here are memoized, so a new message does not
 * by itself hand every reader a new context or host.
 */
import { type ChatActivity, IDLE, usePlatform } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { memo, type ReactNode, useMemo } from 'react';
import { ChatTranscript } from '../transcript/ChatTranscript.tsx';
import { ChatPlaceContext } from '../transcript/cardChat.ts';
import { MessageCard } from '../transcript/MessageCard.tsx';
import type { CardProps, TranscriptHost } from '../transcript/transcriptContext.ts';
import { useMessageScreenshots } from '../transcript/useMessageScreenshots.ts';
import { RUN_CARDS } from './runCards.ts';
import { type RunPage, RunPageContext } from './runContext.ts';

interface RunTranscriptProps extends Pick<TranscriptHost, 'videos' | 'openVideo'> {
  projectId: string;
  sessionId: string;
  messages: readonly ChatMessage[];
  /** Absent for a run that is history. */
  activity?: ChatActivity;
  /** The same object for as long as nothing in it changes. */
  page: RunPage;
  emptyState?: ReactNode;
}

/**
 * Defined once outside the component: a card type made during rendering would be new each time,
 * and React would unmount the cards and lose their state.
 */
const RunCard = memo((props: CardProps) => <MessageCard cards={RUN_CARDS} {...props} />);

/** What an agent did and said in the runs of a plan, and between them. */
export function RunTranscript(props: RunTranscriptProps) {
  const { projectId, sessionId, messages, activity = IDLE, videos, openVideo } = props;
  const { openExternal } = usePlatform().service.app;
  // Stays the same object only while `videos` and `openVideo` do, so callers must keep those two
  // stable.
  const host = useMemo(
    () => ({ openLink: openExternal, Card: RunCard, videos, openVideo, isWatchedElsewhere: true }),
    [openExternal, videos, openVideo],
  );
  const place = useMemo(() => ({ projectId, sessionId }), [projectId, sessionId]);
  return (
    <ChatPlaceContext value={place}>
      <RunPageContext value={props.page}>
        <ChatTranscript
          messages={messages}
          activity={activity}
          host={host}
          {...useMessageScreenshots(projectId)}
          emptyState={props.emptyState}
        />
      </RunPageContext>
    </ChatPlaceContext>
  );
}
