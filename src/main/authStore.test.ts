import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { TestKeychain } from '../shell/testKeychain.fixture.ts';
import { AuthStore } from './authStore.ts';
import { createAuthHandlers } from './ipc/auth.ts';

const NOW = 1_700_000_000_000;
const data = {
  accessToken: 'access',
  refreshToken: 'refresh',
  user: { id: '1', email: 'a@b.c', role: 'user' },
  expiresAt: NOW + 60_001,
};

let folder: string;
let keychain: TestKeychain;
const openExternal = vi.fn(async (_url: string) => {});
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOW });
  vi.stubEnv('CI', '');
  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', '');
  vi.stubEnv('ZORVANTA_AUTH_DISABLED', '');
  vi.stubEnv('ZORVANTA_WEB_API_URL', ' https://service.test// ');
  vi.spyOn(console, 'log').mockReturnValue();
  folder = await mkdtemp(join(tmpdir(), 'auth-store-'));
  keychain = new TestKeychain();
  openExternal.mockClear();
});
afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

const openStore = () => new AuthStore({ folder, encryption: keychain, openExternal });

it('gives back the tokens after a restart and keeps them unreadable for others, until they are cleared', async () => {
  await openStore().setAuthData(data);
  expect(await openStore().getAuthData()).toEqual(data);
  expect(await readFile(join(folder, 'auth.json'), 'utf8')).not.toContain('access');
  await openStore().clearAuthData();
  expect(await openStore().getAuthData()).toBe(null);
  expect(await openStore().isAuthenticated()).toBe(false);
});

it('keeps the earlier tokens when the keychain is away for a while', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  await openStore().setAuthData(data);
  keychain.available = false;
  expect(await openStore().getAuthData()).toBe(null);
  expect(warn).toHaveBeenCalledWith('[authStore] Encryption not available, cannot decrypt auth data');
  await expect(openStore().setAuthData(data)).rejects.toThrow('Encryption not available on this system');
  keychain.available = true;
  expect(await openStore().getAuthData()).toEqual(data);
});

it.each([
  [NOW + 60_000, false],
  [NOW + 60_001, true],
  [undefined, false],
  ['9999999999999', false],
])('with tokens that end at %s, signed in is %s', async (expiresAt, signedIn) => {
  await openStore().setAuthData({ ...data, expiresAt: expiresAt as number });
  expect(await openStore().isAuthenticated()).toBe(signedIn);
});

it.each([
  { url: 'https://service.test', disabled: '', authDisabled: false },
  { url: 'https://service.test', disabled: 'TRUE', authDisabled: false },
  { url: 'https://service.test', disabled: 'true', authDisabled: true },
  { url: 'https://service.test', disabled: '1', authDisabled: true },
  { url: ' / ', disabled: '', authDisabled: true },
])('needs a sign-in only with a web service and unless it is switched off: %o', async row => {
  vi.stubEnv('ZORVANTA_WEB_API_URL', row.url);
  vi.stubEnv('ZORVANTA_AUTH_DISABLED', row.disabled);
  const store = openStore();
  const config = await createAuthHandlers(store)['auth:get-config']();
  expect(config).toEqual({ webApiUrl: row.url.replace(' / ', ''), authDisabled: row.authDisabled });
  expect(await store.isAuthenticated()).toBe(row.authDisabled);
});

it('opens the sign-in page of the web service, and nothing without one', async () => {
  await openStore().openSignIn();
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(/^https:\/\/service\.test\/auth\/login\?state=\S{36}$/),
  );
  vi.stubEnv('ZORVANTA_WEB_API_URL', '');
  await expect(openStore().openSignIn()).rejects.toThrow('no web service');
  expect(openExternal).toHaveBeenCalledOnce();
});

it('accepts tokens once for each sign-in that the user began, from nobody else, and not after ten minutes', async () => {
  const store = openStore();
  const begin = async () => {
    await store.openSignIn();
    return new URL(openExternal.mock.lastCall![0]).searchParams.get('state');
  };
  expect(store.claimSignIn(null)).toBe(false);
  const state = await begin();
  vi.setSystemTime(NOW + 9 * 60_000);
  expect(['guessed', null].map(other => store.claimSignIn(other))).toEqual([false, false]);
  expect(store.claimSignIn(state)).toBe(true);
  expect(store.claimSignIn(state)).toBe(false);
  const late = await begin();
  vi.setSystemTime(NOW + 19 * 60_000);
  expect(store.claimSignIn(late)).toBe(false);
});
