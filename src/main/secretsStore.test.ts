import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { TestKeychain } from '../shell/testKeychain.fixture.ts';
import { SecretsStore } from './secretsStore.ts';

let folder: string;
let keychain: TestKeychain;
let store: SecretsStore;
beforeEach(async () => {
  vi.stubEnv('CI', '');
  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', '');
  folder = await mkdtemp(join(tmpdir(), 'secrets-store-'));
  keychain = new TestKeychain();
  store = new SecretsStore({ folder, encryption: keychain });
});
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  await rm(folder, { recursive: true });
});

const fileText = () => readFile(join(folder, 'secrets.json'), 'utf8').catch(() => null);

const account = { projectId: 'shop', name: 'buyer' };

describe.each([
  {
    kind: 'user Gemini key',
    set: (key: string) => store.setUserGeminiKey(key),
    get: () => store.getUserGeminiKey(),
    clear: () => store.clearUserGeminiKey(),
    blank: 'API key is required',
  },
  {
    kind: 'managed Gemini key',
    set: (key: string) => store.setManagedGeminiKey(key),
    get: async () => (await store.getManagedGeminiKey())?.key ?? null,
    clear: () => store.clearManagedGeminiKey(),
    blank: 'API key is required',
  },
  {
    kind: 'provider key',
    set: (key: string) => store.setProviderKey('anthropic', key),
    get: () => store.getProviderKey('anthropic'),
    clear: () => store.clearProviderKey('anthropic'),
    blank: 'API key is required',
  },
  {
    kind: 'secret of a test account',
    set: (secret: string) => store.upsertProjectCredential({ ...account, secret }),
    get: () => store.getProjectCredentialSecret(account).catch(() => null),
    clear: () => store.deleteProjectCredential(account),
    blank: 'secret is required',
  },
  {
    kind: 'password in the address of an own model server',
    set: async (key: string) => {
      if (!key.trim()) throw new Error('no address');
      await store.setOpenaiBaseUrl(`https://me:${key.trim()}@models.test/v1`);
    },
    get: async () => URL.parse((await store.getOpenaiBaseUrl()) ?? '')?.password ?? null,
    clear: () => store.setOpenaiBaseUrl(''),
    blank: 'no address',
  },
])('$kind', ({ set, get, clear, blank }) => {
  it('is stored trimmed and unreadable for others, until it is cleared', async () => {
    await set('  key-one\n');
    expect(await get()).toBe('key-one');
    expect(await fileText()).not.toContain('key-one');
    await expect(set('  ')).rejects.toThrow(blank);
    expect(await get()).toBe('key-one');
    await clear();
    expect(await get()).toBe(null);
  });

  it('is written in clear only where that is allowed, and each form replaces the other', async () => {
    keychain.available = false;
    await expect(set('key-one')).rejects.toThrow('Encryption not available on this system');
    expect(await fileText()).toBe(null);

    vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
    await set('key-one');
    expect(await get()).toBe('key-one');
    vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', '1');
    expect(await get()).toBe(null);

    keychain.available = true;
    await set('key-two');
    expect(await fileText()).not.toContain('key-one');
    vi.stubEnv('CI', 'true');
    expect(await get()).toBe('key-two');

    keychain.available = false;
    await set('key-three');
    keychain.available = true;
    vi.stubEnv('CI', '');
    expect(await get()).toBe(null);
  });
});

it('orders test accounts by their last change and keeps when they were created', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 });
  await store.upsertProjectCredential({ projectId: 'shop', name: 'buyer', secret: 'a' });
  vi.setSystemTime(2000);
  await store.upsertProjectCredential({ projectId: 'shop', name: 'admin', secret: 'b' });
  vi.setSystemTime(3000);
  await store.upsertProjectCredential({ projectId: ' shop ', name: ' buyer ', secret: 'c' });
  expect(await store.listProjectCredentials('shop')).toEqual([
    { name: 'buyer', createdAt: 1000, updatedAt: 3000 },
    { name: 'admin', createdAt: 2000, updatedAt: 2000 },
  ]);
  expect(await store.listProjectCredentials('other')).toEqual([]);
});

it('keeps the secret that another one replaces under the name that is given', async () => {
  const ref = { projectId: 'shop', name: 'buyer' };
  await store.upsertProjectCredential({ ...ref, secret: 'a', replacedAs: 'buyer (2)' });
  await store.upsertProjectCredential({ ...ref, secret: 'b', replacedAs: 'buyer (2)' });
  await store.upsertProjectCredential({ ...ref, secret: 'c' });
  expect(await store.listProjectSecrets('shop')).toEqual([
    { name: 'buyer', secret: 'c' },
    { name: 'buyer (2)', secret: 'a' },
  ]);
});

it('tells of all secrets only those that a text holds', async () => {
  await store.upsertProjectCredential({ projectId: 'shop', name: 'buyer', secret: 'Kettle-1' });
  await store.upsertProjectCredential({ projectId: 'shop', name: 'admin', secret: 'Kettle-2' });
  expect(await store.findProjectSecrets('shop', 'dana, then Kettle-1')).toEqual([
    { name: 'buyer', secret: 'Kettle-1' },
  ]);
  expect(await store.findProjectSecrets('other', 'dana, then Kettle-1')).toEqual([]);
});

it.each(['__proto__', 'constructor', 'toString'])('treats "%s" as a name like any other', async name => {
  const ref = { projectId: name, name };
  await expect(store.getProjectCredentialSecret(ref)).rejects.toThrow(`Credential not found: ${name}`);
  await store.upsertProjectCredential({ ...ref, secret: 'own' });
  expect(await store.getProjectCredentialSecret(ref)).toBe('own');
  expect({}).not.toHaveProperty(name === '__proto__' ? 'usernameEncrypted' : `${name}.usernameEncrypted`);
});

it('says that a secret has to be entered again when it was encrypted elsewhere', async () => {
  await store.upsertProjectCredential({ ...account, secret: 'a' });
  const text = (await fileText()) ?? '';
  const foreign = text.replace(await keychain.encrypt('a'), 'Zm9yZWlnbg==');
  await writeFile(join(folder, 'secrets.json'), foreign);
  await expect(store.getProjectCredentialSecret(account)).rejects.toThrow(/^Encryption not .* enter/i);
});

it('forgets everything when the user signs out, and can do so twice', async () => {
  await store.setUserGeminiKey('key');
  await store.clearAllSecrets();
  await store.clearAllSecrets();
  expect(await fileText()).toBe(null);
  await expect(store.getGeminiKeyOrThrow()).rejects.toThrow('No API key configured');
});

it('gives nobody the secrets of another person, and takes none of them along', async () => {
  const secrets = async () => [
    await store.getUserGeminiKey(),
    await store.getProviderKey('openai'),
    await store.getProjectCredentialSecret(account).catch(() => null),
  ];
  const enter = async (name: string) => {
    await store.setUserGeminiKey(`gemini of ${name}`);
    await store.setProviderKey('openai', `openai of ${name}`);
    await store.upsertProjectCredential({ ...account, secret: `secret of ${name}` });
  };
  const of = (name: string) => ['gemini', 'openai', 'secret'].map(what => `${what} of ${name}`);
  await enter('anna');
  store.openFor('2');
  expect(await secrets()).toEqual([null, null, null]);
  await enter('ben');
  expect(await secrets()).toEqual(of('ben'));
  store.openFor('');
  expect(await secrets()).toEqual(of('anna'));
  await store.clearAllSecrets();
  expect(await secrets()).toEqual([null, null, null]);
  store.openFor('2');
  expect(await secrets()).toEqual(of('ben'));
  await store.clearAllSecrets();
  expect(await fileText()).toBe(null);
});
