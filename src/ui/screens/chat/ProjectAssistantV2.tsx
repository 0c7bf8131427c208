import { AssistantSessionController } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { LoadedChat } from './LoadedChat.tsx';
import { loadCards } from './responses.tsx';

export interface ProjectAssistantV2Props {
  projectId: string;
  sessionId: string;
}

/** One chat with the lead agent. Another chat is another instance. */
export function ProjectAssistantV2({ projectId, sessionId }: ProjectAssistantV2Props) {
  const [controller] = useState(() => new AssistantSessionController(projectId, sessionId, loadCards));
  const [attempt, setAttempt] = useState(1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads the chat anew.
  useEffect(() => controller.open(), [controller, attempt]);
  const state = useAtomValue(controller.stateAtom);

  if (state.loading === 'failed') {
    return (
      <EmptyState
        title="This chat could not be loaded"
        action={<Button onClick={() => setAttempt(attempt + 1)}>Try again</Button>}
      />
    );
  }
  // A welcome that gives way to a long chat in the next moment would only flicker.
  if (state.loading === 'under way' || !state.session) return null;
  return <LoadedChat controller={controller} state={state} session={state.session} />;
}
