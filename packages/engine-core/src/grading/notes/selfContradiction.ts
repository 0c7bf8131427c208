// A check that was graded as passed while its own note says the opposite: "a form was shown, but the fields were not
// editable". Goes by the two texts alone and only ever speaks against a pass, so whatever is in doubt abstains.
import type { CriterionResult } from '@zorvanta/shared-types';
import {
  checkTextAssertsAbsence,
  checkTextHasNegation,
  textCarriesNegationOrAbsenceMarker,
} from '../../reading/absence.ts';
import { matcherOf } from '../../reading/negation.ts';
import { VERB } from '../../reading/negators.ts';
import { checkTextHasDisjunction } from '../values/typedAtoms.ts';
import {
  affirmsState,
  FILLERS,
  isRemoval,
  type Note,
  type NoteWord,
  readNote,
  stemOf,
  termsOf,
  withoutPartialDenials,
  wordsOf,
} from './noteWords.ts';

export interface SelfContradictionResult {
  verdict: 'contradicted' | 'abstain';
  reason:
    | 'no_check'
    | 'no_note'
    | 'note_is_all_quotation'
    | 'check_disjunctive'
    | 'check_carries_negation'
    | 'note_carries_no_negator'
    | 'no_negated_check_subject'
    | 'note_negates_check_subject'
    | 'note_reports_target_not_found';
  /** The check's own word that the note denies. */
  negatedTerm?: string;
  noteCarriesNegator?: boolean;
  /** A: the note denies a word of the check. B: it says that nothing was found, in words of its own. */
  lane?: 'A' | 'B';
}

export function detectCriterionSelfContradiction(
  rawCheck: unknown,
  rawNote: unknown,
): SelfContradictionResult {
  if (typeof rawCheck !== 'string' || !rawCheck.trim()) return { verdict: 'abstain', reason: 'no_check' };
  if (typeof rawNote !== 'string' || !rawNote.trim()) return { verdict: 'abstain', reason: 'no_note' };
  const note = readNote(withoutPartialDenials(ownAssertion(rawNote), rawCheck));
  if (note.words.length === 0) return { verdict: 'abstain', reason: 'note_is_all_quotation' };
  const noteCarriesNegator = note.words.some(({ isDenied }) => isDenied);
  const check = { text: rawCheck, own: ownAssertion(rawCheck) };
  const lane = laneA(check, note);
  if (lane.verdict === 'contradicted') return { ...lane, noteCarriesNegator, lane: 'A' };
  return reportsNotFound(check, note)
    ? { verdict: 'contradicted', reason: 'note_reports_target_not_found', noteCarriesNegator, lane: 'B' }
    : { ...lane, noteCarriesNegator };
}

/** Without the page texts that it quotes, and without asides. */
const ownAssertion = (text: string): string =>
  text.replace(/[“”][^“”]*[“”]|"[^"]*"|\([^()]*\)/g, ' ').replace(/\s+/g, ' ');

interface Check {
  text: string;
  own: string;
}

// ---- Whether the note denies a word of the check

const OTHER = /^(?:other|another|more)$/;
const NOT_ALONE = /^(?:not|never)$/i;
const DOES_NOT = /\b(?:(?:do|does|did|has|have|had) (?:not|never)|(?:do|does|did|has|have|had)n['’]t)$/i;
/** "Logged out" is not "logged in", and "no reload needed" tells of no reload at all. */
const TURNS = /^(?:in|out|on|off|up|down|need|requir|necessary)$/;
/** "The total did not change" denies that it was updated. */
const CHANGES = /^(?:chang|updat|modif|adjust)/;
/** What somebody is kept from is denied by a note that confirms it. */
const LIMITS = matcherOf(
  'only|just|exclusively|(?:require|need|prevent|block|refuse|reject|protect|forbid|disable)\\p{L}*|until|nur|erfordert|seulement|sólo|solo',
);

const isNegative = ({ own }: Check): boolean =>
  textCarriesNegationOrAbsenceMarker(own, '') || LIMITS.test(own);

function laneA(check: Check, note: Note): SelfContradictionResult {
  if (checkTextHasDisjunction(check.text)) return { verdict: 'abstain', reason: 'check_disjunctive' };
  const isNegativeCheck = isNegative(check);
  const terms = isNegativeCheck ? statesWanted(check) : termsOf(check.own);
  const negatedTerm = findDenied(terms, check, note) ?? findUnchanged(check, note);
  if (negatedTerm) return { verdict: 'contradicted', reason: 'note_negates_check_subject', negatedTerm };
  if (isNegativeCheck) return { verdict: 'abstain', reason: 'check_carries_negation' };
  const isDenial = note.words.some(({ isDenied }) => isDenied);
  return { verdict: 'abstain', reason: isDenial ? 'no_negated_check_subject' : 'note_carries_no_negator' };
}

/** "The dialog closes" is confirmed by a note that denies the dialog, and contradicted by one that denies the closing. */
const statesWanted = ({ own }: Check): string[] =>
  checkTextHasNegation(own) || LIMITS.test(own) ? [] : termsOf(own).filter(isRemoval);

/** The first term that the note denies wherever it names it. */
function findDenied(terms: readonly string[], check: Check, note: Note): string | undefined {
  const own = new Set(wordsOf(check.own).map(stemOf));
  // A check names the state that it wants last.
  if (affirmsState(note.text, terms.at(-1) ?? '')) return undefined;
  return terms.find(term => {
    const mentions = note.words.flatMap(({ stem, isDenied }, index) => {
      const isMeant = stem === stemOf(term) || (isDenied && CHANGES.test(stem) && CHANGES.test(term));
      return isMeant && isSameThing(note.words, index, own) ? [index] : [];
    });
    return mentions.length > 0 && mentions.every(index => note.words[index]!.isDenied);
  });
}

/** Whether a word of the note is about what the check is about. */
function isSameThing(words: readonly NoteWord[], index: number, check: ReadonlySet<string>): boolean {
  const [before, word, after] = [words[index - 1], words[index]!, words[index + 1]];
  if (after && TURNS.test(after.stem) && !check.has(after.stem)) return false;
  if (!before) return true;
  // "No error message" denies no confirmation message.
  if (before.isDenied === word.isDenied) return !isForeign(before.stem, check);
  // "The price did not change" says nothing about the quantity.
  const doer = DOES_NOT.test(`${words[index - 2]?.text} ${before.text}`)
    ? words[index - (NOT_ALONE.test(before.text) ? 3 : 2)]
    : undefined;
  return !doer || !isForeign(doer.stem, check);
}

const STAYS =
  /(?<!\S)(?:(\S{1,40}) )?(\S{1,40}) (?:(?:is|are|was|were) still|(?:remain|stay)(?:s|ed)?(?: still)?) (?:(?:logged|signed|switched|turned|the) )?(\p{L}+)/iu;
const THERE = /^(?:listed|shown|visible|displayed|present|there|open|in|on)$/i;
const OPPOSITES = new Map(
  'enabled/disabled active/inactive open/closed visible/hidden expanded/collapsed checked/unchecked in/out on/off'
    .split(' ')
    .map(pair => pair.split('/').map(stemOf) as [string, string])
    .flatMap(([one, other]) => [[one, other] as const, [other, one] as const]),
);

/**
 * What should be gone and "is still listed", should be enabled and "remains disabled", or should change and "stays the
 * same".
 */
function findUnchanged({ own }: Check, note: Note): string | undefined {
  const [, before = '', thing, state] = STAYS.exec(note.text) ?? [];
  const subject = thing && termsOf(own).find(term => stemOf(term) === stemOf(thing));
  const stems = new Set(wordsOf(own).map(stemOf));
  if (!subject || !state || isForeign(stemOf(before), stems)) return undefined;
  const isOpposite = stems.has(OPPOSITES.get(stemOf(state)) ?? '') && !checkTextHasNegation(own);
  const isSame = /^(?:same|unchanged)$/i.test(state) && termsOf(own).some(term => CHANGES.test(term));
  return isOpposite || isSame || (THERE.test(state) && checkTextAssertsAbsence(own, ''))
    ? subject
    : undefined;
}

const isForeign = (stem: string, check: ReadonlySet<string>): boolean =>
  !check.has(stem) && !/^\d/.test(stem) && (OTHER.test(stem) || !(FILLERS.has(stem) || VERB.test(stem)));

// ---- Whether the note says that nothing was found

const FINDS = 'find|found|locate|retrieve|provide|identify|return|surface';
const NOT_FOUND = matcherOf(
  [
    `(?:not|cannot|unable to|\\p{L}+n['’]?t)(?: been| be)? (?:${FINDS})`,
    `nothing (?:(?:was|were|is|has been) )?(?:found|returned|shown|displayed)|(?:found|returned|showed) (?:no|nothing|none)`,
    'no (?:results?|match(?:es)?|info(?:rmation)?|data|details|entries|items|records?)',
  ].join('|'),
);
/** Checks with them want to see something. */
const SHOWS = matcherOf(
  '(?:mention|show|display|contain|return|surface|report|present|appear)(?:s|n|ed)?|includes?d?|(?<!(?:the|an?|this) )lists?(?:ed)?|states?d?|identif(?:y|ies|ied)|names?d|cites?d?|provides?d?|specif(?:y|ies|ied)',
);

/** "The login did not work" */
const FAILED = matcherOf("(?:not|\\p{L}+n['’]?t) (?:work|succeed|possible)|impossible|unsuccessful");

function reportsNotFound(check: Check, note: Note): boolean {
  const isNotFound = NOT_FOUND.test(note.text) && SHOWS.test(check.text);
  if (!(isNotFound || FAILED.test(note.text)) || isNegative(check)) return false;
  // "Only open orders are listed, no items with another status"
  const said = note.words.filter(({ isDenied }) => !isDenied);
  const isNamed = termsOf(check.own).some(term => said.some(({ stem }) => stem === stemOf(term)));
  return !isNamed || (isNotFound && !SHOWS.test(said.map(({ text }) => text).join(' ')));
}

// ---- Passes without any grounds

const isFilled = (value: unknown): boolean =>
  typeof value === 'string' ? value.trim() !== '' : value != null;

export const strictPassLacksSubstantiation = ({
  strict,
  passed,
  note,
  observed,
  groundingObservation,
}: Pick<CriterionResult, 'strict' | 'passed' | 'note' | 'observed'> & {
  groundingObservation?: Pick<NonNullable<CriterionResult['groundingObservation']>, 'evidence'>;
}): boolean => strict && passed && ![note, observed, groundingObservation?.evidence].some(isFilled);
