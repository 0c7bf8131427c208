// Which stored messages belong to a run, and which of them show what a step saw. Nothing here calls
// `resolveEvidenceMessage` and `resolveBaselineMessage`: the Runner keeps the pictures of its steps.
import type { ChatMessage } from '@zorvanta/shared-types';

export interface EvidenceMessageRef {
  /** Also names the stored screenshot. */
  id: string;
  hasScreenshot?: boolean;
  /** The plan step that the message's action belonged to, from 1. */
  planStepIndex?: number;
}

/** The newest picture from the step itself, else from the last step before it that has one. */
export function resolveEvidenceMessage<Message extends EvidenceMessageRef>(
  messages: readonly Message[],
  stepIndex: number,
): Message | undefined {
  let found: Message | undefined;
  let foundIndex = Number.NEGATIVE_INFINITY;
  for (const message of messages) {
    const { hasScreenshot, planStepIndex } = message;
    if (hasScreenshot !== true || typeof planStepIndex !== 'number') continue;
    if (planStepIndex > stepIndex || planStepIndex < foundIndex) continue;
    found = message;
    foundIndex = planStepIndex;
  }
  return found;
}

/** The first picture of all, which shows the app before the run changed anything. */
export const resolveBaselineMessage = <Message extends EvidenceMessageRef>(
  messages: readonly Message[],
): Message | undefined => messages.find(({ hasScreenshot }) => hasScreenshot === true);

/** Messages without a run only count when none is marked as the run's own. */
export function scopeRunMessages<Message extends Pick<ChatMessage, 'runId'>>(
  allMessages: readonly Message[],
  runId: string,
): { messages: Message[]; usedFallback: boolean } {
  const own = allMessages.filter(message => message.runId === runId);
  const unmarked = own.length === 0 ? allMessages.filter(message => !message.runId) : [];
  return unmarked.length > 0
    ? { messages: unmarked, usedFallback: true }
    : { messages: own, usedFallback: false };
}
