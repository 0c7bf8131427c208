/*
 * Reports a blocked page twice over: as a log line and a tool call to the sink, then as a message
 * in the chat.
 */
import type { PageBlock } from '../errors/pageBlocks.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import type { BaseRuntime } from './baseRuntime.ts';

/** Tells the user, and the diagnostics, of a page that let no test in. */
export async function tellPageBlock(
  runtime: BaseRuntime,
  { attempted, obstacle, diagnostics: message, details: args }: PageBlock,
  text: string,
): Promise<void> {
  const { sink } = runtime.baseDeps;
  // Both events share one time, so they can be matched.
  const event = { ts: Date.now(), sessionId: runtime.sessionId };
  sink.emit({ kind: 'log', ...event, level: 'info', message });
  sink.emit({ kind: 'tool_call', ...event, tool: 'exploration_blocked', args });
  // Awaited last, so the diagnostics are out even if posting fails.
  await postModelMessage(runtime, {
    text,
    actionName: 'exploration_blocked',
    actionArgs: { attempted, obstacle, question: text },
  });
}
