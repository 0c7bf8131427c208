// How one secret text lies on disk: encrypted, or in clear where the user or a test machine allows it.
import { APPLICATION_NAME } from '@zorvanta/shared/settings';
import type { TextEncryption } from '../shell/keychain.ts';

/** One of the two, never both. */
export interface StoredSecret {
  encrypted?: string;
  plaintext?: string;
}

/** For machines without a keychain. Read at each use. */
export function plaintextSecretsAllowed(environment = process.env): boolean {
  return environment.CI === 'true' || environment.ZORVANTA_PASSWORD_STORE_BASIC === 'true';
}

export async function sealSecret(text: string, encryption: TextEncryption): Promise<StoredSecret> {
  if (await encryption.isAvailable()) return { encrypted: await encryption.encrypt(text) };
  if (plaintextSecretsAllowed()) return { plaintext: text };
  throw new Error(encryptionMissing());
}

/** Null when there is no secret or it cannot be read now. */
export async function readStoredSecret(
  stored: StoredSecret,
  encryption: TextEncryption,
): Promise<string | null> {
  const plaintext = plaintextSecretsAllowed() && stored.plaintext?.trim();
  if (plaintext) return plaintext;
  if (!stored.encrypted || !(await encryption.isAvailable())) return null;
  try {
    return (await encryption.decrypt(stored.encrypted)).trim() || null;
  } catch {
    return null;
  }
}

/** The settings page shows this text: mostly the user can do something about it. */
export function encryptionMissing(platform: string = process.platform): string {
  const failure = 'Encryption not available on this system';
  if (platform === 'win32') {
    // The keychain's native part cannot be loaded then, and a fresh Windows comes without.
    return (
      `${failure}. Mostly Microsoft's Visual C++ Redistributable is missing: install it from ` +
      `https://aka.ms/vs/17/release/vc_redist.${process.arch}.exe and try again.`
    );
  }
  if (platform !== 'linux') return failure;
  return (
    `${failure}: no keyring is running, or it is locked. Start and unlock one (GNOME Keyring or KWallet) and try ` +
    `again. To store secrets unencrypted instead, start ${APPLICATION_NAME} with ZORVANTA_PASSWORD_STORE_BASIC=true.`
  );
}
