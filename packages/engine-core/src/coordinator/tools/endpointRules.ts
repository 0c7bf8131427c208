// An endpoint is an address that the user gave. A page can name one as well, and the key that it would like to have; and so
// can whoever else writes in the project's map.
import type { ChatSession, ServiceEndpoint } from '@zorvanta/shared-types';
import { standInFor } from '../../accounts/typedAccounts.ts';
import { classifyHost } from '../../errors/preflightErrors.ts';
import { readTypedMessages } from '../../runtime/userWords.ts';
import { appAt, isCrossEnvironmentEscape, registrableDomain } from '../../scope/navigationBoundary.ts';
import { isNamedAddress, placesIn } from '../../scope/userPlaces.ts';
import { isForbidden } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { isInLeftApp, isNamedSite, placesAskedFor } from '../scoping/ownSite.ts';

/** On another site than the app. */
export function isForeign({ config }: ChatSession, { url }: ServiceEndpoint): boolean {
  const domainOf = (address = '') => registrableDomain(URL.parse(address)?.hostname ?? '');
  return domainOf(url) !== domainOf(config.initialUrl);
}

/** What tells an endpoint that the user has allowed from what somebody else has made of it since. */
export const leaveFor = ({ url, auth }: ServiceEndpoint): string =>
  `endpoint ${URL.parse(url)?.origin} ${auth ?? ''}`;

/** Those of the map that are there with the user's leave. */
async function ownEndpoints({ baseDeps }: LeadAgent, projectId: string): Promise<ServiceEndpoint[]> {
  const { appMapRepo, authorship } = baseDeps;
  const map = await appMapRepo?.get(projectId);
  const all = map?.entities.flatMap(({ service_endpoints = [] }) => service_endpoints) ?? [];
  if (!(await authorship?.isShared(projectId))) return all;
  const written = (await authorship?.writtenAmong(projectId, all.map(leaveFor))) ?? [];
  return all.filter(endpoint => written.includes(leaveFor(endpoint)));
}

/**
 * Why these endpoints can neither be kept nor called, or nothing. `auth` names a stored credential, or is a key of the
 * model's own.
 */
export async function refuseEndpoints(
  runtime: LeadAgent,
  session: ChatSession,
  endpoints: readonly ServiceEndpoint[],
): Promise<string | undefined> {
  const { secretsService } = runtime.baseDeps;
  const foreign = endpoints.filter(endpoint => isForeign(session, endpoint));
  if (foreign.length === 0) return undefined;

  const stored = (await secretsService?.listProjectCredentials?.(session.projectId)) ?? [];
  const known = await ownEndpoints(runtime, session.projectId);
  const places = await runtime.readUserPlaces(session);
  const messages = await readTypedMessages(runtime, runtime.sessionId);
  for (const endpoint of foreign) {
    const { name, url } = endpoint;
    const host = URL.parse(url)?.host ?? url;
    const isKnown = known.some(other => hasSameOrigin(other, endpoint));
    if (classifyHost(URL.parse(url)?.hostname ?? '') && !isKnown && !isNamedAddress(places, url))
      return `Nothing was done: "${name}" is on ${host}, which the user has not named. Leave it out, or ask the user for the address.`;
    const credential = stored.find(each => endpoint.auth && namesCredential(endpoint.auth, each.name));
    const isOwnKey = known.some(other => other.auth === credential?.name && hasSameOrigin(other, endpoint));
    if (credential && !isOwnKey && !isGivenFor(runtime, messages, credential.name, url))
      return `Nothing was done: the user has not given "${credential.name}" for ${host}. Leave the key out, or ask the user for the one of this address.`;
  }
  return undefined;
}

/** The map has it from tests of production, perhaps, and the user wants staging tested now: no real order may be refunded for that. */
export function refuseElsewhere(
  runtime: LeadAgent,
  session: ChatSession,
  { name, url }: ServiceEndpoint,
): string | undefined {
  const { initialUrl = '' } = session.config;
  const isElsewhere =
    appAt(url) === appAt(initialUrl)
      ? isCrossEnvironmentEscape(initialUrl, url)
      : isInLeftApp(runtime, session, url);
  const isWanted = !isElsewhere || isNamedSite(placesAskedFor(runtime), url);
  if (isWanted && !isForbidden(runtime, url)) return undefined;
  return `Nothing was done: "${name}" is on ${URL.parse(url)?.host}, and the tests run at ${initialUrl}. Do without it, or ask the user for the address of that place.`;
}

/** By its name, or by what stands in the place of a key that the user has typed, also behind "Bearer". */
export const namesCredential = (auth: string, name: string): boolean =>
  auth === name || auth.endsWith(standInFor(name));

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
