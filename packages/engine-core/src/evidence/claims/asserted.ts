// Whether a claim says of some words that they are on the page.
import { clauseAround } from '../../reading/clauses.ts';
import { isDeniedAt } from '../../reading/negation.ts';
import { isWishedAt } from '../../reading/wishes.ts';

/** Other scripts write their "not" as a word or a syllable of its own. What it denies is left open. */
const DENIES_ELSEWHERE =
  /(?<!\p{L})(?:не|нет|ни|без|ничего|никак\p{L}*|немає|δεν|δε|μην|χωρίς|τίποτα|κανέν\p{L}*|καμία|λείπει|لا|لم|لن|ليس\p{L}*|بدون|לא|אין|בלי|नहीं|बिना)(?!\p{L})|ない|ません|ませ|なし|ず|不|没|沒|無|无|未|않|없|못|안 |ไม่/u;

/** Whether a claim says of the words that they are there, and neither denies nor only wishes for them. */
export const isAsserted = (claim: string, start: number, end: number): boolean =>
  // What a quote itself denies begins inside it.
  !DENIES_ELSEWHERE.test(clauseAround(claim, start, end).clause.replace(/"[^"]*"/g, '')) &&
  !isDeniedAt(claim, start, start + 1) &&
  !isWishedAt(claim, start, end) &&
  !DENIED_NEXT.test(claim.slice(end, end + 60));

/** "'Clean windows' is not restored", but not "the reply 'Fine' does not say who wrote it" */
const DENIED_NEXT =
  /^["')\s]*(?:(?!(?:and|und|et|y)\s)\p{L}+\s+){0,2}?(?:(?:is|are|was|were|has|have)(?:n't| not)|(?:do|does|did)(?:n't| not) (?:appear|show up|exist|come|arrive|load|react|respond|work|open)|never|nicht|nie|pas|no)(?!\p{L})/iu;
