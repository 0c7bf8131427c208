// What the model's own calls for an Explorer are held against. Approved plans, replies and re-tests need none of it.
import type { AreaIntent, TurnIntent } from '@zorvanta/shared-types';
import { hasNonRootHttpPath } from '../project/webAddresses.ts';

/** Equal for two calls that would do the same work. Within one turn the second is a slip; later it is meant. */
export function spawnKey(prompt: string, intent: AreaIntent): string {
  const { provenance: _, scope, requiredCapabilities, ...settings } = intent;
  return JSON.stringify([
    prompt.trim().replace(/\s+/g, ' '),
    scope?.toSorted(),
    requiredCapabilities.toSorted(),
    Object.entries(settings).toSorted(([one], [other]) => (one < other ? -1 : 1)),
  ]);
}

/** Before a broad request can be planned somebody has to look around. Whoever names what to test gets it tested. */
export function decidePreScopeDiscoveryForce(state: {
  requestScope: TurnIntent['scope'];
  isDiscovery: boolean;
  scopeCheckpointPresented: boolean;
  initialUrl: string | undefined;
  appMapIsPopulated: boolean;
}): boolean {
  return (
    state.requestScope === 'broad' &&
    !state.isDiscovery &&
    !state.scopeCheckpointPresented &&
    !state.appMapIsPopulated &&
    !hasNonRootHttpPath(state.initialUrl)
  );
}
