// Brings the app's data into a state that its pages cannot reach, by an address that the user gave for that.
import type { AppMap, ChatSession, ServiceEndpoint } from '@zorvanta/shared-types';
import type { PageHttpResponse } from '../../contracts/browserService.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { applyAppMapPatch } from '../../memory/appMapPatch.ts';
import { changeAppMap } from '../../memory/changeAppMap.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { mapTexts, withoutSecret } from '../../sinks/hiding.ts';
import { callServiceEndpoint } from '../../tools/coordinatorToolDefs.ts';
import { readToolArgs } from '../../tools/readToolArgs.ts';
import type { LeadAgent } from '../lead.ts';
import { isForeign, refuseElsewhere, refuseEndpoints } from './endpointRules.ts';

/**
 * Limits what the model gets to read of a reply; the request itself is not affected.
 */
const MAX_BODY_CHARS = 500;

/**
 * Finds the endpoint in the app map, has it checked, sends the request and, on success, notes in
 * the map that the state can be reached. Every refusal comes back as an error answer before
 * anything is sent, so the model can correct its call.
 */
export async function handleCallServiceEndpoint(
  runtime: LeadAgent,
  call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const { args, refusal } = readToolArgs(callServiceEndpoint, call.args);
  if (!args) return refuse(refusal);
  const { appMapRepo, computerUseService } = runtime.baseDeps;
  if (!session.projectId || !appMapRepo || !computerUseService) {
    return refuse('Service endpoints cannot be called here.');
  }
  const map = await appMapRepo.get(session.projectId);
  const entity = map?.entities.find(({ id }) => id === args.entity_id);
  if (!entity) return refuse(`Entity "${args.entity_id}" not found in the app map.`);
  const { service_endpoints: endpoints = [] } = entity;
  const endpoint = endpoints.find(({ name }) => name === args.endpoint_name);
  if (!endpoint) {
    // The names are listed so that the model can choose an existing one on its next try.
    const available = endpoints.map(({ name }) => name).join(', ') || 'none';
    return refuse(
      `Endpoint "${args.endpoint_name}" not found on entity "${entity.name}". Available: ${available}`,
    );
  }
  // The second check is asked only when the first has no objection. Both have to stay ahead of
  // `send`, since a request that changes data cannot be taken back.
  const refused =
    refuseElsewhere(runtime, session, endpoint) ?? (await refuseEndpoints(runtime, session, [endpoint]));
  if (refused) return refuse(refused);
  const { method, url, sets_state } = endpoint;
  runtime.log('info', 'QAModel', 'Calling service endpoint', {
    entityId: entity.id,
    endpoint: endpoint.name,
    method,
    url,
    sets_state,
  });
  // Overrides win field by field, at the top level only: `{ a: 1, b: 2 }` with `{ b: 3 }` sends `{
  // a: 1, b: 3 }`, while a nested record is replaced as a whole.
  const response = await send(runtime, session, endpoint, { ...endpoint.body, ...args.body_overrides });
  if ('error' in response) return refuse(`Failed to call ${method} ${url}: ${response.error}`);
  const { status, body } = response;
  // Any other status, say 404, is still an answer: the model sees "failed" with code and body, and
  // the map stays as it was. Only a request without a response becomes an error.
  const isSuccess = status >= 200 && status < 300;
  if (isSuccess) {
    // The change is worked out on the map handed in here, not on the one read above, which may be
    // outdated by the time the endpoint has answered.
    await changeAppMap(appMapRepo, session.projectId, latest =>
      withReachedState(latest, entity.id, endpoint),
    );
  }
  return answer({
    status: isSuccess ? 'done' : 'failed',
    request: `${method} ${url}`,
    httpStatus: status,
    body: body.slice(0, MAX_BODY_CHARS),
  });
}

const refuse = (error: string): ToolCallResult => answer({ status: 'error', error });

/** Nothing when the entity has no such state. */
function withReachedState(
  map: AppMap,
  entityId: string,
  { name, sets_state }: ServiceEndpoint,
): AppMap | undefined {
  const entity = map.entities.find(({ id }) => id === entityId);
  // Covers an entity that is gone from the map by now as well as one without the state.
  if (!entity?.states.some(state => state.name === sets_state)) return undefined;
  const reached = { reachable: true, setup_hint: `Via service endpoint: ${name}` };
  // The other states are carried along unchanged, because the patch holds the entity with its full
  // list.
  const states = entity.states.map(state => (state.name === sets_state ? { ...state, ...reached } : state));
  return applyAppMapPatch(map, { add_entities: [{ ...entity, states }] });
}

/**
 * The browser sends the request, since a page may not ask other origins. It does so in a session of its own, for which
 * the endpoint's origin is the app: an agent's session writes nowhere else than to the app under test.
 */
async function send(
  runtime: LeadAgent,
  session: ChatSession,
  endpoint: ServiceEndpoint,
  body: Record<string, unknown>,
): Promise<Pick<PageHttpResponse, 'status' | 'body'> | { error: string }> {
  const { computerUseService, secretsService } = runtime.baseDeps;
  const { projectId } = session;
  const { model, screenWidth, screenHeight } = session.config;
  const { method, url, auth } = endpoint;
  const places = await runtime.readUserPlaces(session);
  const { host, origin } = new URL(url);
  // A foreign endpoint's own host is added to those that may receive a secret, for this call only;
  // the user's places themselves are not changed.
  const secretHosts = [...(places.secretHosts ?? []), ...(isForeign(session, endpoint) ? [host] : [])];
  // Comes before the key is looked up, so a host that is not named never gets as far as having a
  // secret fetched for it.
  if (auth && !isNamedAddress({ hosts: secretHosts }, url)) return { error: `"${auth}" is not for ${host}.` };
  // The suffix keeps this browser session apart from the one under the chat's own id, so the
  // cleanup below closes nothing that is still in use.
  const sessionId = `${session.id}:endpoints`;
  const key = auth && (await secretsService?.getProjectCredentialSecret?.(projectId, auth));
  // An endpoint may echo the header it was sent. Without this the key would reach the model in the
  // body or in an error text.
  const hideKey = <Value>(value: Value) => mapTexts(value, text => (key ? withoutSecret(text, key) : text));
  // A GET goes out without a body, even when the endpoint or the overrides supply one.
  const hasBody = method !== 'GET' && Object.keys(body).length > 0;
  try {
    const { metadata } = await computerUseService!.invoke(
      {
        sessionId,
        action: 'http_request',
        args: {
          url,
          method,
          ...(key && { headers: { Authorization: key } }),
          ...(hasBody && { body: JSON.stringify(body) }),
        },
        config: {
          model,
          screenWidth,
          screenHeight,
          headless: true,
          initialUrl: 'about:blank',
          appUnderTestOrigin: origin,
          userPlaces: { ...places, secretHosts },
          projectId,
          // Where secrets are not handed out, the browser's host knows the key.
          ...(auth && !key && { authorizationCredential: auth }),
        },
      },
      runtime.turn.signal,
    );
    // A response wins over an error, and if there is neither the caller still gets an error to
    // report. All of them pass through `hideKey`.
    return hideKey(metadata?.httpResponse ?? { error: metadata?.error ?? 'No answer came.' });
  } finally {
    // Runs on failure and abort too. Nobody waits for it, and a failed cleanup must not replace
    // the result, so its error is dropped.
    void computerUseService!.cleanupSession(sessionId).catch(() => {});
  }
}
