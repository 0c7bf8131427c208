/*
 * Signs people in one after the other on the same machine and checks what each of them finds
 * there. `openAs` makes the switch against a service that runs inside the page, and `work` leaves
 * a chat, an unsent draft and a model key behind. The tests cover the change of user with and
 * without deletion, a run left over from the previous user, and projects made before anybody had
 * an account. Local storage and the databases carry over from one `openAs` to the next, so the
 * steps within a test depend on their order.
 */
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { StandService } from '../../../../tests/stand/service/service.ts';
import { pageSettings } from '../bridge/pageSettings.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { changeChatDraftAction, chatDraftOfSessionAtom } from '../chats/sending/chatDrafts.ts';
import { setAgentOrchestrator } from '../chats/turns/chatAgents.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { webKeys } from '../llm/webKeys.ts';
import { loadProjectsAction, projectsAtom } from '../projects/projects.ts';
import {
  chatRepo,
  createLocalEntityRepositories,
  deleteLocalDatabase,
  openPlaceOf,
} from '../records/index.ts';
import { RUNS_UNDER_WAY } from '../runs/whatRuns.ts';
import { getPlatform } from '../services/platformServices.ts';
import { webAuthTokenStore } from '../signIn/tokens.ts';
import { recordsOwnerAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsSaved, storeDurableRecords } from '../state/durableRecords.ts';
import { toastsAtom } from '../state/toasts.ts';
import { addToAccount, localProjectsAtom } from './localWork.ts';
import { signOut, signOutAndDelete } from './signOut.ts';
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
  // An hour ahead, so that the sign-in does not run out during a test.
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
  // The draft has to be stored before somebody else signs in, or there would be nothing to bring
  // back to its owner.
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

  // While Ben was here, `putAside` kept Anna's settings under `of:<her id>/zorvanta:…`.
  // `bringBack` cuts the `of:…/` off again, so they return under the names they had.
  await openAs('Anna');
  expect([await titles(), draft()]).toEqual([['Of Anna'], 'Of Anna, unsent']);
  expect(await webKeys.getProviderKey('google')).toBe('key-anna');

  // Signing out without deleting keeps everything for the next time, even when the same person
  // comes back.
  await openAs('Ben');
  await signOut();
  await openAs('Ben');
  expect([await titles(), draft()]).toEqual([['Of Ben'], 'Of Ben, unsent']);
  const project = { ...times, id: 'p1', name: 'Lamp shop', defaultUrl: '' };
  appStore.set(projectsAtom, [project]);
  await signOutAndDelete();

  await openAs('Anna');
  expect([await titles(), draft()]).toEqual([['Of Anna'], 'Of Anna, unsent']);
  expect(await webKeys.getProviderKey('google')).toBe('key-anna');
  // Ben's deletion ran with the same project id as the one in `picture`, and yet must not reach
  // what Anna saved. It goes when she deletes her own.
  expect(await getPlatform().imageStorage.get(picture)).toBe('AAAA');
  appStore.set(projectsAtom, [project]);
  await signOutAndDelete();
  expect(await getPlatform().imageStorage.get(picture)).toBe(null);
  await openAs('Ben');
  expect([await titles(), draft(), await webKeys.getProviderKey('google')]).toEqual([[], '', null]);
});

test('a run that ended with the window of the user before does not hold the project of their team', async () => {
  const anna = stand.accounts.named('Anna');
  const run = { ...times, id: 'run', projectId: 'p1', testPlanId: 'plan', sessionId: 'c', status: 'running' };
  // Shared with the organization, so the run concerns Ben as well, although Anna started it.
  stand.records.put(anna, 'projects', { ...times, id: 'p1', name: 'Lamp shop', orgShared: true });
  stand.records.put(anna, 'test-plan-runs', run);
  await openAs('Anna');
  // A lock would tell that its window is still there.
  await storeDurableRecords([{ kind: RUNS_UNDER_WAY, id: 'run', value: 'plan' }]);
  // `openRecordsOf` takes the note of the run out of Anna's records before the owner changes and
  // stores it among Ben's afterwards. Without that step nothing in his records would tell that the
  // run still has to be ended.
  await openAs('Ben');
  const stored = () => stand.records.all<TestPlanV2Run>('test-plan-runs')[0];
  // Polled, because the run may be ended only after `openAs` has returned.
  await expect.poll(stored).toMatchObject({ status: 'error', terminationReason: 'cut_off' });
});

test('what was made before there was a service is told, keeps its passwords, and goes into the account on request', async () => {
  // Where the first to sign in finds it.
  await openPlaceOf(stand.accounts.named('Anna').id, null);
  await deleteLocalDatabase();
  const local = createLocalEntityRepositories();
  const project = { ...times, id: 'early', name: 'Early shop', defaultUrl: '' };
  await local.projects.upsert(project);
  await local.testPlans.upsert({ ...times, id: 'plan', projectId: 'early', title: 'Buy', steps: [] });
  // The account already has a project of its own, which must not turn up among the local ones.
  stand.records.put(stand.accounts.named('Anna'), 'projects', { ...project, id: 'p1', name: 'Lamp shop' });
  await openAs('Anna');
  await appStore.set(loadProjectsAction);
  await expect.poll(() => appStore.get(localProjectsAtom)).toEqual([project]);
  expect(appStore.get(toastsAtom).map(({ message }) => message)).toEqual([
    expect.stringContaining('“Early shop”'),
  ]);

  // Each entry is a project id and a name with a space between them: `early ADMIN` is listed for
  // `early` as `ADMIN`.
  const passwords = new Set(['early ADMIN', 'p1 ADMIN']);
  const secrets: Record<string, unknown> = {
    listProjectCredentials: async (id: string) =>
      [...passwords].filter(each => each.startsWith(id)).map(each => ({ name: each.split(' ')[1] })),
    deleteProjectCredential: async (id: string, name: string) => void passwords.delete(`${id} ${name}`),
    // Empties the whole set, so the check after `signOutAndDelete` would fail if this were called:
    // the password of the local project has to outlast the account's.
    clearAllSecrets: async () => passwords.clear(),
  };
  const others = new Proxy({}, { get: () => async () => undefined });
  // Calls that are not listed above resolve to undefined, so signing out can use the rest of the
  // desktop's functions without an error.
  const group = new Proxy(secrets, { get: (own, name: string) => own[name] ?? (async () => undefined) });
  vi.stubGlobal('desktopAPI', new Proxy({}, { get: (_, name) => (name === 'secrets' ? group : others) }));
  await signOutAndDelete();
  expect([...passwords]).toEqual(['early ADMIN']);
  vi.stubGlobal('desktopAPI', undefined);

  await openAs('Anna');
  await appStore.set(loadProjectsAction);
  await expect.poll(() => appStore.get(localProjectsAtom)).toHaveLength(1);
  // As when the window is closed in the middle.
  vi.spyOn(getPlatform().data.testPlans, 'bulkUpsert').mockRejectedValueOnce(new Error('closed'));
  await expect(addToAccount(project)).rejects.toThrow('closed');
  // One is the account's own, the other is the early project, which arrived before its plans
  // failed.
  await expect.poll(() => stand.records.all('projects')).toHaveLength(2);
  await appStore.set(loadProjectsAction);
  // Being in the account is not enough to leave this list. The project stays until its plans have
  // followed, so that adding it can be repeated.
  expect(appStore.get(localProjectsAtom)).toEqual([project]);
  // The rejection was for one call only, so this one gets through. A single plan in the service
  // shows that the repetition made no second copy, and the toast about the local project goes away
  // too.
  await addToAccount(project);
  await expect.poll(() => stand.records.all('test-plans')).toMatchObject([{ id: 'plan', title: 'Buy' }]);
  expect(appStore.get(localProjectsAtom)).toEqual([]);
  expect(appStore.get(toastsAtom)).toEqual([]);
});
