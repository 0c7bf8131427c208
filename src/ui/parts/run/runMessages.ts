// What was said and done in a run, from all places that know of it.
import { scopeRunMessages, textOf } from '@zorvanta/engine-core';
import { sortChatMessages } from '@zorvanta/platform';
import type { ChatMessage, TestPlanV2Run } from '@zorvanta/shared-types';
import { type StepScreenshot, screenshotStepIndexes } from '../plan/stepPictures.ts';
import { picturesOf } from '../transcript/chatTurns.ts';

/**
 * One list, oldest first, in which each message stands once. Of several copies the last source's counts, so name the
 * newest last. Messages stay the same objects: only what is new is drawn.
 */
export function joinMessages(...sources: (readonly ChatMessage[])[]): ChatMessage[] {
  const known = new Map<string, ChatMessage>();
  for (const message of sources.flat()) {
    // Whoever keeps a copy in a browser may lack its picture.
    const screenshotUrl = message.screenshotUrl ?? known.get(message.id)?.screenshotUrl;
    const isWhole = screenshotUrl === message.screenshotUrl;
    known.set(message.id, isWhole ? message : { ...message, screenshotUrl, hasScreenshot: true });
  }
  return sortChatMessages([...known.values()]);
}

/** The run's own copy, which is there even where its chat was never stored. */
export const recordedMessages = ({
  id: runId,
  sessionId,
  messages = [],
}: Pick<TestPlanV2Run, 'id' | 'sessionId' | 'messages'>): ChatMessage[] =>
  messages.map(message => ({
    ...message,
    // Runs of other machines may know no chat. Pictures are kept by this name.
    sessionId: sessionId || runId,
    runId,
    ...(message.screenshotUrl && { hasScreenshot: true }),
  }));

/** A run without the rest of its chat. */
export const messagesOfRun = (run: TestPlanV2Run, ofChat: readonly ChatMessage[]): ChatMessage[] =>
  joinMessages(recordedMessages(run), scopeRunMessages(ofChat, run.id).messages);

/** The pictures of a run, with the step that each belongs to. */
export function stepScreenshotsOf(
  messages: readonly ChatMessage[],
): (StepScreenshot & { message: ChatMessage })[] {
  const steps = picturesOf({ messages });
  const stepIndexes = screenshotStepIndexes(messages, steps.length);
  return steps.map((message, place) => {
    const { actionName = '', actionArgs = {} } = message;
    const { planStepIndex } = actionArgs;
    const ownIndex = typeof planStepIndex === 'number' ? planStepIndex : undefined;
    return {
      message,
      messageId: message.id,
      actionName,
      intent: textOf(actionArgs.intent) || undefined,
      stepText: textOf(actionArgs.stepText) || undefined,
      stepIndex: stepIndexes[place] ?? ownIndex,
    };
  });
}
