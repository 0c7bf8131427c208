import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { TestKeychain } from '../../shell/testKeychain.fixture.ts';
import { SecretsStore } from '../secretsStore.ts';
import { createSecretsHandlers } from './secrets.ts';

let folder: string;
let service = '';
let channels: ReturnType<typeof createSecretsHandlers>;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'secrets-channels-'));
  const store = new SecretsStore({ folder, encryption: new TestKeychain() });
  channels = createSecretsHandlers(store, { getWebApiUrl: () => service, getAuthData: async () => null });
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

it('sends an account to the web service with its secret, and the page never sees that', async () => {
  const received: unknown[] = [];
  const server = createServer(async (request, response) => {
    const body = await text(request);
    received.push([request.method, request.url, JSON.parse(body)]);
    response.end(`{"entity":${body}}`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  service = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const account = { id: 'c/1', projectId: 'p1', name: 'admin' };
  const send = () => channels['secrets:send-project-credential'](account);
  const lost = await send();
  await channels['secrets:upsert-project-credential']({ ...account, secret: 'hunter "2' });
  const stored = await send();
  server.close();
  expect(lost).toMatchObject({ status: 422, body: expect.stringContaining('Enter its password again') });
  expect(received).toEqual([
    ['PUT', '/api/sync/entities/credentials/c%2F1', { ...account, secret: 'hunter "2' }],
  ]);
  expect(stored.status).toBe(200);
  expect(stored.body).not.toContain('hunter');
});
