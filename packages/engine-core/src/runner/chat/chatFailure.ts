// What the user hears of a talk that an error ended.
import { recoverPageGuardError, recoverSlowSiteError } from '../../errors/blockErrors.ts';
import { messageOf, stoppedBy } from '../../errors/errorText.ts';
import { isContextLimitErrorMessage } from '../../errors/modelErrors.ts';
import { describePageBlock } from '../../errors/pageBlocks.ts';
import { recoverPreflightError } from '../../errors/preflightErrors.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { tellPageBlock } from '../../runtime/tellPageBlock.ts';
import { wordsFor } from '../end/runFailure.ts';
import type { PlanTurn } from '../planRun.ts';

/** Never fails. */
export async function settleFailedChat(chat: PlanTurn, thrown: unknown): Promise<void> {
  const { runtime } = chat;
  // Whatever fails after a stop fails because of it. Error texts are no sign: addresses have "cancelled" in them too.
  if (chat.signal.aborted) return;
  runtime.log('error', 'RunnerRuntime', 'The conversation failed', { error: messageOf(thrown) });
  // Emitting and posting can fail as well. Such an error ends in the log and does not reach the
  // caller.
  try {
    await tell(chat, thrown);
  } catch (error) {
    runtime.log('error', 'RunnerRuntime', 'The failure could not be told', { error: messageOf(error) });
  }
}

async function tell(chat: PlanTurn, thrown: unknown): Promise<void> {
  const { runtime, session, messageHost } = chat;
  // The first of the three that knows the error wins. If none does, `wordsFor` gets the error as
  // it was thrown.
  const familiar =
    recoverPageGuardError(thrown) ?? recoverPreflightError(thrown) ?? recoverSlowSiteError(thrown);
  const text = wordsFor(chat, familiar ?? thrown);
  const block = describePageBlock(familiar);
  // A page block takes a way of its own: the lines below, which mark the run as errored and emit
  // `session:error`, are skipped.
  if (block) return tellPageBlock(runtime, block, text);
  runtime.runState.markRunErrored();
  runtime.emit('session:error', { sessionId: session.id, error: text });
  // Familiar errors and a reached context limit are posted in their own words, others through
  // `stoppedBy`. The event above carries the bare text in both cases.
  const speaksForItself = familiar || isContextLimitErrorMessage(messageOf(thrown));
  await postModelMessage(messageHost, { text: speaksForItself ? text : stoppedBy(text) });
}
