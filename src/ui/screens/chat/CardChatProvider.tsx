import type { AssistantSessionController } from '@zorvanta/platform';
import { appStore, chatActivityOf, chatRepo, isRetestRequest } from '@zorvanta/platform';
import type { AttachmentMeta } from '@zorvanta/shared-types';
import { type PropsWithChildren, type RefObject, useMemo, useState } from 'react';
import { Question } from '../../kit/Question.tsx';
import { type CardChat, CardChatContext } from '../../parts/transcript/cardChat.ts';

interface CardChatProviderProps {
  controller: AssistantSessionController;
  sessionId: string;
  messageBox: RefObject<HTMLTextAreaElement | null>;
}

/** What the cards of a chat can do with it. */
export function CardChatProvider(props: PropsWithChildren<CardChatProviderProps>) {
  const { controller, sessionId, messageBox, children } = props;
  /** Would stop the agents at work, and waits for the user's word. */
  const [retest, setRetest] = useState<[text: string, attachments?: AttachmentMeta[]]>();
  const chat = useMemo(
    (): CardChat => ({
      projectId: controller.projectId,
      sessionId,
      async send(...message) {
        // Cards of earlier turns offer it as well. Whatever else a card says answers the turn that it stands in.
        if (isRetestRequest(message[0]) && appStore.get(chatActivityOf(sessionId)).isRunning)
          setRetest(message);
        else await controller.sender.say(...message);
      },
      readMessages: () => controller.state.messages,
      readSession: () => controller.state.session,
      async changeConfig(changes) {
        const stored = await chatRepo.getSession(sessionId);
        if (!stored) throw new Error('This chat is no longer there.');
        const config = { ...stored.config, ...changes };
        await chatRepo.updateSessionFields(sessionId, { config });
        // An agent elsewhere only knows what comes with the next message.
        controller.setSession({ ...(controller.state.session ?? stored), config });
      },
      focusMessageBox: () => messageBox.current?.focus(),
    }),
    [controller, sessionId, messageBox],
  );
  return (
    <CardChatContext value={chat}>
      {children}
      {retest && (
        <Question
          title="Stop the agents at work?"
          text="The re-test begins at once, and takes the place of what they are doing in this chat."
          accept="Stop and re-test"
          isDangerous
          onAnswer={isAccepted => {
            setRetest(undefined);
            if (isAccepted) void controller.sender.say(...retest);
          }}
        />
      )}
    </CardChatContext>
  );
}
