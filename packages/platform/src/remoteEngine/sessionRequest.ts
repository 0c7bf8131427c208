// What an engine is told of a chat when it takes over its work.
import { pause } from '@zorvanta/engine-core';
import type { ChatMessage, ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { getWebClient } from '../bridge/webClient.ts';
import { shownAs } from '../chats/messages/messageKinds.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import type { SessionAccounts } from './accountLease.ts';
import { type EngineClient, refusalText } from './engineClient.ts';
import { readChat, readConfirmed, readNotes, signsOf } from './projectKnowledge.ts';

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
const REFUSED = 'Execution engine rejected the session request. Check engine logs for details.';

/** What the chat's record keeps of a new session, in which nothing happens yet. It knows the chat `before` that time. */
export async function createEngineSession(
  client: EngineClient,
  session: ChatSession,
  accounts: SessionAccounts,
  kind: { engineSessionKind: 'agent' | 'runner' } & Record<string, unknown>,
  before?: number,
): Promise<Required<Pick<ChatSession, 'engineSessionId' | 'toldToEngine'>>> {
  const { toldToEngine, ...known } = await buildSessionRequest(session, accounts, before);
  const request = { ...known, ...kind };
  let response = await client.send('POST', '', request);
  if (response.status >= 500) {
    await pause(CREATION_PAUSE_MS);
    response = await client.send('POST', '', request);
  }
  if (!response.ok) throw new Error(await refusalText(response, REFUSED, REFUSED));
  return { engineSessionId: (await response.json()).sessionId, toldToEngine };
}

async function buildSessionRequest(
  session: ChatSession,
  { credentials, catalog }: SessionAccounts,
  before = Number.POSITIVE_INFINITY,
) {
  const { id: sessionId, projectId } = session;
  const [notes, confirmed, stored, userToken] = await Promise.all([
    readNotes(projectId).catch(() => []),
    readConfirmed(projectId).catch(() => []),
    readChat(sessionId).catch(() => []),
    getWebClient()?.getToken?.(),
  ]);
  const messages = stored.filter(({ timestamp }) => timestamp < before);
  return {
    projectId,
    userId: appStore.get(currentUserAtom)?.id,
    ...(userToken && { userToken }),
    ...engineConfigOf(session),
    routingContext: session.routingContext,
    memoryItems: notes,
    issues: confirmed,
    credentials,
    credentialRoleCatalog: catalog,
    ...(messages.length > 0 && { messages: mostTelling(messages).map(reduced) }),
    toldToEngine: await signsOf(projectId, { notes, confirmed, accounts: catalog.roles, messages }),
  };
}

/** One long turn has more steps than that. What the user has asked for, forbidden and decided before counts all the same. */
function mostTelling(messages: readonly ChatMessage[]): ChatMessage[] {
  const { steps = [], said = [] } = Object.groupBy(messages, message =>
    shownAs(message) ? 'said' : 'steps',
  );
  const chosen = new Set([...steps, ...said].slice(-MAX_MESSAGES));
  return messages.filter(message => chosen.has(message));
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
