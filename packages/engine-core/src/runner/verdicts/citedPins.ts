// A pass has to name what was seen, and a page of the run has to have shown it.
import { noteRefutesCriterionEnabled } from '../../featureFlags.ts';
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
import { pageOf } from '../evidence/outlines.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { amountsIn, isOwnWord, isWantedBy, textsIn } from './claimedTexts.ts';
import { type Grade, type Report, refuse, type SendBack, type Stage, type StepReport } from './report.ts';
import { statusOf } from './rulings.ts';
import { isCount, isOnPages, pictureShows, showsValue, wasSeen } from './seenTexts.ts';

export const holdToWhatWasSeen: Stage = async report => {
  const doubts = report.steps.flatMap(step => {
    if (step.facts.isSkipped || isCapped(report, step)) return [];
    return step.grades.flatMap(grade => doubtOf(report, step, grade) ?? []);
  });
  if (doubts.length === 0) return undefined;
  if (report.maySendBack('value_not_on_page')) return askToLook(doubts);
  await Promise.all(doubts.map(doubt => settle(report, doubt)));
  return undefined;
};

/** In a failed run, nobody may have come as far as the step. Who reports a pass has to look at every step first. */
function isCapped({ run, status }: Report, step: StepReport): boolean {
  if (status === 'passed' || statusOf(step) !== 'passed') return false;
  const because = whyUnseen(step.facts) ?? (run.isConcluding ? whyStopped(run, step.facts) : undefined);
  if (because) step.rulings.push({ by: 'holdToWhatWasSeen', atMost: 'warning', because });
  return because !== undefined;
}

const whyUnseen = ({ isVerify, isObserved }: StepFacts): string | undefined =>
  isVerify && !isObserved
    ? 'Nobody looked at the app for this step, so its pass is not confirmed.'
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
  /** It should have gone, and stands there still. */
  isLeft?: true;
}

/** Refuses at once what contradicts itself. */
function doubtOf(report: Report, step: StepReport, grade: Grade): Doubt | undefined {
  const { criterion, result, said } = grade;
  if (!result.passed || result.unauthored) return undefined;
  const contradiction = detectCriterionSelfContradiction(criterion?.check ?? result.check, said.note);
  if (contradiction.verdict === 'contradicted' && noteRefutesCriterionEnabled()) {
    refuse(grade, 'selfContradiction', 'Reported passed, but its own note says the opposite.');
    return undefined;
  }
  const left = textLeft(step.facts, criterion?.check ?? result.check);
  if (left) return { step, grade, text: left, isShown: true, isUncited: false, isLeft: true };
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

function textLeft(step: StepFacts, check: string): string | undefined {
  const [, text, kind = ''] = GONE.exec(unifyQuotes(check).trim()) ?? [];
  const page = pageOf(step);
  if (!text || !page) return undefined;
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
  const cited = [said.note, said.observed]
    .flatMap(text => textsIn(text))
    .filter(text => !isOwnWord(text, check));
  const claimed = (cited.length > 0 ? cited : textsIn(check)).filter(
    text => !checkTextAssertsAbsence(check, text),
  );
  const text =
    amountsIn(recognizeTypedAtom(check)?.value).find(amount => !isOnPages(facts, amount)) ??
    claimed.find(each =>
      isWantedBy(check, each) ? !isOnPages(facts, each, check) : !wasSeen(run, facts, each, check),
    );
  return text ? { step, grade, text, isShown: false, isUncited: false } : undefined;
}

// ---- What becomes of them

function problemOf({ text, isShown, isLeft }: Doubt): string {
  if (isLeft) return `the page still shows "${text}"`;
  return isShown === false
    ? `no page of this run has shown "${text}"`
    : `the report does not say that "${text}" was seen`;
}

function askToLook(doubts: readonly Doubt[]): SendBack {
  const places = doubts.map(doubt => {
    const { criterionIndex, check } = doubt.grade.result;
    return `step ${doubt.step.facts.index}, criterion ${criterionIndex ?? `"${check}"`}: ${problemOf(doubt)}`;
  });
  return {
    reason: 'value_not_on_page',
    response: {
      offendingStepIndexes: [...new Set(doubts.map(({ step }) => step.facts.index))],
      instruction: `Your run_complete passes criteria that the pages do not bear out — ${places.join('; ')}. Look at the app again where it still shows that state (call signal_step for the step first), then resubmit run_complete with what really stands there, letter by letter and in quotes. If the app shows something else than the plan expects, that criterion has failed.`,
    },
    returnTo: doubts[0]!.step.facts,
  };
}

/** The model insists. Only what stands there, or what somebody else reads off the picture, speaks for it now. */
async function settle({ run }: Report, doubt: Doubt): Promise<void> {
  const { step, grade, text, isShown, isUncited, isLeft } = doubt;
  if (isShown && !isLeft && !namesOther(grade, text)) return;
  const check = grade.criterion?.check ?? grade.result.check;
  const isRead = isShown ? undefined : await pictureShows(run, step.facts, check, text);
  if (isRead) return;
  if (isRead === undefined && isCount(text) && !isUncited) {
    const because = `Nobody but the agent has counted ${text} for "${check}", so this is not confirmed.`;
    step.rulings.push({ by: 'holdToWhatWasSeen', atMost: 'warning', because });
    return;
  }
  refuse(grade, isUncited ? 'uncited' : 'unseen', `Reported passed, but ${problemOf(doubt)}.`);
}
