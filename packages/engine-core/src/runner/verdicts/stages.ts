import { hearUser } from '../steps/unreadMessages.ts';
import { holdToWhatWasSeen } from './citedPins.ts';
import { fileConflictIssue } from './conflicts/conflictIssue.ts';
import { settleConflicts } from './conflicts/settleConflicts.ts';
import { leaveVanishedUngraded } from './conflicts/vanishedTexts.ts';
import { demandEveryStep, leaveOutSkippedSignIn } from './coverage.ts';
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
import { reviewPasses } from './judges/reviewPasses.ts';
import { compareScreens } from './judges/screens.ts';
import { checkObedience } from './obedience.ts';
import { attachPictures } from './pictures.ts';
import type { Stage } from './report.ts';
import { checkServerErrors } from './serverErrors.ts';
import { checkSetupNotes, countUngrounded } from './shadows.ts';

/** Everything that a report goes through, in this order. */
export const STAGES: readonly Stage[] = [
  refuseInventedChecks,
  refuseUngradedChecks,
  leaveOutSkippedSignIn,
  attachPictures,
  regradeForgotten,
  holdToWhatWasSeen,
  judgeLearnedValues,
  readBlind,
  compareScreens,
  verifyPredicates,
  checkAddress,
  checkTypedValues,
  checkSetupNotes,
  leaveVanishedUngraded,
  settleConflicts,
  demandEveryStep,
  checkObedience,
  checkServerErrors,
  reviewPasses,
  capContradictedNotes,
  capScreenErrors,
  capReportedIssues,
  countUngrounded,
  hearUser,
  fileConflictIssue,
];

/** They find no fault with a step, so that it stands as it is when one of them fails. */
export const ADDITIONS: ReadonlySet<Stage> = new Set([
  attachPictures,
  compareScreens,
  checkSetupNotes,
  countUngrounded,
  hearUser,
  fileConflictIssue,
]);
