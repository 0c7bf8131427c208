// What keeps a message from agents that work elsewhere.
import { type ChatMessage, newId } from '@zorvanta/shared-types';
import { llmAccessService } from '../llm/llmAccess.ts';
import { chatRepo } from '../records/index.ts';
import type { ChatDraft } from './chatDrafts.ts';
import { chatNotes } from './turnEndings.ts';

type Obstacle = Pick<ChatMessage, 'actionName' | 'text'>;

/** They would look at their own machine, and find nothing or another application there. */
const OWN_MACHINE =
  /(?<![\w.@-])(?:https?:\/\/)?(?:localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|\[::1\]|::1)(?::\d+)?(?=[/\s]|$)/i;

export async function obstacleTo(text: string): Promise<Obstacle | undefined> {
  if (OWN_MACHINE.test(text)) {
    return { actionName: 'localhost_blocked', text: 'Localhost testing requires the desktop app.' };
  }
  if (await llmAccessService.hasLostGrant()) {
    const words = 'Connection issue — please refresh the page and try again.';
    return { actionName: 'web_llm_connection_issue', text: words };
  }
  return undefined;
}

/** Puts a message into its chat, and below it why no agent answers. */
export async function answerUnsent(
  sessionId: string,
  { text, attachments, timestamp }: ChatDraft & { timestamp: number },
  obstacle: Obstacle,
): Promise<void> {
  const request: ChatMessage = { id: newId('msg'), sessionId, role: 'user', text, timestamp };
  if (attachments.length > 0) request.attachments = attachments;
  const answer: ChatMessage = {
    ...{ id: newId('msg'), sessionId, role: 'system', timestamp: timestamp + 1 },
    ...obstacle,
  };
  for (const message of [request, answer]) {
    await chatRepo.addMessage(message);
    chatNotes.emit('message:added', { sessionId, message });
  }
}
