// Models put fences and sentences around their JSON, however they are asked.

/** The JSON value that an answer consists of, else the first object in it. Nothing when there is none, or only half. */
export function readJsonAnswer(answer: string): unknown {
  const text = answer.trim();
  const unfenced = text.replace(/^```(?:json)?/i, '').replace(/```$/, '');
  const whole = parse(unfenced);
  if (whole !== undefined) return whole;
  for (let start = text.indexOf('{'); start >= 0; ) {
    const end = endOfObject(text, start);
    if (end === undefined) return undefined;
    const value = parse(text.slice(start, end));
    if (value !== undefined) return value;
    start = text.indexOf('{', end);
  }
  return undefined;
}

function parse(json: string): unknown {
  // Half a list that is nested deeply would keep the parser busy for long.
  if (/^\s*\[/.test(json) && !/\]\s*$/.test(json.slice(-100))) return undefined;
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/** Behind the brace that closes the one at `start`. The texts of a page may hold braces, too. */
function endOfObject(text: string, start: number): number | undefined {
  let depth = 0;
  let isQuoted = false;
  for (let index = start; index < text.length; index++) {
    const character = text[index];
    if (character === '"') isQuoted = !isQuoted;
    else if (isQuoted) index += Number(character === '\\');
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) return index + 1;
  }
  return undefined;
}
