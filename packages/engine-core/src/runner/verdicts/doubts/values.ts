// Values that a pass has to name and a page of the run has to have shown: those of the plan, and those that the agent gives.
import { recognizeTypedAtom } from '../../../grading/values/typedAtoms.ts';
import { resolveTokens } from '../../../ground/textTokens.ts';
import { extractCitedObservedValueDetail } from '../../../plans/observedValues.ts';
import { absentPinOf, pinOf, substantiatePinnedCriterion } from '../../../plans/pinnedValues.ts';
import { waitLiteralHasSignificantTokens } from '../../../plans/planLiterals.ts';
import { checkTextAssertsAbsence } from '../../../reading/absence.ts';
import { citationSubstantiates } from '../../../reading/citations.ts';
import { pageOf } from '../../evidence/outlines.ts';
import type { Objection } from '../askToLook.ts';
import {
  amountsIn,
  exactValueIn,
  isOwnWord,
  isWantedBy,
  pathsIn,
  textsIn,
  timesIn,
} from '../claimedTexts.ts';
import { asSentence, type Grade, type Report, refuse, type Stage } from '../report.ts';
import { isCount, isOnPages, pictureShows, showsValue, wasSeen } from '../seenTexts.ts';
import { doubtsIn, type FindDoubt } from './findDoubts.ts';

interface ValueDoubt extends Objection {
  /** What the app should have shown. */
  text: string;
  /** The model names something else, or nothing at all. */
  isUncited: boolean;
  /** Only the agent speaks of it, and not the plan. */
  isOwnClaim: boolean;
}

/** Whoever gives another value as the observed one has failed the check. */
export const refuseOtherValues: Stage = async report => {
  const { tokenTimestamp } = report.run;
  await doubtsIn(report, (_report, step, grade) => {
    const finding = substantiatePinnedCriterion(grade.criterion, grade.said, tokenTimestamp, step.note);
    if (finding?.answer === 'contradicted') refuse(grade, 'refuseOtherValues', finding.because!);
    return undefined;
  });
};

export const valueInDoubt: FindDoubt<ValueDoubt> = (report, step, grade) =>
  pinOf(grade.criterion, report.run.tokenTimestamp)
    ? doubtOfPin(report, step, grade)
    : doubtOfClaim(report, step, grade);

const doubtOfPin: FindDoubt<ValueDoubt> = ({ run }, step, grade) => {
  const criterion = grade.criterion!;
  if (absentPinOf(criterion, run.tokenTimestamp)) return undefined;
  const text = pinOf(criterion, run.tokenTimestamp)!;
  const finding = substantiatePinnedCriterion(criterion, grade.said, run.tokenTimestamp, step.note);
  const isUncited = finding?.answer === 'uncited';
  const isShown = showsValue(run, step.facts, criterion);
  if (isShown === false && checkTextAssertsAbsence(criterion.check, text)) return undefined;
  // Most pages show a "1" somewhere, so there the model has to say that it has seen it.
  const isClear =
    !isUncited || (isShown && waitLiteralHasSignificantTokens(text) && !namesOther(grade, text));
  if (isClear && isShown !== false) return undefined;
  return { step, grade, text, isShown, isUncited, isOwnClaim: false, problem: problemOf(text, isShown) };
};

/** "3" is no other value than "3 items left". */
function namesOther({ said }: Grade, text: string): boolean {
  const { specific, value } = extractCitedObservedValueDetail(said, text);
  return specific && !citationSubstantiates(text, value);
}

/** Another page may have shown it: whoever has seen it there would not believe that none has. */
const problemOf = (text: string, isShown: boolean | undefined): string =>
  isShown === false
    ? `the page of this step has not shown "${text}"`
    : `the report does not say that "${text}" was seen`;

/** Texts that the grade quotes; else those that its check does. */
const doubtOfClaim: FindDoubt<ValueDoubt> = ({ run }, step, grade) => {
  const { facts } = step;
  // What a page without text shows, only the model has seen.
  if (!facts.isVerify || !pageOf(facts)) return undefined;
  const { said, criterion, result } = grade;
  const check = resolveTokens(criterion?.check ?? result.check, run.tokenTimestamp);
  const cited = [...textsIn(said.note), ...textsIn(said.observed), ...exactValueIn(said.observed)].filter(
    text => !isOwnWord(text, check),
  );
  const isLacking = (text: string) =>
    !checkTextAssertsAbsence(check, text) &&
    (isWantedBy(check, text) ? !isOnPages(facts, text, check) : !wasSeen(run, facts, text, check));
  const exact = [...amountsIn(recognizeTypedAtom(check)?.value), ...pathsIn(check), ...timesIn(check)];
  const ofPlan =
    exact.find(text => !isOnPages(facts, text, check)) ??
    (cited.length === 0 ? textsIn(check).find(isLacking) : undefined);
  const text = ofPlan ?? cited.find(isLacking);
  return text
    ? {
        ...{ step, grade, text, isShown: false, isUncited: false },
        ...{ isOwnClaim: ofPlan === undefined, problem: problemOf(text, false) },
      }
    : undefined;
};

// ---- The model insists

/** Only what stands there, or what somebody else reads off the picture, speaks for it now. */
export const holdToValues: Stage = async report => {
  const doubts = await doubtsIn(report, valueInDoubt);
  await Promise.all(doubts.map(doubt => settle(report, doubt)));
};

async function settle({ run }: Report, doubt: ValueDoubt): Promise<void> {
  const { step, grade, text, isShown, isUncited, isOwnClaim, problem } = doubt;
  if (isShown && !namesOther(grade, text)) return;
  const check = grade.criterion?.check ?? grade.result.check;
  const isRead = isShown ? undefined : await pictureShows(run, step.facts, check, text);
  if (isRead) return;
  if (isRead === undefined && isCount(text) && !isUncited) {
    const because = `Nobody but the agent has counted ${text} for "${check}", so this is not confirmed.`;
    step.rulings.push({ by: 'holdToValues', atMost: 'warning', because });
  } else if (isOwnClaim && run.runtime.baseDeps.supervisorService) {
    grade.objection = problem;
  } else {
    refuse(grade, isUncited ? 'uncited' : 'unseen', asSentence(problem));
    grade.refusal!.lacking = text;
  }
}
