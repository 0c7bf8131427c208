// A pass has to name what was seen, and a page of the run has to have shown it.
import { noteRefutesCriterionEnabled } from '../../featureFlags.ts';
import { admitsGuess } from '../../grading/notes/guesses.ts';
import { detectCriterionSelfContradiction } from '../../grading/notes/selfContradiction.ts';
import { recognizeTypedAtom } from '../../grading/values/typedAtoms.ts';
import { extractCitedObservedValueDetail } from '../../plans/observedValues.ts';
import { pinOf, substantiatePinnedCriterion } from '../../plans/pinnedValues.ts';
import { waitLiteralHasSignificantTokens } from '../../plans/planLiterals.ts';
import { checkTextAssertsAbsence } from '../../reading/absence.ts';
import { citationSubstantiates } from '../../reading/citations.ts';
import { PASSING_MESSAGE_ROLE, readOutline } from '../../reading/outline.ts';
import { unifyQuotes } from '../../reading/words.ts';
import { resolveTokens } from '../../textTokens.ts';
import { isReadable, pageOf, pagesFor } from '../evidence/outlines.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { askToLookAgain } from './askToLook.ts';
import { amountsIn, exactValueIn, isOwnWord, isWantedBy, pathsIn, textsIn } from './claimedTexts.ts';
import { type Grade, type Report, refuse, type Stage, type StepReport } from './report.ts';
import { statusOf } from './rulings.ts';
import { isCount, isOnPages, pictureShows, showsValue, wasSeen } from './seenTexts.ts';
import { contradictingState } from './shownStates.ts';

export const holdToWhatWasSeen: Stage = async report => {
  const doubts = report.steps.flatMap(step => {
    if (step.facts.isSkipped || isCapped(report, step)) return [];
    return step.grades.flatMap(grade => doubtOf(report, step, grade) ?? []);
  });
  if (doubts.length === 0) return undefined;
  if (report.maySendBack('value_not_on_page')) {
    return askToLookAgain(
      'value_not_on_page',
      doubts.map(doubt => ({
        ...doubt,
        problem: problemOf(doubt),
        isShown: doubt.isShown && !doubt.contradiction,
      })),
    );
  }
  await Promise.all(doubts.map(doubt => settle(report, doubt)));
  return undefined;
};

/** Nobody may have come as far as the step, or wanted to look. */
function isCapped({ run, status }: Report, step: StepReport): boolean {
  if (!['passed', 'warning'].includes(statusOf(step))) return false;
  const because = whyUnseen(step.facts) ?? (run.isConcluding ? whyStopped(run, step.facts) : undefined);
  if (!because) return false;
  const headline = `Failed: nobody looked at the app for step ${step.facts.index}.`;
  const more = status === 'passed' ? ({ headline, failsRun: true } as const) : {};
  step.rulings.push({ by: 'holdToWhatWasSeen', atMost: 'warning', because, ...more });
  return true;
}

const whyUnseen = ({ isVerify, isObserved, wasShown }: StepFacts): string | undefined =>
  isVerify && !isObserved && !wasShown
    ? 'Nobody looked at the app for this step, so it is not confirmed.'
    : undefined;

const whyStopped = ({ currentStep }: PlanRun, step: StepFacts): string | undefined =>
  currentStep === step ? 'The run was stopped at this step, before it could finish.' : undefined;

// ---- Passes in doubt

interface Doubt {
  step: StepReport;
  grade: Grade;
  /** What the app should have shown. */
  text: string;
  /** It stands there, but only the model knows whether that is what it means. Undefined when no page can tell. */
  isShown: boolean | undefined;
  /** The model names something else, or nothing at all. */
  isUncited: boolean;
  /** What the page says against it, in a clause for people. */
  contradiction?: string;
  /** By its own words, the model has not seen it. */
  isGuess?: true;
}

function doubtOf(report: Report, step: StepReport, grade: Grade): Doubt | undefined {
  const { criterion, result, said } = grade;
  if (!result.passed || result.unauthored) return undefined;
  const check = criterion?.check ?? result.check;
  const { verdict } = detectCriterionSelfContradiction(check, said.note);
  const isDenied = verdict === 'contradicted' && noteRefutesCriterionEnabled();
  const contradiction = isDenied ? 'its own note says the opposite' : contradictionOf(step.facts, check);
  const doubt = { step, grade, text: '', isShown: true, isUncited: false };
  if (contradiction) return { ...doubt, contradiction };
  // What has vanished is told to the model as not verified, and has a rule of its own.
  if (!step.facts.vanished && admitsGuess(check, said.note)) {
    return { ...doubt, contradiction: 'its own note says that nobody has seen it', isGuess: true };
  }
  return pinOf(criterion, report.run.tokenTimestamp)
    ? doubtOfPin(report, step, grade)
    : doubtOfClaim(report, step, grade);
}

function doubtOfPin({ run }: Report, step: StepReport, grade: Grade): Doubt | undefined {
  const criterion = grade.criterion!;
  const finding = substantiatePinnedCriterion(criterion, grade.said, run.tokenTimestamp, step.note);
  if (finding?.answer === 'contradicted') {
    refuse(grade, 'contradicted', finding.because!);
    return undefined;
  }
  const text = pinOf(criterion, run.tokenTimestamp)!;
  const isUncited = finding?.answer === 'uncited';
  const isShown = showsValue(run, step.facts, criterion);
  if (isShown === false && checkTextAssertsAbsence(criterion.check, text)) return undefined;
  // Most pages show a "1" somewhere, so there the model has to say that it has seen it.
  const isClear =
    !isUncited || (isShown && waitLiteralHasSignificantTokens(text) && !namesOther(grade, text));
  return isClear && isShown !== false ? undefined : { step, grade, text, isShown, isUncited };
}

const namesOther = ({ said }: Grade, text: string): boolean =>
  extractCitedObservedValueDetail(said, text).specific;

/** Only where nothing limits the place: what has left the cart may stand among the latest products. */
const GONE =
  /"([^"]{2,80})"((?: \p{L}+){0,2}?) (?:(?:is|are) (?:no longer|not|never) (?:shown|visible|displayed|present|there)|(?:do|does) not appear|disappears?|(?:is|are|has|have) gone)(?: any ?more)?\.?$/iu;
const ROLE = /^(?:button|link|dialog|heading|checkbox|tab|row|option|textbox)$/;

/** What all pages of the step say: who is sent back to it may find it as a later step has left it. */
function contradictionOf(step: StepFacts, check: string): string | undefined {
  const found = pagesFor(step)
    .filter(isReadable)
    .map(page => {
      const left = textLeft(page, check);
      return left ? `the page still shows "${left}"` : contradictingState(page.outline, check);
    });
  return found.every(Boolean) ? found[0] : undefined;
}

function textLeft(page: Look, check: string): string | undefined {
  const [, text, kind = ''] = GONE.exec(unifyQuotes(check).trim()) ?? [];
  if (!text) return undefined;
  const wanted = kind.split(' ').find(word => ROLE.test(word));
  const isThere = readOutline(page.outline).some(
    ({ role, text: shown }) =>
      role !== PASSING_MESSAGE_ROLE && (!wanted || role === wanted) && citationSubstantiates(shown, text),
  );
  return isThere ? text : undefined;
}

/** Texts that the grade quotes; else those that its check does. */
function doubtOfClaim({ run }: Report, step: StepReport, grade: Grade): Doubt | undefined {
  // What a page without text shows, only the model has seen.
  if (!step.facts.isVerify || !pageOf(step.facts)) return undefined;
  const { said, criterion, result } = grade;
  const check = resolveTokens(criterion?.check ?? result.check, run.tokenTimestamp);
  const { facts } = step;
  const cited = [...textsIn(said.note), ...textsIn(said.observed), ...exactValueIn(said.observed)].filter(
    text => !isOwnWord(text, check),
  );
  const claimed = (cited.length > 0 ? cited : textsIn(check)).filter(
    text => !checkTextAssertsAbsence(check, text),
  );
  const text =
    [...amountsIn(recognizeTypedAtom(check)?.value), ...pathsIn(check)].find(
      exact => !isOnPages(facts, exact, check),
    ) ??
    claimed.find(each =>
      isWantedBy(check, each) ? !isOnPages(facts, each, check) : !wasSeen(run, facts, each, check),
    );
  return text ? { step, grade, text, isShown: false, isUncited: false } : undefined;
}

// ---- What becomes of them

function problemOf({ text, isShown, contradiction }: Doubt): string {
  if (contradiction) return contradiction;
  return isShown === false
    ? `no page of this run has shown "${text}"`
    : `the report does not say that "${text}" was seen`;
}

/** The model insists. Only what stands there, or what somebody else reads off the picture, speaks for it now. */
async function settle({ run }: Report, doubt: Doubt): Promise<void> {
  const { step, grade, text, isShown, isUncited, contradiction, isGuess } = doubt;
  if (isShown && !contradiction && !namesOther(grade, text)) return;
  const check = grade.criterion?.check ?? grade.result.check;
  if (isGuess) {
    const because = `Nobody has seen whether "${check}" holds, so this is not confirmed.`;
    const failsRun = grade.result.strict ? ({ failsRun: true } as const) : {};
    step.rulings.push({ by: 'holdToWhatWasSeen', atMost: 'warning', because, ...failsRun });
    return;
  }
  const isRead = isShown ? undefined : await pictureShows(run, step.facts, check, text);
  if (isRead) return;
  if (isRead === undefined && isCount(text) && !isUncited) {
    const because = `Nobody but the agent has counted ${text} for "${check}", so this is not confirmed.`;
    step.rulings.push({ by: 'holdToWhatWasSeen', atMost: 'warning', because });
    return;
  }
  refuse(grade, isUncited ? 'uncited' : 'unseen', `Reported passed, but ${problemOf(doubt)}.`);
}
