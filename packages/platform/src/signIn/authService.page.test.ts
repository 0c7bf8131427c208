/*
 * Runs the sign-in service in a page against a simulated web service, on a faked clock. Each test
 * starts from a fake desktop host whose stored sign-in is a plain variable; those that stub the
 * host away follow the path of a browser tab, with its own token store. Tests change the service's
 * answers through `disturb`, move time with `pass`, and read the result from the shared
 * `appStore`, the stored tokens and the count of renewals.
 */
import type { AuthData, SignInTokens } from '@zorvanta/shared/records';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService, silence, webPage } from '../../../../tests/stand/service/service.ts';
import { createApiClient, setWebClient } from '../bridge/webClient.ts';
import { authStateAtom, recordsOwnerAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { AuthService } from './authService.ts';
import { clearEngineSessionToken, getEngineSessionToken } from './engineSessionToken.ts';
import { webAuthTokenStore } from './tokens.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

let stand: StandService;
/** What the host keeps, and how it hands over what a link has brought. */
let stored: AuthData | null;
let followLink: (tokens: SignInTokens) => void;
let openedAnew: number;
let started: AuthService[];

beforeEach(() => {
  vi.useFakeTimers({ now: Date.now() });
  stand = new StandService();
  stored = null;
  openedAnew = 0;
  started = [];
  vi.stubGlobal('desktopAPI', {
    auth: {
      getData: async () => stored,
      async setData(data: AuthData) {
        stored = data;
      },
      async clearData() {
        stored = null;
      },
      onAuthCallback(listener: typeof followLink) {
        followLink = listener;
      },
    },
  });
  answerPage(stand);
  // The browser's own locks take real time, and more of it on a busy machine, while the clock here jumps for hours.
  let last: Promise<unknown> = Promise.resolve();
  vi.spyOn(navigator.locks, 'request').mockImplementation((async (
    _: string,
    work: () => Promise<unknown>,
  ) => {
    // Works run strictly one after another, as under the real exclusive lock. `last` swallows a
    // failure so that the next in line still gets its turn, while the caller receives `result`
    // with the failure in it.
    const before = last;
    const result = before.then(work);
    last = result.catch(() => {});
    return result;
  }) as typeof navigator.locks.request);
  // Anna owns the records here, so her sign-in is held in place. Any other user makes the service
  // open the window anew.
  appStore.set(recordsOwnerAtom, 'u-anna');
});
afterEach(async () => {
  // Signing out stops the timer and voids pending answers, so no service reaches into the next
  // test. It has to happen while the fake clock and the fake host are still in place.
  for (const service of started) await service.signOut(async () => {});
  setWebClient(undefined);
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  stand.demandRightUse();
});

async function start(): Promise<AuthService> {
  const service = new AuthService({ baseUrl: SERVICE_URL, openAnew: () => openedAnew++ });
  started.push(service);
  await service.start();
  return service;
}

/**
 * Taken while the module loads, before the clock is faked, so it keeps counting real time.
 */
const wait = window.setTimeout.bind(window);

/** From timer to timer; between them requests get the real time in which they are read and answered. */
async function pass(milliseconds: number): Promise<void> {
  const end = Date.now() + milliseconds;
  // So that the last timer of all is the end. A day is less than a browser's longest one.
  const day = 24 * HOUR;
  const endDay = () => void (Date.now() < end && setTimeout(endDay, day));
  // The odd remainder goes first, then whole days. For 719 hours and a second that is one timer of
  // 23 hours and a second, then 29 of a day, the last of them exactly at the end. Without it the
  // clock could jump past the end to some later timer.
  setTimeout(endDay, milliseconds % day);
  while (Date.now() < end) {
    await vi.advanceTimersToNextTimerAsync();
    await new Promise(resolve => wait(resolve, 4));
  }
}

const status = () => appStore.get(authStateAtom).status;
const signInAs = (name: string) => stand.accounts.issue(stand.accounts.named(name));

async function startSignedIn(): Promise<AuthService> {
  const service = await start();
  expect(await service.handleAuthCallback(signInAs('Anna'))).toBe(true);
  return service;
}

test('a link signs in, and the next start goes on after the token has ended', async () => {
  const printed = (['log', 'info', 'warn', 'error', 'debug'] as const).map(name => vi.spyOn(console, name));
  await start();
  expect(status()).toBe('unauthenticated');
  followLink(signInAs('Anna'));
  await vi.waitUntil(() => status() === 'authenticated');
  expect(appStore.get(authStateAtom).user).toMatchObject({ id: 'u-anna', email: 'anna@shop.test' });

  // Drops the renewal planned by the first service, so the one counted below belongs to the second
  // start. The request, the agent and the start itself share it.
  vi.clearAllTimers();
  vi.setSystemTime(Date.now() + 10 * HOUR);
  const service = await start();
  expect(status()).toBe('refreshing');
  // A request, and an agent that begins, wait for the new token.
  const answer = createApiClient(SERVICE_URL, service).fetch('/api/users/me');
  expect(await service.ensureAuthenticated()).toBe(true);
  expect((await answer).status).toBe(200);
  expect(stand.accounts.renewals).toBe(1);
  expect(stand.accounts.isToldIn(JSON.stringify(printed.map(spy => spy.mock.calls)))).toBe(false);
});

// A token is renewed five minutes before its end, or at half its life if that is shorter, but not
// within 30 seconds of the last renewal. An hour gives renewals at 55, 110 and 165 minutes, so
// three in three hours. A minute and a second both come down to one in 30 seconds, so 20 in ten
// minutes. Thirty days fall due five minutes before the end: none after 719 hours, one after 720.
test.each([
  { name: 'an hour', life: HOUR, ahead: 0, during: 3 * HOUR, renewals: 3 },
  { name: 'an hour, by a clock that is ahead', life: HOUR, ahead: HOUR, during: 3 * HOUR, renewals: 3 },
  { name: 'an hour, by a clock that is behind', life: HOUR, ahead: -HOUR, during: 3 * HOUR, renewals: 3 },
  { name: 'a minute', life: MINUTE, ahead: 0, during: 10 * MINUTE, renewals: 20 },
  { name: 'a second', life: 1000, ahead: 0, during: 10 * MINUTE, renewals: 20 },
  // Longer than any timer of a browser.
  { name: '30 days', life: 720 * HOUR, ahead: 0, during: 719 * HOUR, renewals: 0 },
  { name: '30 days, nearly over', life: 720 * HOUR, ahead: 0, during: 720 * HOUR, renewals: 1 },
])('a sign-in whose tokens live $name is renewed in time, and never in a loop', async row => {
  Object.assign(stand.accounts, { tokenLifeMs: row.life, clockAheadMs: row.ahead });
  await startSignedIn();
  // The extra second lets a renewal that falls due right at the end still be counted.
  await pass(row.during + 1000);
  expect(stand.accounts.renewals).toBe(row.renewals);
  expect(status()).toBe('authenticated');
});

test.each([
  ['fails', () => json({}, 503)],
  ['is too busy', () => json({}, 429)],
  ['says nothing', silence],
  ['is out of reach', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['is hidden behind a web page', () => webPage()],
  ['is hidden behind a web page that refuses', () => webPage(403)],
])('while the service %s the user stays signed in, and nobody hurries it', async (_, answer) => {
  const service = await startSignedIn();
  const client = createApiClient(SERVICE_URL, service);
  stand.disturb = answer;
  await pass(HOUR);
  expect(status()).toBe('auth_error');
  const tries = () => stand.requests.filter(request => request === 'POST /api/auth/refresh').length;
  const before = tries();
  // Renewal begins at 55 minutes. Each round makes three tries, with pauses of one and two
  // seconds, and the rounds are 5, 15, 30, 60 and 120 seconds apart. They start at about 0, 8, 26,
  // 59, 122 and 245 seconds, so six rounds fit into the last five minutes: 18 tries.
  expect(before).toBeLessThanOrEqual(18);
  // The token has ended: such requests would only be refused.
  expect((await client.fetch('/api/users/me')).status).toBe(401);
  // In the state `auth_error` requests start no renewal of their own; that is left to the timer
  // and to `retryAuth`.
  expect(tries()).toBe(before);

  stand.disturb = () => undefined;
  await service.retryAuth();
  expect(status()).toBe('authenticated');
  expect((await client.fetch('/api/users/me')).status).toBe(200);
});

test('however long the service was away, a sign-in comes back by itself', async () => {
  await startSignedIn();
  stand.disturb = () => json({}, 503);
  await pass(2 * HOUR);
  stand.disturb = () => undefined;
  // Retries are at most two minutes apart, plus the few seconds that a round of tries takes.
  await pass(3 * MINUTE);
  expect(status()).toBe('authenticated');
});

test('a refused token is replaced once for all who hold it, and not again where new ones are refused too', async () => {
  const client = createApiClient(SERVICE_URL, await startSignedIn());
  stand.accounts.revoke();
  const ask = async () => (await client.fetch('/api/users/me')).status;
  expect(await Promise.all([ask(), ask(), ask()])).toEqual([200, 200, 200]);
  expect(stand.accounts.renewals).toBe(1);

  // Gets past the 30 seconds in which a refused token is not replaced again. The first of the five
  // requests then causes the second renewal, and the other four fall within the new pause.
  await pass(MINUTE);
  stand.disturb = ({ path }) => (path === '/api/users/me' ? json({}, 401) : undefined);
  for (let i = 0; i < 5; i++) expect(await ask()).toBe(401);
  expect(stand.accounts.renewals).toBe(2);
  expect(status()).toBe('authenticated');
});

test('a sign-in that the service has ended is over, and its user may come back', async () => {
  const service = await startSignedIn();
  stand.accounts.revoke({ signIns: true });
  expect((await createApiClient(SERVICE_URL, service).fetch('/api/users/me')).status).toBe(401);
  // The refresh token is refused as well, which ends the sign-in. The owner of the records stays,
  // so Anna's return needs no new window.
  expect([status(), stored, appStore.get(recordsOwnerAtom)]).toEqual(['unauthenticated', null, 'u-anna']);
  expect(await service.ensureAuthenticated()).toBe(false);
  expect(await service.handleAuthCallback(signInAs('Anna'))).toBe(true);
  expect([status(), openedAnew]).toEqual(['authenticated', 0]);
});

test('nothing that is still on its way brings back a user who signs out', async () => {
  const service = await startSignedIn();
  const engineToken = vi.fn();
  setWebClient(createApiClient(SERVICE_URL, service));
  const answered = Promise.withResolvers<undefined>();
  stand.disturb = () => answered.promise;
  await pass(56 * MINUTE);
  void getEngineSessionToken().then(engineToken);
  expect(status()).toBe('refreshing');
  const byLink = service.handleAuthCallback(signInAs('Anna'));
  // `signOut` leaves the sign-in before it calls this work. The answers are released only here, so
  // the renewal, the link and the engine token all come back to a sign-in that is already gone.
  await service.signOut(async () => {
    answered.resolve(undefined);
    expect(await byLink).toBe(false);
    await vi.waitUntil(() => stand.accounts.renewals === 1 && engineToken.mock.calls.length === 1);
  });
  await pass(HOUR);
  expect(stored).toBeNull();
  expect(await service.getToken()).toBeNull();
  expect(stand.accounts.renewals).toBe(1);
});

test('for another user the window is opened anew, and until then nothing leaves in their name', async () => {
  const service = await startSignedIn();
  expect(await service.handleAuthCallback(signInAs('Ben'))).toBe(true);
  expect(openedAnew).toBe(1);
  expect(stored?.user.id).toBe('u-ben');
  // The real `openAnew` would load the window again. Here it just counts, which leaves the state
  // in between open to inspection.
  expect(await service.getToken()).toBeNull();
});

test('tokens that nobody knows sign nobody in, and take nobody’s place', async () => {
  const service = await start();
  const madeUp = { accessToken: 'a.e30.c', refreshToken: 'r' };
  expect(await service.handleAuthCallback(madeUp)).toBe(false);
  expect([status(), stored]).toEqual(['unauthenticated', null]);
  await service.handleAuthCallback(signInAs('Anna'));
  // With nobody signed in, the tokens above were stored first and cleared on refusal. Now Anna is
  // signed in, so these are not stored at all unless they prove good.
  expect(await service.handleAuthCallback(madeUp)).toBe(false);
  expect(stored?.user.id).toBe('u-anna');
  expect(await service.getToken()).toBe(stored?.accessToken);
});

test('tokens that could not be shown to the service yet are not lost', async () => {
  const service = await start();
  stand.disturb = () => json({}, 503);
  await expect(service.handleAuthCallback(signInAs('Anna'))).rejects.toThrow('could not be asked');
  expect(status()).toBe('unauthenticated');
  stand.disturb = () => undefined;
  // The first retry of an unconfirmed sign-in comes after five seconds, without any call from
  // outside.
  await pass(5000);
  expect(status()).toBe('authenticated');
});

test('the token for agents elsewhere is asked for once, and again shortly before its end', async () => {
  setWebClient(createApiClient(SERVICE_URL, await startSignedIn()));
  const [first, same] = await Promise.all([getEngineSessionToken(), getEngineSessionToken()]);
  expect(same).toBe(first);
  // The two steps enclose the change: at 269 seconds the first token still serves, at 271 a new
  // one is fetched.
  await pass(269_000);
  expect(await getEngineSessionToken()).toBe(first);
  await pass(2000);
  const second = await getEngineSessionToken();
  expect(second).not.toBe(first);
  clearEngineSessionToken();
  expect(await getEngineSessionToken()).not.toBe(second);
});

test('in a browser, the page follows whoever signs in and out there', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  stand.accounts.browserMember = stand.accounts.named('Anna');
  await start();
  await vi.waitUntil(() => status() === 'authenticated');
  stand.accounts.browserMember = undefined;
  // The browser's session is not asked for again within five seconds of the last time, so the
  // event below would otherwise do nothing.
  await pass(MINUTE);
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitUntil(() => status() === 'unauthenticated');
  expect(stand.accounts.renewals).toBe(0);
});

test('a tab whose user has signed in again in another one is signed in before its screens ask for anything', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  const service = await start();
  await vi.waitUntil(() => status() === 'unauthenticated');
  const anna = stand.accounts.named('Anna');
  const signIn = { ...signInAs('Anna'), user: anna, expiresAt: Date.now() + HOUR };
  await webAuthTokenStore.setData(signIn);
  // A browser sends this event to the other tabs, not to the one that wrote, so the test has to
  // send it itself.
  window.dispatchEvent(new StorageEvent('storage'));
  await vi.waitUntil(() => status() === 'authenticated');
  expect((await createApiClient(SERVICE_URL, service).fetch('/api/users/me')).status).toBe(200);
});

test('a tab that goes away while it asks who is signed in signs no other tab out', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  const answer = Promise.withResolvers<undefined>();
  stand.disturb = () => answer.promise;
  await start();
  await vi.waitUntil(() => stand.requests.length === 1);
  const anna = stand.accounts.named('Anna');
  // Stands for another tab that signs in while this one still waits. When the question then fails,
  // the stored sign-in keeps this tab from showing `unauthenticated`.
  await webAuthTokenStore.setData({ ...signInAs('Anna'), user: anna, expiresAt: Date.now() + HOUR });
  const shown = vi.spyOn(appStore, 'set');
  answer.reject(new TypeError('Failed to fetch'));
  await pass(MINUTE);
  expect(shown.mock.calls.map(([, value]) => (value as { status?: string })?.status)).not.toContain(
    'unauthenticated',
  );
});

test('whoever is signed in in the browser stays so when the tokens of this page have ended', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  stand.accounts.browserMember = stand.accounts.named('Anna');
  const service = await start();
  await vi.waitUntil(() => status() === 'authenticated');
  stand.accounts.revoke({ signIns: true });
  // The refusal of the page's own tokens leads to the browser's session, which supplies new ones
  // because it belongs to the same user.
  expect((await createApiClient(SERVICE_URL, service).fetch('/api/users/me')).status).toBe(200);
  expect(status()).toBe('authenticated');
});

test.each(['nobody', 'Ben'])(
  'a token that the user brings to a browser signs them in for good, while %s is signed in there',
  async name => {
    vi.stubGlobal('desktopAPI', undefined);
    stand.accounts.browserMember = stand.accounts.named(name);
    appStore.set(recordsOwnerAtom, null);
    const service = await start();
    await pass(MINUTE);
    expect(await service.handleAuthCallback(signInAs('Anna'))).toBe(true);
    // Plays the reloaded window: the records now belong to Anna, and a second service starts from
    // the stored tokens. As these were brought by the user, the browser's own session is not
    // consulted, whoever it belongs to.
    appStore.set(recordsOwnerAtom, 'u-anna');
    const anew = await start();
    await pass(2 * HOUR);
    expect([status(), appStore.get(authStateAtom).user?.id]).toEqual(['authenticated', 'u-anna']);
    expect((await createApiClient(SERVICE_URL, anew).fetch('/api/users/me')).status).toBe(200);
  },
);

test('agents do not wait for a service that is away', async () => {
  const service = await startSignedIn();
  await pass(50 * MINUTE);
  stand.disturb = silence;
  await pass(HOUR);
  const asked = Date.now();
  const answer = service.ensureAuthenticated();
  // A caller waits at most five seconds for a renewal. The clock stands still after this step, so
  // the answer has to be there within these ten.
  await pass(10_000);
  expect(await answer).toBe(true);
  expect(Date.now() - asked).toBeLessThan(11_000);
});
