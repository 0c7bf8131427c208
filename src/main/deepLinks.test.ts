/*
 * Hands links to `handleDeepLink` with a mocked `emit` and a mocked question, and compares the
 * events that come out. The table covers sign-ins that began here, restore requests and links that
 * must lead to nothing; a separate test covers sign-ins that began elsewhere.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { findDeepLink, handleDeepLink } from './deepLinks.ts';

const log = vi.spyOn(console, 'log');
beforeEach(() => void log.mockReturnValue());
afterEach(() => log.mockReset());

/**
 * By default the sign-in began here and a question would be declined, so an event shows that
 * nobody had to be asked.
 */
async function open(link: string, { begunHere = true, confirmed = false } = {}) {
  const emit = vi.fn();
  const ask = vi.fn(async (_question: { title: string }) => confirmed);
  await handleDeepLink(link, { auth: { claimSignIn: () => begunHere }, emit, questions: { ask } });
  return { sent: emit.mock.calls, asked: ask.mock.calls.length > 0, question: ask.mock.lastCall?.[0] };
}

const signIn = (accessToken: string, refreshToken = '') => ['auth:callback', { accessToken, refreshToken }];
const restore = (token: string) => ['sync:restore-request', { token }];

// Rows without a second value expect no event. `access_token` wins over `token`, an empty one
// gives way to it, and `r%2B1` is decoded to `r+1`.
it.each<[link: string, sent?: unknown[]]>([
  ['zorvanta://auth?access_token=secret&refresh_token=r%2B1&token=other', signIn('secret', 'r+1')],
  ['zorvanta://auth/?token=secret', signIn('secret')],
  ['zorvanta://auth/callback?access_token=&token=secret#part', signIn('secret')],
  ['zorvanta://restore?token=secret', restore('secret')],
  ['zorvanta://auth'],
  ['zorvanta://auth?refresh_token=secret'],
  ['zorvanta://restore?access_token=secret'],
  ['zorvanta://restore'],
  ['zorvanta://other?token=secret'],
  ['zorvanta://?token=secret'],
  ['zorvanta://auth:x?token=secret'],
])('%s', async (link, sent) => {
  expect((await open(link)).sent).toEqual(sent ? [sent] : []);
  expect(log.mock.calls.join()).not.toContain('secret');
});

it('lets only the user accept a sign-in that did not begin here, and says whose it is', async () => {
  // The e-mail address is read from the middle one of three parts separated by dots, as in a JWT;
  // the outer two are mere filler.
  const payload = Buffer.from(JSON.stringify({ email: 'mallory@evil.test' })).toString('base64url');
  const token = `a.${payload}.b`;
  const link = `zorvanta://auth?token=${token}`;
  expect(await open(link)).toMatchObject({ asked: false, sent: [signIn(token)] });
  expect(await open(link, { begunHere: false })).toMatchObject({
    sent: [],
    question: { title: 'Sign in as mallory@evil.test?' },
  });
  expect(await open(link, { begunHere: false, confirmed: true })).toMatchObject({ sent: [signIn(token)] });
  expect(await open('zorvanta://auth?token=', { begunHere: false })).toMatchObject({
    asked: false,
    sent: [],
  });
  // A token without a readable payload names nobody, yet the user is still asked.
  expect(await open('zorvanta://auth?token=a', { begunHere: false })).toMatchObject({
    asked: true,
    sent: [],
  });
});

it('finds the link among other parameters', () => {
  expect(findDeepLink(['--flag', 'zorvanta://a', 'zorvanta://b'])).toBe('zorvanta://a');
  // An argument has to begin with the scheme; containing it further on is not enough.
  expect(findDeepLink(['https://x.test/?zorvanta://auth'])).toBe(undefined);
});
