// How secrets are taken out of what leaves the process.
export const REDACTED = '[REDACTED]';

/** Shorter secrets are parts of ordinary words. */
export const SHORTEST_DISTINCT_SECRET = 6;

const ENDS_IN_WORD = /[\p{L}\p{N}]$/u;
const BEGINS_WITH_WORD = /^[\p{L}\p{N}]/u;

export function withoutSecret(text: string, secret: string): string {
  if (secret.length >= SHORTEST_DISTINCT_SECRET) return text.replaceAll(secret, REDACTED);
  return text.split(secret).reduce((before, after) => {
    const isPartOfWord = ENDS_IN_WORD.test(before.slice(-2)) || BEGINS_WITH_WORD.test(after);
    return before + (isPartOfWord ? secret : REDACTED) + after;
  });
}

/** A copy in which every text, at any depth, is changed. What members of the names in `kept` hold stays as it is. */
export function mapTexts<Value>(
  value: Value,
  change: (text: string) => string,
  kept: readonly string[] = [],
): Value {
  const map = (part: unknown): unknown => {
    if (typeof part === 'string') return change(part);
    if (Array.isArray(part)) return part.map(map);
    // Such as a picture
    if (typeof part !== 'object' || part === null || ArrayBuffer.isView(part) || part instanceof URL)
      return part;
    const members = Object.entries(part);
    return Object.fromEntries(
      members.map(([key, member]) => [key, kept.includes(key) ? member : map(member)]),
    );
  };
  return map(value) as Value;
}
