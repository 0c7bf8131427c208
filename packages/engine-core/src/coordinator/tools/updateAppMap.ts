/*
 * Applies the model's changes to the app map of the project. Endpoints are checked first, then
 * their keys are stored, and only then is the map patched, so a refused call returns before the
 * map is touched.
 */
import type { AppMapPatch } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { updateAppMap } from '../../tools/coordinatorToolDefs.ts';
import { readToolArgs } from '../../tools/readToolArgs.ts';
import type { LeadAgent } from '../lead.ts';
import { patchAppMap } from '../project/appMap.ts';
import { keepEndpointKeys, storeEndpointKeys } from './endpointKeys.ts';
import { leaveFor, refuseEndpoints } from './endpointRules.ts';
import { NO_MAP } from './readAppMap.ts';

export async function handleUpdateAppMap(
  runtime: LeadAgent,
  call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  if (!session.projectId || !runtime.baseDeps.appMapRepo) return answer({ error: NO_MAP });
  const { args: given, refusal } = readToolArgs(updateAppMap, call.args);
  if (!given) return answer({ status: 'error', error: refusal });
  const endpointsOf = ({ set_service_endpoints: entries = [] }: AppMapPatch) =>
    entries.flatMap(({ endpoints }) => endpoints);
  const foreign = await refuseEndpoints(runtime, session, endpointsOf(given));
  if (foreign) return answer({ status: 'error', error: foreign });
  await storeEndpointKeys(runtime, session, call.args);
  // Read again, because `storeEndpointKeys` has had `call.args` in hand since `given` was read;
  // from here on only `patch` counts.
  const { args: patch = {} } = readToolArgs(updateAppMap, call.args);
  await runtime.baseDeps.authorship?.noteWritten(session.projectId, endpointsOf(patch).map(leaveFor));
  let unknownEntities: string[] = [];
  const delta = await patchAppMap(runtime, session, map => {
    // What this same patch adds counts as known. If the map has a, and the patch adds b and names
    // a, b and c, only c is unknown.
    const known = new Set([...map.entities, ...(patch.add_entities ?? [])].map(({ id }) => id));
    const named = [...(patch.update_entity_states ?? []), ...(patch.set_service_endpoints ?? [])];
    unknownEntities = named.map(({ entityId }) => entityId).filter(id => !known.has(id));
    return keepEndpointKeys(patch, map);
  });
  // Unknown ids do not fail the call: the status stays `updated`, and the error names them beside
  // the delta.
  return answer({
    status: 'updated',
    ...delta,
    ...(unknownEntities.length > 0 && {
      error: `Nothing was kept for ${unknownEntities.join(', ')}: no entity has this id. Add it first.`,
    }),
  });
}
