// Whether a text is the user's own, and how exactly they wrote it. White space and the look of quotation marks do not
// count, because models change both when they copy; letter case does.

import { containsWhole } from '@zorvanta/shared-types';
import { remembering } from '../reading/remembering.ts';
import { unifyQuotes } from '../reading/words.ts';

interface CollapsedText {
  text: string;
  /** For each character of `text`, its position in the original. */
  map: number[];
}

function collapseWithMap(s: string): CollapsedText {
  const words: string[] = [];
  const map: number[] = [];
  let wordEnd = 0;
  for (const { 0: word, index } of s.matchAll(/\S+/g)) {
    if (words.length > 0) map.push(wordEnd);
    wordEnd = index + word.length;
    for (let position = index; position < wordEnd; position++) map.push(position);
    words.push(word);
  }
  return { text: words.join(' '), map };
}

export const normalizeForProvenance = (value: string): string =>
  unifyQuotes(value).replace(/\s+/g, ' ').trim();

/** Users attach whole files, which every value of a plan is looked for in. */
const normalizeUserText = remembering(10_000_000, normalizeForProvenance);

export function normalizedEquals(a: string, b: string): boolean {
  return normalizeForProvenance(a) === normalizeForProvenance(b);
}

/** Models often write a line break as the two characters that stand for it in code. */
export function deEscapeLiteralWhitespace(text: string): string {
  return text
    .replaceAll('\\r\\n', '\r\n')
    .replaceAll('\\n', '\n')
    .replaceAll('\\r', '\r')
    .replaceAll('\\t', '\t');
}

function hasDynamicToken(value: string): boolean {
  return /\{\{[^{}]*\}\}/.test(value);
}

// ---- The user's texts ----

export function isUserProvenanceMatch(value: string, corpus: readonly string[]): boolean {
  const normalized = normalizeForProvenance(value);
  if (normalized === '' || hasDynamicToken(value)) return false;
  return corpus.some(text => normalizeUserText(text).includes(normalized));
}

export interface CorpusMatch {
  /** The form that the user wrote: the value itself, or with real line breaks in place of written ones. */
  candidate: string;
  viaDeEscape: boolean;
}

export function matchAgainstCorpus(value: string, corpus: readonly string[]): CorpusMatch | undefined {
  if (isUserProvenanceMatch(value, corpus)) return { candidate: value, viaDeEscape: false };
  const candidate = deEscapeLiteralWhitespace(value);
  if (candidate === value || !isUserProvenanceMatch(candidate, corpus)) return undefined;
  return { candidate, viaDeEscape: true };
}

/** The value with the user's own white space and quotation marks. */
export function canonicalizeToUserSpan(value: string, corpus: readonly string[]): string {
  const normalized = normalizeForProvenance(value);
  if (normalized === '') return value;
  const userText = corpus.find(text => normalizeUserText(text).includes(normalized));
  if (userText === undefined) return value;
  const { text, map } = collapseWithMap(unifyQuotes(userText));
  const start = text.indexOf(normalized);
  return userText.slice(map[start], map[start + normalized.length - 1]! + 1);
}

/** Whether the text names the candidate. "15" does not name "5", and "start" does not name "art". */
export function proseContainsCandidate(text: string, candidate: string): boolean {
  const normalized = normalizeForProvenance(candidate);
  if (normalized === '') return false;
  return [text, deEscapeLiteralWhitespace(text)].some(form =>
    containsWhole(normalizeForProvenance(form), normalized),
  );
}

// ---- Secrets ----

/** What keys and identity numbers look like. A plan is stored and shared, so none may end up in it. */
const SECRET_PATTERNS: readonly RegExp[] = [
  // Not inside a word: "task-management-software" is no key.
  /(?<![A-Za-z0-9])sk-[\w-]{16,}/,
  /(?<![A-Z0-9])AKIA[A-Z0-9]{16}(?![A-Z0-9])/,
  /ghp_[A-Za-z0-9]{20,}/,
  /github_pat_\w{20,}/,
  /xox[baprs]-[A-Za-z0-9-]{10,}/,
  /-----BEGIN (?:[A-Z0-9]+ ){0,4}PRIVATE KEY-----/,
  /\b\d{3}-\d{2}-\d{4}\b/,
];

export function looksLikeSecretValue(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const text = value.trim();
  return SECRET_PATTERNS.some(pattern => pattern.test(text)) || looksRandom(text);
}

const MIN_RANDOM_LENGTH = 20;
const MIN_RANDOM_CHARACTERS = 12;
const WORDS_AND_NUMBERS = /[A-Z]?[a-z]+|[A-Z]+|\d+/g;
/** "TestProject1750000000" has three long parts. In a key, letters and digits take turns. */
const LONGEST_RANDOM_PART = 3.3;

function looksRandom(text: string): boolean {
  if (text.length < MIN_RANDOM_LENGTH || /\s/.test(text)) return false;
  if (![/[a-z]/, /[A-Z]/, /\d/].every(kind => kind.test(text))) return false;
  const parts = text.match(WORDS_AND_NUMBERS) ?? [];
  const meanLength = parts.join('').length / parts.length;
  return meanLength < LONGEST_RANDOM_PART && new Set(text).size >= MIN_RANDOM_CHARACTERS;
}
