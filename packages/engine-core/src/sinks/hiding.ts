// How secrets are taken out of what leaves the process.
export const REDACTED = '[REDACTED]';

/** Shorter secrets are parts of ordinary words. */
export const SHORTEST_DISTINCT_SECRET = 6;

/** Some scripts leave no blanks between words. */
const OF_WORD = String.raw`(?![\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])[\p{L}\p{N}]`;
/** What is left of "\n" or "%3A" is no word. */
const ENDS_IN_WORD = new RegExp(String.raw`(?<!\\|%[\dA-F])${OF_WORD}$`, 'u');
const BEGINS_WITH_WORD = new RegExp(`^${OF_WORD}`, 'u');

/** Wherever it stands by itself: the password "123456" is no part of the order 1234567. */
export function withoutSecret(text: string, secret: string, standIn = REDACTED): string {
  const [isOpen, isClosed] = [!BEGINS_WITH_WORD.test(secret), !ENDS_IN_WORD.test(secret.slice(-4))];
  const [first = '', ...others] = text.split(secret);
  // Whoever looked at the end of the whole text each time would take seconds for a page full of them.
  let end = first.slice(-4);
  const hidden = others.map(after => {
    const isPartOfWord = (!isOpen && ENDS_IN_WORD.test(end)) || (!isClosed && BEGINS_WITH_WORD.test(after));
    const part = (isPartOfWord ? secret : standIn) + after;
    end = (end + part).slice(-4);
    return part;
  });
  return first + hidden.join('');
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
