// What a report claims, and what speaks against each claim by the words of the plan, of the page and of the agent. Words
// mislead, so they decide nothing: the judge of passes hears them.
import { breathe } from '../../ground/breathe.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { resolveTokens } from '../../ground/textTokens.ts';
import { demandedPinOf, pinOf } from '../../plans/pinnedValues.ts';
import { expectationOf } from '../../plans/planCriteria.ts';
import { textCarriesNegationOrAbsenceMarker } from '../../reading/absence.ts';
import { denialsIn, matcherOf } from '../../reading/negation.ts';
import { extractUrlLiterals } from '../../reading/urls.ts';
import { quotesIn, unifyQuotes } from '../../reading/words.ts';
import { isPictureAlone, isReadable } from '../evidence/outlines.ts';
import { isOnPages, showsPin } from '../evidence/shownTexts.ts';
import { wasToldFor } from '../evidence/toldTexts.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { deedsNear } from '../steps/deeds.ts';
import { type Grade, isFailed, type Report, type StepReport } from './report.ts';
import { statusOf } from './rulings.ts';
import { isInFieldAlone, isTypedByAll, typedTextsIn } from './typedTexts.ts';

export interface Claim {
  step: StepReport;
  /** The check that has passed; none for an action step, which says that it was carried out. */
  grade?: Grade;
  /** It has failed, and only an earlier run can be an excuse for that. */
  isFailed?: boolean;
  /** In clauses or short sentences. */
  doubts: string[];
  /** The expected value, which no page shows in a notation that code can read. */
  missing?: string;
  /** Nothing but a picture tells of it. A judge who says nothing may never have looked there. */
  isPictured?: boolean;
  /** What the tester has entered for it stands in no place that was seen but its field, and more lay further down. */
  isOutOfSight?: boolean;
}

/** Where nobody judges a claim that something is so, it is open. That something was done, the records tell. */
export const isCheck = ({ step, grade }: Pick<Claim, 'step' | 'grade'>): boolean =>
  grade !== undefined || expectationOf(step.facts.step) !== undefined;

/** What has failed by now, where an earlier run may be the reason. */
export const failuresOf = ({ run, steps }: Report): Claim[] =>
  steps.flatMap(step => {
    if (!run.hasRunBefore || statusOf(step) !== 'failed') return [];
    const failure = { step, doubts: [], isFailed: true };
    if (step.facts.isVerify) return step.grades.filter(isFailed).map(grade => ({ ...failure, grade }));
    return [failure];
  });

/** Steps that nobody has looked at are limited already. */
export async function claimsOf(report: Report): Promise<Claim[]> {
  const claims: Claim[] = [];
  for (const step of report.steps) {
    const { facts } = step;
    if (facts.isSkipped || step.rulings.some(({ by }) => by === 'capUnseen')) continue;
    if (claimsToBeDone(report, step)) claims.push({ step, doubts: doubtsAboutDeed(report.run, facts) });
    if (wasLeftOut(report, step)) claims.push({ step, doubts: [LEFT_OUT] });
    for (const grade of step.grades) {
      await breathe();
      const { result, criterion } = grade;
      if (!facts.isVerify || !criterion || !result.passed || result.unauthored) continue;
      const lacking = lackingIn(report.run, facts, grade);
      const doubts = doubtsAbout(report.run, facts, grade, lacking);
      const { told, isOutOfSight } = judgeInput(report.run, facts, grade);
      claims.push({ step, grade, doubts: [...told, ...doubts], ...lacking, isOutOfSight });
    }
  }
  return claims;
}

/** Of an action step. Who passes a run passes also those that the report does not mention. */
export function claimsToBeDone({ status }: Report, step: StepReport): boolean {
  const { facts, reported, rulings } = step;
  if (facts.isVerify || facts.isSkipped) return false;
  return reported === undefined && rulings.length === 0 ? status === 'passed' : statusOf(step) === 'passed';
}

/** Whoever reads that the run has passed thinks that the app can do it. */
const wasLeftOut = ({ status }: Report, { facts, reported }: StepReport): boolean =>
  facts.step.type === 'action' && reported === 'skipped' && status === 'passed';
const LEFT_OUT = 'the tester has left this step out and says that it was not needed';

const doubtsAboutDeed = (run: PlanRun, step: StepFacts): string[] =>
  step.step.type === 'action' && deedsNear(run, step).length === 0 ? ['nothing was done for it'] : [];

type Lacking = Pick<Claim, 'missing' | 'isPictured'>;

function lackingIn(run: PlanRun, facts: StepFacts, { criterion }: Grade): Lacking {
  const value = demandedPinOf(criterion, run.tokenValues);
  if (value === undefined) return { isPictured: isPictureAlone(facts) };
  if (killSwitchDisabled('PIN_SUBSTANTIATION')) return {};
  if (showsPin(run, facts, criterion!) === false) return { missing: value };
  const isUnread = !killSwitchDisabled('PIN_PAGE_GROUNDING') && !facts.looks.some(isReadable);
  return { isPictured: isUnread && !wasToldFor(run, facts, value) };
}

function doubtsAbout(
  run: PlanRun,
  facts: StepFacts,
  { criterion, said }: Grade,
  { missing, isPictured }: Lacking,
): string[] {
  const check = resolveTokens(criterion!.check, run.tokenValues);
  const pin = demandedPinOf(criterion, run.tokenValues);
  // A mail may show the value that a page should have.
  const isDoubtful = pin && !missing && !isPictured && !wasToldFor(run, facts, pin);
  const lacking = [isDoubtful ? pin : [], textsIn(check)]
    .flat()
    .find(text => !textCarriesNegationOrAbsenceMarker(check, text) && !isOnPages(facts, text));
  return [
    ...(lacking ? [`no page of this step shows "${lacking}"`] : []),
    ...facts.missingTexts.map(({ told }) => told),
    ...(said.note && isUneasy(said.note, check) ? [`the tester's own note is "${said.note}"`] : []),
  ];
}

/** What the tester has typed himself may bear out his check without the app. */
function judgeInput(
  run: PlanRun,
  facts: StepFacts,
  { criterion }: Grade,
): { told: string[]; isOutOfSight: boolean } {
  const check = resolveTokens(criterion!.check, run.tokenValues);
  const typed = typedTextsIn(run, `${check}\n${pinOf(criterion, run.tokenValues) ?? ''}`).filter(
    ({ text }) => !textCarriesNegationOrAbsenceMarker(check, text),
  );
  const alone = typed.find(each => isInFieldAlone(facts, each));
  const old = run.hasRunBefore ? typed.find(each => isTypedByAll(run, each)) : undefined;
  return {
    told: [
      ...(alone ? [`only fields show "${alone.text}", and the tester has typed it into one`] : []),
      ...(old ? [`earlier runs may have entered "${old.text}" as well`] : []),
    ],
    isOutOfSight: alone !== undefined && facts.looks.at(-1)?.goesOn === true,
  };
}

/** What is meant letter by letter. */
function textsIn(check: string): string[] {
  const quotes = quotesIn(unifyQuotes(check)).flatMap(({ quote }) => quote.split(GAPS));
  return [...quotes.filter(quote => /\p{L}/u.test(quote)), ...extractUrlLiterals(check)];
}
/** What a quotation leaves open: "Order #<number> … placed" */
const GAPS = /…|\.{3}|<[^<>]*>|\{[^{}]*\}/;

/** A note that denies more than its check, guesses or tells of trouble may say the opposite of its grade. */
const isUneasy = (note: string, check: string): boolean =>
  denialsIn(note).length > denialsIn(check).length || TROUBLE.test(note);
const TROUBLE = matcherOf(
  'errors?|fail\\p{L}*|problems?|wrong|time-?outs?|assum\\p{L}*|presumably|fehler\\p{L}*|vermutlich|erreurs?|échec|errores?',
);
