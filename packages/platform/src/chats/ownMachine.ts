// Agents that work elsewhere do not reach the user's own machine. They would look at theirs, and find nothing or another
// application there.
import { type ChatMessage, newId } from '@zorvanta/shared-types';
import { chatRepo } from '../records/index.ts';
import type { ChatDraft } from './chatDrafts.ts';
import { chatNotes } from './turnEndings.ts';

const OWN_MACHINE =
  /(?<![\w.@-])(?:https?:\/\/)?(?:localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|\[::1\]|::1)(?::\d+)?(?=[/\s]|$)/i;

export const namesOwnMachine = (text: string): boolean => OWN_MACHINE.test(text);

/** Puts a message into its chat, and below it why no agent answers. */
export async function answerOutOfReach(
  sessionId: string,
  { text, attachments }: ChatDraft,
  timestamp: number,
): Promise<void> {
  const request: ChatMessage = { id: newId('msg'), sessionId, role: 'user', text, timestamp };
  if (attachments.length > 0) request.attachments = attachments;
  const answer: ChatMessage = {
    ...{ id: newId('msg'), sessionId, role: 'system', timestamp: timestamp + 1 },
    ...{ actionName: 'localhost_blocked', text: 'Localhost testing requires the desktop app.' },
  };
  for (const message of [request, answer]) {
    await chatRepo.addMessage(message);
    chatNotes.emit('message:added', { sessionId, message });
  }
}
