// The words in which an agent says what is wrong, cut up for the rules that judge them.

/** What an agent wrote in `report_issue` or `exploration_blocked`, unchecked. */
export type ClaimArgs = Record<string, unknown>;

/** Models write typographic marks as often as straight ones. */
export function straightenQuotes(text: string): string {
  return text.replace(/[‘’]/g, "'").replace(/[“”]/g, '"');
}

export function normalizeNegativeStateText(text: string | null | undefined): string {
  return straightenQuotes(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();
}

/** What a text says, without any marks: names and quotes are compared in this form. */
export function wordsOnly(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

export function rawNegativeStateClaimText(args: ClaimArgs): string {
  const { title, description, obstacle, attempted, question } = args;
  return [...[title, description, obstacle, attempted, question].map(textOf), ...reproStepsOf(args)].join(
    ' ',
  );
}

export const negativeStateClaimText = (args: ClaimArgs): string =>
  normalizeNegativeStateText(rawNegativeStateClaimText(args));

/**
 * Only what the agent says is wrong. The steps that led there name controls and fields that are on the page and in
 * order: "Click 'Add document'", "Leave the form empty".
 */
export function statedFault({ title, description, obstacle }: ClaimArgs): string {
  return [title, description, obstacle].map(textOf).filter(Boolean).join('\n');
}

export function reproStepsOf({ reproSteps }: ClaimArgs): string[] {
  return Array.isArray(reproSteps) ? reproSteps.filter(step => typeof step === 'string') : [];
}

const QUOTES =
  /"([^"]{2,80})"|`([^`]{2,80})`|(?<=^|[\s([{:>])'([^']{2,80}(?:'[a-z][^']{0,80})?)'(?=[\s.,;:!?)\]}>]|$)/g;

/** What stands in quotation marks, with the span that the marks take up. */
export function quotesIn(text: string): { quote: string; start: number; end: number }[] {
  return [...text.matchAll(QUOTES)].map(({ index: start, ...match }) => ({
    quote: (match[1] ?? match[2] ?? match[3] ?? '').trim(),
    start,
    end: start + match[0].length,
  }));
}

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

// ---- Clauses ----

export const CLAUSE_ABBREVIATIONS: ReadonlySet<string> = new Set(
  'dr mr mrs ms prof sr jr st vs etc inc ltd co corp dept fig no approx a e g i m p s u'.split(' '),
);

const CLAUSE_ENDS = /\.\.\.|[!?\n;—–…,.]| - |\s(?:but|whereas|while)\b/gi;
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

// ---- Patterns ----

/** Finds the second word or phrase at most so many characters behind the first. Both are alternatives. */
export function followedBy(first: string, distance: number, second: string): RegExp {
  return new RegExp(`\\b(?:${first})\\b.{0,${distance}}?\\b(?:${second})\\b`);
}
