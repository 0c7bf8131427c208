import { TypedEmitter } from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';

/** What the page itself knows of chats, and messages that it writes into them. */
export const chatNotes = new TypedEmitter<{
  'message:added': { sessionId: string; message: ChatMessage };
  'turn:ended': { sessionId: string; endKind: string };
}>();
