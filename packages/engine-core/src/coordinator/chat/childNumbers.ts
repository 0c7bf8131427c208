import type { ChatMessage, ChildInfo } from '@zorvanta/shared-types';
import type { LeadAgent } from '../lead.ts';

/** Goes on from the highest in the chat: the recordings of its children bear these names. */
export async function nextChildId(runtime: LeadAgent): Promise<string> {
  const { chat } = runtime;
  chat.earlierChildren ??= countEarlierChildren(runtime).catch(() => {
    chat.earlierChildren = undefined;
    return 0;
  });
  const earlier = await chat.earlierChildren;
  chat.childCounter = Math.max(chat.childCounter, earlier) + 1;
  return `child-${chat.childCounter}`;
}

/** The newest messages mostly tell. Only where no child is among them, the whole chat is read. */
async function countEarlierChildren({ sessionId, turn, baseDeps }: LeadAgent): Promise<number> {
  return (
    highestNumber(turn.messages) ||
    highestNumber(await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false }))
  );
}

function highestNumber(messages: readonly ChatMessage[]): number {
  const numbers = messages.map(message => Number(childOf(message)?.id?.match(/^child-(\d+)$/)?.[1] ?? 0));
  return numbers.reduce((highest, number) => Math.max(highest, number), 0);
}

/** Who wrote the message, or whom it is about: that a child was sent out is told by the lead agent. */
export const childOf = ({ childAgent, actionArgs }: ChatMessage): Partial<ChildInfo> | undefined =>
  childAgent ?? (actionArgs?.childAgent as Partial<ChildInfo> | undefined);
