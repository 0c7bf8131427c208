// What an engine is told of a chat when it takes over its work.
import { pause } from '@zorvanta/engine-core';
import type { ChatMessage, ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { getWebClient } from '../bridge/webClient.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import type { SessionAccounts } from './accountLease.ts';
import type { EngineClient } from './engineClient.ts';

const MAX_MESSAGES = 200;

/** Of a chat's settings those that an engine follows. */
export type EngineConfig = Pick<
  SessionConfig,
  | 'model'
  | 'screenWidth'
  | 'screenHeight'
  | 'initialUrl'
  | 'autoApprove'
  | 'persistBrowserProfile'
  | 'parallelChildren'
  | 'resultFirstDiscovery'
>;

export function engineConfigOf({ config }: ChatSession): EngineConfig {
  const { model, screenWidth, screenHeight, initialUrl } = config;
  const { autoApprove, persistBrowserProfile, parallelChildren, resultFirstDiscovery } = config;
  return {
    ...{ model, screenWidth, screenHeight, initialUrl },
    ...{ autoApprove, persistBrowserProfile, parallelChildren, resultFirstDiscovery },
  };
}

const CREATION_PAUSE_MS = 1500;

/** Gives the id of a new session, in which nothing happens yet. */
export async function createEngineSession(
  client: EngineClient,
  session: ChatSession,
  accounts: SessionAccounts,
  kind: { engineSessionKind: 'agent' | 'runner' } & Record<string, unknown>,
): Promise<string> {
  const request = { ...(await buildSessionRequest(session, accounts)), ...kind };
  let response = await client.send('POST', '', request);
  if (response.status >= 500) {
    await pause(CREATION_PAUSE_MS);
    response = await client.send('POST', '', request);
  }
  if (!response.ok) throw new Error('Failed to create engine session');
  return (await response.json()).sessionId;
}

async function buildSessionRequest(session: ChatSession, { credentials, catalog }: SessionAccounts) {
  const { id: sessionId, projectId } = session;
  const { memory, issues } = getPlatform().data;
  const [memoryItems, confirmed, messages, userToken] = await Promise.all([
    memory.list({ projectId }).catch(() => []),
    issues.list({ projectId, status: 'confirmed' }).catch(() => []),
    chatRepo.listMessages(sessionId, { withOutlines: false, newest: MAX_MESSAGES }).catch(() => []),
    getWebClient()?.getToken?.(),
  ]);
  const { model, screenWidth, screenHeight, initialUrl, ...others } = engineConfigOf(session);
  return {
    projectId,
    userId: appStore.get(currentUserAtom)?.id,
    ...(userToken && { userToken }),
    ...{ model, screenWidth, screenHeight, initialUrl },
    routingContext: session.routingContext,
    ...others,
    memoryItems,
    issues: confirmed,
    credentials,
    credentialRoleCatalog: catalog,
    ...(messages.length > 0 && { messages: messages.map(message => reduced(message, sessionId)) }),
  };
}

function reduced(message: ChatMessage, sessionId: string): Partial<ChatMessage> {
  const { id, role, timestamp, text, actionName, actionArgs, url, hasScreenshot, runId } = message;
  return {
    ...{ id, sessionId, role, timestamp },
    ...(text && { text }),
    ...(actionName && { actionName }),
    ...(actionArgs && { actionArgs }),
    ...(url && { url }),
    ...(hasScreenshot && { hasScreenshot }),
    ...(runId && { runId }),
  };
}
