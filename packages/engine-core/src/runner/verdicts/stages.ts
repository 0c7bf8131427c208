import { hearUser } from '../steps/unreadMessages.ts';
import { fileConflictIssue } from './conflicts/conflictIssue.ts';
import { settleConflicts } from './conflicts/settleConflicts.ts';
import { leaveVanishedUngraded } from './conflicts/vanishedTexts.ts';
import {
  askWhatFailed,
  capUnchecked,
  demandEveryStep,
  leaveOutSkippedSignIn,
  tellUnreadMail,
} from './coverage.ts';
import { askToMend } from './doubts/askToMend.ts';
import { capUnseen, holdToFacts } from './doubts/facts.ts';
import { questionFailures } from './doubts/failures.ts';
import { capOwnChanges } from './doubts/ownChanges.ts';
import { holdToValues, refuseOtherValues } from './doubts/values.ts';
import { objectByWords } from './doubts/words.ts';
import {
  capContradictedNotes,
  capReportedIssues,
  capScreenErrors,
  checkAddress,
  checkTypedValues,
} from './floors.ts';
import { refuseInventedChecks, refuseUngradedChecks } from './grades.ts';
import { readBlind, regradeForgotten } from './judges/blindReads.ts';
import { judgeLearnedValues } from './judges/learnedValues.ts';
import { verifyPredicates } from './judges/predicates.ts';
import { reviewPasses, reviewUnanswered } from './judges/reviewPasses.ts';
import { compareScreens } from './judges/screens.ts';
import { overlookMereWarnings } from './mereWarnings.ts';
import { checkObedience } from './obedience.ts';
import { attachPictures } from './pictures.ts';
import type { Stage } from './report.ts';
import { checkServerErrors } from './serverErrors.ts';
import { checkEpochs, checkSetupNotes, countUngrounded } from './shadows.ts';

/** Everything that a report goes through, in this order. */
export const STAGES: readonly Stage[] = [
  refuseInventedChecks,
  overlookMereWarnings,
  refuseUngradedChecks,
  leaveOutSkippedSignIn,
  attachPictures,
  regradeForgotten,
  capUnseen,
  refuseOtherValues,
  askToMend,
  questionFailures,
  capOwnChanges,
  holdToFacts,
  holdToValues,
  objectByWords,
  judgeLearnedValues,
  readBlind,
  compareScreens,
  verifyPredicates,
  checkAddress,
  checkTypedValues,
  checkSetupNotes,
  checkEpochs,
  leaveVanishedUngraded,
  settleConflicts,
  demandEveryStep,
  checkObedience,
  checkServerErrors,
  reviewPasses,
  capContradictedNotes,
  capScreenErrors,
  capReportedIssues,
  reviewUnanswered,
  askWhatFailed,
  tellUnreadMail,
  capUnchecked,
  countUngrounded,
  hearUser,
  fileConflictIssue,
];

/** They find no fault with a step, so that it stands as it is when one of them fails. */
export const ADDITIONS: ReadonlySet<Stage> = new Set([
  questionFailures,
  askWhatFailed,
  tellUnreadMail,
  attachPictures,
  compareScreens,
  checkSetupNotes,
  checkEpochs,
  countUngrounded,
  hearUser,
  fileConflictIssue,
]);
