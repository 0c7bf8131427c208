// Agents of a page without a host, whose engine answers in the page itself.
import type { ChatSession, TestPlanRecord } from '@zorvanta/shared-types';
import { vi } from 'vitest';
import type { EngineWork } from '../../../../tests/stand/service/engine.ts';
import { answerPage, connectPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { StandService } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { getAgentOrchestrator } from '../chats/turns/chatAgents.ts';
import { DEFAULT_SESSION_CONFIG } from '../projects/chatSessionConfig.ts';
import { chatRepo, createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { setPlatform } from '../services/platformServices.ts';
import { clearEngineSessionToken } from '../signIn/engineSessionToken.ts';
import { authStateAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { startRemoteEngine } from './startRemoteEngine.ts';
import type { WebAgentRuntime } from './webAgentRuntime.ts';

export const times = { createdAt: 1, updatedAt: 1 };
/**
 * Made anew by each `startEngineStage`, so read it when it is needed: a copy kept from an earlier
 * test points to a stand no longer in use.
 */
export let stand: StandService;
export const ADDRESS = { url: SERVICE_URL, token: '' };

/**
 * Must run before the other helpers here, which work on `stand`. What outlives a test, the cloud
 * cache and the session token, is dropped first. The client comes before the platform, whose
 * repositories are built on it.
 */
export async function startEngineStage(): Promise<void> {
  await deleteCloudCache();
  clearEngineSessionToken();
  stand = new StandService();
  stand.engine.stepMs = 5;
  const anna = stand.accounts.named('Anna');
  answerPage(stand);
  connectPage(stand);
  const client = clientOf(stand, 'Anna');
  setWebClient(client);
  appStore.set(authStateAtom, { status: 'authenticated', user: anna, expiresAt: null, error: null });
  setPlatform(createPlatform(createEntityRepositories(client, () => {})).service);
  startRemoteEngine(ADDRESS);
}

/**
 * `demandRightUse` comes last: should it throw, timers, globals and the web client are already
 * restored for the next test.
 */
export function endEngineStage(): void {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  setWebClient(undefined);
  stand.demandRightUse();
}

/** Each in a project of its own: there is one run in a project at a time. */
export function newPlan(number: number): TestPlanRecord {
  // The number keeps plans apart: 2 gives `project-2`, `account-2`, `plan-2` and the login
  // `admin-2`. The same number again reuses these ids.
  const anna = stand.accounts.named('Anna');
  const projectId = `project-${number}`;
  // The name `Admin` ties three things together: this record, the shared account below and the
  // `credentialRole` of the login step. Rename all of them or none.
  const shared = { ...times, id: `account-${number}`, projectId, name: 'Admin', secret: '', pooled: true };
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Lamp shop' });
  stand.records.put(anna, 'credentials', shared);
  stand.sharedAccounts.accounts.push({ name: 'Admin', login: `admin-${number}`, secret: 'lamp-4711' });
  const plan: TestPlanRecord = {
    ...{ ...times, id: `plan-${number}`, projectId, title: 'Buy a lamp' },
    steps: [
      { type: 'setup', text: 'Log in', authRole: 'login', credentialRole: 'Admin' },
      { type: 'verify', text: 'Check the lamp' },
    ],
  };
  stand.records.put(anna, 'test-plans', plan);
  return plan;
}

export const idsOf = (messages: { id: string }[]) => messages.map(({ id }) => id);
/**
 * Keeps the order of the frames and skips those without a message; a message told twice is listed
 * twice.
 */
export const saidBy = ({ frames }: EngineWork) =>
  frames.flatMap(({ message }) => (message ? [message as { id: string }] : []));

/** The engine forgets those that pages have deleted. */
export let works: EngineWork[] = [];
export function afterEvents(work: (work: EngineWork) => void | Promise<void>): void {
  // What the test before has left at work goes on.
  const own: EngineWork[] = [];
  // The hook below holds on to `own`, not `works`, so a late event from an earlier test lands in
  // that test's list.
  works = own;
  stand.engine.afterEvent = each => {
    // A work is listed once, at its first event, however many follow.
    if (!own.includes(each)) own.push(each);
    return work(each);
  };
}

/**
 * Takes number 1 for its project, so plans that a test adds beside this chat should start at 2.
 */
export async function openChat(): Promise<{ session: ChatSession; agent: WebAgentRuntime }> {
  const { projectId } = newPlan(1);
  const session = await chatRepo.createSession(projectId, DEFAULT_SESSION_CONFIG);
  const agent = (await getAgentOrchestrator()!.getOrCreateAgent(session.id)) as WebAgentRuntime;
  return { session, agent };
}
