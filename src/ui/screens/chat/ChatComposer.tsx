/*
 * Ties the message box of one chat to its stored draft, its attachments and the sender. The draft
 * lives in the app store under the session id, not in component state, and each edit made here
 * goes through `changeDraft`, which passes a function over the current draft. On submit, the text
 * is either matched to suggestions from the transcript or left for the sender to send as a draft.
 * The agent's presence, the key and the busy state only decide which hints and actions the input
 * gets.
 */
import type { AssistantSessionState, MessageSender } from '@zorvanta/platform';
import {
  type ChatDraft,
  canStoreAttachments,
  changeChatDraftAction,
  chatDraftOfSessionAtom,
  clearDraftFlagAction,
  getAgentOrchestrator,
  llmKeyMissingAtom,
  loadProjectFilesAction,
  projectFilesAtom,
  unusedChatsShownAtom,
} from '@zorvanta/platform';
import type { ChatSession } from '@zorvanta/shared-types';
import { useAtomValue, useSetAtom } from 'jotai';
import { type RefObject, useEffect } from 'react';
import { Notice } from '../../kit/Notice.tsx';
import { SetupAccess } from '../../parts/account/SetupAccess.tsx';
import { attachFiles } from '../../parts/composer/attachFiles.ts';
import { ChatInput } from '../../parts/composer/ChatInput.tsx';
import { useCardChat } from '../../parts/transcript/cardChat.ts';
import { ChatPanel } from './panels/ChatPanel.tsx';
import { useQuestionsPlace } from './panels/openQuestions.ts';
import { suggestionsCalled } from './panels/suggestions.ts';

/**
 * The total against which `tokenCount` is shown: a count of 50,000 is passed on as 50,000 used of
 * 200,000.
 */
const CONTEXT_SIZE = 200_000;

export interface ChatComposerProps {
  sender: MessageSender;
  state: AssistantSessionState;
  session: ChatSession;
  /**
   * Comes from the live activity that `LoadedChat` works out, not from `state.isRunning`.
   */
  isBusy: boolean;
  /**
   * Owned by `LoadedChat`, which also hands it to the transcript host and the card context, so
   * that they can reach the same box. Null until the input is mounted.
   */
  messageBox: RefObject<HTMLTextAreaElement | null>;
}

/** Apart from the page, so that a keystroke draws the message box and nothing else. */
export function ChatComposer({ sender, state, session, isBusy, messageBox }: ChatComposerProps) {
  const { error, tokenCount } = state;
  const { id: sessionId, projectId } = session;
  const draft = useAtomValue(chatDraftOfSessionAtom)(sessionId);
  const changeStoredDraft = useSetAtom(changeChatDraftAction);
  const markAsUsed = useSetAtom(clearDraftFlagAction);
  // Takes a function instead of a finished draft, so that a change made after a wait builds on
  // what the user has typed meanwhile.
  const changeDraft = (change: (draft: ChatDraft) => ChatDraft) => {
    changeStoredDraft({ sessionId, change });
    // From the first letter on, the chat is one to come back to.
    markAsUsed({ projectId, sessionId });
  };
  const hasAgent = getAgentOrchestrator() !== undefined;
  // The hook stands left of `&&` on purpose: the other way round, a missing agent would skip it
  // and change the order of hooks. Without an agent a missing key does not count, so the two
  // blocked reasons further down exclude each other.
  const needsKey = useAtomValue(llmKeyMissingAtom) && hasAgent;
  const projectFiles = useAtomValue(projectFilesAtom)[projectId];
  const loadProjectFiles = useSetAtom(loadProjectFilesAction);
  useEffect(() => {
    // The known ones stay.
    loadProjectFiles(projectId).catch(() => {});
  }, [projectId, loadProjectFiles]);

  // Tells the input whether all files were taken. With three files of which one fails, the other
  // two are still attached and the result is false.
  const attach = async (files: File[]) => {
    const { attachments, failedNames } = await attachFiles(sessionId, files);
    // `now` is the draft after the files were stored; the `draft` of this render may be out of
    // date by then.
    changeDraft(now => ({ ...now, attachments: [...now.attachments, ...attachments] }));
    return failedNames.length === 0;
  };

  // Read only as a trigger: when the value changes, the effect puts the focus back into the box,
  // even if this chat was already on the screen. It also runs on mounting.
  const unusedChatsShown = useAtomValue(unusedChatsShownAtom);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever asks for a new chat wants to write.
  useEffect(() => messageBox.current?.focus(), [unusedChatsShown]);

  const isAsked = useQuestionsPlace().open !== undefined;
  const { readMessages } = useCardChat();
  // Three ways out: no suggestion matched or files attached, and the draft is sent as it is; one
  // suggestion, and its own `onClick` runs; several, and their labels go out as one message.
  // Suggestions labelled A and B become "A", a line break and "B".
  const submit = () => {
    // While a question is open, the text is an answer to it and is not compared with suggestions.
    // The messages are read at the moment of submitting.
    const [suggestion, ...more] = isAsked ? [] : suggestionsCalled(draft.text, readMessages());
    // Attachments force the ordinary way, because neither `onClick` nor the joined labels would
    // carry them.
    if (!suggestion || draft.attachments.length > 0) return void sender.sendDraft();
    // The suggestion ways do not go through `sendDraft`, so the text that called them has to be
    // emptied here.
    changeDraft(now => ({ ...now, text: '' }));
    // A message for each would stop the work on the one before.
    if (more.length > 0) void sender.say([suggestion, ...more].map(({ label }) => label).join('\n'));
    else void suggestion.onClick();
  };
  // Worked out on each render but handed to the input only while the agent is busy, since
  // otherwise there is nothing to stop.
  let consequence = 'New instructions stop the agents at work. Questions do not.';
  // A question about a file is more than the agent can answer beside its work.
  if (draft.attachments.length > 0 && !isAsked) consequence = 'This message stops the agents at work.';

  // Stays undefined when there are both an agent and a key, which leaves the usual placeholder in
  // place.
  let blockedReason: string | undefined;
  if (!hasAgent) blockedReason = 'Note down what you want to test…';
  else if (needsKey) blockedReason = 'Set up AI access in Settings to start testing…';
  return (
    <>
      {!hasAgent && (
        <Notice title="Agents work in the desktop application">
          They need its browser. What you write here is kept.
        </Notice>
      )}
      <ChatInput
        draftId={sessionId}
        value={draft.text}
        onChange={text => changeDraft(now => ({ ...now, text }))}
        onSubmit={submit}
        onStop={() => sender.stop()}
        placeholder="Describe what you'd like to test…"
        blockedReason={blockedReason}
        blockedAction={needsKey && <SetupAccess projectId={projectId} />}
        isStreaming={isBusy}
        consequence={isBusy ? consequence : undefined}
        panel={<ChatPanel />}
        errorMessage={error}
        textAreaRef={messageBox}
        projectFiles={projectFiles}
        contextUsage={{ used: tokenCount, total: CONTEXT_SIZE }}
        attachments={draft.attachments}
        onRemoveAttachment={id =>
          changeDraft(now => ({ ...now, attachments: now.attachments.filter(file => file.id !== id) }))
        }
        onAttachFiles={canStoreAttachments() ? attach : undefined}
      />
    </>
  );
}
