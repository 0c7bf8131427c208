import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { StandService } from '../../../../tests/stand/service/service.ts';
import { pageSettings } from '../bridge/pageSettings.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { setAgentOrchestrator } from '../chats/chatAgents.ts';
import { changeChatDraftAction, chatDraftOfSessionAtom } from '../chats/chatDrafts.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { webKeys } from '../llm/webKeys.ts';
import { projectsAtom } from '../projects/projects.ts';
import { chatRepo } from '../records/index.ts';
import { RUNS_UNDER_WAY } from '../runs/whatRuns.ts';
import { getPlatform } from '../services/platformServices.ts';
import { webAuthTokenStore } from '../signIn/tokens.ts';
import { recordsOwnerAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsSaved, storeDurableRecords } from '../state/durableRecords.ts';
import { signOut } from './signOut.ts';
import { startPlatform } from './startPlatform.ts';

let stand: StandService;
beforeEach(() => {
  stand = new StandService();
  answerPage(stand);
  pageSettings.webApiUrl = SERVICE_URL;
  // Nobody works in these chats.
  setAgentOrchestrator({ getExistingAgent: () => null, removeAgent() {} } as never);
});
afterEach(() => {
  setWebClient(undefined);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** Opens the page as somebody finds it who signs in on this machine. */
async function openAs(name: string): Promise<void> {
  const user = stand.accounts.named(name);
  stand.accounts.browserMember = user;
  await webAuthTokenStore.setData({ ...stand.accounts.issue(user), user, expiresAt: Date.now() + 3_600_000 });
  // A page that opens anew remembers nothing else.
  appStore.set(recordsOwnerAtom, JSON.parse(localStorage.getItem('cache:owner') ?? 'null'));
  await startPlatform();
}

const times = { createdAt: 1, updatedAt: 1 };

const titles = async () => (await chatRepo.listSessions('p1')).map(({ title }) => title);
/** Equal ids, to show that nothing else keeps them apart. */
const CHAT = 'c1';
const draft = () => appStore.get(chatDraftOfSessionAtom)(CHAT).text;
const picture = { type: 'issue', projectId: 'p1', issueId: 'i1' } as const;

async function work(title: string, key: string): Promise<void> {
  const chat = await chatRepo.createSession('p1', {} as never, { id: CHAT, title });
  appStore.set(changeChatDraftAction, {
    sessionId: chat.id,
    change: () => ({ text: `${title}, unsent`, attachments: [] }),
  });
  await durableRecordsSaved();
  await llmAccessService.setProviderApiKey('google', key);
}

test('whoever signs in next finds nothing of the user before, and takes nothing from them', async () => {
  await openAs('Anna');
  await work('Of Anna', 'key-anna');
  await getPlatform().imageStorage.save({ ...picture, base64: 'AAAA' });

  await openAs('Ben');
  expect([await titles(), draft(), await webKeys.getProviderKey('google')]).toEqual([[], '', null]);
  await work('Of Ben', 'key-ben');

  await openAs('Anna');
  expect([await titles(), draft()]).toEqual([['Of Anna'], 'Of Anna, unsent']);
  expect(await webKeys.getProviderKey('google')).toBe('key-anna');

  await openAs('Ben');
  expect([await titles(), draft()]).toEqual([['Of Ben'], 'Of Ben, unsent']);
  const project = { ...times, id: 'p1', name: 'Lamp shop', defaultUrl: '' };
  appStore.set(projectsAtom, [project]);
  await signOut();

  await openAs('Anna');
  expect([await titles(), draft()]).toEqual([['Of Anna'], 'Of Anna, unsent']);
  expect(await webKeys.getProviderKey('google')).toBe('key-anna');
  expect(await getPlatform().imageStorage.get(picture)).toBe('AAAA');
  appStore.set(projectsAtom, [project]);
  await signOut();
  expect(await getPlatform().imageStorage.get(picture)).toBe(null);
  await openAs('Ben');
  expect([await titles(), draft(), await webKeys.getProviderKey('google')]).toEqual([[], '', null]);
});

test('a run that ended with the window of the user before does not hold the project of their team', async () => {
  const anna = stand.accounts.named('Anna');
  const run = { ...times, id: 'run', projectId: 'p1', testPlanId: 'plan', sessionId: 'c', status: 'running' };
  stand.records.put(anna, 'projects', { ...times, id: 'p1', name: 'Lamp shop', orgShared: true });
  stand.records.put(anna, 'test-plan-runs', run);
  await openAs('Anna');
  // A lock would tell that its window is still there.
  await storeDurableRecords([{ kind: RUNS_UNDER_WAY, id: 'run', value: 'plan' }]);
  await openAs('Ben');
  const stored = () => stand.records.all<TestPlanV2Run>('test-plan-runs')[0];
  await expect.poll(stored).toMatchObject({ status: 'error', terminationReason: 'cut_off' });
});
