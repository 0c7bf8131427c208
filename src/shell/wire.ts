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

/** A notice for the shell: the numbers of texts that the page no longer keeps. */
export const DROPPED_TEXTS = 'shell:dropped-texts';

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

/**
 * What stands beside the message, each with its place in it: bytes as Base64, an undefined member of a list, a text
 * that both sides keep from now on, and a text that is left out because the other side keeps it.
 */
type Extra =
  | [place: string[], kind: 'bytes', base64: string]
  | [place: string[], kind: 'undefined']
  | [place: string[], kind: 'kept text' | 'known text', number: number];

interface TextsToSend {
  /** Nothing for a text that is not worth keeping. */
  numberFor(text: string): { number: number; known: boolean } | undefined;
}

interface ReceivedTexts {
  keep(number: number, text: string): void;
  /** Only the page leaves texts out, so only the host looks for them. */
  find?(number: number): string;
}

/** JSON, except that bytes survive, as a `Uint8Array`, and so does an argument that was left out. */
export function toWire(message: PageMessage | HostMessage, texts?: TextsToSend): string {
  const extras: Extra[] = [];
  const rest = takeExtras(message, [], extras, texts);
  return JSON.stringify(extras.length ? { message: rest, extras } : { message });
}

export function fromWire<Message extends PageMessage | HostMessage>(
  text: string,
  texts?: ReceivedTexts,
): Message {
  const { message, extras = [] }: { message: Message; extras?: Extra[] } = JSON.parse(text);
  for (const [place, kind, value] of extras) {
    let holder = message as unknown as Record<string, unknown>;
    for (const key of place.slice(0, -1)) holder = holder[key] as Record<string, unknown>;
    const key = place.at(-1) as string;
    if (kind === 'kept text') texts?.keep(value, holder[key] as string);
    else if (kind === 'known text') holder[key] = texts?.find?.(value);
    else holder[key] = kind === 'bytes' ? fromBase64(value) : undefined;
  }
  return message;
}

/** Gives the value without what the extras say; nothing is changed in the value itself. */
function takeExtras(value: unknown, place: string[], extras: Extra[], texts?: TextsToSend): unknown {
  if (typeof value === 'string') {
    const numbered = texts?.numberFor(value);
    if (!numbered) return value;
    extras.push([place, numbered.known ? 'known text' : 'kept text', numbered.number]);
    return numbered.known ? null : value;
  }
  if (typeof value !== 'object' || value === null) return value;
  const bytes = asBytes(value);
  if (bytes) {
    extras.push([place, 'bytes', toBase64(bytes)]);
    return null;
  }
  let rest = value as Record<string, unknown>;
  for (const [key, part] of Object.entries(value)) {
    if (part === undefined && Array.isArray(value)) extras.push([[...place, key], 'undefined']);
    const restOfPart = takeExtras(part, [...place, key], extras, texts);
    if (restOfPart === part) continue;
    if (rest === value) rest = (Array.isArray(value) ? [...value] : { ...value }) as typeof rest;
    rest[key] = restOfPart;
  }
  return rest;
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
