// The texts that travel between the page and its host. Both sides use this file, so it needs neither Node nor a page.

/** The page calls this function to reach the host, and the host calls the other one to reach the page. */
export const TO_HOST = '__zorvantaToHost';
export const TO_PAGE = '__zorvantaToPage';

/**
 * A request that the shell answers itself. A file cannot travel, so the page lays it into this map of its window and
 * sends its place there.
 */
export const PATH_OF_FILE = 'shell:path-of-file';
export const ASKED_FILES = '__zorvantaAskedFiles';

/** Without an id it is a notice, which nobody answers. */
export interface PageMessage {
  id?: number;
  channel: string;
  args: readonly unknown[];
}

export type HostMessage =
  | { kind: 'answer'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; text: string }
  | { kind: 'event'; channel: string; payload?: unknown };

/** What JSON cannot say, beside the message: bytes as Base64, or null for an undefined member of a list. */
type Extra = [place: string[], base64: string | null];

/** JSON, except that bytes survive, as a `Uint8Array`, and so does an argument that was left out. */
export function toWire(message: PageMessage | HostMessage): string {
  const extras: Extra[] = [];
  collectExtras(message, [], extras);
  if (extras.length === 0) return JSON.stringify({ message });
  return JSON.stringify({ message, extras }, function (this: Record<string, unknown>, key, value) {
    return asBytes(this[key]) ? null : value;
  });
}

export function fromWire<Message extends PageMessage | HostMessage>(text: string): Message {
  const { message, extras = [] }: { message: Message; extras?: Extra[] } = JSON.parse(text);
  for (const [place, base64] of extras) {
    let holder = message as unknown as Record<string, unknown>;
    for (const key of place.slice(0, -1)) holder = holder[key] as Record<string, unknown>;
    holder[place.at(-1) as string] = base64 === null ? undefined : fromBase64(base64);
  }
  return message;
}

function collectExtras(value: unknown, place: string[], extras: Extra[]): void {
  if (typeof value !== 'object' || value === null) return;
  const bytes = asBytes(value);
  if (bytes) {
    extras.push([place, toBase64(bytes)]);
    return;
  }
  for (const [key, part] of Object.entries(value)) {
    if (part === undefined && Array.isArray(value)) extras.push([[...place, key], null]);
    else if (typeof part === 'object') collectExtras(part, [...place, key], extras);
  }
}

function asBytes(value: unknown): Uint8Array | undefined {
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  return ArrayBuffer.isView(value)
    ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    : undefined;
}

function toBase64(bytes: Uint8Array): string {
  // In pieces, because a call takes only so many arguments.
  let text = '';
  for (let start = 0; start < bytes.length; start += 8192) {
    text += String.fromCharCode(...bytes.subarray(start, start + 8192));
  }
  return btoa(text);
}

function fromBase64(base64: string): Uint8Array {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
  return bytes;
}
