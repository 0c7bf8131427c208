// Whether a step holds although a text that somebody waited for never came.
import { killSwitchDisabled } from '../../../ground/featureFlags.ts';
import { resolveTokens } from '../../../ground/textTokens.ts';
import { pinOf } from '../../../plans/pinnedValues.ts';
import { waitLiteralAuthoredOnStep, waitLiteralHasSignificantTokens } from '../../../plans/planLiterals.ts';
import { checkTextAssertsAbsence } from '../../../reading/absence.ts';
import { citationSubstantiates } from '../../../reading/citations.ts';
import { quotesIn, unifyQuotes } from '../../../reading/words.ts';
import { pageOf } from '../../evidence/outlines.ts';
import type { PlanRun, StepFacts } from '../../planRun.ts';
import type { Grade, Report, StepReport } from '../report.ts';
import { isOnPages, showsValue } from '../seenTexts.ts';

/** The text was the agent's guess at what the page would say, and what its grades cite stands there. */
export function isProvenOtherwise(report: Report, { facts, grades }: StepReport, awaited: string): boolean {
  const { run } = report;
  if (killSwitchDisabled('VERIFY_CONFLICT_RECONCILE') || !pageOf(facts)) return false;
  if (lacksDemanded(run, facts, awaited)) return false;
  // The plan's own words deserve a second look, even where they do not have to stand there letter by letter.
  if (waitLiteralAuthoredOnStep(facts.step, awaited) && report.maySendBack('verification_conflict')) {
    return false;
  }
  return isShownByGrades(run, { facts, grades });
}

/** All checks that matter have passed, and a page shows what their grades cite. */
export function isShownByGrades(
  run: PlanRun,
  { facts, grades }: Pick<StepReport, 'facts' | 'grades'>,
): boolean {
  const authored = grades.filter(({ result }) => !result.unauthored);
  const binding = authored.filter(({ result }) => result.strict);
  const decisive = binding.length > 0 ? binding : authored;
  return decisive.length > 0 && decisive.every(grade => grade.result.passed && citesPage(run, facts, grade));
}

/** Neither the step nor its checks have the text. */
export const isOwnGuess = (run: PlanRun, facts: StepFacts, awaited: string): boolean =>
  !waitLiteralAuthoredOnStep(facts.step, awaited) && !lacksDemanded(run, facts, awaited);

/** What a plan quotes, and its figures, have to be there as they are. */
function lacksDemanded({ tokenTimestamp }: PlanRun, facts: StepFacts, awaited: string): boolean {
  const { text, criteria = [] } = facts.step;
  const quotes = [text, ...criteria.map(({ check }) => check)]
    .flatMap(each => quotesIn(unifyQuotes(resolveTokens(each, tokenTimestamp))))
    .map(({ quote }) => quote)
    .filter(quote => citationSubstantiates(awaited, quote) || citationSubstantiates(quote, awaited));
  const figures = /\d/.test(awaited) && waitLiteralAuthoredOnStep(facts.step, awaited) ? [awaited] : [];
  return [...quotes, ...figures].some(demanded => !isOnPages(facts, demanded));
}

function citesPage(run: PlanRun, facts: StepFacts, { criterion, said, result }: Grade): boolean {
  const pin = pinOf(criterion, run.tokenTimestamp);
  const wantsAbsence = checkTextAssertsAbsence(criterion?.check ?? result.check, pin ?? '');
  if (pin) return showsValue(run, facts, criterion!) === !wantsAbsence;
  // Nobody can cite what is not there.
  if (wantsAbsence) return true;
  const quotes = quotesIn(unifyQuotes(said.note ?? '')).map(({ quote }) => quote);
  return [said.observed ?? '', ...quotes].some(
    text => waitLiteralHasSignificantTokens(text) && isOnPages(facts, text),
  );
}
