// What the tools of all agents share: how they read what the model wrote, and how they answer it.
import type { ToolCall, ToolCallResult, ToolResponse } from '../contracts/loop.ts';
import { recoverPageGuardError } from '../errors/blockErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import type { RuntimeLog } from './runtimeLog.ts';

/** An argument that the model may have left out, written as something else or filled with control characters. */
export const textArgument = (value: unknown): string =>
  typeof value === 'string' ? value.replace(/[^\P{Cc}\s]/gu, '').trim() : '';

/** What the model reads of a call that was no action on the app. The turn goes on. */
export const answer = (response: ToolResponse): ToolCallResult => ({ response, isMetaTool: true });

export const endTurnWith = (response: ToolResponse): ToolCallResult => ({ ...answer(response), done: true });

/** Stands around all handlers. Throws only what must end the turn: a stop, or a page that lets no test in. */
export async function answerFailures(
  runtime: RuntimeLog & { readonly isRunning: boolean },
  { name }: ToolCall,
  handle: () => Promise<ToolCallResult>,
): Promise<ToolCallResult> {
  try {
    return await handle();
  } catch (error) {
    if (!runtime.isRunning || recoverPageGuardError(error)) throw error;
    const message = messageOf(error);
    runtime.log('error', runtime.runtimeName, 'tool_handler_failed', { toolName: name, error: message });
    return answer({
      status: 'error',
      error: `${name} failed: ${message}`,
      instruction:
        'The failure is in the test tooling, not in the app under test, so do not report it as an issue. Try the call once more; if it fails again, go on without it.',
    });
  }
}
