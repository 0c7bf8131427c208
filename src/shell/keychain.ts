// Encrypts texts for the current user of this computer. The system's keychain keeps one random key; the encrypted
// texts stay with whoever asked for them. A lost key makes all of them worthless, so it is never replaced.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { APPLICATION_NAME } from '@zorvanta/shared/settings';

export interface TextEncryption {
  /** May ask the user to unlock the keychain, and waits for the answer. */
  isAvailable(): Promise<boolean>;
  /** Gives base64 text; fails when encryption is not available. */
  encrypt(text: string): Promise<string>;
  /** Fails when encryption is not available or the text was encrypted by somebody else. */
  decrypt(sealed: string): Promise<string>;
}

/** One named text in the system's keychain. Each call fails when the keychain is absent, locked or out of order. */
export interface KeychainEntry {
  /** Null when there is no such entry. */
  getPassword(): Promise<string | null | undefined>;
  setPassword(text: string): Promise<void>;
  deletePassword(): Promise<unknown>;
}

type OpenEntry = (name: string) => KeychainEntry;

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** A user who dismisses the unlock dialog must not meet it again with each stored secret that is read. */
const PAUSE_AFTER_FAILURE_MS = 10_000;

export function openKeychain(openEntry: OpenEntry = openSystemEntry): TextEncryption {
  return new Keychain(openEntry);
}

class Keychain implements TextEncryption {
  readonly #openEntry: OpenEntry;
  #key?: Promise<Buffer>;

  constructor(openEntry: OpenEntry) {
    this.#openEntry = openEntry;
  }

  async isAvailable(): Promise<boolean> {
    try {
      await this.#obtainKey();
      return true;
    } catch {
      return false;
    }
  }

  async encrypt(text: string): Promise<string> {
    const key = await this.#obtainKey();
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES });
    const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), content]).toString('base64');
  }

  async decrypt(sealed: string): Promise<string> {
    const key = await this.#obtainKey();
    const bytes = Buffer.from(sealed, 'base64');
    const iv = bytes.subarray(0, IV_BYTES);
    const tag = bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES);
    const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES });
    decipher.setAuthTag(tag);
    const content = bytes.subarray(IV_BYTES + TAG_BYTES);
    return Buffer.concat([decipher.update(content), decipher.final()]).toString('utf8');
  }

  /** Callers that ask meanwhile share one question to the keychain, and one failure for a while. */
  #obtainKey(): Promise<Buffer> {
    if (this.#key) return this.#key;
    const key = loadKey(this.#openEntry).then(found => found ?? createKey(this.#openEntry));
    this.#key = key;
    key.catch(() => {
      setTimeout(() => (this.#key = undefined), PAUSE_AFTER_FAILURE_MS).unref();
    });
    return key;
  }
}

async function loadKey(openEntry: OpenEntry): Promise<Buffer | undefined> {
  const stored = await openEntry('Encryption key').getPassword();
  if (typeof stored !== 'string') return undefined;
  const key = Buffer.from(stored, 'base64');
  if (key.length !== KEY_BYTES) throw new Error('The keychain holds an encryption key of the wrong length');
  return key;
}

async function createKey(openEntry: OpenEntry): Promise<Buffer> {
  // Some keychains answer "no such entry" as long as they are locked, and a new key would then replace the old one.
  // Writing unlocks them, so something worthless is written before the question is asked again.
  const trial = openEntry('Trial');
  await trial.setPassword('unlocked');
  await trial.deletePassword();
  const existing = await loadKey(openEntry);
  if (existing) return existing;

  await openEntry('Encryption key').setPassword(randomBytes(KEY_BYTES).toString('base64'));
  // What counts is what the keychain kept.
  const kept = await loadKey(openEntry);
  if (!kept) throw new Error('The keychain did not keep the encryption key');
  return kept;
}

function openSystemEntry(name: string): KeychainEntry {
  // Loaded at the first use: a start without stored secrets does not pay for it.
  const { AsyncEntry } = createRequire(import.meta.url)(
    '@napi-rs/keyring',
  ) as typeof import('@napi-rs/keyring');
  // Without this choice, a Linux without a keyring service would keep the key in memory until the next restart.
  return new AsyncEntry(APPLICATION_NAME, name, { linux: { store: 'secret-service' } });
}
