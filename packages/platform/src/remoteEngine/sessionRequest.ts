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

/** Which settings of a chat an engine follows. A new one has to be here, or would reach none. */
const FOLLOWED: Readonly<Record<keyof SessionConfig, boolean>> = {
  ...{ model: true, screenWidth: true, screenHeight: true, initialUrl: true, autoApprove: true },
  ...{ persistBrowserProfile: true, parallelChildren: true, resultFirstDiscovery: true },
  // In these it has its own way.
  ...{ layoutPreset: false, searchEngineUrl: false, highlightMouse: false, headless: false },
  ...{ replacedUrl: false, acceptedCertificateOf: false },
  ...{ snapshotOnly: false, happyPathOnly: false, maxIterationsPerTurn: false, memoryWriteback: false },
  ...{ loopDetector: false, preserveAllPageSnapshots: false, drainEnabled: false, drainTimeoutMs: false },
  // They lie on the user's machine, out of its reach.
  ...{ platform: false, mobileConfig: false, extensionPath: false },
  // It learns them with the plan and the accounts, or tells them its own agents.
  ...{ testPlanId: false, isDiscoveryRun: false, isTestPlanReplay: false, credentialRoleCatalog: false },
  ...{ loginCredentialIdentities: false, hasProvisionedLoginIdentity: false, forceLoggedOut: false },
  ...{ spelledOutCredentials: false },
  ...{ testingEmailPolicy: false, userProvidedTestEmail: false, seedCookies: false, seedLocalStorage: false },
  ...{ appUnderTestOrigin: false, browserNavigationScope: false, allowExternalNavigation: false },
  ...{ allowAuthStateMutation: false, requiredCapabilities: false, availableCapabilities: false },
};

export type EngineConfig = Partial<SessionConfig>;

export function engineConfigOf({ config }: ChatSession): EngineConfig {
  const names = Object.keys(FOLLOWED) as (keyof SessionConfig)[];
  return Object.fromEntries(names.filter(name => FOLLOWED[name]).map(name => [name, config[name]]));
}

const CREATION_PAUSE_MS = 1500;

/** Gives the id of a new session, in which nothing happens yet. It knows what stood in the chat `before` that time. */
export async function createEngineSession(
  client: EngineClient,
  session: ChatSession,
  accounts: SessionAccounts,
  kind: { engineSessionKind: 'agent' | 'runner' } & Record<string, unknown>,
  before?: number,
): Promise<string> {
  const request = { ...(await buildSessionRequest(session, accounts, before)), ...kind };
  let response = await client.send('POST', '', request);
  if (response.status >= 500) {
    await pause(CREATION_PAUSE_MS);
    response = await client.send('POST', '', request);
  }
  if (!response.ok) throw new Error('Failed to create engine session');
  return (await response.json()).sessionId;
}

async function buildSessionRequest(
  session: ChatSession,
  { credentials, catalog }: SessionAccounts,
  before = Number.POSITIVE_INFINITY,
) {
  const { id: sessionId, projectId } = session;
  const { memory, issues } = getPlatform().data;
  const newest = before === Number.POSITIVE_INFINITY ? MAX_MESSAGES : undefined;
  const [memoryItems, confirmed, stored, userToken] = await Promise.all([
    memory.list({ projectId }).catch(() => []),
    issues.list({ projectId, status: 'confirmed' }).catch(() => []),
    chatRepo.listMessages(sessionId, { withOutlines: false, newest }).catch(() => []),
    getWebClient()?.getToken?.(),
  ]);
  const messages = stored.filter(({ timestamp }) => timestamp < before).slice(-MAX_MESSAGES);
  return {
    projectId,
    userId: appStore.get(currentUserAtom)?.id,
    ...(userToken && { userToken }),
    ...engineConfigOf(session),
    routingContext: session.routingContext,
    memoryItems,
    issues: confirmed,
    credentials,
    credentialRoleCatalog: catalog,
    ...(messages.length > 0 && { messages: messages.map(reduced) }),
  };
}

/** What an engine reads of a message. Pictures, files and outlines stay here. */
const READ: Readonly<Record<keyof ChatMessage, boolean>> = {
  ...{ id: true, sessionId: true, role: true, timestamp: true, text: true, url: true, runId: true },
  ...{ actionName: true, actionArgs: true, hasScreenshot: true, passwords: true },
  ...{ stepIndex: false, attachments: false, screenshotUrl: false, childAgent: false, traceId: false },
  ...{ a11ySnapshotText: false, a11ySnapshotKind: false },
};

const reduced = (message: ChatMessage): Partial<ChatMessage> =>
  Object.fromEntries(
    Object.entries(message).filter(([name, value]) => READ[name as keyof ChatMessage] && value),
  );
