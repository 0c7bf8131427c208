// What a report claims, and what speaks against each claim by the words of the plan, of the page and of the agent. Words
// mislead, so they decide nothing: the judge of passes hears them.
import { breathe } from '../../ground/breathe.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { resolveTokens } from '../../ground/textTokens.ts';
import { demandedPinOf, pinOf } from '../../plans/pinnedValues.ts';
import { expectationOf, isOnlyAbout } from '../../plans/planCriteria.ts';
import { denialsIn, matcherOf } from '../../reading/negation.ts';
import { extractUrlLiterals } from '../../reading/urls.ts';
import { quotesIn, unifyQuotes } from '../../reading/words.ts';
import { isPictureAlone } from '../evidence/outlines.ts';
import { isOnPages, isPinOnPages } from '../evidence/shownTexts.ts';
import { wasToldFor } from '../evidence/toldTexts.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { deedsNear, hasLookedOrWaited } from '../steps/deeds.ts';
import { type Grade, isFailed, type Report, type StepReport } from './report.ts';
import { statusOf } from './rulings.ts';
import { isInFieldAlone, isTypedByAll, typedTextsIn } from './typedTexts.ts';

export interface Claim {
  step: StepReport;
  /** The check that has passed; none for an action step, which says that it was carried out. */
  grade?: Grade;
  /** It has failed already. */
  isFailed?: boolean;
  /** In clauses or short sentences. */
  doubts: string[];
  /** The one among them that another look may clear up. */
  lacking?: string;
}

/** Where nobody judges a claim that something is so, it is open. That something was done, the records tell. */
export const isCheck = ({ step, grade }: Pick<Claim, 'step' | 'grade'>): boolean =>
  grade !== undefined || expectationOf(step.facts.step) !== undefined;

/** What has failed by now: the agent may have overlooked what it wanted to see. Of an action, only an earlier run can be the reason. */
export const failuresOf = ({ run, steps }: Report): Claim[] =>
  steps.flatMap(step => {
    if (statusOf(step) !== 'failed') return [];
    const failure = { step, doubts: [], isFailed: true };
    if (step.facts.isVerify) return step.grades.filter(isFailed).map(grade => ({ ...failure, grade }));
    return run.hasRunBefore ? [failure] : [];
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
      const doubts = [
        ...(grade.isForgotten ? ['the tester has said nothing of it'] : []),
        ...(lacking ? [lacking] : []),
        ...doubtsAboutInput(report.run, facts, grade),
        ...doubtsAbout(report.run, facts, grade),
      ];
      claims.push({ step, grade, doubts, lacking });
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

function doubtsAboutDeed(run: PlanRun, step: StepFacts): string[] {
  if (step.step.type !== 'action' || deedsNear(run, step).length > 0) return [];
  // The judge is told no waits, and would take it that a step that wants one was left out.
  return [
    hasLookedOrWaited(run, step) ? 'for it, the tester has only looked or waited' : 'nothing was done for it',
  ];
}

function lackingIn(run: PlanRun, facts: StepFacts, { criterion }: Grade): string | undefined {
  if (isPictureAlone(facts)) return 'only a picture can show it';
  const check = resolveTokens(criterion!.check, run.tokenValues);
  const isSearched = !killSwitchDisabled('PIN_SUBSTANTIATION') && !killSwitchDisabled('PIN_PAGE_GROUNDING');
  const pin = isSearched ? demandedPinOf(criterion, run.tokenValues) : undefined;
  const absent = textsIn(check).filter(
    text => !isOnlyAbout({ ...criterion, check }, text) && !isOnPages(facts, text),
  );
  // A mail may show the value that a page should have.
  const lacking = [pin && !isPinOnPages(facts, pin, criterion!) ? pin : [], absent]
    .flat()
    .find(text => !wasToldFor(run, facts, text));
  return lacking && `no page of this step shows "${lacking}"`;
}

function doubtsAbout(run: PlanRun, facts: StepFacts, { criterion, said: { note } }: Grade): string[] {
  const isDoubtful = note && isUneasy(note, resolveTokens(criterion!.check, run.tokenValues));
  return [
    ...facts.missingTexts.map(({ told }) => told),
    ...(isDoubtful ? [`the tester's own note is "${note}"`] : []),
  ];
}

/** What the tester has typed himself may bear out his check without the app. */
function doubtsAboutInput(run: PlanRun, facts: StepFacts, { criterion }: Grade): string[] {
  const check = resolveTokens(criterion!.check, run.tokenValues);
  const typed = typedTextsIn(run, `${check}\n${pinOf(criterion, run.tokenValues) ?? ''}`).filter(
    ({ text }) => !isOnlyAbout({ ...criterion, check }, text),
  );
  const alone = typed.find(each => isInFieldAlone(facts, each));
  const old = run.hasRunBefore ? typed.find(each => isTypedByAll(run, each)) : undefined;
  return [
    ...(alone ? [`only fields show "${alone.text}", and the tester has typed it into one`] : []),
    ...(old ? [`earlier runs may have entered "${old.text}" as well`] : []),
  ];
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
