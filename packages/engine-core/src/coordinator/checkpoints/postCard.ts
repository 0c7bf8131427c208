import type { CheckpointMessageArgs } from '../../contracts/checkpoints.ts';
import { postModelMessage } from '../../runtime/postMessage.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';

/** Always as a new message: on the earlier ones stands what the user has decided. After a stop nobody wants to see it. */
export async function postCard(runtime: CoordinatorRuntime, card: CheckpointMessageArgs): Promise<void> {
  runtime.turn.signal.throwIfAborted();
  await postModelMessage(runtime, {
    text: card.title || `${card.type} checkpoint`,
    actionName: 'present_checkpoint',
    actionArgs: { ...card },
  });
}
