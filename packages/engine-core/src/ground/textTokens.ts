// Tokens by which plans and agents ask for a value that is new in every run. Within one run it has to stay the same, so that
// a typed value is found again on the page.

/** The number that only this run has, and the address with which it signs up, if there is one. */
export type TokenValues = number | { timestamp: number; email?: string };

export function resolveTokens(text: string, values: TokenValues): string {
  const { timestamp, email } = typeof values === 'number' ? { timestamp: values } : values;
  const resolved = text
    .replaceAll('{{timestamp}}', String(timestamp))
    .replaceAll('{{unique}}', inLetters(timestamp));
  return email ? resolved.replaceAll('{{unique-email}}', email) : resolved;
}

const TEN_DIGITS = 1e9;
let latest = 0;

/**
 * Made of milliseconds, because runs begin side by side, here and on other machines. It always has ten digits: forms cut off
 * longer numbers, and take away a leading zero.
 */
export function newTimestamp(): number {
  latest = Math.max(latest + 1, Date.now());
  return TEN_DIGITS + (latest % (9 * TEN_DIGITS));
}

/** For fields that take no digits: the number in base 26, written with "a" for 0 to "z" for 25. */
function inLetters(value: number): string {
  let letters = '';
  let rest = Math.max(0, value);
  do {
    letters = String.fromCharCode(97 + (rest % 26)) + letters;
    rest = Math.floor(rest / 26);
  } while (rest > 0);
  return letters;
}
