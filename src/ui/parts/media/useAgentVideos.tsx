/*
 * Finds out which agents of a chat have a video and draws the player for the one that was opened.
 * The messages give each agent's id and first timestamp, and with these a search for recordings is
 * started. What can be watched is read separately, from the session's stream atom. The opened id
 * is state of the hook: openVideo sets it, and closing the player clears it.
 */
import { agentLabel, childAgentIdOf, childStreamsOf, findChildRecordings } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import type { TranscriptHost } from '../transcript/transcriptContext.ts';
import { AgentVideo } from './AgentVideo.tsx';

/** Who was recorded in a chat: by which id, and what to call them. */
interface Recorded {
  idOf: (message: ChatMessage) => string | undefined;
  labelOf: (message: ChatMessage) => string;
}

/**
 * Made once, outside the hook, so that idOf stays the same function and the memo below is not
 * worked out again at each rendering.
 */
const CHILDREN: Recorded = { idOf: childAgentIdOf, labelOf: agentLabel };

/** Which agents of a chat can be watched, and the one that is. The same `recorded` each time. */
export function useAgentVideos(
  projectId: string,
  sessionId: string,
  messages: readonly ChatMessage[],
  { idOf, labelOf }: Recorded = CHILDREN,
): Required<Pick<TranscriptHost, 'videos' | 'openVideo'>> & { openedVideo: ReactNode } {
  const streams = useAtomValue(childStreamsOf(sessionId));
  const [openedId, setOpenedId] = useState<string>();
  // Kept as a string because effects compare strings by value: a new messages array with the same
  // agents and times starts no new search.
  const starts = useMemo(() => {
    const first = new Map<string, number>();
    for (const message of messages) {
      const id = idOf(message);
      // The earliest message in the list wins; later ones of the same agent don't move its start.
      if (id !== undefined && !first.has(id)) first.set(id, message.timestamp);
    }
    return JSON.stringify([...first]);
  }, [messages, idOf]);
  useEffect(() => {
    void findChildRecordings(projectId, sessionId, new Map(JSON.parse(starts)));
  }, [projectId, sessionId, starts]);

  // Entries without a stream, or of kind 'none', are left out, so a key in videos means that there
  // is something to watch.
  const videos = useMemo(
    () =>
      Object.fromEntries(
        Object.entries(streams).flatMap(([id, stream]) =>
          stream && stream.kind !== 'none' ? [[id, stream.kind]] : [],
        ),
      ),
    [streams],
  );
  // The player needs a message for its label, so nothing is drawn when no message belongs to the
  // opened id.
  const first = openedId === undefined ? undefined : messages.find(message => idOf(message) === openedId);
  return {
    videos,
    openVideo: setOpenedId,
    openedVideo: first && openedId !== undefined && (
      <AgentVideo
        projectId={projectId}
        sessionId={sessionId}
        childId={openedId}
        label={labelOf(first)}
        onClose={() => setOpenedId(undefined)}
      />
    ),
  };
}
