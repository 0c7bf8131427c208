import { bytesOf } from '@zorvanta/shared-types';

/**
 * Addresses of pictures and recordings that the page holds in memory. Each has a key, and a new one under the same
 * key takes the place of the old, because the browser keeps the data for as long as an address exists.
 */
export class ObjectUrlRegistry {
  readonly #urls = new Map<string, string>();

  createFromBase64(key: string, base64: string, mimeType = 'image/png'): string {
    return this.createFromBlob(key, base64ToBlob(base64, mimeType));
  }

  createFromBlob(key: string, blob: Blob): string {
    this.revoke(key);
    const url = URL.createObjectURL(blob);
    this.#urls.set(key, url);
    return url;
  }

  revoke(key: string): void {
    const url = this.#urls.get(key);
    if (url) URL.revokeObjectURL(url);
    this.#urls.delete(key);
  }

  revokeByPrefix(prefix: string): void {
    for (const key of this.#urls.keys()) if (key.startsWith(prefix)) this.revoke(key);
  }

  revokeAll(): void {
    this.revokeByPrefix('');
  }
}

export const objectUrlRegistry = new ObjectUrlRegistry();

export function base64ToBlob(base64: string, mimeType = 'image/png'): Blob {
  return new Blob([bytesOf(base64)], { type: mimeType });
}
