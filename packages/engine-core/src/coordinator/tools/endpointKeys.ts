// The keys of service endpoints. Each is kept as a credential of the project, and the map holds its name only.
import type { AppMap, AppMapPatch, ChatSession, ServiceEndpoint } from '@zorvanta/shared-types';
import { standInFor } from '../../accounts/typedAccounts.ts';
import { spellingOut } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';
import { hasSameOrigin, namesCredential } from './endpointRules.ts';

/**
 * Puts the name of a key in the place of the key itself: in the patch, and so in the model's own call, which is kept
 * with the conversation.
 */
export async function storeEndpointKeys(
  { baseDeps: { secretsService }, chat }: LeadAgent,
  { projectId }: ChatSession,
  { set_service_endpoints: entries = [] }: AppMapPatch,
): Promise<void> {
  const withKey = entries.flatMap(({ entityId, endpoints }) =>
    endpoints.flatMap(endpoint => (endpoint.auth ? [{ entityId, endpoint, key: endpoint.auth }] : [])),
  );
  if (withKey.length === 0) return;
  const stored = (await secretsService?.listProjectCredentials?.(projectId)) ?? [];
  for (const { entityId, endpoint, key } of withKey) {
    // A key that the user typed into the chat was kept at once, and the model reads its name in its place.
    const named = stored.find(({ name }) => namesCredential(key, name));
    // With "Bearer" in front it is another one.
    const isItself = named && [named.name, standInFor(named.name)].includes(key);
    const whole = isItself ? undefined : spellingOut({ chat }, key);
    endpoint.auth = named && !whole ? named.name : `Endpoint ${entityId}: ${endpoint.name}`;
    if (named && !whole) continue;
    if (!secretsService?.upsertProjectCredential) throw new Error('Keys of endpoints cannot be kept here');
    await secretsService.upsertProjectCredential(projectId, endpoint.auth, whole ?? key);
    chat.typedSecrets.set((whole ?? key).split(' ').at(-1)!, endpoint.auth);
  }
}

/** A new list takes the place of the old one, and whoever writes it was never shown a key. */
export function keepEndpointKeys(patch: AppMapPatch, { entities }: AppMap): AppMapPatch {
  const withKey = (entityId: string, endpoint: ServiceEndpoint): ServiceEndpoint => {
    const known = entities.find(({ id }) => id === entityId)?.service_endpoints ?? [];
    const before = known.find(each => each.name === endpoint.name && hasSameOrigin(each, endpoint));
    const auth = endpoint.auth ?? before?.auth;
    return auth ? { ...endpoint, auth } : endpoint;
  };
  return {
    ...patch,
    set_service_endpoints: patch.set_service_endpoints?.map(({ entityId, endpoints }) => ({
      entityId,
      endpoints: endpoints.map(endpoint => withKey(entityId, endpoint)),
    })),
  };
}
