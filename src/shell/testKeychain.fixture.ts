/*
 * Stands in for the real keychain in memory: `encrypt` puts a marker before the text and encodes
 * it as Base64, and `decrypt` undoes this only while `available` is true.
 */
import type { TextEncryption } from './keychain.ts';

/** For tests of whatever stores secrets: a keychain that can come and go. */
export class TestKeychain implements TextEncryption {
  available = true;

  async isAvailable(): Promise<boolean> {
    return this.available;
  }

  async encrypt(text: string): Promise<string> {
    if (!this.available) throw new Error('The keychain is not available');
    return Buffer.from(`sealed:${text}`).toString('base64');
  }

  async decrypt(sealed: string): Promise<string> {
    const text = Buffer.from(sealed, 'base64').toString();
    // Without the marker, foreign text would come back as garbage.
    if (!this.available || !text.startsWith('sealed:')) throw new Error('This text cannot be decrypted');
    return text.slice('sealed:'.length);
  }
}
