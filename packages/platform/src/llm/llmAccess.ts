import type { ILlmAccessService } from '@zorvanta/engine-core';
import { type ApiKeyRecord, MODEL_PROVIDERS, type ModelProvider } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { logOf } from '../bridge/telemetry.ts';
import { getWebClient, type RequestError } from '../bridge/webClient.ts';
import { hasAuthSessionAtom, llmAccessAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { fetchLlmAccess, keepManagedKey, type LlmGrant, readManagedKey } from './managedAccess.ts';
import { type KeyStore, webKeys } from './webKeys.ts';

const log = logOf('llmAccessService');

const LLM_ACCESS_REVALIDATE_INTERVAL_MS = 60 * 60_000;
/** While the web service is away. */
const RETRY_DELAYS_MS = [2000, 5000, 15_000, 30_000, 60_000];

/** 1 for those who want to use their own keys although the web service grants one. */
const prefersOwnKeysAtom = persistedAtom('zorvanta:llm:prefer-byok', 0);

/** 1 since the web service has last said that it pays. */
export const wasManagedAtom = persistedAtom('zorvanta:llm:last-known-managed', 0);

/**
 * Knows which keys pay for model calls, and keeps `llmAccessAtom` up to date. Keys are read at each call and never kept,
 * so that a new one serves the very next call.
 */
export class LlmAccessService implements ILlmAccessService {
  #grant: LlmGrant = { mode: 'byok' };
  #timer: ReturnType<typeof setInterval> | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #failures = 0;
  /** Whoever asks later knows more. */
  #questions = 0;
  #publications = 0;
  /** The agents work elsewhere, with keys of their own. */
  othersPay = false;

  get #ownKeys(): KeyStore {
    return getDesktopApi()?.secrets ?? webKeys;
  }

  /** Without a web service, or without a sign-in there, the user's own keys are all there is. Never fails. */
  async initialize({ revalidate = false } = {}): Promise<void> {
    const question = ++this.#questions;
    clearTimeout(this.#retry);
    const client = getWebClient();
    if (!client || !appStore.get(hasAuthSessionAtom)) return this.#accept({ mode: 'byok' });
    this.#timer ??= setInterval(
      () => this.initialize({ revalidate: true }),
      LLM_ACCESS_REVALIDATE_INTERVAL_MS,
    );
    try {
      const grant = await fetchLlmAccess(client, `/api/llm/access${revalidate ? '?revalidate=1' : ''}`);
      if (question !== this.#questions) return;
      this.#failures = 0;
      // A key that was taken back must not return with the next outage.
      await keepManagedKey(grant.mode === 'managed' ? grant.apiKey : undefined);
      appStore.set(wasManagedAtom, grant.mode === 'managed' ? 1 : 0);
      await this.#accept(grant);
    } catch (error) {
      if (question !== this.#questions) return;
      this.#retryAfter(error as Partial<RequestError>);
      log('warn', 'llm_access_fetch_failed', { reason: String(error) });
      const apiKey = this.#grant.apiKey ?? (await readManagedKey());
      await this.#accept(apiKey ? { mode: 'managed', apiKey } : { mode: 'byok' });
    }
  }

  /** Whether the web service has paid for the agents until now, and cannot be asked if it still does. Asks once more. */
  async hasLostGrant(): Promise<boolean> {
    const isLost = () => appStore.get(wasManagedAtom) === 1 && this.#grant.mode !== 'managed';
    if (isLost()) await this.askAnew();
    return isLost();
  }

  /** There is a network again, or somebody looks: whoever had given up begins anew. */
  async askAnew(): Promise<void> {
    this.#failures = 0;
    await this.initialize({ revalidate: true });
  }

  readonly #look = (): void => {
    if (document.visibilityState === 'visible' && this.#failures > 0) void this.askAnew();
  };

  #retryAfter({ status = 500 }: Partial<RequestError>): void {
    document.addEventListener('visibilitychange', this.#look);
    const delay = RETRY_DELAYS_MS[this.#failures++];
    if (status < 500 || delay === undefined) return;
    this.#retry = setTimeout(() => void this.initialize({ revalidate: true }), delay);
  }

  /** For the end of a sign-in. */
  async clear(): Promise<void> {
    this.#questions++;
    this.#failures = 0;
    clearTimeout(this.#retry);
    clearInterval(this.#timer);
    this.#timer = undefined;
    appStore.set(prefersOwnKeysAtom, 0);
    appStore.set(wasManagedAtom, 0);
    await keepManagedKey(undefined);
    await this.#accept({ mode: 'byok' });
  }

  async setPreferByok(wanted: boolean): Promise<void> {
    appStore.set(prefersOwnKeysAtom, wanted ? 1 : 0);
    await this.#publish();
  }

  async hasApiKey(): Promise<boolean> {
    const keys = await this.getAllApiKeys();
    return MODEL_PROVIDERS.some(provider => keys[provider]);
  }

  /** For one call. */
  async getAllApiKeys(): Promise<ApiKeyRecord> {
    const own = await this.#ownKeys.getAllApiKeys();
    return this.#isManaged ? { ...own, google: this.#grant.apiKey } : own;
  }

  async setProviderApiKey(provider: ModelProvider, key: string): Promise<void> {
    await this.#ownKeys.setProviderKey(provider, key);
    await this.#publish();
  }

  async clearProviderApiKey(provider: ModelProvider): Promise<void> {
    await this.#ownKeys.clearProviderKey(provider);
    await this.#publish();
  }

  getOpenaiBaseUrl(): Promise<string | null> {
    return this.#ownKeys.getOpenaiBaseUrl();
  }

  /** An empty address stands for OpenAI's own. */
  setOpenaiBaseUrl(url: string): Promise<void> {
    return this.#ownKeys.setOpenaiBaseUrl(url);
  }

  get #isManaged(): boolean {
    return this.#grant.mode === 'managed' && appStore.get(prefersOwnKeysAtom) !== 1;
  }

  #accept(grant: LlmGrant): Promise<void> {
    this.#grant = grant;
    return this.#publish();
  }

  async #publish(): Promise<void> {
    const publication = ++this.#publications;
    const store = this.#ownKeys;
    const stored = await Promise.all(
      MODEL_PROVIDERS.map(async provider => [
        provider,
        await store.hasProviderKey(provider).catch(() => false),
      ]),
    );
    // A later one has seen more.
    if (publication !== this.#publications) return;
    const localKeys: Record<ModelProvider, boolean> = Object.fromEntries(stored);
    const { mode: serverMode, apiKey, error } = this.#grant;
    const isManaged = this.#isManaged;
    const providerKeys = isManaged ? { ...localKeys, google: Boolean(apiKey) } : localKeys;
    const mode = isManaged ? 'managed' : 'byok';
    const hasKey = Object.values(providerKeys).includes(true) || (this.othersPay && !isManaged);
    appStore.set(llmAccessAtom, {
      mode,
      serverMode,
      preferByok: appStore.get(prefersOwnKeysAtom) === 1,
      initialized: true,
      hasKey,
      error: isManaged && !apiKey ? (error ?? 'Managed LLM access not available') : null,
      providerKeys,
      localKeys,
    });
    log('info', 'llm_state_sync', { mode, hasKey });
  }
}

export const llmAccessService = new LlmAccessService();
