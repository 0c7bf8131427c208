import { hearUser } from '../steps/unreadMessages.ts';
import { fileConflictIssue } from './conflictIssue.ts';
import {
  askWhatFailed,
  capUnchecked,
  demandEveryStep,
  leaveOutSkippedSignIn,
  tellUnreadMail,
} from './coverage.ts';
import {
  capCrashed,
  capOwnChanges,
  capReportedIssues,
  capUndone,
  capUnseen,
  leaveUndoneOpen,
} from './facts.ts';
import { demandAnotherTry, questionFailures } from './failures.ts';
import { refuseInventedChecks, refuseUngradedChecks } from './grades.ts';
import { readBlind, regradeForgotten } from './judges/blindReads.ts';
import { judgeLearnedValues } from './judges/learnedValues.ts';
import { verifyPredicates } from './judges/predicates.ts';
import { reviewPasses } from './judges/reviewPasses.ts';
import { compareScreens } from './judges/screens.ts';
import { tellKeptData } from './keptData.ts';
import { lookOnceMore } from './lastLook.ts';
import { overlookMereWarnings } from './mereWarnings.ts';
import { attachPictures } from './pictures.ts';
import { tellRefusedPassword } from './refusedPassword.ts';
import type { Stage } from './report.ts';
import { checkServerErrors } from './serverErrors.ts';
import { checkEpochs, checkSetupNotes, countUngrounded } from './shadows.ts';

/** Everything that a report goes through, in this order. */
export const STAGES: readonly Stage[] = [
  // It speaks of all that the plan asks, and of nothing else.
  refuseInventedChecks,
  overlookMereWarnings,
  refuseUngradedChecks,
  leaveOutSkippedSignIn,
  regradeForgotten,
  demandEveryStep,
  // What was recorded rules.
  demandAnotherTry,
  lookOnceMore,
  questionFailures,
  capUnseen,
  capUndone,
  capOwnChanges,
  checkServerErrors,
  // Whatever else it claims, judges compare with the records.
  judgeLearnedValues,
  readBlind,
  compareScreens,
  verifyPredicates,
  reviewPasses,
  leaveUndoneOpen,
  // What is left to tell.
  capCrashed,
  tellRefusedPassword,
  capReportedIssues,
  askWhatFailed,
  tellUnreadMail,
  tellKeptData,
  capUnchecked,
  checkSetupNotes,
  checkEpochs,
  countUngrounded,
  attachPictures,
  hearUser,
  fileConflictIssue,
];

/** They find no fault with a step, so that it stands as it is when one of them fails. */
export const ADDITIONS: ReadonlySet<Stage> = new Set([
  demandAnotherTry,
  lookOnceMore,
  questionFailures,
  askWhatFailed,
  tellUnreadMail,
  tellKeptData,
  attachPictures,
  compareScreens,
  checkSetupNotes,
  checkEpochs,
  countUngrounded,
  hearUser,
  fileConflictIssue,
]);
