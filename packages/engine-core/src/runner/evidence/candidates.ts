// Checks that a page, or a judge who looks at a picture, can decide.
import type { PlanCriterion } from '@zorvanta/shared-types';
import type { AssertionKind, EscalationReason } from '../../contracts/grading.ts';
import { captureModeGroundsAbsence } from '../../grading/screens/captureFidelity.ts';
import { checkTextAssertsCount, checkTextAssertsModification } from '../../grading/screens/changes.ts';
import {
  escalationReasonForNonFull,
  factKindToAssertionKind,
  isAuthoredFactKind,
} from '../../grading/screens/escalation.ts';
import {
  groundedStateFactKindAuthoredEnabled,
  groundedStateNlTriggerEnabled,
} from '../../ground/featureFlags.ts';
import { pinOf } from '../../plans/pinnedValues.ts';
import { isStaticVerifyStep } from '../../plans/verifySteps.ts';
import { checkTextAssertsAbsence } from '../../reading/absence.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { pageOf } from './outlines.ts';
import { strictPins } from './pins.ts';
import { showsPin } from './shownTexts.ts';

export interface CheckCandidate {
  step: StepFacts;
  kind: AssertionKind;
  /** What it is decided by. */
  look: Look;
  /** Why the page's text alone cannot decide it; nothing when it can. */
  needsPicture?: EscalationReason;
}

/** Messages are left out: they may be gone from the page and right all the same. */
export const candidatesOf = (run: PlanRun): CheckCandidate[] =>
  run.steps.flatMap(step => {
    const found = isStaticVerifyStep(step.step) ? decidedBy(run, step) : undefined;
    return found ? [{ step, kind: kindOfStep(run, step), ...found }] : [];
  });

function decidedBy(run: PlanRun, step: StepFacts): Pick<CheckCandidate, 'look' | 'needsPicture'> | undefined {
  const pins = strictPins(run, step);
  const page = pageOf(step);
  if (page) return pins.every(pin => showsPin(run, step, pin)) ? { look: page } : undefined;
  if (pins.length === 0 && !isReadWithoutValue(run, step)) return undefined;
  const picture = step.looks.findLast(({ captureMode }) => captureModeGroundsAbsence(captureMode));
  return picture && { look: picture, needsPicture: whyUnreadable(picture) };
}

/** Every other step without a value is about something that is there, and reading all their pictures would be dear. */
const isReadWithoutValue = (run: PlanRun, step: StepFacts): boolean =>
  groundedStateNlTriggerEnabled() && (authoredKinds(step).length > 0 || kindOfStep(run, step) !== 'presence');

function whyUnreadable({ canvasDominant, outlineKind }: Look): EscalationReason {
  if (canvasDominant) return 'canvas_dominant';
  return outlineKind === 'full' ? 'thin' : escalationReasonForNonFull(outlineKind);
}

// ---- What a check is about

/** What its author says, else what its own words do. */
export function kindOfCheck(run: PlanRun, criterion: PlanCriterion): AssertionKind {
  const { check, factKind } = criterion;
  if (groundedStateFactKindAuthoredEnabled() && isAuthoredFactKind(factKind)) {
    return factKindToAssertionKind(factKind);
  }
  return kindOfText(check, pinOf(criterion, run.tokenValues));
}

function kindOfText(text: string, value = ''): AssertionKind {
  if (checkTextAssertsAbsence(text, value)) return 'absence';
  if (checkTextAssertsModification(text)) return 'modification';
  return checkTextAssertsCount(text) ? 'count' : 'presence';
}

const BY_RANK: readonly AssertionKind[] = ['absence', 'modification', 'count'];

/** The checks whose author says what they are about. */
const authoredKinds = ({ step: { criteria = [] } }: StepFacts): PlanCriterion[] =>
  groundedStateFactKindAuthoredEnabled()
    ? criteria.filter(({ factKind }) => isAuthoredFactKind(factKind))
    : [];

function kindOfStep(run: PlanRun, step: StepFacts): AssertionKind {
  const { text, criteria = [] } = step.step;
  const authored = authoredKinds(step);
  const kinds = new Set((authored.length > 0 ? authored : criteria).map(each => kindOfCheck(run, each)));
  if (authored.length === 0) kinds.add(kindOfText(text, pinOf(criteria[0], run.tokenValues)));
  return BY_RANK.find(kind => kinds.has(kind)) ?? 'presence';
}
