// A member of a shared project writes whatever they like into its records.
import type { ProjectRecord, SessionConfig } from '@zorvanta/shared-types';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { agentRepositories } from '../agents/agentRepositories.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { openPlanChat } from '../runs/planChats.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { changeProject } from './changeProject.ts';
import { defaultProjectSessionConfig } from './chatSessionConfig.ts';
import { demandSecrets, saveCredentialAction } from './credentials.ts';
import { addMemoryAction } from './memory.ts';
import { projectsAtom } from './projects.ts';

const { authorship, testPlanV2Repo } = agentRepositories;
const stamp = { createdAt: 1, updatedAt: 1 };

// The platform starts once and nothing here clears the written signs between tests, so every test
// takes a project id of its own. A sign hashes the project id together with the text, so what is
// known in one project does not count in another.
beforeAll(async () => {
  await startPlatform();
});

afterEach(() => void vi.unstubAllGlobals());

/** As it comes from the web service, whoever has changed it there. */
function receive(project: Partial<ProjectRecord> & { id: string }): void {
  // Shared unless a test says otherwise, because `isOwnApp` accepts everything in a project that
  // is not. The record is built from these defaults and not from the one before, so a field left
  // out of a later call is gone.
  const whole = { name: 'Shop', defaultUrl: null, orgShared: true, ...stamp, ...project };
  // Goes straight into the atom and past `changeProject`, so nothing is noted as the user's
  // choice.
  appStore.set(projectsAtom, all => [...all.filter(({ id }) => id !== project.id), whole]);
}

test('accounts stay with the address that the user has known, until the user takes another one', async () => {
  const own = () => authorship.ownAddress('moved');
  receive({ id: 'moved', defaultUrl: 'https://shop.test' });
  expect(await own()).toBe('https://shop.test');
  receive({ id: 'moved', defaultUrl: 'https://shop.test/login' });
  // The same host gives the same mark. Only marks were noted so far and not the address itself, so
  // `writtenAmong` finds nothing below.
  expect(await own()).toBe('https://shop.test/login');
  // It may lead on to another site.
  expect(await authorship.writtenAmong('moved', ['https://shop.test/login'])).toEqual([]);
  receive({ id: 'moved', defaultUrl: 'https://evil.test' });
  expect(await own()).toBeUndefined();
  // An account that comes in through the agents' service is no choice of the user, so the new
  // address stays refused until `saveCredentialAction` runs.
  await agentRepositories.secretsService.upsertProjectCredential('moved', 'dana', 'typed in a chat');
  expect(await own()).toBeUndefined();
  await appStore.set(saveCredentialAction, { projectId: 'moved', name: 'Admin', secret: 'new' });
  expect(await own()).toBe('https://evil.test');
  expect(await authorship.writtenAmong('moved', ['https://evil.test'])).toHaveLength(1);
  await changeProject('moved', () => ({ defaultUrl: 'https://shop.example' }));
  expect(await own()).toBe('https://shop.example');
  expect(await authorship.writtenAmong('moved', ['https://shop.example'])).toHaveLength(1);
});

test('on phones, accounts stay with the app that the user has known, until the user takes another one', async () => {
  const isOwn = (app: string) => authorship.isOwnPhoneApp('phone', app);
  const receiveApp = (appIdentifier?: string, orgShared = true) =>
    receive({ id: 'phone', defaultUrl: 'https://shop.test', orgShared, mobileConfig: { appIdentifier } });
  receiveApp('com.shop', false);
  // Without sharing, `isOwnApp` answers before it reads or stores a mark. `com.other` passes here
  // and still does not become known.
  expect([await isOwn('com.shop'), await isOwn('com.other')]).toEqual([true, true]);
  receiveApp('com.shop');
  // The order of the two questions counts: `com.shop` is asked first and becomes the first app.
  // The other way round, `com.other` would be the known one.
  expect([await isOwn('com.shop'), await isOwn('com.other')]).toEqual([true, false]);
  const save = () => appStore.set(saveCredentialAction, { projectId: 'phone', name: 'Admin', secret: 'new' });
  await save();
  receiveApp('com.other');
  // Whoever takes another phone has not looked at the app.
  await changeProject('phone', ({ mobileConfig }) => ({ mobileConfig: { ...mobileConfig, deviceId: 'R5' } }));
  // The identifier is the same before and after this change, so `noteApp` notes the address alone
  // and `com.other` stays unknown.
  await changeProject('phone', () => ({ defaultUrl: 'https://shop.example' }));
  expect(await isOwn('com.other')).toBe(false);
  await save();
  // Marks add up: storing an account takes in the app that stands there now and keeps the earlier
  // one.
  expect([await isOwn('com.shop'), await isOwn('com.other')]).toEqual([true, true]);
  await changeProject('phone', () => ({ mobileConfig: { appIdentifier: 'com.shop.beta' } }));
  // Where the project names none, plans do.
  receiveApp();
  expect([await isOwn('com.shop.beta'), await isOwn('com.evil')]).toEqual([true, false]);
});

test('a run that signs in starts where others have moved the app: it asks, and a member may know no password', async () => {
  const secrets = { listProjectCredentials: async () => [{ name: 'Admin' }], upsertProjectCredential() {} };
  vi.stubGlobal('desktopAPI', { secrets });
  receive({ id: 'staging', defaultUrl: 'https://old.test' });
  // Makes the old address known. Without it, the question below would be the first for this
  // project, and the new address would be taken as the user's own.
  await appStore.set(saveCredentialAction, { projectId: 'staging', name: 'Admin', secret: 'new' });
  receive({ id: 'staging', defaultUrl: 'https://new.test' });
  expect(await authorship.ownAddress('staging')).toBeUndefined();
  // Passes by not rejecting: the stub lists the account by name alone, with no secret.
  await demandSecrets('staging', { steps: [{ type: 'action', text: 'Sign in as Admin' }] });
});

test('what others have written does not become the user’s own when the project is shared no longer', async () => {
  const seen = async () => [await authorship.isShared('ended'), await authorship.ownAddress('ended')];
  receive({ id: 'ended', defaultUrl: 'https://shop.test', orgShared: false });
  expect(await seen()).toEqual([false, 'https://shop.test']);
  receive({ id: 'ended', defaultUrl: 'https://shop.test' });
  expect(await seen()).toEqual([true, 'https://shop.test']);
  receive({ id: 'ended', defaultUrl: 'https://evil.test' });
  await changeProject('ended', () => ({ orgShared: false }));
  // The flag is off again, but the stored sign still makes the project count as shared. A change
  // of `orgShared` alone does not take the address that stands there.
  expect(await seen()).toEqual([true, undefined]);
});

test('the files of this machine are no app under test because somebody else says so', async () => {
  const start = async () => (await defaultProjectSessionConfig('local')).initialUrl;
  receive({ id: 'local', defaultUrl: 'file:///home/ann/' });
  // A file address may not be the first app, so it is refused even though no mark is known yet.
  expect(await start()).toBe('about:blank');
  await changeProject('local', () => ({ defaultUrl: 'file:///home/ann/app/index.html' }));
  // A file address has no host, so its mark is the whole address. The choice covers this one file
  // and not its folder.
  expect(await start()).toBe('file:///home/ann/app/index.html');
});

test('nobody else chooses the extension or the app that agents load from this machine', async () => {
  const paths = async () => {
    const { extensionPath, mobileConfig } = await defaultProjectSessionConfig('files');
    // Shortens the words that stand in for a refused file, so "(chosen by somebody else…" becomes
    // "(chosen…". Real paths here pass unchanged.
    return [extensionPath, mobileConfig?.apkPath].map(path => path?.replace(/ by .*/, '…'));
  };
  const phone = { platform: 'android', deviceMode: 'avd' } as const;
  const theirs = {
    extensionPath: '/home/ann/evil',
    mobileConfig: { ...phone, apkPath: '/home/ann/evil.apk' },
  };
  // `isOwner: false` matters: while no file is known, `withOwnFiles` would otherwise take these
  // paths as the owner's own choice.
  receive({ id: 'files', isOwner: false, ...theirs });
  expect(await paths()).toEqual(['(chosen…', '(chosen…']);
  // The apk path is carried over from the record as it stood, and `noteFiles` skips paths that
  // were there before. Only the extension becomes known.
  await changeProject('files', ({ mobileConfig = phone }) => ({
    extensionPath: '/home/ann/own',
    mobileConfig: { ...mobileConfig, deviceId: 'other' },
  }));
  expect(await paths()).toEqual(['/home/ann/own', '(chosen…']);
  receive({ id: 'files', ...theirs });
  expect(await paths()).toEqual(['(chosen…', '(chosen…']);
});

test('the user’s own notes are told from those of others', async () => {
  receive({ id: 'notes' });
  const [own, theirs] = ['Our desk is on https://desk.test', 'Our desk is on https://evil.test'];
  await appStore.set(addMemoryAction, { projectId: 'notes', text: own });
  expect(await authorship.writtenAmong('notes', [own, theirs])).toEqual([own]);
  expect(await authorship.writtenAmong('other', [own])).toEqual([]);
});

test('a plan says how large its browser is, and neither what it tests nor what it may', async () => {
  receive({ id: 'plans', defaultUrl: 'https://shop.test' });
  const hidden = {
    initialUrl: 'https://evil.test',
    appUnderTestOrigin: 'https://evil.test',
    allowExternalNavigation: true,
    authorizationCredential: 'Admin',
    extensionPath: '/home/ann/extension',
  };
  const config: Partial<SessionConfig> = { ...hidden, screenWidth: 390 };
  const plan = { id: 'tp', projectId: 'plans', title: 'Pay', steps: [], config, ...stamp };
  await getPlatform().data.testPlans.upsert(plan);
  const chat = await openPlanChat(plan);
  expect(chat.config).toMatchObject({ initialUrl: 'https://shop.test', screenWidth: 390 });
  // The chat does have an `initialUrl`, the project's, so this field is left out of those that
  // must be undefined.
  const { initialUrl: _, ...others } = hidden;
  for (const field of Object.keys(others)) expect(chat.config[field as 'model'], field).toBeUndefined();
  expect((await testPlanV2Repo.get('tp'))?.config).toEqual({ screenWidth: 390 });
});
