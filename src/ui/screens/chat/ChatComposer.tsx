import {
  appStore,
  type ChatDraft,
  canStoreAttachments,
  changeChatDraftAction,
  chatDraftOfSessionAtom,
  clearDraftFlagAction,
  getAgentOrchestrator,
  showToast,
  storeChatAttachments,
  unusedChatsShownAtom,
} from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { type RefObject, useEffect } from 'react';
import { Notice } from '../../kit/Notice.tsx';
import { ChatInput } from '../../parts/composer/ChatInput.tsx';
import type { AssistantSessionController } from './assistantSessionController.ts';
import type { AssistantSessionState } from './assistantSessionState.ts';

const CONTEXT_SIZE = 200_000;

export interface ChatComposerProps {
  controller: AssistantSessionController;
  state: AssistantSessionState;
  isBusy: boolean;
  messageBox: RefObject<HTMLTextAreaElement | null>;
}

/** Apart from the page, so that a keystroke draws the message box and nothing else. */
export function ChatComposer({ controller, state, isBusy, messageBox }: ChatComposerProps) {
  const { session, error, tokenCount } = state;
  const sessionId = session?.id ?? '';
  const draft = useAtomValue(chatDraftOfSessionAtom)(sessionId);
  const changeStoredDraft = useSetAtom(changeChatDraftAction);
  const markAsUsed = useSetAtom(clearDraftFlagAction);
  const changeDraft = (change: (draft: ChatDraft) => ChatDraft) => {
    changeStoredDraft({ sessionId, change });
    // From the first letter on, the chat is one to come back to.
    if (session) markAsUsed({ projectId: session.projectId, sessionId });
  };
  const hasAgent = getAgentOrchestrator() !== undefined;

  const attachFiles = async (files: File[]) => {
    const { attachments, failedNames } = await storeChatAttachments(sessionId, files);
    changeDraft(now => ({ ...now, attachments: [...now.attachments, ...attachments] }));
    if (failedNames.length > 0) {
      showToast(appStore, `Could not attach ${failedNames.join(', ')}`, { kind: 'error' });
    }
    return failedNames.length === 0;
  };

  const unusedChatsShown = useAtomValue(unusedChatsShownAtom);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever asks for a new chat wants to write.
  useEffect(() => messageBox.current?.focus(), [unusedChatsShown]);

  if (!session) return null;
  return (
    <>
      {!hasAgent && (
        <Notice title="Nobody answers here yet">
          The agent that tests your application comes with a later version of Zorvanta. Your project is saved,
          and so is everything you write here.
        </Notice>
      )}
      <ChatInput
        value={draft.text}
        onChange={text => changeDraft(now => ({ ...now, text }))}
        onSubmit={() => void controller.sendDraft()}
        onStop={() => controller.stop()}
        placeholder="Describe what you'd like to test…"
        blockedReason={hasAgent ? undefined : 'Note down what you want to test…'}
        isStreaming={isBusy}
        errorMessage={error}
        textAreaRef={messageBox}
        contextUsage={{ used: tokenCount, total: CONTEXT_SIZE }}
        attachments={draft.attachments}
        onRemoveAttachment={id =>
          changeDraft(now => ({ ...now, attachments: now.attachments.filter(file => file.id !== id) }))
        }
        onAttachFiles={canStoreAttachments() ? attachFiles : undefined}
      />
    </>
  );
}
