/*
 * Gives the model a description of the project's map. Having no project or no repository is an
 * error, but a project whose map is still missing gets an ordinary answer.
 */
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { describeAppMap } from '../../memory/appMap.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import type { LeadAgent } from '../lead.ts';

export const NO_MAP = 'There is no map: this chat has no project, or maps are not kept here.';

export async function handleReadAppMap(
  { baseDeps: { appMapRepo } }: LeadAgent,
  _call: ToolCall,
  { session: { projectId } }: ToolCallContext,
): Promise<ToolCallResult> {
  if (!projectId || !appMapRepo) return answer({ error: NO_MAP });
  // Turns a `null` from the repository into `undefined` before it is described.
  return answer({ map: describeAppMap((await appMapRepo.get(projectId)) ?? undefined) });
}
