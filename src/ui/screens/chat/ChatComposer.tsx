import {
  appStore,
  canStoreAttachments,
  changeChatDraftAction,
  chatDraftOfSessionAtom,
  getAgentOrchestrator,
  showToast,
  storeChatAttachments,
} from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { useRef } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { ChatInput } from '../../parts/composer/ChatInput.tsx';
import { CUT_OFF, endKindLabel } from '../../parts/composer/endKinds.ts';
import type { AssistantSessionController } from './assistantSessionController.ts';
import type { AssistantSessionState } from './assistantSessionState.ts';

const CONTEXT_SIZE = 200_000;

export interface ChatComposerProps {
  controller: AssistantSessionController;
  state: AssistantSessionState;
  isBusy: boolean;
}

/** Apart from the page, so that a keystroke draws the message box and nothing else. */
export function ChatComposer({ controller, state, isBusy }: ChatComposerProps) {
  const { session, error, errorRecovery, endKind, tokenCount } = state;
  const sessionId = session?.id ?? '';
  const draft = useAtomValue(chatDraftOfSessionAtom)(sessionId);
  const changeDraft = useSetAtom(changeChatDraftAction);
  const endReason = !isBusy && !error && endKindLabel(endKind);
  const hasAgent = getAgentOrchestrator() !== undefined;
  const messageBox = useRef<HTMLTextAreaElement>(null);
  const runAgain = () => {
    void controller.runAgain();
    // The button goes away, and the keyboard would begin at the top of the window.
    messageBox.current?.focus();
  };

  const attachFiles = async (files: File[]) => {
    const { attachments, failedNames } = await storeChatAttachments(sessionId, files);
    changeDraft({
      sessionId,
      change: now => ({ ...now, attachments: [...now.attachments, ...attachments] }),
    });
    if (failedNames.length > 0) {
      showToast(appStore, `Could not attach ${failedNames.join(', ')}`, { kind: 'error' });
    }
  };

  if (!session) return null;
  return (
    <>
      {endReason && (
        <Notice
          tone="warning"
          actions={
            endKind === CUT_OFF && (
              <Button size="sm" onClick={runAgain}>
                Run again
              </Button>
            )
          }
        >
          {endReason}
        </Notice>
      )}
      {!hasAgent && (
        <Notice title="Nobody answers here yet">
          The agent that tests your application comes with a later version of Zorvanta. Your project is saved,
          and so is everything you write here.
        </Notice>
      )}
      <ChatInput
        value={draft.text}
        onChange={text => changeDraft({ sessionId, change: now => ({ ...now, text }) })}
        onSubmit={() => void controller.sendDraft()}
        onStop={() => controller.stop()}
        placeholder="Describe what you'd like to test…"
        blockedReason={hasAgent ? undefined : 'Note down what you want to test…'}
        isStreaming={isBusy}
        errorMessage={error}
        errorRecovery={errorRecovery}
        onErrorRecover={runAgain}
        textAreaRef={messageBox}
        contextUsage={{ used: tokenCount, total: CONTEXT_SIZE }}
        attachments={draft.attachments}
        onRemoveAttachment={id =>
          changeDraft({
            sessionId,
            change: now => ({ ...now, attachments: now.attachments.filter(file => file.id !== id) }),
          })
        }
        onAttachFiles={canStoreAttachments() ? attachFiles : undefined}
      />
    </>
  );
}
