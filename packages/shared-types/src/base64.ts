// Bytes as text, in pages and in Node.

export function bytesOf(base64: string): Uint8Array<ArrayBuffer> {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let position = 0; position < text.length; position++) bytes[position] = text.charCodeAt(position);
  return bytes;
}

/** In one call, `fromCharCode` takes only so many characters. */
const CHUNK = 0x8000;

export function base64Of(bytes: Uint8Array): string {
  let text = '';
  for (let start = 0; start < bytes.length; start += CHUNK) {
    text += String.fromCharCode(...bytes.subarray(start, start + CHUNK));
  }
  return btoa(text);
}

/** Pages are shown as JPEG, and phones mostly as PNG, whatever their label says. */
export const pictureTypeOf = (base64: string): 'image/jpeg' | 'image/png' =>
  base64.startsWith('/9j/') ? 'image/jpeg' : 'image/png';
