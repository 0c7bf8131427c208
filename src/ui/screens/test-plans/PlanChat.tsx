/*
 * Joins the transcript of a plan's chat with the field to write in, and shows a sent message
 * before the stored messages contain it. Stored activity and the state of the run are merged into
 * one busy flag, which both the transcript and the composer get. A message goes from the composer
 * through `send`, which puts a provisional copy at the end of the list and then passes the text
 * on. The copy leaves when a stored user message takes its place or when sending is over.
 */
import {
  type ChatActivity,
  type ChatDraft,
  chatActivityOf,
  sendPlanMessage,
  turnsUnderWayAtom,
} from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useMemo, useState } from 'react';
import { Notice } from '../../kit/Notice.tsx';
import { RunTranscript } from '../../parts/run/RunTranscript.tsx';
import type { RunPage } from '../../parts/run/runContext.ts';
import { AgentWorkingIndicator } from '../../parts/transcript/AgentWorkingIndicator.tsx';
import type { TranscriptHost } from '../../parts/transcript/transcriptContext.ts';
import { PlanComposer } from './PlanComposer.tsx';
import styles from './TestPlanPage.module.css';
import { unreadChatsAtom } from './usePlanMessages.ts';
import type { ShownRun } from './usePlanRun.ts';

interface PlanChatProps extends Pick<TranscriptHost, 'videos' | 'openVideo'> {
  plan: TestPlanRecord;
  /** Absent while they load. */
  messages: readonly ChatMessage[] | undefined;
  shown: ShownRun;
  /** Of an open editor. False when it cannot. */
  saveSteps: () => Promise<boolean>;
  page: RunPage;
}

/** The conversation with the agent that runs the plan. */
export function PlanChat(props: PlanChatProps) {
  const { plan, messages, shown, page, videos, openVideo } = props;
  const sessionId = plan.chatSessionId ?? '';
  const stored = useAtomValue(chatActivityOf(sessionId));
  // Whoever runs it elsewhere talks to another agent.
  const isRunning = shown.isRunning && !shown.isElsewhere;
  // Busy covers a run of this plan here as well as an answer in the chat. The composer gets
  // `isRunning` separately, because it words its hint differently during a run.
  const isBusy = isRunning || stored.isRunning;
  // A turn under way shows the working indicator but does not make the composer busy.
  const isInTurn = useAtomValue(turnsUnderWayAtom)[sessionId] !== undefined;
  // Memoized so that the transcript gets the same object until the stored activity or the busy
  // flag changes.
  const activity = useMemo<ChatActivity>(() => ({ ...stored, isRunning: isBusy }), [stored, isBusy]);
  const [withSent, send] = useSentMessage(plan, messages);
  // The entry is itself the function that tries the reading again. Its presence is what makes the
  // notice appear.
  const readAgain = useAtomValue(unreadChatsAtom)[sessionId];
  return (
    <section aria-label="Chat about this plan" className={styles.chat}>
      {readAgain && (
        <Notice tone="danger" onRetry={readAgain}>
          What was said here before could not be read.
        </Notice>
      )}
      <div className={styles.transcript}>
        {withSent && (
          <RunTranscript
            projectId={plan.projectId}
            sessionId={sessionId}
            messages={withSent}
            activity={activity}
            page={page}
            videos={videos}
            openVideo={openVideo}
            emptyState={
              <p className={styles.noChat}>Ask why a step failed, or tell what to change in the plan.</p>
            }
          />
        )}
      </div>
      <div className={styles.composer}>
        {(isBusy || isInTurn) && <AgentWorkingIndicator />}
        <PlanComposer
          plan={plan}
          isBusy={isBusy}
          isRunning={isRunning}
          isQueued={shown.isQueued}
          isAsking={isProposalOpen(messages)}
          saveSteps={props.saveSteps}
          onSend={send}
        />
      </div>
    </section>
  );
}

/** What is sent shows at once: the run that it stops may take a while to end. */
function useSentMessage(
  { id, chatSessionId: sessionId = '' }: TestPlanRecord,
  messages: readonly ChatMessage[] | undefined,
): [readonly ChatMessage[] | undefined, (draft: ChatDraft) => Promise<void>] {
  const [sent, setSent] = useState<ChatMessage>();
  // Any user message at least as new as the copy counts as its stored form. With a copy stamped
  // 1000, a user message at 1000 or 1200 replaces it, while one at 900 or an agent's message does
  // not.
  const isTaken =
    sent && messages?.some(({ role, timestamp }) => role === 'user' && timestamp >= sent.timestamp);
  // Clearing it while rendering makes React start over before it draws, so the message is not seen
  // twice. With `sent` undefined the condition is false, which ends the loop.
  if (isTaken) setSent(undefined);
  // While the stored messages are still loading the result stays undefined, and the sent copy
  // waits until they are there.
  const withSent = useMemo(() => (sent && messages ? [...messages, sent] : messages), [messages, sent]);
  const send = async ({ text, attachments }: ChatDraft) => {
    const message: ChatMessage = {
      ...{ id: 'sent', sessionId, role: 'user', timestamp: Date.now() },
      ...{ text, attachments },
    };
    // Must come before the await, or the message would appear only when sending is done.
    setSent(message);
    await sendPlanMessage(id, text.trim(), attachments);
    // What was not taken by now has gone back to the draft.
    setSent(newest => (newest === message ? undefined : newest));
  };
  return [withSent, send];
}

function isProposalOpen(messages: readonly ChatMessage[] = []): boolean {
  // Only the latest user message or proposal counts: once the user has written something after a
  // proposal, that proposal is no longer open.
  const latest = messages.findLast(
    ({ role, actionName }) => role === 'user' || actionName === 'propose_update',
  );
  return (
    latest?.actionName === 'propose_update' && !latest.actionArgs?.applied && !latest.actionArgs?.cancelled
  );
}
