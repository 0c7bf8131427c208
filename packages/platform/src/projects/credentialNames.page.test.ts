// Several people may sign in to one app, and one of them may have the name that another account goes by.
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { appStore } from '../state/appStore.ts';
import { listCredentials, type NewCredential, saveCredentialAction } from './credentials.ts';

/**
 * The host's secrets by account name alone, without the project. It is not emptied between the
 * tests, so each of them uses account names of its own.
 */
const secrets = new Map<string, string>();

beforeAll(async () => {
  await startPlatform();
  vi.stubGlobal('desktopAPI', {
    secrets: {
      listProjectCredentials: async () => Array.from(secrets.keys(), name => ({ name })),
      async upsertProjectCredential({ name, secret, replacedAs }: NewCredential) {
        // The old secret has to be copied before the next line overwrites it.
        if (replacedAs) secrets.set(replacedAs, secrets.get(name)!);
        secrets.set(name, secret);
      },
    },
  });
});
afterAll(() => void vi.unstubAllGlobals());

test('a new account takes nobody else’s place, and a known one gets its new password', async () => {
  const projectId = 'names';
  const save = (name: string, secret: string, login?: string) =>
    appStore.set(saveCredentialAction, { projectId, name, secret, login });
  await save('admin', 'chief-1', 'chief@shop.test');
  // Somebody whose login is "admin".
  await save('admin', 'other-1');
  // Matches the login "admin" despite the capital letter, so "admin (2)" goes from other-1 to
  // other-2 and the chief's account stays as it is.
  await save('Admin', 'other-2');
  // No account has this name, but "admin" signs in with it: chief-1 gives way to chief-2 there.
  await save('chief@shop.test', 'chief-2');
  await save('dana', 'dana-1');
  // Names that differ in capital letters alone are one.
  await save('Dana', 'boss-1', 'boss@shop.test');
  // "dana" has the boss's login by now, so a save without a login no longer means that account and
  // opens "dana (2)".
  await save('dana', 'dana-2');
  const entries = await listCredentials(projectId);
  expect(Object.fromEntries(entries.map(({ name, login }) => [name, [login, secrets.get(name)]]))).toEqual({
    admin: ['chief@shop.test', 'chief-2'],
    'admin (2)': ['admin', 'other-2'],
    dana: ['boss@shop.test', 'boss-1'],
    'dana (2)': ['dana', 'dana-2'],
  });
});

test('a login that several roles share replaces the password of none, and has one of its own from then on', async () => {
  const projectId = 'shared';
  const save = (name: string, secret: string, login?: string) =>
    appStore.set(saveCredentialAction, { projectId, name, secret, login });
  await save('Staging', 'staging-1', 'boss@shop.test');
  await save('Live', 'live-1', 'boss@shop.test');
  // Two accounts have this login, so neither is chosen and a third one is made; the next save
  // finds that one, and boss-2 replaces boss-1 in it.
  await save('boss@shop.test', 'boss-1');
  await save('boss@shop.test', 'boss-2');
  const entries = await listCredentials(projectId);
  expect(Object.fromEntries(entries.map(({ name }) => [name, secrets.get(name)]))).toEqual({
    Staging: 'staging-1',
    Live: 'live-1',
    'boss@shop.test (2)': 'boss-2',
  });
});

test('a password that gives way to another one is listed as one more, unless this machine does not have it', async () => {
  const projectId = 'replaced';
  const save = (secret: string) =>
    appStore.set(saveCredentialAction, { projectId, name: 'mira', secret, replacedAs: 'mira (2)' });
  const listed = async () =>
    Object.fromEntries((await listCredentials(projectId)).map(({ name }) => [name, secrets.get(name)]));
  await save('staging-1');
  // The host held no "mira" before this save, so saveCredentialAction records no "mira (2)",
  // although replacedAs was given.
  expect(await listed()).toEqual({ mira: 'staging-1' });
  await save('live-1');
  expect(await listed()).toEqual({ mira: 'live-1', 'mira (2)': 'staging-1' });
});
