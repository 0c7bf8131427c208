// For models that read little: the same conversation with shorter texts. What is stored stays as it is.
import { type InlineDataPart, isRecord, type TraceEntry, type TracePart } from '@zorvanta/shared-types';
import { isFunctionResponsePart, isInlineDataPart, isTextPart } from './parts.ts';

/** The longest texts, mostly outlines of pages, in characters: what the model has just heard, and all before it. */
const LIMITS = [
  { newest: Number.POSITIVE_INFINITY, older: Number.POSITIVE_INFINITY },
  { newest: 40_000, older: 1500 },
  { newest: 16_000, older: 400 },
  { newest: 6000, older: 150 },
];

export const MOST_BREVITY = LIMITS.length - 1;

export function briefly(entries: TraceEntry[], brevity: number): TraceEntry[] {
  const limits = LIMITS[brevity];
  if (brevity === 0 || !limits) return entries;
  const picture = entries.flatMap(({ parts }) => parts.filter(isInlineDataPart)).findLast(isShown);
  const newestAnswer = entries.findLastIndex(({ role }) => role === 'model');
  return entries.map((entry, index) => {
    if (entry.role === 'model') return entry;
    const isNewest = index > newestAnswer;
    // What the user asked for is the last thing to lose.
    const isRequest = entry._userTurnAt !== undefined;
    const limit = isNewest || isRequest ? limits.newest : limits.older;
    const parts = entry.parts.filter(part => isNewest || part === picture || !isInlineDataPart(part));
    return { ...entry, parts: parts.map(part => shortenPart(part, limit)) };
  });
}

/** The last picture of the app, which may still hold. */
const isShown = ({ inlineData, _attachment }: InlineDataPart): boolean =>
  inlineData.data !== '' && _attachment === undefined;

function shortenPart(part: TracePart, limit: number): TracePart {
  if (isTextPart(part)) return { ...part, text: shorten(part.text, limit) };
  if (!isFunctionResponsePart(part)) return part;
  const { functionResponse } = part;
  return {
    ...part,
    functionResponse: { ...functionResponse, response: shorten(functionResponse.response, limit) },
  };
}

function shorten<Value>(value: Value, limit: number): Value;
function shorten(value: unknown, limit: number): unknown {
  if (typeof value === 'string') {
    return value.length > limit ? `${value.slice(0, limit)}\n[The rest is left out.]` : value;
  }
  if (Array.isArray(value)) return value.map(member => shorten(member, limit));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, shorten(member, limit)]));
}
