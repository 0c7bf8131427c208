// Passes whose own notes admit that nobody has seen what the check wants.
import { clausesOf, matcherOf } from '../../reading/negation.ts';
import { stemOf, termsOf, wordsOf } from './noteWords.ts';

const LOOK = 'verif(?:y|ied)|confirm(?:ed)?|check(?:ed)?|test(?:ed)?|determined?|validated?|assess(?:ed)?';
const ADMISSION = matcherOf(
  [
    `(?:could|can|did|do|have|has)(?: not|n['’]?t) (?:been |be )?(?:fully |directly |actually )?(?:${LOOK})`,
    `(?:was|were)(?: not|n['’]?t) (?:verified|confirmed|tested|observed)`,
    `cannot (?:be )?(?:${LOOK})|(?:unable|impossible|not possible) to (?:${LOOK})`,
    'assum(?:ed|ing) (?:to|that|it|this|as|passed|correct|shown)|I assume|presumably',
    '(?:nicht|konnte nicht) (?:geprüft|überprüft|bestätigt|verifiziert|getestet)(?: werden)?|vermutlich',
    "n['’]a pas pu être (?:vérifiée?|confirmée?)|no se pudo (?:verificar|comprobar|confirmar)",
  ].join('|'),
);
const NO_WORD = /^\W*(?:(?:not|un)[ -]?(?:verified|checked|tested|confirmed|applicable)|skipped|n\/a)\W*$/i;

const ASKS = /^\s*(?:verify|check|confirm|ensure|test)(?: that)?\s/i;
const IS_ABOUT_LOOKING = matcherOf(`${LOOK}|unverified|\\p{L}*prüf\\p{L}*|bestätigt`);

/** "I could not confirm that it was shown" */
const WHAT = /^(?:that|whether|if|dass|ob|que|si) /i;

/** Not when the check is about such a word itself, or the note tells of its subject all the same. */
export function admitsGuess(check: string, note = ''): boolean {
  if (IS_ABOUT_LOOKING.test(check.replace(ASKS, ''))) return false;
  if (NO_WORD.test(note)) return true;
  const clauses = clausesOf(note);
  const isAdmission = (clause = '') => ADMISSION.test(clause);
  if (!clauses.some(isAdmission)) return false;
  const told = clauses.filter(
    (clause, index) => !isAdmission(clause) && !(isAdmission(clauses[index - 1]) && WHAT.test(clause)),
  );
  const stems = termsOf(check).map(stemOf);
  return !told.some(
    clause => /[\d"“]/.test(clause) || wordsOf(clause).some(word => stems.includes(stemOf(word))),
  );
}
