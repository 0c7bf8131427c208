/*
 * Turns the error that ended a turn into one chat message that offers a retry. The wording is
 * settled before anything is logged, reported or posted, so when posting fails the same text can
 * still go out as a `session:error` event.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import { messageOf } from '../errors/errorText.ts';
import { friendlyLlmErrorText } from '../errors/llmErrorText.ts';
import { contextLimitSummaryMessage, isContextLimitErrorMessage } from '../errors/modelErrors.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import type { LeadAgent } from './lead.ts';

/** What the user reads of a turn that an error ended. Never fails. */
export async function tellFailure(runtime: LeadAgent, session: ChatSession, error: unknown): Promise<void> {
  const { sessionId, baseDeps } = runtime;
  const text = wordsFor(session, error);
  runtime.log('error', 'CoordinatorRuntime', 'The turn failed', { error: messageOf(error) });
  baseDeps.errorReporter?.captureException?.(error, { tags: { source: 'agent_runtime', sessionId } });
  try {
    await postModelMessage(runtime, { text, actionArgs: { tellsFailure: true } });
  } catch {
    // The chat shows it with the end of the turn.
    runtime.emit('session:error', { sessionId, error: text });
  }
}

function wordsFor({ config }: ChatSession, error: unknown): string {
  const message = messageOf(error);
  if (isContextLimitErrorMessage(message)) return contextLimitSummaryMessage({ failure: message });
  // Anything can be thrown, even null, and destructuring null would itself throw; `?? {}` leaves
  // the status code undefined instead.
  const { statusCode } = (error ?? {}) as { statusCode?: number };
  const reason =
    friendlyLlmErrorText(message, { modelId: config.model, statusCode }).trim() || 'Unknown error';
  // A reason that already ends a sentence gets no second mark: "Quota used up" gains a period,
  // "Try later!" stays as it is.
  return `An error occurred: ${reason}${/[.!?]$/.test(reason) ? '' : '.'} Reply "continue" to retry.`;
}
