// Checks that can be decided by looking for texts: the ones that a plan quotes, and exact values.

export interface SimpleCheck {
  text: string;
  /** It has to pass; others only warn. */
  isStrict: boolean;
  /** The exact value that it wants. */
  expected?: string;
}

export const quotedIn = (text: string): string[] =>
  [...text.matchAll(/["“„]([^"“”]+)["”“]/g)].map(([, quoted]) => quoted!);

/** What cannot be decided may only be left to people where it fails nothing. */
export const isSimpleCheck = ({ text, isStrict, expected }: SimpleCheck): boolean =>
  !isStrict || Boolean(expected) || quotedIn(text).length > 0;

export interface Grade {
  passed: boolean;
  note: string;
}

export function gradeCheck({ text, expected }: SimpleCheck, outline: string): Grade {
  const page = textsOn(outline);
  const wanted = expected ? [{ quoted: expected, isGone: false }] : readWishes(text);
  if (wanted.length === 0) return { passed: false, note: 'A scripted model cannot tell: nothing is quoted.' };
  const found = wanted.map(({ quoted, isGone }) => {
    const isThere = shows(page, quoted, Boolean(expected));
    return { passed: isThere !== isGone, note: `"${quoted}" is ${isThere ? '' : 'not '}on the page` };
  });
  const missed = found.filter(({ passed }) => !passed);
  const told = missed.length > 0 ? missed : found;
  return { passed: missed.length === 0, note: told.map(({ note }) => note).join(', ') };
}

// ---- What a check wants

const DENIAL =
  /(?<!\p{L})(?:no|not|never|none|neither|nor|gone|without|missing|absent|hidden|removed|disappear\p{L}*|vanish\p{L}*|kein\p{L}*|nicht|ohne|fehl(?:t|en)|verschw[iu]nd\p{L}*|entfernt)(?!\p{L})|n['’]t(?!\p{L})/iu;

/** `"Mug" is listed, but "Lamp" is not`: each text belongs to its own clause, and one without a verb to the next. */
function readWishes(text: string): { quoted: string; isGone: boolean }[] {
  const quotes = quotedIn(text);
  let place = 0;
  const marked = text.replace(/["“„][^"“”]+["”“]/g, () => ` #${place++}# `);
  const clauses = marked.split(/[,;]|(?<!\p{L})(?:and|but|while|or|und|aber|oder)(?!\p{L})/iu);
  let waiting: number[] = [];
  const wishes: { quoted: string; isGone: boolean }[] = [];
  for (const [index, clause] of clauses.entries()) {
    const own = [...clause.matchAll(/#(\d+)#/g)].map(([, number]) => Number(number));
    waiting.push(...own);
    const words = clause.replace(/#\d+#/g, '').match(/\p{L}+/gu) ?? [];
    if (words.length < 2 && !DENIAL.test(clause) && index < clauses.length - 1) continue;
    const isGone = DENIAL.test(clause);
    wishes.push(...waiting.map(number => ({ quoted: quotes[number]!, isGone })));
    waiting = [];
  }
  return wishes;
}

// ---- What a page says

/** As it stands there, and once more without the kinds of its elements, for texts that several of them share. */
function textsOn(outline: string): string {
  const text = outline
    .replace(/ \[[a-z]+(?:=[^\]]*)?\]/g, '')
    .replaceAll('\\"', '"')
    .replaceAll("''", "'");
  const words = text.replace(/^\s*- '?(?:\/[a-z]+: .*|[a-z]+(?=[ :]|$))/gm, ' ').replace(/["\s:]+/g, ' ');
  return `${text}\n${words}`;
}

/** "€45.00" does not stand in "€145.00", and "1" not in "10" or "1.5". */
function shows(page: string, text: string, isExact: boolean): boolean {
  const literal = text
    .trim()
    .replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
    .replace(/\s+/g, '\\s+');
  return new RegExp(
    `(?<![\\p{L}\\p{N}]|\\d[.,])${literal}(?![\\p{L}\\p{N}]|[.,]\\d)`,
    isExact ? 'u' : 'iu',
  ).test(page);
}
