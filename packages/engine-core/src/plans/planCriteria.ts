// The checks of a plan on their way to the model, and its grades on their way back. Grades name their check by the number
// that the plan printed; models miscount, and then the text that they repeat tells which check they mean.
import { checkIn, isStrict, type PlanCriterion, type PlanStep, withText } from '@zorvanta/shared-types';
import { resolveTokens, type TokenValues } from '../ground/textTokens.ts';
import { textCarriesNegationOrAbsenceMarker } from '../reading/absence.ts';
import { textOf, unifyQuotes, wordsOnly } from '../reading/words.ts';
import { maskQuotes } from './stepControls.ts';
import { normalizeForProvenance } from './verbatimText.ts';

/** A grade as the model wrote it: any field may be missing or of another type. */
export interface ReportedGrade {
  criterionIndex?: unknown;
  stepIndex?: unknown;
  check?: unknown;
}

/** What is checked at a step. A verify step without checks has its own text as its only one. */
export function criteriaOf(
  step: Pick<PlanStep, 'type' | 'text' | 'criteria'> | undefined,
): readonly PlanCriterion[] {
  if (step?.type !== 'verify') return [];
  if (step.criteria?.length) return step.criteria;
  return [{ check: checkIn(step.text), strict: true }];
}

/** A step that says nothing else. */
export const stepOfChecks = (criteria: PlanCriterion[]): PlanStep =>
  withText({ text: '', type: 'verify', criteria });

/** Nobody looks at the checks of a step that does something: they get one of their own behind it. */
export function withOwnChecks(step: PlanStep): PlanStep[] {
  const { criteria = [], ...deed } = step;
  return step.type === 'verify' || criteria.length === 0 ? [step] : [deed, stepOfChecks(criteria)];
}

const MAKES_SURE = new RegExp(
  [
    '(?:make sure|ensure|assure[rz]?[- ]vous|assure[- ]toi|asegúrate|asegúrese|stellen? sie sicher|stelle? sicher)(?:,? (?:that|dass|que|de que))?(?! (?:to|not to) )',
    '(?:verify|check|confirm|see|expect|prüfen? sie|(?:über)?prüfe?n?|sicherstellen|vérifie[rz]?|comprueb[ae]|comprobar|verifi[cq]u?[ae]r?),? (?:that|whether|dass|ob|que|si)',
    '(?<=(?:^|[.\\n])\\s*(?:(?:then|and|now) )?)(?:you|we|i) (?:should |can |will )?(?:now )?see',
    // As lists of test cases have it.
    '(?:expected(?: results?| outcome)?|erwartet(?:es ergebnis)?|résultat attendu|resultado esperado) ?:',
  ]
    .map(verbs => `(?<!\\p{L})${verbs}(?!\\p{L})`)
    // Rows of a table have it in their last column, unless that only follows the number of the step.
    .concat('(?<!\\d\\.?)\\t(?=[^\\t]+$)')
    .join('|'),
  'iu',
);

/** What an action step wants to see when it is done: 'Click "Send" and make sure that "Message sent" appears' */
export function expectationOf({ type, text }: Pick<PlanStep, 'type' | 'text'>): string | undefined {
  const clause = MAKES_SURE.exec(maskQuotes(unifyQuotes(text)));
  if (type === 'verify' || !clause) return undefined;
  return text.slice(clause.index + clause[0].length).trim() || undefined;
}

// ---- On their way to the model

const WARNING_ONLY = ' (warning only)';

/** The numbered lines by which the model knows a step's checks. */
export function renderVerifyCriteriaLines(criteria: readonly PlanCriterion[], tokens: TokenValues): string {
  return criteria
    .flatMap((criterion, position) => {
      const mark = isStrict(criterion) ? '•' : '○';
      const suffix = isStrict(criterion) ? '' : WARNING_ONLY;
      const line = `   ${position + 1}. ${mark} ${resolveTokens(criterion.check, tokens)}${suffix}`;
      const value = resolveTokens(criterion.expectedValue ?? '', tokens);
      if (!value.trim()) return [line];
      return [line, isOnlyAbout(criterion, value) ? subjectLine(value) : expectedValueLine(value)];
    })
    .join('\n');
}

/**
 * Of a check that denies anything, nobody but its reader knows whether the value has to be there. Its author mostly says that
 * it is such a one, and words tell it in a few languages only.
 */
export const isOnlyAbout = (
  { check, factKind }: Pick<PlanCriterion, 'check' | 'factKind'>,
  value: string,
): boolean => factKind === 'absence' || textCarriesNegationOrAbsenceMarker(check, value);

const subjectLine = (value: string): string =>
  `      This is about "${value}". Say in the note what the page shows of it.`;

const expectedValueLine = (value: string): string =>
  `      Expected value "${value}": quote in the note what the page shows for it, as in: Observed value "…"`;

// ---- On their way back

/** Whether a model's echo repeats the text of the check, with or without what the plan prints around it. */
export function renderedCheckMatchesCriterion(
  { check }: Pick<PlanCriterion, 'check'>,
  echo: unknown,
  tokens: TokenValues,
): boolean {
  const comparable = (text: string) => normalizeForProvenance(resolveTokens(text, tokens));
  const echoed = comparable(textOf(echo)).replace(/^(?:\d+\. )?[•○] /, '');
  const forms = [echoed, echoed.endsWith(WARNING_ONLY) ? echoed.slice(0, -WARNING_ONLY.length) : echoed];
  return echoed !== '' && forms.includes(comparable(check));
}

/**
 * For each grade the check that it is about, from 0; none when it names none of this step's. A text that repeats another
 * check than the number names counts more: whoever copied it has looked at it.
 */
export function bindGrades(
  grades: readonly ReportedGrade[],
  criteria: readonly PlanCriterion[],
  step: number,
  tokens: TokenValues,
): (number | undefined)[] {
  const bound = grades.map(grade => {
    if (isOfOtherStep(grade, step)) return undefined;
    const repeated = criteria.flatMap((criterion, position) =>
      renderedCheckMatchesCriterion(criterion, grade.check, tokens) ? position : [],
    );
    const isUsable = classifyCriterionReference(grade, criteria.length, step) === 'usable';
    const numbered = isUsable ? (grade.criterionIndex as number) - 1 : undefined;
    if (numbered !== undefined && (repeated.length === 0 || repeated.includes(numbered))) return numbered;
    return repeated.length === 1 ? repeated[0] : undefined;
  });
  const isNamed = bound.some(position => position !== undefined);
  return !isNamed && followsPlan(grades, criteria, step) ? [...grades.keys()] : bound;
}

/** One grade for each check, in the plan's order but in other words: nobody needs their numbers. */
const followsPlan = (
  grades: readonly ReportedGrade[],
  criteria: readonly PlanCriterion[],
  step: number,
): boolean =>
  grades.length === criteria.length &&
  grades.every((grade, position) => {
    const words = contentTokens(textOf(grade.check));
    const isAlike = [...contentTokens(criteria[position]!.check)].some(word => words.has(word));
    return isAlike && classifyCriterionReference(grade, criteria.length, step) === 'missing';
  });

const STOP_WORDS: ReadonlySet<string> = new Set(
  'the and for that with each all not its their this are was has contains contain must should every него что как для это все каждый каждой соответствует является'.split(
    ' ',
  ),
);

/** The words that tell one check from another. */
export const contentTokens = (text: string): Set<string> =>
  new Set(
    wordsOnly(text)
      .split(' ')
      .filter(word => word.length > 2 && !STOP_WORDS.has(word)),
  );

const isOfOtherStep = ({ stepIndex }: ReportedGrade, step: number): boolean =>
  typeof stepIndex === 'number' && stepIndex !== step;

export type CriterionReference = 'usable' | 'missing' | 'not-an-integer' | 'out-of-range' | 'step-mismatch';

/** How well the numbers of a grade name its check. */
function classifyCriterionReference(
  grade: ReportedGrade,
  criteriaCount: number,
  step: number,
): CriterionReference {
  const { criterionIndex } = grade;
  if (criterionIndex === undefined || criterionIndex === null) return 'missing';
  if (!Number.isInteger(criterionIndex)) return 'not-an-integer';
  const number = criterionIndex as number;
  if (number < 1 || number > criteriaCount) return 'out-of-range';
  return isOfOtherStep(grade, step) ? 'step-mismatch' : 'usable';
}

/** For the model: "criterionIndex 3 declared under step 4". */
export function describeCriterionReference(grade: ReportedGrade, step: number): string {
  const number = Number.isInteger(grade.criterionIndex) ? grade.criterionIndex : 'missing';
  const declared = isOfOtherStep(grade, step) ? ` declared under step ${grade.stepIndex}` : '';
  return `criterionIndex ${number}${declared}`;
}
