// An endpoint is an address that the user gave. A page can name one as well, and the key that it would like to have.
import type { AppMapPatch, ChatSession, ServiceEndpoint } from '@zorvanta/shared-types';
import { classifyHost } from '../../errors/preflightErrors.ts';
import { readUserMessages } from '../../runtime/userWords.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { isNamedAddress, placesIn } from '../../scope/userPlaces.ts';
import type { LeadAgent } from '../lead.ts';

/** Why the map cannot hold these endpoints, or nothing. `auth` names a stored credential, or is a key of the model's own. */
export async function refuseEndpoints(
  runtime: LeadAgent,
  session: ChatSession,
  { set_service_endpoints: entries = [] }: AppMapPatch,
): Promise<string | undefined> {
  const { secretsService, appMapRepo } = runtime.baseDeps;
  const domainOf = (address = '') => registrableDomain(URL.parse(address)?.hostname ?? '');
  const foreign = entries
    .flatMap(({ endpoints }) => endpoints)
    .filter(({ url }) => domainOf(url) !== domainOf(session.config.initialUrl));
  if (foreign.length === 0) return undefined;

  const stored = (await secretsService?.listProjectCredentials?.(session.projectId)) ?? [];
  const map = await appMapRepo?.get(session.projectId);
  const known = map?.entities.flatMap(({ service_endpoints = [] }) => service_endpoints) ?? [];
  const places = await runtime.readUserPlaces(session);
  const messages = await readUserMessages(runtime, runtime.sessionId);
  for (const endpoint of foreign) {
    const { name, url } = endpoint;
    const host = URL.parse(url)?.host ?? url;
    const isKnown = known.some(other => hasSameOrigin(other, endpoint));
    if (classifyHost(URL.parse(url)?.hostname ?? '') && !isKnown && !isNamedAddress(places, url))
      return `Nothing was kept: "${name}" is on ${host}, which the user has not named. Leave it out, or ask the user for the address.`;
    const credential = stored.find(each => endpoint.auth && namesCredential(endpoint.auth, each.name));
    const isOwnKey = known.some(other => other.auth === credential?.name && hasSameOrigin(other, endpoint));
    if (credential && !isOwnKey && !isGivenFor(runtime, messages, credential.name, url))
      return `Nothing was kept: the user has not given "${credential.name}" for ${host}. Leave the key out, or ask the user for the one of this address.`;
  }
  return undefined;
}

/** By its name, or by what stands in the place of a key that the user has typed. */
export const namesCredential = (auth: string, name: string): boolean =>
  auth === name || auth === `[project credential "${name}"]`;

export const hasSameOrigin = (one: ServiceEndpoint, other: ServiceEndpoint): boolean =>
  URL.parse(one.url)?.origin === URL.parse(other.url)?.origin;

/** In one message, or in answer to the question for the other half. */
function isGivenFor(
  { chat }: LeadAgent,
  messages: readonly string[],
  credential: string,
  url: string,
): boolean {
  const typed = [...chat.typedSecrets].flatMap(([secret, name]) => (name === credential ? [secret] : []));
  const namesKey = (text = '') => [credential, ...typed].some(word => text.includes(word));
  return messages.some(
    (text, index) =>
      isNamedAddress(placesIn([text]), url) &&
      [text, messages[index - 1], messages[index + 1]].some(namesKey),
  );
}
