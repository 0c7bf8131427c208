// Only the user has what an agent needs: a file, a value, a decision.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { isGivenUp } from '../hearing/waitReply.ts';
import type { LeadAgent } from '../lead.ts';
import { askUser, continueTask, type ResumeOutcome } from './continueTask.ts';
import { askToWait } from './genericWait.ts';

/** Whatever an agent waits for, the user's reply may bring it. */
export async function resumeWithReply(
  runtime: LeadAgent,
  session: ChatSession,
  wait: ResumableWaitPause,
  userText: string,
): Promise<ResumeOutcome> {
  const outcome = await continueTask(runtime, session, wait, {
    news: describeReply(runtime, wait, userText),
    advice: ADVICE,
  });
  const { wait: next } = runtime.chat;
  if (next && next !== wait && isGivenUp(next)) {
    await emitCoordinatorMessage(runtime, session, describeGivingUp(runtime, next));
    return 'done';
  }
  if (outcome) return outcome;
  return wait.kind === 'input_wait'
    ? askUser(runtime, session, askForInput(runtime, wait))
    : askToWait(runtime, session, wait.waitingFor);
}

const ADVICE =
  'Go on with what the user has said, and do the whole task. If the app was changed meanwhile, load its page anew first: an open one goes on with the old version. Files that the user attached are there for "upload_file". What the user wants left out you leave out, and say so in your report. What they call a defect, and nobody has filed, you look at once more and file. If something is still missing that only the user has, call ask_user for exactly that.';

/** A long text may be the very content that was asked for. */
const MOST_REPLY_CHARS = 20_000;

/** With everything that the user has written since the question: a stop or a restart may have come in between. */
function describeReply({ chat, turn }: LeadAgent, wait: ResumableWaitPause, userText: string): string {
  const { waitSince = 0 } = chat.unfinished ?? {};
  const earlier = turn.messages.filter(({ role, timestamp }) => role === 'user' && timestamp >= waitSince);
  const replies = [...earlier.map(({ text = '' }) => text), userText].filter(text => text.trim());
  const reply = replies.join('\n').slice(0, MOST_REPLY_CHARS) || '(no words)';
  return `The user was asked: "${wait.question}"\nThe user replied: "${reply}"`;
}

// ---- What the user reads

/** An agent asks for it in its own words first; this follows when it came back without a question. */
const askForInput = (runtime: LeadAgent, wait: ResumableWaitPause): string =>
  `I still need ${needsFile(wait) ? 'the file' : 'that input'} to continue the task. Please provide it (attach the file, or paste its contents/value) so I can continue: ${areaOf(runtime, wait)}`;

const describeGivingUp = (runtime: LeadAgent, wait: ResumableWaitPause): string =>
  `I couldn't proceed without the required ${needsFile(wait) ? 'file' : 'input'}, so I stopped without completing the task: ${areaOf(runtime, wait)}\n\nWhen you have it, send it and I'll pick up exactly where I paused.`;

const needsFile = (wait: ResumableWaitPause): boolean =>
  wait.kind === 'input_wait' && wait.needsSuppliedInput;

const areaOf = ({ turn }: LeadAgent, { childId, task }: ResumableWaitPause): string =>
  turn.childStates.get(childId)?.label ?? task;
