import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { AuthData } from '@zorvanta/shared/records';
import { WEB_SERVICE_URL } from '@zorvanta/shared/settings';
import type { TextEncryption } from '../shell/keychain.ts';
import { JsonFile } from './sealedFile.ts';
import { readStoredSecret, type StoredSecret, sealSecret } from './storedSecret.ts';

/** A token that ends sooner than this is as good as ended. */
const EXPIRY_MARGIN_MS = 60_000;

const SIGN_IN_PATIENCE_MS = 10 * 60_000;

export interface AuthStoreOptions {
  folder: string;
  encryption: TextEncryption;
  /** Hands a web address to the user's default browser. */
  openExternal(url: string): Promise<void>;
}

/** Keeps the signed-in user's tokens, and knows where the web service is. */
export class AuthStore {
  readonly #file: JsonFile<StoredSecret>;
  readonly #encryption: TextEncryption;
  readonly #openExternal: (url: string) => Promise<void>;
  readonly #webApiUrl = findWebApiUrl();
  #opened?: { at: number; state: string };

  constructor({ folder, encryption, openExternal }: AuthStoreOptions) {
    this.#file = new JsonFile(join(folder, 'auth.json'), () => ({}));
    this.#encryption = encryption;
    this.#openExternal = openExternal;
  }

  /** Without a slash at its end. Empty in local-only use: then no request may leave for a web service. */
  getWebApiUrl(): string {
    return this.#webApiUrl;
  }

  isAuthDisabled(): boolean {
    const disabled = process.env.ZORVANTA_AUTH_DISABLED;
    return !this.#webApiUrl || disabled === 'true' || disabled === '1';
  }

  /** Null when nobody is signed in or the tokens cannot be read now. */
  async getAuthData(): Promise<AuthData | null> {
    try {
      const stored = await this.#file.read();
      const text = await readStoredSecret(stored, this.#encryption);
      if (text) return JSON.parse(text);
      if (stored.encrypted && !(await this.#encryption.isAvailable())) {
        console.warn('[authStore] Encryption not available, cannot decrypt auth data');
      }
    } catch {
      // The user signs in again, which replaces what could not be read.
    }
    return null;
  }

  async setAuthData(data: AuthData): Promise<void> {
    const sealed = await sealSecret(JSON.stringify(data), this.#encryption);
    await this.#file.change(() => sealed);
  }

  /** Signing out must not fail because of a file. */
  async clearAuthData(): Promise<void> {
    await this.#file.delete().catch(error => console.warn('[authStore] Cannot delete the tokens:', error));
  }

  async isAuthenticated(): Promise<boolean> {
    if (this.isAuthDisabled()) return true;
    const expiresAt = (await this.getAuthData())?.expiresAt;
    return typeof expiresAt === 'number' && expiresAt > Date.now() + EXPIRY_MARGIN_MS;
  }

  async openSignIn(): Promise<void> {
    if (!this.#webApiUrl) throw new Error('There is no web service to sign in to');
    const url = `${this.#webApiUrl}/auth/login`;
    console.log('[authStore] Opening sign in URL:', url);
    const state = randomUUID();
    this.#opened = { at: Date.now(), state };
    await this.#openExternal(`${url}?state=${state}`);
  }

  /**
   * Whether tokens answer the sign-in that the user began here: their link brings back what that one was given. Any web
   * page can open a link with tokens of its own, and would then receive the user's work.
   */
  claimSignIn(state: string | null): boolean {
    const opened = this.#opened;
    if (!opened || state !== opened.state) return false;
    this.#opened = undefined;
    return Date.now() - opened.at < SIGN_IN_PATIENCE_MS;
  }
}

function findWebApiUrl(): string {
  return normalizeWebApiUrl(process.env.ZORVANTA_WEB_API_URL) || normalizeWebApiUrl(WEB_SERVICE_URL);
}

function normalizeWebApiUrl(url = ''): string {
  return url.trim().replace(/\/+$/, '');
}
