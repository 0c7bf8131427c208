// One action of an agent as the chat shows it, whether it runs now or was stored long ago.
import {
  type ActionProgress,
  appendWaitDurationToIntent,
  isBrowserAction,
  isMobileAction,
  stripWaitToolCoaching,
  textOf,
} from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';
import { actionLabel } from './actionLabel.ts';

export interface Step extends Pick<ActionProgress, 'status' | 'planStepIndex' | 'error'> {
  text: string;
  /** Holds the screenshot. An action that runs has none yet. */
  message?: ChatMessage;
}

type ActionMessage = ChatMessage & { actionName: string };

export function isStep(message: ChatMessage): message is ActionMessage {
  const { actionName, hasScreenshot } = message;
  return (
    hasScreenshot === true && !!actionName && (isBrowserAction(actionName) || isMobileAction(actionName))
  );
}

export function recordedStep(message: ActionMessage): Step {
  const { actionName, actionArgs = {} } = message;
  const { intent, stepText, status, error, planStepIndex } = actionArgs;
  const purpose = textOf(intent) || textOf(stepText) || actionLabel(actionName, actionArgs);
  return {
    text: appendWaitDurationToIntent(purpose, actionName, actionArgs),
    // A click that hits nothing leaves a picture, too.
    status: status === 'error' ? 'error' : 'completed',
    error: stripWaitToolCoaching(textOf(error)),
    planStepIndex: typeof planStepIndex === 'number' ? planStepIndex : undefined,
    message,
  };
}

export const runningStep = ({ intent, status, planStepIndex, error }: ActionProgress): Step => ({
  text: intent,
  status,
  planStepIndex,
  error: stripWaitToolCoaching(error),
});
