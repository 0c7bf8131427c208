// What the parts of a chat's page can do, beside the message box.
import { getAgentOrchestrator, usePlatform } from '@zorvanta/platform';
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
  return useMemo(() => {
    const shown = { openLink: openExternal, Card: ResponseCard, videos, openVideo };
    if (!getAgentOrchestrator()) return shown;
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
  }, [sender, messageBox, openExternal, videos, openVideo]);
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
