/*
 * Checks how a saved sign-in travels between browser sessions: seeding copies a project's profile
 * into a session's config, and capturing reads the browser's state and saves it under the account
 * that signed in. Hand-made services hold just the methods that a case needs, and saved profiles
 * land in an array that the case then compares with what it expects. The cases share one profile,
 * which they read and do not change.
 */
import type { ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { IComputerUseService, StorageState } from '../contracts/browserService.ts';
import type { ISecretsService } from '../contracts/services.ts';
import { captureProjectBrowserProfile, seedSessionAuthProfile } from './browserProfile.ts';

/**
 * The second origin has no entries, so seeding drops it and counts 1 origin, while capturing saves
 * both.
 */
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
  // Seeding puts a new object in `session.config`, so the result is read from the session and not
  // from the argument.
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

// The first two settings return before the profile is asked for. A rejected read is caught and
// counts as no profile.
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

test.each([
  ['a changed password', 'ann@shop.test (2)'],
  ['an account that is called as somebody else signs in', 'Buyer'],
])('whoever signs in with %s is still the same', async (_, credential) => {
  const kept: object[] = [];
  const computerUseService = {
    getStorageState: async () => profile,
    saveProjectProfile: async (_project: string, saved: object) => void kept.push(saved),
  } as Partial<IComputerUseService> as IComputerUseService;
  // "Buyer" is the name of one account and the login of another; the one that bears the name has
  // to win.
  const accounts = [
    { name: 'Buyer (2)', login: 'Buyer' },
    { name: 'Buyer', login: 'ann@shop.test' },
    { name: 'ann@shop.test (2)' },
  ];
  const secretsService = { listProjectCredentials: async () => accounts } as unknown as ISecretsService;
  await captureProjectBrowserProfile('s1', 'p1', { computerUseService, secretsService }, credential);
  expect(kept).toEqual([{ ...profile, account: 'Buyer', login: 'ann@shop.test' }]);
});

// The second state has no cookies and only the origin without entries, 0 + 0, so nothing may be
// saved over an earlier profile.
test.each<[string, StorageState, kept: object[], outcome: object]>([
  ['a sign-in is kept', profile, [{ ...profile, account: 'Buyer' }], { captured: true }],
  [
    'an empty browser replaces nothing',
    { cookies: [], origins: profile.origins.slice(1) },
    [],
    { captured: false, reason: 'empty' },
  ],
])('%s for the next session', async (_, state, expected, outcome) => {
  const kept: object[] = [];
  const computerUseService = {
    getStorageState: async () => state,
    saveProjectProfile: async (_project: string, saved: object) => void kept.push(saved),
  } as Partial<IComputerUseService> as IComputerUseService;
  // Without a credential service there are no accounts to compare with, so the typed name is kept
  // as it is, with no login.
  expect(await captureProjectBrowserProfile('s1', 'p1', { computerUseService }, 'Buyer')).toEqual(outcome);
  expect(kept).toEqual(expected);
  expect(await captureProjectBrowserProfile('s1', 'p1', {})).toEqual({
    captured: false,
    reason: 'unavailable',
  });
});
