import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { TestKeychain } from '../../shell/testKeychain.fixture.ts';
import { SecretsStore } from '../secretsStore.ts';
import { createSecretsHandlers } from './secrets.ts';

let folder: string;
let channels: ReturnType<typeof createSecretsHandlers>;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'secrets-channels-'));
  channels = createSecretsHandlers(new SecretsStore({ folder, encryption: new TestKeychain() }));
});
afterEach(() => rm(folder, { recursive: true }));

it('keeps a key for each supported provider; Google is the user Gemini key', async () => {
  for (const provider of ['google', 'anthropic', 'openai']) {
    await channels['secrets:set-provider-key']({ provider, key: `${provider}-key` });
    expect(await channels['secrets:get-provider-key']({ provider })).toBe(`${provider}-key`);
    expect(await channels['secrets:has-provider-key']({ provider })).toBe(true);
  }
  expect(await channels['secrets:get-user-gemini-key']()).toBe('google-key');
  await channels['secrets:clear-provider-key']({ provider: 'google' });
  expect(await channels['secrets:has-gemini-key']()).toBe(false);
  expect(await channels['secrets:has-provider-key']({ provider: 'openai' })).toBe(true);
});

it('knows no other provider', async () => {
  const provider = 'mistral';
  const set = async () => channels['secrets:set-provider-key']({ provider, key: 'key' });
  await expect(set).rejects.toThrow('Unsupported provider: mistral');
  expect(await channels['secrets:get-provider-key']({ provider })).toBe(null);
  expect(await channels['secrets:has-provider-key']({ provider })).toBe(false);
  await channels['secrets:clear-provider-key']({ provider });
});

it('gives model calls only the keys that are there, and an address only together with its key', async () => {
  await channels['secrets:set-managed-gemini-key']({ key: 'managed' });
  await channels['secrets:set-openai-base-url']({ url: ' http://localhost:1234/v1 ' });
  expect(await channels['secrets:get-all-api-keys']()).toEqual({});

  await channels['secrets:set-provider-key']({ provider: 'openai', key: 'own' });
  const openaiBaseURL = 'http://localhost:1234/v1';
  expect(await channels['secrets:get-all-api-keys']()).toEqual({ openai: 'own', openaiBaseURL });

  await channels['secrets:set-openai-base-url']({ url: ' ' });
  expect(await channels['secrets:get-all-api-keys']()).toEqual({ openai: 'own' });
});
