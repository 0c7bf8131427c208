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

/** A notice for the shell: the ids of requests whose answers nobody waits for any more. */
export const STOPPED_WAITING = 'shell:stopped-waiting';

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

/** Longer texts stand behind the JSON as they are: to escape and to parse a screenshot costs more than to send it. */
const LONGEST_IN_JSON = 32 * 1024;

/** What the JSON does not say, each with its place in the message. */
type Extra =
  | [place: string[], kind: 'undefined']
  /** Left out, because the other side keeps it under this number. */
  | [place: string[], kind: 'known text', number: number]
  /** The next piece behind the JSON; with a number, which is never 0, both sides keep the text. */
  | [place: string[], kind: 'bytes' | 'text', length: number, number?: number];

interface Taken {
  extras: Extra[];
  behind: string;
}

interface TextsToSend {
  /** Nothing for a text that is not worth keeping. */
  numberFor(text: string): { number: number; known: boolean } | undefined;
}

interface ReceivedTexts {
  keep(number: number, text: string): void;
  /** Only the page leaves texts out, so only the host looks for them. */
  find?(number: number): string;
}

/** Like JSON, except that bytes survive, as a `Uint8Array`, and so does an argument that was left out. */
export function toWire(message: PageMessage | HostMessage, texts?: TextsToSend): string {
  const taken: Taken = { extras: [], behind: '' };
  const rest = takeExtras(message, [], taken, texts);
  const { extras, behind } = taken;
  return `${JSON.stringify({ message: rest, extras })}\n${behind}`;
}

export function fromWire<Message extends PageMessage | HostMessage>(
  text: string,
  texts?: ReceivedTexts,
): Message {
  const end = text.indexOf('\n');
  const { message, extras }: { message: Message; extras: Extra[] } = JSON.parse(text.slice(0, end));
  let next = end + 1;
  for (const [place, kind, value, number] of extras) {
    let holder = message as unknown as Record<string, unknown>;
    for (const key of place.slice(0, -1)) holder = holder[key] as Record<string, unknown>;
    const key = place.at(-1) as string;
    if (kind === 'undefined') holder[key] = undefined;
    else if (kind === 'known text') holder[key] = texts?.find?.(value);
    else {
      const piece = text.slice(next, next + value);
      next += value;
      holder[key] = kind === 'bytes' ? fromBase64(piece) : piece;
      if (number) texts?.keep(number, piece);
    }
  }
  return message;
}

/** Gives the value without what it takes; nothing is changed in the value itself. */
function takeExtras(value: unknown, place: string[], taken: Taken, texts?: TextsToSend): unknown {
  // Half a character can only travel escaped.
  if (typeof value === 'string' && value.length > LONGEST_IN_JSON && value.isWellFormed()) {
    takeText(value, place, taken, texts);
    return null;
  }
  if (typeof value !== 'object' || value === null) return value;
  const bytes = asBytes(value);
  if (bytes) {
    const base64 = toBase64(bytes);
    taken.extras.push([place, 'bytes', base64.length]);
    taken.behind += base64;
    return null;
  }
  let rest = value as Record<string, unknown>;
  for (const [key, part] of Object.entries(value)) {
    if (part === undefined && Array.isArray(value)) taken.extras.push([[...place, key], 'undefined']);
    const restOfPart = takeExtras(part, [...place, key], taken, texts);
    if (restOfPart === part) continue;
    if (rest === value) rest = (Array.isArray(value) ? [...value] : { ...value }) as typeof rest;
    rest[key] = restOfPart;
  }
  return rest;
}

function takeText(text: string, place: string[], taken: Taken, texts?: TextsToSend): void {
  const kept = texts?.numberFor(text);
  if (kept?.known) {
    taken.extras.push([place, 'known text', kept.number]);
    return;
  }
  taken.extras.push([place, 'text', text.length, kept?.number]);
  taken.behind += text;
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
