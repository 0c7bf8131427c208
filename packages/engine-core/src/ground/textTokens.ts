/**
 * Fills the tokens by which plans and agents ask for a value that is new in every run. The timestamp is in whole
 * seconds; within one run it has to stay the same, so that a typed value is found again on the page.
 */
export function resolveTokens(text: string, timestamp: number): string {
  return text.replaceAll('{{timestamp}}', String(timestamp)).replaceAll('{{unique}}', inLetters(timestamp));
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
