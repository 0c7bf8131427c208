// Whether a plan's words want something to be gone. A wait for a text that failed is right for such a step, and wrong for
// every other. Nothing here but the measurements calls `stepCarriesNegationOrAbsenceMarker`.
import type { PlanStep } from '@zorvanta/shared-types';
import { withoutConditions } from './clauses.ts';
import { ABSENT, clausesOf, denialsIn, isDeniedAt, matcherOf, NEGATION } from './negation.ts';
import { JUST_NOT } from './negators.ts';
import { withoutUrls } from './urls.ts';
import { wordsFor } from './vocabulary.ts';

// ---- The text in question

/** In its place, so that the sentence around it stays one. Labels such as "No results" or "Close" say nothing. */
const TARGET = 'thetarget';
const TARGET_WORD = 'something';

/** No label is longer, and no pattern can be much longer. */
const LONGEST_TARGET = 1000;

function withoutTarget(text: string, target: string): string {
  const prose = withoutUrls(text).toLowerCase();
  const words = target
    .slice(0, LONGEST_TARGET)
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu);
  return words ? prose.replace(wholeWords(words.join('[^\\p{L}\\p{N}]+')), TARGET) : prose;
}

/** Its single words, too: "Coupon is removed" tells of a label "Coupon removed". */
function withoutTargetWords(text: string, target: string): string {
  const words = target
    .slice(0, LONGEST_TARGET)
    .toLowerCase()
    .match(/[\p{L}\p{N}]{4,}/gu);
  const prose = withoutTarget(text, target);
  return words ? prose.replace(wholeWords(words.join('|')), TARGET_WORD) : prose;
}

const wholeWords = (pattern: string): RegExp => new RegExp(matcherOf(pattern).source, 'gu');

// ---- Any sign of a negation or an absence

const MARKER = matcherOf(
  [
    NEGATION,
    ABSENT,
    'un-?checked|nowhere|away|any ?more|fewer|gr[ae]yed[ -]+out|(?:free|devoid|empty|emptied) of|fail(?:s|ed|ing)? to',
    'empty|blank|erased?|erases|erasing|purged|revoked|expired|gone',
    '(?:remov|delet|exclud|collaps|clos|hid)(?:es?|ed|ing|[ai]ble)|hidden|(?:discard|clear)(?:s|ed|ing)?|omit(?:s|ted|ting)?|dismiss(?:es|ed|ing|ible)?',
    'left the (?:list|page|view|table|grid|queue|board|column|results?|inbox|folder)|mov(?:es?|ed|ing) to (?:the )?(?:trash|bin|archive|recycle bin)',
    'exit(?:s|ed|ing)? the|drop(?:s|ped|ping)? out of|f(?:alls?|allen|ell) off|ceas(?:es?|ed|ing) to',
    'counts? (?:drop(?:s|ped)?|decreased?|decreases|go(?:es)? down|went down|falls?|fell)',
    '(?:zero|0) (?:rows?|items?|results?|records?|entry|entries|elements?|matches|cards?)',
    'str(?:uck|ike)[ -]?through|back to (?:(?:its|the|their) )?defaults?',
    'entfern\\p{L}*|(?:ge)?lösch\\p{L}*|schließ\\p{L}*|geschlossen|leer\\p{L}*|supprim\\p{L}*|ferm(?:e|é|ée)s?|vid(?:e|é|ée)s?',
    'elimin\\p{L}*|borr\\p{L}*|cierra\\p{L}*|cerrad[ao]s?|losing|forg[eo]t\\p{L}*',
    wordsFor('loses'),
  ].join('|'),
);

/** A wide screen, for rules that may act only on a step that wants something to be there. */
export const textCarriesNegationOrAbsenceMarker = (text: string | undefined, target: string): boolean =>
  MARKER.test(withoutTarget(text ?? '', target).replace(/\s+/g, ' '));

export const stepCarriesNegationOrAbsenceMarker = (
  step: Pick<PlanStep, 'text' | 'criteria'> | undefined,
  target: string,
): boolean =>
  [step?.text, ...(step?.criteria ?? []).map(({ check }) => check)].some(text =>
    textCarriesNegationOrAbsenceMarker(text, target),
  );

const NEGATED = matcherOf(`${NEGATION}|except|other than|apart from|besides|unlike|außer|sauf|excepto|salvo`);

export const checkTextHasNegation = (text: string | undefined): boolean =>
  NEGATED.test(withoutUrls(text ?? '').replace(/\bno\.(?=\s?\d)/gi, ' '));

// ---- An absence that is wanted

const IS =
  'is|are|was|were|be|been|remain(?:s|ed)?|stay(?:s|ed)?|now|already|still|ist|sind|wird|wurde|est|sont|está|están|has|have|had|gets|got';
const GONE = matcherOf(
  [
    `(?:${IS}) (?:\\p{L}+ and )?(?:removed|deleted|gone|absent|hidden|invisible|collapsed|dismissed|closed|empty|cleared|gr[ae]yed[ -]out)`,
    '(?:ist|sind|wird|werden|wurden?) (?:\\p{L}+ ){0,6}(?:entfernt|gelöscht|geschlossen|ausgeblendet|weg)',
    `(?:${IS}) (?:entfernt|gelöscht|geschlossen|leer|supprimée?s?|fermée?s?|vid(?:e|é|ée)s?|eliminad[ao]s?|cerrad[ao]s?|vac[íi][ao]s?)`,
    '(?:leaves?|left) (?:the|their) (?:list|page|view|table|queue|board|column|inbox|folder)',
    'se (?:elimin|borr|cierr|quit)\\p{L}*|closes|collapses|go(?:es|ne)? away|went away',
    wordsFor('vanishes'),
  ].join('|'),
);
const THERE = matcherOf(
  `${wordsFor('shown')}|show(?:s|ing)?|display(?:s|ing)?|lists|list the|appear(?:s|ed|ing)?|exist(?:s|ing)?|finds?|see|offered|accessible|contains?|includes?|says|reads|erschein\\p{L}*`,
);
const REMOVES = matcherOf(
  '(?:hid|remov|delet|los|eras)(?:es?|ing)|(?:clear|drop|discard)(?:s|ing)?|dismiss(?:es|ing)?',
);
const WITHOUT = /(?<!\p{L})(?:without|ohne|sans|sin)\s$/iu;
const NEGATOR_NEXT = new RegExp(`^[\\s"']*${matcherOf(`${NEGATION}|${ABSENT}`).source}`, 'iu');

/** Whether it says that its text is gone. What says "no longer hidden" wants it to be there. */
export function checkTextAssertsAbsence(text: string | undefined, target: string): boolean {
  const clauses = statementsOf(withoutTargetWords(text ?? '', target));
  const about = clauses.filter(
    clause => clause.includes(TARGET) && (THERE.test(clause) || assertsAbsence(clause)),
  );
  if (about.length > 0) return about.some(assertsAbsence);
  // "No error is shown and the total is displayed": what the check does not name is what it wants to see.
  return (
    clauses.some(assertsAbsence) && !clauses.some(clause => THERE.test(clause) && !assertsAbsence(clause))
  );
}

/** "Gone from the list" says it of what the step is about. */
const HAS_NO_SUBJECT = new RegExp(
  `^\\s*(?=(?:now |already )?(?:${wordsFor('gone')}|${wordsFor('removed')})(?: (?:from|in|on|aus|von|vom|de|du|del)(?!\\p{L})|[.!]?\\s*$))`,
  'u',
);

function statementsOf(text: string): string[] {
  const prose = text.replace(/\s+/g, ' ').replace(HAS_NO_SUBJECT, 'it is ');
  return clausesOf(withoutConditions(prose).trim() || prose);
}

const IS_NO_TARGET = new RegExp(`${TARGET_WORD} (?:is|are|was|were|ist|sind|est|sont)$`);

function assertsAbsence(clause: string): boolean {
  const gone = GONE.exec(clause);
  if (gone && !isDeniedAt(clause, gone.index + gone[0].length - 1, gone.index + gone[0].length)) return true;
  return denialsIn(clause).some(({ start, end }) => {
    const denied = clause.slice(start, end);
    // "The filter no longer hides it"
    if (REMOVES.test(denied)) return false;
    // "The total without shipping is shown"
    if (WITHOUT.test(clause.slice(0, start)) && !denied.includes(TARGET)) return false;
    // "Does not have to reload to see it"
    if (/^(?:have|need) to /.test(denied)) return false;
    // "No lamp is in the cart", but not "no lamp is lost"
    if (IS_NO_TARGET.test(denied)) return true;
    return denied.includes(TARGET) || THERE.test(denied) || NEGATOR_NEXT.test(clause.slice(end));
  });
}

// ---- Messages of a page

const TAKEN = `${wordsFor('removed')}|not found|nicht gefunden|introuvables?`;
const REMOVAL = new RegExp(
  [
    `${TARGET}["'”»)]* (?:(?:was|were|is|are|has been|have been|wurden?|a été|ont été|fue|ha sido)(?: \\p{L}+ly)? )?(?:${TAKEN})(?!\\p{L})`,
    `(?<!\\p{L})(?:removed|deleted|(?:no results|nothing found) for) ["'“«]?${TARGET}`,
  ].join('|'),
  'u',
);

const JUST_DENIED = new RegExp(`(?<!\\p{L})${JUST_NOT}[ -]["'“«]?${TARGET}`, 'u');

/** "Blue shirt was removed from your cart", "Not in stock": the page names what is not there. */
export function tellsRemoval(pageText: string, target: string): boolean {
  const text = withoutTarget(pageText, target).replace(/\s+/g, ' ');
  // "Invoice no 5"
  return REMOVAL.test(text) || (!/^\P{L}*\d/u.test(target) && JUST_DENIED.test(text));
}
