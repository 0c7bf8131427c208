/** Readers for request bodies of unknown shape: what is missing or of another type reads as empty. */
export type JsonRecord = Record<string, unknown>;

export const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const asRecord = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const asText = (value: unknown): string => (typeof value === 'string' ? value : '');

export const asCount = (value: unknown): number | undefined =>
  typeof value === 'number' ? value : undefined;

/** Tool results travel as text in two of the formats, whatever they were before. */
export function parseIfJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** An outline stands as plain text below the other facts of its result. Scenarios read both by name. */
export function readResult(result: unknown): unknown {
  const read = typeof result === 'string' ? parseIfJson(result) : result;
  if (typeof read !== 'string') return read;
  const [first = '', ...outline] = read.split('\n');
  const facts = parseIfJson(first);
  if (isRecord(facts)) return { ...facts, pageSnapshot: outline.join('\n') };
  return /^\s*- /m.test(read) ? { pageSnapshot: read } : read;
}
