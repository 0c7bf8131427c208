// Whether a claim says of some words that they are on the page, or that they are not.
import { clauseAround } from '../../reading/clauses.ts';
import { isDeniedAt } from '../../reading/negation.ts';
import { wordsFor } from '../../reading/vocabulary.ts';
import { isWishedAt } from '../../reading/wishes.ts';
import { mentions } from '../../reading/words.ts';

/** Other scripts write their "not" as a word or a syllable of its own. What it denies is left open. */
export const DENIES_ELSEWHERE =
  /(?<!\p{L})(?:не|нет|ни|без|ничего|никак\p{L}*|немає|δεν|δε|μην|χωρίς|τίποτα|κανέν\p{L}*|καμία|λείπει|لا|لم|لن|ليس\p{L}*|بدون|לא|אין|בלי|नहीं|बिना)(?!\p{L})|ない|ません|ませ|なし|ず|不|没|沒|無|无|未|않|없|못|안 |ไม่/u;

/** Whether a claim says of the words that they are there, and neither denies nor only wishes for them. */
export const isAsserted = (claim: string, start: number, end: number): boolean =>
  // What a quote itself denies begins inside it.
  !DENIES_ELSEWHERE.test(clauseAround(claim, start, end).clause.replace(/"[^"]*"/g, '')) &&
  !isDeniedAt(claim, start, start + 1) &&
  !isWishedAt(claim, start, end) &&
  !DENIED_NEXT.test(claim.slice(end, end + 60));

/** Whether the claim says of the words that they are not there. Whatever else it denies of them, it has seen them. */
export const isCalledAbsent = (claim: string, start: number, end: number): boolean =>
  isWishedAt(claim, start, end) ||
  (isDeniedAt(claim, start, start + 1) && !NOT_SO.test(claim.slice(end, end + 60))) ||
  NOT_THERE.test(claim.slice(end, end + 60));

const PRESENT = `${wordsFor('shown')}|in|on|restored|added|saved|created|sent|posted|imported|appear|show|exist|come|da|im|hinzugefügt|ajouté|aparece|añad`;
const UP_TO_TWO_WORDS = '(?:(?!(?:and|und|et|y)\\s)\\p{L}+\\s+){0,2}?';
const NOT_THERE = new RegExp(
  `^["')\\s]*${UP_TO_TWO_WORDS}(?:${wordsFor('not')})\\s(?:\\p{L}+\\s)?(?:${PRESENT})`,
  'iu',
);
/** "'Opening hours' is not translated" */
const NOT_SO = new RegExp(
  `^["')\\s]*(?:is|are|was|were|ist|sind|est|es)(?:n't| not| nicht| pas)\\s(?!${PRESENT})`,
  'iu',
);

/** "'Clean windows' is not restored", but not "the reply 'Fine' does not say who wrote it" */
const DENIED_NEXT =
  /^["')\s]*(?:(?!(?:and|und|et|y)\s)\p{L}+\s+){0,2}?(?:(?:is|are|was|were|has|have)(?:n't| not)|(?:do|does|did)(?:n't| not) (?:appear|show up|exist|come|arrive|load|react|respond|work|open)|never|nicht|nie|pas|no)(?!\p{L})/iu;

/** The text in lower case. */
export function assertsText(claim: string, text: string): boolean {
  const said = claim.toLowerCase();
  for (let at = said.indexOf(text); at >= 0; at = said.indexOf(text, at + 1)) {
    const end = at + text.length;
    if (mentions(said.slice(Math.max(0, at - 3), end + 3), text) && isAsserted(claim, at, end)) return true;
  }
  return false;
}
