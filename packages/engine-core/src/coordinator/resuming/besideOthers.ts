// An agent waits for the user while others work. The reply is for that one alone, so nobody else stops for it.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { readChat } from '../chat/readChat.ts';
import type { UserRequest } from '../chatState.ts';
import { addUserEntry } from '../conversation/openConversation.ts';
import { isStopReply } from '../hearing/stopReply.ts';
import { takeUpMessage } from '../hearing/takeUpMessage.ts';
import { askedBy, readReply } from '../hearing/waitReply.ts';
import type { LeadAgent } from '../lead.ts';
import type { ResumeOutcome } from './continueTask.ts';
import { resumeWait } from './resumeWait.ts';

export const isAwaitedBesideOthers = ({ chat, turn }: LeadAgent): boolean =>
  chat.wait !== undefined && turn.isPaused && !turn.isHalted && !turn.signal.aborted && turn.hasAgentsAtWork;

/** "unhandled": an ordinary message. */
type AnswerOutcome = ResumeOutcome | 'unhandled';

/** Part of the turn at work. False when the message is no answer, and needs a turn of its own. */
export async function answerBesideOthers(
  runtime: LeadAgent,
  session: ChatSession,
  message: ChatMessage,
  request: UserRequest,
): Promise<boolean> {
  const { turn, chat } = runtime;
  const { wait } = chat;
  if (!wait || !isAwaitedBesideOthers(runtime) || isStopReply(request.text, askedBy(wait))) return false;
  Object.assign(turn, { isPaused: false, answeredWait: wait });
  const outcome = await turn.childWork
    .track(takeAnswer(runtime, session, message, request, wait))
    .catch((error): AnswerOutcome => {
      // Of a turn that was stopped, the next one finds the message in the chat.
      if (turn.signal.aborted) return 'done';
      const details = { error: messageOf(error) };
      runtime.log('error', 'CoordinatorRuntime', 'An answer could not be taken up beside others', details);
      return 'unhandled';
    });
  if (outcome !== 'present') Object.assign(turn, { isPaused: true, answeredWait: undefined });
  return outcome !== 'unhandled';
}

async function takeAnswer(
  runtime: LeadAgent,
  given: ChatSession,
  { timestamp }: ChatMessage,
  request: UserRequest,
  wait: ResumableWaitPause,
): Promise<AnswerOutcome> {
  const { turn } = runtime;
  // From here on the turn is about this message.
  turn.messageAt = timestamp;
  const session = await readChat(runtime, given);
  const { text, attachments } = await takeUpMessage(runtime, session, request);
  turn.attachments = attachments;
  const meaning = await readReply({ runtime, session }, wait, text);
  if (meaning !== 'answer' && meaning !== 'wait') return 'unhandled';

  turn.lastWord = undefined;
  await addUserEntry(runtime, session, text);
  return resumeWait(runtime, session, wait, { meaning, reply: text });
}
