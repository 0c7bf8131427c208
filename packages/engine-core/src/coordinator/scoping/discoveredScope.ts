// The model makes a scope of what an agent has seen in the whole app.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { resultFirstDiscoveryEnabled } from '../../ground/featureFlags.ts';
import { runModelLoop } from '../conversation/modelLoop.ts';
import { addInstruction } from '../conversation/openConversation.ts';
import { unlessElsewhere } from '../conversation/prompt/sessionConfig.ts';
import type { LeadAgent } from '../lead.ts';

/**
 * Adds the discovery result to the conversation as an instruction and then lets the model loop
 * answer it. The order matters, as the loop has to find the areas there when it starts. Nothing is
 * returned: the scope comes out of the loop.
 */
export async function letModelScope(
  runtime: LeadAgent,
  session: ChatSession,
  { url, request }: { url: string; request?: string },
  found: ExplorerResult,
): Promise<void> {
  // Both are needed: the session's feature flag and a scope run that is not closed. Otherwise the
  // model is told only to present the scope.
  const runsAtOnce = resultFirstDiscoveryEnabled(session) && runtime.turn.scopeRun !== 'closed';
  await addInstruction(runtime, session, describeTask({ url, request, runsAtOnce }), [describeAreas(found)]);
  await runModelLoop(runtime, session, request ?? 'Present the scope of the app', 'afterDiscovery');
}

/**
 * Unlike WAITS, this tells the model that testing follows without the user's approval.
 */
const RUNS_AT_ONCE =
  'Present the SCOPE checkpoint now from the discovered areas. Its riskiest areas are then tested at once, and you are asked for the findings: do NOT re-run discovery, and do not wait for the user.';
const WAITS = 'Present the SCOPE checkpoint now from the discovered areas. Do NOT re-run discovery.';

/**
 * A result without areas is written as an empty JSON list, not as undefined.
 */
const describeAreas = ({ summary, discoveredAreas = [] }: ExplorerResult): string =>
  `Discovery summary: ${summary}\nDiscovered areas JSON:\n${JSON.stringify(discoveredAreas)}`;

interface ScopeTask {
  url: string;
  request?: string;
  runsAtOnce: boolean;
}

/**
 * Only undefined means that there is no request; an empty string would be quoted as one. The
 * request also decides the origins: without it every area is 'discovered', with it the named ones
 * are 'user_scope'.
 */
const describeTask = ({ url, request, runsAtOnce }: ScopeTask): string =>
  [
    `Discovery of ${url} is complete.`,
    request === undefined ? 'The user has not sent a chat message yet.' : `Original user request: ${request}`,
    runsAtOnce ? RUNS_AT_ONCE : WAITS,
    request === undefined
      ? "The user has not stated a scope, so mark every area origin='discovered'."
      : `Every area that the request names, even a small one, gets origin='user_scope'; everything else gets origin='discovered'. A request for the whole app names none. What the request leaves out is no area. ${unlessElsewhere(url)}`,
  ].join('\n');
