import {
  appStore,
  type ChatDraft,
  canStoreAttachments,
  changeChatDraftAction,
  chatDraftOfSessionAtom,
  EMPTY_DRAFT,
  llmKeyMissingAtom,
  openPlanChat,
  projectFilesAtom,
  stopPlanRun,
} from '@zorvanta/platform';
import { isExactLaunchCommand, type TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { SetupAccess } from '../../parts/account/SetupAccess.tsx';
import { attachFiles } from '../../parts/composer/attachFiles.ts';
import { ChatInput } from '../../parts/composer/ChatInput.tsx';

interface PlanComposerProps {
  plan: TestPlanRecord;
  /** With a run or with an answer. */
  isBusy: boolean;
  isRunning: boolean;
  isQueued: boolean;
  /** A proposed change waits for a decision. */
  isAsking: boolean;
  saveSteps: () => Promise<boolean>;
  onSend: (draft: ChatDraft) => void;
}

/** Where the user writes to the plan's agent. */
export function PlanComposer(props: PlanComposerProps) {
  const { plan, isBusy, isRunning, isQueued, isAsking, saveSteps, onSend } = props;
  const { id, projectId } = plan;
  // Each run begins a new chat, and what is half written has to stay.
  const draft = useAtomValue(chatDraftOfSessionAtom)(id);
  const change = (next: (draft: ChatDraft) => ChatDraft) =>
    appStore.set(changeChatDraftAction, { sessionId: id, change: next });
  const needsKey = useAtomValue(llmKeyMissingAtom);
  const files = useAtomValue(projectFilesAtom)[projectId];

  const attach = async (added: File[]) => {
    // Files belong to a chat and go with it, and a plan that never ran may have none yet.
    const { id: sessionId } = await openPlanChat(plan);
    const { attachments, failedNames } = await attachFiles(sessionId, added);
    change(now => ({ ...now, attachments: [...now.attachments, ...attachments] }));
    return failedNames.length === 0;
  };
  const send = async () => {
    const sent = appStore.get(chatDraftOfSessionAtom)(id);
    if (!sent.text.trim() || (isExactLaunchCommand(sent.text) && !(await saveSteps()))) return;
    // While the steps were being saved, a second Enter may have sent it, or the user has written on.
    if (appStore.get(chatDraftOfSessionAtom)(id) !== sent) return;
    change(() => EMPTY_DRAFT);
    onSend(sent);
  };

  let placeholder = 'Type "run" to start, or request changes to the plan…';
  if (isRunning) placeholder = 'Type to stop the run and send instructions…';
  else if (isAsking) placeholder = 'Type to provide alternative instructions…';
  let blockedReason: string | undefined;
  if (isQueued) blockedReason = 'This plan is queued in a batch run…';
  else if (needsKey) blockedReason = 'Set up AI access in Settings to start testing…';
  return (
    <ChatInput
      draftId={id}
      value={draft.text}
      onChange={text => change(now => ({ ...now, text }))}
      onSubmit={send}
      onStop={() => stopPlanRun(id)}
      autoFocus={false}
      placeholder={placeholder}
      blockedReason={blockedReason}
      blockedAction={!isQueued && needsKey && <SetupAccess projectId={projectId} />}
      isStreaming={isBusy}
      projectFiles={files}
      attachments={draft.attachments}
      onRemoveAttachment={removed =>
        change(now => ({ ...now, attachments: now.attachments.filter(file => file.id !== removed) }))
      }
      onAttachFiles={canStoreAttachments() ? attach : undefined}
    />
  );
}
