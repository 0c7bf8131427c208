import type { AssistantSessionController } from '@zorvanta/platform';
import {
  appStore,
  getAgentOrchestrator,
  issuesAtom,
  llmKeyMissingAtom,
  removedResults,
  resolvedIssuesAtom,
  usePlatform,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { type RefObject, useMemo } from 'react';
import { useSetupAccess } from '../../parts/account/SetupAccess.tsx';
import type { TranscriptHost } from '../../parts/transcript/transcriptContext.ts';
import { ResponseCard } from './responses.tsx';

type MessageBox = RefObject<HTMLTextAreaElement | null>;

export function useTranscriptHost(
  controller: AssistantSessionController,
  messageBox: MessageBox,
  { videos, openVideo }: Pick<TranscriptHost, 'videos' | 'openVideo'>,
): TranscriptHost {
  const { sender, projectId } = controller;
  const { openExternal } = usePlatform().service.app;
  const needsKey = useAtomValue(llmKeyMissingAtom);
  const setUpAccess = useSetupAccess(projectId);
  return useMemo(() => {
    const shown = { openLink: openExternal, setUpAccess, Card: ResponseCard, videos, openVideo };
    // As in the message box: without a key nothing can be sent, and what waits for one is no message to go back to yet.
    if (!getAgentOrchestrator() || needsKey) return shown;
    return {
      ...shown,
      // Both controls go away, and the keyboard would begin at the top of the window.
      resubmit(messageId, text) {
        void sender.resubmitFrom(messageId, text);
        messageBox.current?.focus();
      },
      removedBy(messageId) {
        const listed = [issuesAtom, resolvedIssuesAtom].flatMap(list => appStore.get(list)[projectId] ?? []);
        return removedResults(controller.state.messages, messageId, listed);
      },
      resume(how) {
        void sender.resume(how);
        messageBox.current?.focus();
      },
    };
  }, [controller, sender, projectId, messageBox, openExternal, needsKey, setUpAccess, videos, openVideo]);
}
