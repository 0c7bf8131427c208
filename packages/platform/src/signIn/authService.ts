// Keeps the user signed in to the web service. The state is for the screens; requests and agents ask for tokens.
import { pause, within } from '@zorvanta/engine-core';
import type { AuthUser, SignInTokens } from '@zorvanta/shared/records';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { logOf } from '../bridge/telemetry.ts';
import type { RequestAccount } from '../bridge/webClient.ts';
import {
  type AuthError,
  type AuthState,
  authReadyAtom,
  authStateAtom,
  hasAuthSessionAtom,
  recordsOwnerAtom,
} from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import type { SignInService } from '../state/signInService.ts';
import { showToast } from '../state/toasts.ts';
import {
  askForBrowserSession,
  askForUser,
  endBrowserSession,
  isFailureOfNetwork,
  isHardRefusal,
  renewTokens,
} from './authRequests.ts';
import { clearEngineSessionToken } from './engineSessionToken.ts';
import { lifeOfToken, type SignIn, tokenStore, withEnd } from './tokens.ts';

/** Never with a token. */
const log = logOf('authService');

/** So long before its end a token is renewed, and a short one after half of its life. */
const LEAD_MS = 300_000;
/** Renewals that follow each other sooner would be a loop, whatever tokens and clocks say. */
const SHORTEST_PAUSE_MS = 30_000;
/** Browsers fire a longer timer at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

const ATTEMPTS = 3;
const LONGEST_RETRY_DELAY_MS = 120_000;
const SOFT_FAILURE_RETRY_DELAYS = [5000, 15_000, 30_000, 60_000, LONGEST_RETRY_DELAY_MS];
/** A request goes without a new token sooner than the user waits for a list that lies on this machine as well. */
const REQUEST_PATIENCE_MS = 5000;
const BROWSER_CHECK_PAUSE_MS = 5000;

/** Until the web service has said whose tokens these are. */
const NOBODY: AuthUser = { id: '', email: '', role: '' };

export interface AuthServiceOptions {
  baseUrl: string;
  /** Loads the window anew: what it holds belongs to somebody else than the user who signs in now. */
  openAnew(): void;
}

export class AuthService implements SignInService, RequestAccount {
  readonly #options: AuthServiceOptions;
  readonly #store = tokenStore();
  /** Whoever has waited for an answer sees by it whether the answer still concerns anybody. */
  #signIn: SignIn | null = null;
  /** The same for those who are not signed in yet: only the last sign-in counts, and none that began before a sign-out. */
  #begun = 0;
  #storing: Promise<void> = Promise.resolve();
  readonly #started = Promise.withResolvers<void>();
  #renewal: Promise<boolean> | undefined;
  #renewedAt = Number.NEGATIVE_INFINITY;
  /** When a token was last renewed because the service had refused it. */
  #replacedAt = Number.NEGATIVE_INFINITY;
  #softFailures = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #browserCheckedAt = Number.NEGATIVE_INFINITY;

  constructor(options: AuthServiceOptions) {
    this.#options = options;
  }

  /** Goes on with the sign-in of the last start, and gives its user. Waits for no request. */
  async start(): Promise<AuthUser | null> {
    // First of all: the answer of a sign-in may arrive at any moment.
    getDesktopApi()?.auth.onAuthCallback(async tokens => {
      // Before that, it would take the place of whoever is signed in.
      await this.#started.promise;
      this.handleAuthCallback(tokens).catch(error => {
        showToast(appStore, failureText(error, 'You could not be signed in.'), { kind: 'error' });
      });
    });
    const stored = await this.#store.getData();
    const isKnown = Boolean(stored?.user.id);
    if (stored && isKnown) this.#resume(stored);
    // In a browser its own sign-in may still turn up.
    else this.#show(getDesktopApi() ? 'unauthenticated' : 'unknown');
    if (stored && !isKnown) this.#confirm(stored, this.#begun).catch(() => {});
    this.#started.resolve();
    if (!getDesktopApi()) {
      void this.#followBrowser();
      window.addEventListener('storage', () => void this.#followTabs());
    }
    window.addEventListener('online', () => this.#wake());
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'visible') this.#wake();
    });
    return isKnown ? stored!.user : null;
  }

  // ---- For requests and agents

  userId(): string | null {
    return appStore.get(recordsOwnerAtom);
  }

  async getToken(): Promise<string | null> {
    if (!this.#isUsable && this.#mayRenew) await within(REQUEST_PATIENCE_MS, this.#renew());
    return this.#isUsable ? (this.#signIn?.accessToken ?? null) : null;
  }

  async replaceToken(refused: string): Promise<string | null> {
    const held = this.#signIn?.accessToken;
    if (held && held !== refused) return held;
    // Where even new tokens are refused, another one changes nothing.
    if (!this.#mayRenew || Date.now() - this.#replacedAt < SHORTEST_PAUSE_MS) return null;
    const renewal = this.#renew().then(isRenewed => {
      if (isRenewed) this.#replacedAt = Date.now();
      return isRenewed;
    });
    return (await within(REQUEST_PATIENCE_MS, renewal)) ? (this.#signIn?.accessToken ?? null) : null;
  }

  /** Agents do not wait for a service that is away: whoever was signed in still is. */
  async ensureAuthenticated(): Promise<boolean> {
    await this.getToken();
    return this.#signIn !== null;
  }

  /** A token that was renewed just now counts: if it seems to have ended, the clocks differ. */
  get #isUsable(): boolean {
    const { expiresAt = 0 } = this.#signIn ?? {};
    return this.#signIn !== null && (expiresAt > Date.now() || this.#isRenewedJustNow);
  }

  get #isRenewedJustNow(): boolean {
    return Date.now() - this.#renewedAt < SHORTEST_PAUSE_MS;
  }

  /** While the service is away, the timer asks. Every request would begin three more attempts. */
  get #mayRenew(): boolean {
    return this.#signIn !== null && appStore.get(authStateAtom).status !== 'auth_error';
  }

  // ---- For the screens

  async openSignIn(): Promise<void> {
    await getDesktopApi()?.auth.openSignIn();
  }

  async handleAuthCallback(tokens: SignInTokens): Promise<boolean> {
    const received = withEnd(tokens, getDesktopApi() ? { user: NOBODY } : { user: NOBODY, isBrought: true });
    // They come only once. Whoever is signed in stays so until they have proved good.
    if (!this.#signIn) await this.#store.setData(received);
    return this.#confirm(received, ++this.#begun);
  }

  async retryAuth(): Promise<void> {
    this.#softFailures = 0;
    if (appStore.get(authStateAtom).status === 'auth_error') await this.#renew();
  }

  dismissAuthError(): void {
    const { status, error } = appStore.get(authStateAtom);
    if (status !== 'auth_error' || !error) return;
    clearTimeout(this.#timer);
    this.#show(status, { ...error, retryAt: null });
  }

  async signOut(work: () => Promise<void>): Promise<void> {
    const signIn = this.#signIn;
    this.#leave();
    try {
      // What is just being stored would come back after the deletion.
      await this.#storing;
      await work();
    } catch (error) {
      if (signIn) this.#resume(signIn);
      throw error;
    }
    if (!getDesktopApi()) await endBrowserSession(this.#options.baseUrl).catch(() => {});
    await this.#store.clearData();
  }

  // ---- The life of a sign-in

  /** Shows new tokens to the service. Fails when it cannot tell whose they are, and asks again by itself. */
  async #confirm(received: SignIn, number: number, failures = 0): Promise<boolean> {
    const isOver = () => number !== this.#begun;
    const before = this.#signIn;
    let tokens = received;
    try {
      if (received.expiresAt <= Date.now() && received.refreshToken) {
        tokens = withEnd(await renewTokens(this.#options.baseUrl, received.refreshToken), received);
        if (!before && !isOver()) await this.#store.setData(tokens);
      }
      const user = await askForUser(this.#options.baseUrl, tokens.accessToken);
      if (isOver()) return false;
      await this.#begin({ ...tokens, user });
      return true;
    } catch (error) {
      if (isOver()) return false;
      log('error', 'auth_callback_failed', { error: String(error) });
      const isAlone = !before && !this.#signIn;
      if (isHardRefusal(error)) {
        if (isAlone) await this.#store.clearData();
        return false;
      }
      const delay = SOFT_FAILURE_RETRY_DELAYS[failures];
      if (isAlone && delay !== undefined) {
        const again = () => void this.#confirm(tokens, number, failures + 1).catch(() => {});
        clearTimeout(this.#timer);
        this.#timer = setTimeout(again, delay);
      }
      throw new Error('The web service could not be asked whose sign-in this is. Please try again.', {
        cause: error,
      });
    }
  }

  async #begin(signIn: SignIn): Promise<void> {
    await this.#store.setData(signIn);
    log('info', 'auth_callback_ok', {});
    if (signIn.user.id === this.userId()) return this.#hold(signIn);
    this.#leave();
    this.#options.openAnew();
  }

  #resume(stored: SignIn): void {
    this.#signIn = stored;
    if (stored.expiresAt > Date.now()) {
      this.#show('authenticated');
      this.#schedule();
    } else {
      // The screens show what lies on this machine meanwhile.
      this.#show('refreshing');
      void this.#renew();
    }
  }

  #hold(signIn: SignIn): void {
    this.#signIn = signIn;
    this.#renewedAt = Date.now();
    this.#softFailures = 0;
    this.#show('authenticated');
    this.#schedule();
  }

  /** Nothing goes out in the user's name any more, and no answer that is still on its way brings them back. */
  #leave(): void {
    clearTimeout(this.#timer);
    this.#begun++;
    this.#signIn = null;
    this.#renewal = undefined;
    clearEngineSessionToken();
  }

  /** The service has ended it. Chats and changes stay for when the user comes back. */
  async #end(): Promise<void> {
    this.#leave();
    this.#show('unauthenticated');
    await this.#store.clearData();
  }

  // ---- Renewal

  #wake(): void {
    const { status } = appStore.get(authStateAtom);
    if (status === 'authenticated') this.#schedule();
    else if (status === 'auth_error') void this.#renew();
    if (!getDesktopApi()) void this.#followBrowser();
  }

  /** Renews the token when its time has come, now or later. */
  #schedule(): void {
    clearTimeout(this.#timer);
    if (!this.#signIn) return;
    const { accessToken, refreshToken, expiresAt } = this.#signIn;
    const lead = refreshToken ? Math.min(LEAD_MS, lifeOfToken(accessToken) / 2) : 0;
    const wait = Math.max(expiresAt - lead, this.#renewedAt + SHORTEST_PAUSE_MS) - Date.now();
    if (wait <= 0) void this.#renew();
    else this.#timer = setTimeout(() => this.#schedule(), Math.min(wait, LONGEST_TIMER_MS));
  }

  /** One at a time, because a refresh token serves only once. Tells whether the user is signed in then. */
  #renew(): Promise<boolean> {
    if (this.#renewal) return this.#renewal;
    const renewal = this.#tryToRenew().finally(() => {
      if (this.#renewal === renewal) this.#renewal = undefined;
    });
    this.#renewal = renewal;
    return renewal;
  }

  async #tryToRenew(): Promise<boolean> {
    clearTimeout(this.#timer);
    const before = this.#signIn;
    if (!before) return false;
    const isOver = () => this.#signIn !== before;
    let failure: unknown;
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      if (attempt > 0) await pause(1000 * 2 ** (attempt - 1));
      if (isOver()) break;
      this.#show('refreshing');
      try {
        const renewed = await this.#exchange(before, isOver);
        if (renewed) this.#hold(renewed);
        if (renewed) log('info', 'token_refreshed', {});
        break;
      } catch (error) {
        if (isOver()) break;
        log('warn', 'refresh_attempt_failed', { attempt: attempt + 1, error: String(error) });
        if (isHardRefusal(error)) {
          await this.#end();
          return false;
        }
        failure = error;
      }
    }
    if (isOver()) return this.#signIn !== null;
    this.#waitForService(failure);
    return false;
  }

  /** Nothing when the sign-in was left meanwhile. */
  async #exchange(before: SignIn, isOver: () => boolean): Promise<SignIn | undefined> {
    return navigator.locks.request('zorvanta:sign-in', async () => {
      // In a browser another tab may have spent the refresh token, and then holds the next one.
      const stored = await this.#store.getData();
      if (isOver()) return undefined;
      if (stored?.user.id === before.user.id && stored.accessToken !== before.accessToken) return stored;
      const signIn = withEnd(await this.#newTokens(before), before);
      if (isOver()) return undefined;
      // The old ones are worth nothing now, so a disk that fails must not end the sign-in before the window does.
      this.#storing = this.#store.setData(signIn).catch(error => {
        log('error', 'token_not_stored', { error: String(error) });
      });
      await this.#storing;
      return isOver() ? undefined : signIn;
    });
  }

  async #newTokens({ refreshToken, user, isBrought }: SignIn): Promise<SignInTokens> {
    const { baseUrl } = this.#options;
    try {
      if (refreshToken) return await renewTokens(baseUrl, refreshToken);
      throw Object.assign(new Error('The sign-in has ended'), { status: 401 });
    } catch (error) {
      // The session of the browser may outlive the tokens that it has given.
      const isOfBrowser = !getDesktopApi() && !isBrought;
      const session = isOfBrowser && isHardRefusal(error) && (await askForBrowserSession(baseUrl));
      if (session && session.user.id === user.id) return session;
      throw error;
    }
  }

  /** However long it is away: agents elsewhere go on meanwhile, and nobody else asks for what they have found. */
  #waitForService(failure: unknown): void {
    const delay = SOFT_FAILURE_RETRY_DELAYS[this.#softFailures++] ?? LONGEST_RETRY_DELAY_MS;
    this.#timer = setTimeout(() => void this.#renew(), delay);
    this.#show('auth_error', {
      type: isFailureOfNetwork(failure) ? 'network' : 'unknown',
      message: failureText(failure, 'Token refresh failed'),
      retryAt: Date.now() + delay,
      retryCount: this.#softFailures,
    });
  }

  // ---- For a page that runs in a browser

  /** There the web service's own pages sign people in and out, and this page follows. */
  async #followBrowser(): Promise<void> {
    if (Date.now() - this.#browserCheckedAt < BROWSER_CHECK_PAUSE_MS) return;
    this.#browserCheckedAt = Date.now();
    const begun = this.#begun;
    // It may still wait for the service to say whose it is.
    if ((await this.#store.getData())?.isBrought) return;
    try {
      const session = await askForBrowserSession(this.#options.baseUrl);
      if (begun !== this.#begun) return;
      if (!session) await this.#end();
      else if (session.user.id !== this.#signIn?.user.id) await this.#begin(withEnd(session, session));
    } catch {
      // Nobody knows better than what is stored here, by any tab: all of them show the same.
      if (!this.#signIn && !(await this.#store.getData())) this.#show('unauthenticated');
    }
  }

  /** A tab in which the user signs in again next tells all screens, here as well, and what they ask for then needs a token. */
  async #followTabs(): Promise<void> {
    if (appStore.get(hasAuthSessionAtom)) return;
    const stored = await this.#store.getData();
    if (!this.#signIn && stored && stored.user.id === this.userId()) this.#resume(stored);
  }

  #show(status: AuthState['status'], error: AuthError | null = null): void {
    const { status: before } = appStore.get(authStateAtom);
    const { user = null, expiresAt = null } = this.#signIn ?? {};
    appStore.set(authStateAtom, { status, user, expiresAt, error });
    if (status !== 'unknown') appStore.set(authReadyAtom, true);
    if (status !== before) log('info', 'auth_state_change', { from: before, to: status });
  }
}
