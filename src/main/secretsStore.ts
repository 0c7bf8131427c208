import { join } from 'node:path';
import type { ManagedKey, ProjectCredentialSummary, SiteSignIn } from '@zorvanta/shared/records';
import type { TextEncryption } from '../shell/keychain.ts';
import { JsonFile } from './sealedFile.ts';
import { encryptionMissing, readStoredSecret, type StoredSecret, sealSecret } from './storedSecret.ts';

interface SecretsFile {
  userGeminiKeyEncrypted?: string;
  userGeminiKeyPlaintext?: string;
  managedGeminiKeyEncrypted?: string;
  managedGeminiKeyPlaintext?: string;
  managedGeminiKeyTimestamp?: number;
  /** By provider name. */
  providerKeysEncrypted?: Record<string, string>;
  providerKeysPlaintext?: Record<string, string>;
  openaiBaseUrl?: string;
  /** In the place of the above when the address holds a password. */
  openaiBaseUrlEncrypted?: string;
  openaiBaseUrlPlaintext?: string;
  /** By project id, then by credential name. */
  projectCredentialsEncrypted?: Record<string, Record<string, ProjectCredentialEntry>>;
  /** By project id. */
  siteSignIns?: Record<string, StoredSecret>;
}

/** The first person on this machine has theirs at the top, where older versions look for it. */
interface EverybodysSecrets extends SecretsFile {
  /** By place. */
  ofOthers?: Record<string, SecretsFile>;
}

/** The names say "username", but the account's secret is what they hold: existing files depend on them. */
interface ProjectCredentialEntry {
  usernameEncrypted?: string;
  usernamePlaintext?: string;
  createdAt?: number;
  updatedAt?: number;
}

export interface ProjectCredentialRef {
  projectId: string;
  name: string;
}

/** Everything secret that the page must not keep itself: model keys and the secrets of test accounts. */
export class SecretsStore {
  readonly #file: JsonFile<EverybodysSecrets>;
  readonly #encryption: TextEncryption;
  #place = '';

  constructor({ folder, encryption }: { folder: string; encryption: TextEncryption }) {
    this.#file = new JsonFile(join(folder, 'secrets.json'), () => ({}));
    this.#encryption = encryption;
  }

  /** Everything else is about what lies in this place: each of the people who use this machine has one. */
  openFor(place: string): void {
    this.#place = trimmed(place);
  }

  get place(): string {
    return this.#place;
  }

  // ---- Gemini keys

  async setUserGeminiKey(key: string): Promise<void> {
    const { encrypted, plaintext } = await this.#seal(key);
    await this.#change(record => ({
      ...record,
      userGeminiKeyEncrypted: encrypted,
      userGeminiKeyPlaintext: plaintext,
    }));
  }

  async getUserGeminiKey(): Promise<string | null> {
    const { userGeminiKeyEncrypted, userGeminiKeyPlaintext } = await this.#read();
    return this.#open({ encrypted: userGeminiKeyEncrypted, plaintext: userGeminiKeyPlaintext });
  }

  async clearUserGeminiKey(): Promise<void> {
    await this.#change(record => ({
      ...record,
      userGeminiKeyEncrypted: undefined,
      userGeminiKeyPlaintext: undefined,
    }));
  }

  async hasUserGeminiKey(): Promise<boolean> {
    return (await this.getUserGeminiKey()) !== null;
  }

  /** The managed key does not count. */
  hasGeminiKey(): Promise<boolean> {
    return this.hasUserGeminiKey();
  }

  async getGeminiKeyOrThrow(): Promise<string> {
    const key = await this.getUserGeminiKey();
    if (key) return key;
    throw new Error(
      'No API key configured. Add your Gemini API key in Settings, or sign in for managed access.',
    );
  }

  /** The web service issues this key to a signed-in user; it is kept for times when the service is out of reach. */
  async setManagedGeminiKey(key: string): Promise<void> {
    const { encrypted, plaintext } = await this.#seal(key);
    await this.#change(record => ({
      ...record,
      managedGeminiKeyEncrypted: encrypted,
      managedGeminiKeyPlaintext: plaintext,
      managedGeminiKeyTimestamp: Date.now(),
    }));
  }

  async getManagedGeminiKey(): Promise<ManagedKey | null> {
    const { managedGeminiKeyEncrypted, managedGeminiKeyPlaintext, managedGeminiKeyTimestamp } =
      await this.#read();
    const key = await this.#open({
      encrypted: managedGeminiKeyEncrypted,
      plaintext: managedGeminiKeyPlaintext,
    });
    return key ? { key, timestamp: managedGeminiKeyTimestamp ?? 0 } : null;
  }

  async clearManagedGeminiKey(): Promise<void> {
    await this.#change(record => ({
      ...record,
      managedGeminiKeyEncrypted: undefined,
      managedGeminiKeyPlaintext: undefined,
      managedGeminiKeyTimestamp: undefined,
    }));
  }

  // ---- Other model providers

  async setProviderKey(provider: string, key: string): Promise<void> {
    await this.#putProviderKey(provider, await this.#seal(key));
  }

  async getProviderKey(provider: string): Promise<string | null> {
    const { providerKeysEncrypted, providerKeysPlaintext } = await this.#read();
    return this.#open({
      encrypted: getEntry(providerKeysEncrypted, provider),
      plaintext: getEntry(providerKeysPlaintext, provider),
    });
  }

  async hasProviderKey(provider: string): Promise<boolean> {
    return (await this.getProviderKey(provider)) !== null;
  }

  async clearProviderKey(provider: string): Promise<void> {
    await this.#putProviderKey(provider, {});
  }

  async #putProviderKey(provider: string, { encrypted, plaintext }: StoredSecret): Promise<void> {
    await this.#change(record => ({
      ...record,
      providerKeysEncrypted: withEntry(record.providerKeysEncrypted, provider, encrypted),
      providerKeysPlaintext: withEntry(record.providerKeysPlaintext, provider, plaintext),
    }));
  }

  /** An empty text removes the address. */
  async setOpenaiBaseUrl(url: string): Promise<void> {
    const address = trimmed(url);
    const { username, password } = URL.parse(address) ?? {};
    const isSecret = Boolean(username || password);
    const { encrypted, plaintext } = isSecret ? await sealSecret(address, this.#encryption) : {};
    await this.#change(record => ({
      ...record,
      openaiBaseUrl: isSecret ? undefined : address || undefined,
      openaiBaseUrlEncrypted: encrypted,
      openaiBaseUrlPlaintext: plaintext,
    }));
  }

  async getOpenaiBaseUrl(): Promise<string | null> {
    const { openaiBaseUrl, openaiBaseUrlEncrypted, openaiBaseUrlPlaintext } = await this.#read();
    const sealed = { encrypted: openaiBaseUrlEncrypted, plaintext: openaiBaseUrlPlaintext };
    return trimmed(openaiBaseUrl) || this.#open(sealed);
  }

  // ---- Test accounts of projects

  /** The one stored last comes first. */
  async listProjectCredentials(projectId: string): Promise<ProjectCredentialSummary[]> {
    const project = required(projectId, 'projectId is required');
    const entries = getEntry((await this.#read()).projectCredentialsEncrypted, project) ?? {};
    return Object.entries(entries)
      .map(([name, { createdAt = 0, updatedAt = 0 }]) => ({ name, createdAt, updatedAt }))
      .sort((a, b) => b.updatedAt - a.updatedAt);
  }

  /** One that cannot be read now is left out. */
  async listProjectSecrets(projectId: string): Promise<{ name: string; secret: string }[]> {
    const names = (await this.listProjectCredentials(projectId)).map(({ name }) => name);
    const entries = getEntry((await this.#read()).projectCredentialsEncrypted, projectId);
    const secrets = await Promise.all(names.map(name => this.#openCredential(getEntry(entries, name))));
    return names.flatMap((name, index) => (secrets[index] ? [{ name, secret: secrets[index] }] : []));
  }

  /** Those that stand in the text. */
  async findProjectSecrets(projectId: string, text: string): Promise<{ name: string; secret: string }[]> {
    return (await this.listProjectSecrets(projectId)).filter(({ secret }) => text.includes(secret));
  }

  /** What stands there is kept as `replacedAs`, if that is given. */
  async upsertProjectCredential(
    credential: ProjectCredentialRef & { secret: string; replacedAs?: string },
  ): Promise<void> {
    const { projectId, name } = checkedRef(credential);
    const secret = required(credential.secret, 'secret is required');
    const { encrypted, plaintext } = await sealSecret(secret, this.#encryption);
    const now = Date.now();
    const { replacedAs } = credential;
    await this.#changeCredentials(projectId, credentials => {
      const replaced = getEntry(credentials, name);
      const others = replaced && replacedAs ? withEntry(credentials, replacedAs, replaced) : credentials;
      return withEntry(others, name, {
        usernameEncrypted: encrypted,
        usernamePlaintext: plaintext,
        createdAt: replaced?.createdAt ?? now,
        updatedAt: now,
      });
    });
  }

  async deleteProjectCredential(credential: ProjectCredentialRef): Promise<void> {
    const { projectId, name } = checkedRef(credential);
    await this.#changeCredentials(projectId, credentials => withEntry(credentials, name, undefined));
  }

  async getProjectCredentialSecret(credential: ProjectCredentialRef): Promise<string> {
    const { projectId, name } = checkedRef(credential);
    const { projectCredentialsEncrypted } = await this.#read();
    const entry = getEntry(getEntry(projectCredentialsEncrypted, projectId), name);
    if (!entry) throw new Error(`Credential not found: ${name}`);
    const secret = await this.#openCredential(entry);
    if (secret) return secret;
    throw new Error(
      (await this.#encryption.isAvailable())
        ? `Encryption not available on this system for the stored secret of "${name}". Enter the secret again.`
        : encryptionMissing(),
    );
  }

  #openCredential(entry: ProjectCredentialEntry = {}): Promise<string | null> {
    return this.#open({ encrypted: entry.usernameEncrypted, plaintext: entry.usernamePlaintext });
  }

  async #changeCredentials(
    projectId: string,
    edit: (credentials?: Record<string, ProjectCredentialEntry>) => typeof credentials,
  ): Promise<void> {
    await this.#change(record => {
      const projects = record.projectCredentialsEncrypted;
      const credentials = edit(getEntry(projects, projectId)) ?? {};
      // A project without any leaves no trace: it may have been deleted.
      const kept = Object.keys(credentials).length > 0 ? credentials : undefined;
      return { ...record, projectCredentialsEncrypted: withEntry(projects, projectId, kept) };
    });
  }

  // ---- What a project's servers ask for before they show any page. Only the agents' browser gets to know it.

  /** One for each origin. Nothing takes all of them away. */
  async setSiteSignIn(projectId: string, signIn: SiteSignIn | null): Promise<void> {
    const project = required(projectId, 'projectId is required');
    const others = (await this.getSiteSignIns(project)).filter(({ origin }) => origin !== signIn?.origin);
    const sealed = signIn
      ? await sealSecret(JSON.stringify([signIn, ...others]), this.#encryption)
      : undefined;
    await this.#change(record => ({
      ...record,
      siteSignIns: withEntry(record.siteSignIns, project, sealed),
    }));
  }

  async getSiteSignIns(projectId: string): Promise<SiteSignIn[]> {
    const sealed = getEntry((await this.#read()).siteSignIns, projectId);
    const text = sealed && (await this.#open(sealed));
    // Older versions knew one of them.
    return text ? [JSON.parse(text)].flat() : [];
  }

  // ---- All of it

  /** Signing out must not fail because of a file. */
  async clearAllSecrets(): Promise<void> {
    try {
      await this.#change(() => ({}));
      const { ofOthers, ...own } = await this.#file.read();
      // With what was kept beside it.
      if (!ofOthers && Object.keys(own).length === 0) await this.#file.delete();
    } catch (error) {
      console.warn('[secretsStore] Cannot delete the secrets:', error);
    }
  }

  /** Whoever only looks finds nothing in a file that cannot be read; whoever writes gets the error. */
  async #read(): Promise<SecretsFile> {
    try {
      const stored = await this.#file.read();
      return this.#place ? (getEntry(stored.ofOthers, this.#place) ?? {}) : stored;
    } catch (error) {
      console.warn('[secretsStore] Cannot read the stored secrets:', error);
      return {};
    }
  }

  #change(edit: (record: SecretsFile) => SecretsFile): Promise<void> {
    const place = this.#place;
    return this.#file.change(({ ofOthers, ...first }) => {
      if (!place) return { ...edit(first), ofOthers };
      const changed = edit(getEntry(ofOthers, place) ?? {});
      const kept = Object.values(changed).some(value => value !== undefined) ? changed : undefined;
      const others = withEntry(ofOthers, place, kept) ?? {};
      return { ...first, ofOthers: Object.keys(others).length > 0 ? others : undefined };
    });
  }

  async #seal(key: string): Promise<StoredSecret> {
    return sealSecret(required(key, 'API key is required'), this.#encryption);
  }

  #open(stored: StoredSecret): Promise<string | null> {
    return readStoredSecret(stored, this.#encryption);
  }
}

function checkedRef({ projectId, name }: ProjectCredentialRef): ProjectCredentialRef {
  return {
    projectId: required(projectId, 'projectId is required'),
    name: required(name, 'credential name is required'),
  };
}

function required(value: unknown, failure: string): string {
  const text = trimmed(value);
  if (!text) throw new Error(failure);
  return text;
}

/** The page sends these values, so their types are only a promise. */
function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

// Names come from users. A plain look-up or assignment would treat "constructor" and "__proto__" as something special.

function getEntry<V>(entries: Record<string, V> | undefined, name: string): V | undefined {
  return entries && Object.hasOwn(entries, name) ? entries[name] : undefined;
}

function withEntry<V>(entries: Record<string, V> | undefined, name: string, value: V | undefined) {
  const changed = new Map(Object.entries(entries ?? {}));
  if (value !== undefined) changed.set(name, value);
  else if (!changed.delete(name)) return entries;
  return Object.fromEntries(changed);
}
