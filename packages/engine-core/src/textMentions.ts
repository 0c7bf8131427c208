/** Whether the text says this, and not only holds its letters: "$499" does not mention "$49", nor "token" "ok". */
export function mentions(text: string, part: string): boolean {
  for (let start = text.indexOf(part); start >= 0; start = text.indexOf(part, start + 1)) {
    const startsInWord = /^[a-z]{2}$/i.test(text.slice(Math.max(0, start - 1), start + 1));
    if (!startsInWord && !isInNumber(text, start) && !isInNumber(text, start + part.length)) return true;
  }
  return false;
}

const isInNumber = (text: string, position: number): boolean =>
  /\d[.,]?$/.test(text.slice(Math.max(0, position - 2), position)) &&
  /^[.,]?\d/.test(text.slice(position, position + 2));
