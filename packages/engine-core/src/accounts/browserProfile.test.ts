import type { ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { IComputerUseService, StorageState } from '../contracts/browserService.ts';
import { seedSessionAuthProfile } from './browserProfile.ts';

const profile: StorageState = {
  cookies: [{ name: 'session' }],
  origins: [
    { origin: 'https://shop.test', localStorage: [{ name: 'token', value: 'a' }] },
    { origin: 'https://ads.test', localStorage: [] },
  ],
};

async function seed(config: Partial<SessionConfig>, getProjectProfile: () => Promise<StorageState | null>) {
  const session = { config } as ChatSession;
  const computerUseService = { getProjectProfile } as Partial<IComputerUseService> as IComputerUseService;
  const outcome = await seedSessionAuthProfile(session, 'p1', { computerUseService });
  return { outcome, config: session.config };
}

test('a session begins signed in as the last one ended', async () => {
  const { outcome, config } = await seed({ model: 'm' }, async () => profile);
  expect(outcome).toEqual({ seeded: true, cookies: 1, origins: 1 });
  expect(config).toEqual({
    model: 'm',
    seedCookies: profile.cookies,
    seedLocalStorage: [{ url: 'https://shop.test', items: { token: 'a' } }],
  });
});

test.each<[string, Partial<SessionConfig>, () => Promise<StorageState | null>]>([
  ['it must begin signed out', { forceLoggedOut: true }, async () => profile],
  ['the project keeps no profile', { persistBrowserProfile: false }, async () => profile],
  ['there is none', {}, async () => null],
  ['it cannot be read', {}, () => Promise.reject(new Error('No such file'))],
])('a session begins as it is when %s', async (_, given, getProfile) => {
  const { outcome, config } = await seed(given, getProfile);
  expect(outcome.seeded).toBe(false);
  expect(config).toEqual(given);
});
