// What the Coordinator says in its own voice, outside of its model's answers.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { postModelMessage } from '../../ground/postMessage.ts';
import type { LeadAgent } from '../lead.ts';
import { addEntry, ensureCoordinatorTraceLoaded } from './openConversation.ts';

/** Posts a notice, or a card named by its action. The model sees the text in later turns, too. */
export async function emitCoordinatorMessage(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  card?: Required<Pick<ChatMessage, 'actionName' | 'actionArgs'>>,
): Promise<void> {
  await postModelMessage(runtime, { text, ...card });
  await ensureCoordinatorTraceLoaded(runtime, session);
  const { conversationTrace: trace } = runtime;
  addEntry(trace, { role: 'model', parts: [{ text }] });
  await runtime.persistConversationTrace(session, trace);
}
