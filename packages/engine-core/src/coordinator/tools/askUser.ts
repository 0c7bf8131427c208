/*
 * Posts the model's question to the chat and then ends the turn to wait for the user. In autopilot
 * the question is posted all the same, marked as approved, but the turn goes on and the model is
 * told to decide for itself. Without a question nothing is posted, and the model gets an error
 * that it can act on.
 */
import type { AskUserMessageArgs } from '../../contracts/checkpoints.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { answer, endTurnWith, textArgument } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';

/** The question stands in the chat as its last message: by that the next turn knows that it gets the reply. */
export async function handleAskUser(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const question = textArgument(args.question);
  const context = textArgument(args.context);
  if (!question) return answer({ status: 'error', error: 'Nobody was asked: `question` is missing.' });
  const isAutopilot = session.config.autoApprove === true;
  // Optional fields are left out rather than set to undefined or false. Only a literal true counts
  // for `expectsFile`.
  const actionArgs: AskUserMessageArgs = {
    question,
    ...(context && { context }),
    ...(args.expectsFile === true && { expectsFile: true }),
    ...(isAutopilot && { autoApproved: true }),
  };
  await postModelMessage(runtime, { text: question, actionName: 'ask_user', actionArgs: { ...actionArgs } });
  return isAutopilot
    ? answer({
        status: 'auto_skipped',
        message: 'Running in autopilot mode — no user available. Use your best judgment and continue.',
      })
    : endTurnWith({ status: 'awaiting_response' });
}
