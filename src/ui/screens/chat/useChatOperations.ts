// What the parts of a chat's page can do, beside the message box.
import { getAgentOrchestrator, llmKeyMissingAtom, usePlatform } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { type RefObject, useMemo } from 'react';
import type { CardChat } from '../../parts/transcript/cardChat.ts';
import type { TranscriptHost } from '../../parts/transcript/transcriptContext.ts';
import type { AssistantSessionController } from './assistantSessionController.ts';
import { ResponseCard } from './responses.tsx';

type MessageBox = RefObject<HTMLTextAreaElement | null>;

export function useTranscriptHost(
  { sender }: AssistantSessionController,
  messageBox: MessageBox,
  { videos, openVideo }: Pick<TranscriptHost, 'videos' | 'openVideo'>,
): TranscriptHost {
  const { openExternal } = usePlatform().service.app;
  const needsKey = useAtomValue(llmKeyMissingAtom);
  return useMemo(() => {
    const shown = { openLink: openExternal, Card: ResponseCard, videos, openVideo };
    // As in the message box: without a key nothing can be sent, and what waits for one is no message to go back to yet.
    if (!getAgentOrchestrator() || needsKey) return shown;
    return {
      ...shown,
      // Both controls go away, and the keyboard would begin at the top of the window.
      resubmit(messageId, text) {
        void sender.resubmitFrom(messageId, text);
        messageBox.current?.focus();
      },
      resume(how) {
        void sender.resume(how);
        messageBox.current?.focus();
      },
    };
  }, [sender, messageBox, openExternal, needsKey, videos, openVideo]);
}

export function useCardChatOf(
  controller: AssistantSessionController,
  sessionId: string,
  messageBox: MessageBox,
): CardChat {
  return useMemo(
    () => ({
      projectId: controller.projectId,
      sessionId,
      send: (text, attachments) => controller.sender.say(text, attachments),
      readMessages: () => controller.state.messages,
      readSession: () => controller.state.session,
      focusMessageBox: () => messageBox.current?.focus(),
    }),
    [controller, sessionId, messageBox],
  );
}
