// Ids made of texts, so that the same finding keeps its id when it is found again.
import { wordsOnly } from '../../reading/words.ts';

const SURFACE_CHARS = 96;
const ISSUE_CHARS = 72;

export const stableIssueIdFromText = (prefix: string, text: string): string =>
  `${prefix}_${readableId(text, ISSUE_CHARS, 'issue')}`;

/** Of a page or part of one in the project's map. */
export function toStableSurfaceId(name: string, url = ''): string {
  const address = url.trim().replace(/^https?:\/\//i, '');
  return `surface_${readableId(`${address} ${name}`, SURFACE_CHARS, 'scope_area')}`;
}

/** Ends in a number made of the whole text when letters are missing: without it all areas of a Russian app were one. */
function readableId(text: string, maxChars: number, whenEmpty: string): string {
  const plain = text.normalize('NFC').trim().toLowerCase();
  const slug = plain.replace(/[^a-z0-9]+/g, '_').replace(/^_|_$/g, '');
  const readable = slug.slice(0, maxChars).replace(/_$/, '');
  const isComplete = readable === slug && !/[^\P{L}a-z]|[^\P{N}0-9]/u.test(plain);
  return isComplete ? slug || whenEmpty : [readable, hashOf(wordsOnly(plain))].filter(Boolean).join('_');
}

function hashOf(text: string): string {
  let hash = 0xcbf29ce484222325n;
  for (const byte of new TextEncoder().encode(text)) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n);
  }
  return hash.toString(36);
}
