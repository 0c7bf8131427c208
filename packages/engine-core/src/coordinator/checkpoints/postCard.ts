import { type ChatMessage, newId } from '@zorvanta/shared-types';
import type { CheckpointMessageArgs } from '../../contracts/checkpoints.ts';
import { addMessage } from '../../runtime/postMessage.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';

/** Always as a new message: on the earlier ones stands what the user has decided. After a stop nobody wants to see it. */
export async function postCard(
  runtime: CoordinatorRuntime,
  card: CheckpointMessageArgs,
): Promise<ChatMessage> {
  runtime.turn.signal.throwIfAborted();
  const message: ChatMessage = {
    id: newId('msg'),
    sessionId: runtime.sessionId,
    role: 'model',
    timestamp: Date.now(),
    text: card.title || `${card.type} checkpoint`,
    actionName: 'present_checkpoint',
    actionArgs: { ...card },
  };
  await addMessage(runtime, message);
  return message;
}
