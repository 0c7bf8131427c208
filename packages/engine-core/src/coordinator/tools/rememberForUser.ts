import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';

/** What the user wants to be remembered. */
export async function handleRememberForUser(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session: { projectId } }: ToolCallContext,
): Promise<ToolCallResult> {
  const text = withoutTypedSecrets(runtime, textArgument(args.text));
  if (!projectId || !text) {
    return answer({ status: 'error', error: 'Could not save — no project context or text provided' });
  }
  await runtime.baseDeps.memoryRepo.upsertUnique(projectId, text, 'user');
  return answer({ status: 'saved', text });
}
