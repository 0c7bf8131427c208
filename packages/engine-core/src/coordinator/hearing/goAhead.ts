// What a go-ahead sets off: a scope waits for its approval, or the test of one for a "continue".
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { ApprovedPlan } from '../../contracts/coordinator.ts';
import { latestScope } from '../chat/pendingScope.ts';
import { isOwnWord } from '../chat/said.ts';
import { isOfApprovedScope } from '../chat/unfinishedWork.ts';
import type { ChatState } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import { sameHttpOrigin } from '../project/webAddresses.ts';
import { ask, askedBefore } from './askedFor.ts';
import { asksToGoOn } from './goOn.ts';
import { approvesScope } from './scopeReply.ts';
import { isStopReply } from './stopReply.ts';
import type { Incoming, Wish } from './wish.ts';

/** `approval` is what the user wrote, or English for it. */
export function scopeThatWaits({ chat }: LeadAgent, approval: string): Wish | undefined {
  if (hasPendingScope(chat)) return { kind: 'approved_scope', approval };
  return chat.unfinished?.approved && { kind: 'rest_of_scope' };
}

const hasPendingScope = ({ pendingScope }: ChatState): boolean =>
  (pendingScope?.initial_plans.length ?? 0) > 0;

export async function goAhead(message: Incoming): Promise<Wish | undefined> {
  // The scope names one place, and the user has meant another since.
  const wish = message.turn.wasPlaceOpen ? undefined : whatGoesAhead(message);
  if (wish) await ask(message, askedBefore(message.runtime));
  return wish;
}

function whatGoesAhead({ runtime, turn, session, text, isRepeated }: Incoming): Wish | undefined {
  const isYes = approvesScope(text);
  if (!hasPendingScope(runtime.chat)) {
    const goesOn = asksToGoOn(text) || (isRepeated && hasScopeBrokenOff(runtime, session));
    return goesOn ? scopeThatWaits(runtime, 'approved') : undefined;
  }
  if (!isYes && !asksToGoOn(text)) return undefined;
  // The card's own button says "approved"; a mere "yes" may be for what was asked since.
  const isForScope = /^\W*approve/i.test(text) || !hasOtherQuestion(turn.messages);
  return isForScope ? scopeThatWaits(runtime, isYes ? text : 'approved') : undefined;
}

/** Since the scope was shown, the user has turned to something else, and the agent wants a reply to that. */
function hasOtherQuestion(messages: readonly ChatMessage[]): boolean {
  const later = messages.slice(latestScope(messages).index + 1);
  const isOther = ({ role, text = '' }: ChatMessage) =>
    role === 'user' && !isStopReply(text) && !asksToGoOn(text) && !approvesScope(text);
  return later.some(isOther) && /[?？]|\breply "/i.test(later.findLast(isOwnWord)?.text ?? '');
}

/** It was an agent of the scope that ended last, and the app is still where the scope was found. */
function hasScopeBrokenOff(runtime: LeadAgent, { config }: ChatSession): boolean {
  const { chat, turn } = runtime;
  const last = [...turn.childStates.keys()].at(-1);
  const isHere = ({ plan }: ApprovedPlan) => sameHttpOrigin(plan.url, config.initialUrl);
  return last !== undefined && isOfApprovedScope(runtime, last) && chat.unfinished!.approved!.some(isHere);
}
