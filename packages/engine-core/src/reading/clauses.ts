// Clauses and sentences: how far a word's reach goes in a text.

export const CLAUSE_ABBREVIATIONS: ReadonlySet<string> = new Set(
  'dr mr mrs ms prof sr jr st vs etc inc ltd co corp dept fig no approx a e g i m p s u'.split(' '),
);

const CLAUSE_ENDS =
  /\.\.\.|[!?\n;—–…,.。、，；！？؟،]| - |\s(?:but|whereas|while|although|though|aber|obwohl|während|sondern|mais|alors que|bien que|pero|aunque|mientras)\b/gi;
/** A clause that is longer says nothing about a word so far away. */
const LONGEST_CLAUSE = 400;

/** The clause in which the words from `start` to `end` stand, and what it says before them. */
export function clauseAround(text: string, start: number, end: number): { clause: string; before: string } {
  const from = Math.max(0, start - LONGEST_CLAUSE);
  const until = Math.min(text.length, end + LONGEST_CLAUSE);
  let clauseStart = from;
  let clauseEnd = until;
  for (const { 0: mark, index } of text.slice(from, until).matchAll(CLAUSE_ENDS)) {
    const at = from + index;
    if (mark === '.' && !endsClause(text, at)) continue;
    if (at + mark.length <= start) clauseStart = at + mark.length;
    else if (at >= end) {
      clauseEnd = at;
      break;
    }
  }
  return { clause: text.slice(clauseStart, clauseEnd), before: text.slice(clauseStart, start) };
}

const CONDITION =
  /\b(?:after|once|when|if|before|until|while|although|though|as soon as|obwohl|nachdem|sobald|wenn|après|quand|cuando|aunque)\b[^,.;]*/giu;

/** What is left of "The list is visible once the dialog is closed" says what is to be. */
export const withoutConditions = (text: string): string => text.replace(CONDITION, ' ');

export function sentencesOf(text: string): string[] {
  const sentences: string[] = [];
  let start = 0;
  for (const { 0: mark, index } of text.matchAll(/[.!?\n]/g)) {
    if (mark === '.' && !endsClause(text, index)) continue;
    sentences.push(text.slice(start, index));
    start = index + 1;
  }
  return [...sentences, text.slice(start)].filter(sentence => sentence.trim());
}

/** Not the period of "v2.5", "passport.pdf" or "e.g. the dialog". */
function endsClause(text: string, period: number): boolean {
  if (!/^["'’)\]]?(?:\s|$)/.test(text.slice(period + 1, period + 3))) return false;
  const wordBefore = /[a-z]*$/i.exec(text.slice(Math.max(0, period - 10), period))![0];
  return !CLAUSE_ABBREVIATIONS.has(wordBefore.toLowerCase());
}
