import type { ChatMessage, ChatSession, TraceEntry } from '@zorvanta/shared-types';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { messageOf } from '../errors/errorText.ts';
import { patchDanglingToolCalls } from '../trace/upkeep.ts';

export interface ConversationHost {
  readonly baseDeps: Pick<BaseDeps, 'chatRepo'>;
  conversationTrace: TraceEntry[];
  activeRunIdForMessages(): string | undefined;
  persistConversationTrace(session: ChatSession, trace: TraceEntry[]): Promise<void>;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/** Stamps the run on the message itself, so that its later event names the same run. */
export async function persistMessage(
  host: Pick<ConversationHost, 'baseDeps' | 'activeRunIdForMessages'>,
  message: ChatMessage,
  options?: { screenshotBase64?: string },
): Promise<void> {
  const runId = message.runId ?? host.activeRunIdForMessages();
  if (runId) message.runId = runId;
  await host.baseDeps.chatRepo.addMessage(message, options);
}

/** The conversation as the last turn left it. What a crash cut short is completed: models refuse open calls. */
export async function ensureConversationTraceLoaded(
  host: ConversationHost,
  session: ChatSession,
): Promise<TraceEntry[]> {
  if (host.conversationTrace.length > 0) return host.conversationTrace;
  const stored = await host.baseDeps.chatRepo.getSession(session.id);
  const found = stored?.conversationTrace ?? session.conversationTrace;
  const trace = Array.isArray(found) ? found : [];
  host.conversationTrace = trace;
  if (patchDanglingToolCalls(host, trace)) {
    try {
      await host.persistConversationTrace(session, trace);
    } catch (error) {
      host.log('warn', 'BaseRuntime', 'failed to persist patched trace on load', { error: messageOf(error) });
    }
  }
  return trace;
}
