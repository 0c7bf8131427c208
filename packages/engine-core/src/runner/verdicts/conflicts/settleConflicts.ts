// Steps that are reported passed although a text that the agent has waited for never came.
import {
  absenceAwareVerifyEnabled,
  killSwitchDisabled,
  verifyConflictReconcileSnapshotEnabled,
} from '../../../ground/featureFlags.ts';
import { locatePlanLiteralMatch, waitLiteralAuthoredOnStep } from '../../../plans/planLiterals.ts';
import { pinPresentInPage } from '../../../reading/citations.ts';
import { snapshotShowsLoadFailure } from '../../../reading/loadFailure.ts';
import { lookAtApp } from '../../evidence/observations.ts';
import { isOnlyWarnedOf, wantsItGone } from '../../evidence/openChecks.ts';
import { pageOf } from '../../evidence/outlines.ts';
import { type Look, ownNotes, type StepFacts } from '../../planRun.ts';
import type { Report, SendBack, Stage, StepReport } from '../report.ts';
import { statusOf } from '../rulings.ts';
import { isOnPages } from '../seenTexts.ts';
import { isMereGuess, isWithheld } from './onlyWarns.ts';
import { isProvenOtherwise } from './otherProof.ts';

export const settleConflicts: Stage = async report => {
  const disputed = report.steps.filter(
    step => step.facts.openCheck && ['passed', 'warning'].includes(statusOf(step)) && !isConceded(step),
  );
  const findings = Map.groupBy(disputed, step => judgeWait(report, step, step.facts.openCheck!.awaited));
  for (const [finding, steps] of findings) logFinding(report, finding, steps);
  for (const step of findings.get('unknown') ?? []) warn(step, ABSENCE_UNKNOWN);
  if (killSwitchDisabled('VERIFY_RECONCILE_CLEAN_PASS')) {
    for (const step of findings.get('settled') ?? []) warn(step, SETTLED);
  }
  const disagreed = findings.get('open') ?? [];
  // A run that has failed anyway needs no second look.
  if (report.status === 'failed') {
    for (const step of disagreed) warn(step, unconfirmed(step));
    return undefined;
  }
  if (disagreed.length > 0 && report.maySendBack('verification_conflict')) return askToVerify(disagreed);
  const open = await lookOnceMore(report, disagreed);
  const missing = open.filter(step => !isMereGuess(report.run, step));
  const withheld = missing.filter(step => !pageOf(step.facts) || isWithheld(report.run, step));
  for (const step of open) if (!missing.includes(step)) leaveToJudge(step);
  for (const step of withheld) warn(step, unconfirmed(step));
  failAll(
    report,
    missing.filter(step => !withheld.includes(step)),
  );
  return undefined;
};

/** The agent says itself that it is missing, and more than the warning that this gives nobody wants. */
const isConceded = ({ facts, grades }: StepReport): boolean =>
  isOnlyWarnedOf(facts, facts.openCheck!.awaited) &&
  grades.some(({ result, said }) => !result.strict && !said.passed);

/** All checks of the step have passed, and only the proof is missing that they hold. */
function leaveToJudge(step: StepReport): void {
  const passes = step.facts.step.criteria?.length ? step.grades.filter(({ result }) => result.passed) : [];
  if (passes.length === 0) warn(step, unconfirmed(step));
  const { awaited } = step.facts.openCheck!;
  const problem = absenceIn(step.facts) ?? `"${awaited}" was waited for and never came`;
  for (const grade of passes) grade.objection ??= problem;
}

const ABSENCE_UNKNOWN =
  'Absence assertion could not be confirmed from a full page snapshot — treated as a non-confident warning rather than a pass or a failure.';
const SETTLED =
  'Agent verification oracle failed but all criteria passed and the oracle literal was not plan-grounded.';

const warn = ({ rulings }: StepReport, because: string): unknown =>
  rulings.push({ by: 'settleConflicts', atMost: 'warning', because });

// ---- What the pages say

type Finding = 'settled' | 'unknown' | 'open';

function judgeWait(report: Report, step: StepReport, awaited: string): Finding {
  if (wantsItGone(step.facts, awaited)) {
    return absenceAwareVerifyEnabled() ? judgeAbsence(report, step, awaited) : 'open';
  }
  return isOnPages(step.facts, awaited) || isProvenOtherwise(report, step, awaited) ? 'settled' : 'open';
}

/** With the place in the plan that the agent may have taken the text from. */
function logFinding({ run }: Report, finding: Finding, steps: readonly StepReport[]): void {
  for (const { facts } of steps) {
    const planMatchLocation = locatePlanLiteralMatch(run.plan, facts.openCheck!.awaited, facts.index);
    const details = { stepIndex: facts.index, finding, planMatchLocation };
    run.runtime.log('info', 'RunnerRuntime', 'verification_conflict:judged', details);
  }
}

/** The wait has failed as it should, if the text was ever there and the page can tell. */
function judgeAbsence(report: Report, step: StepReport, awaited: string): Finding {
  const { looks } = report.run;
  const page = pageOf(step.facts);
  if (!page) return 'unknown';
  if (pinPresentInPage(page.outline, awaited)) return 'open';
  const before = looks
    .slice(0, looks.indexOf(page))
    .findLast(look => isOnSameHost(look, page) && pinPresentInPage(look.outline, awaited));
  // An app that has broken down shows nothing of what it should have removed. Some always say "Reload the page".
  const hasFailed = snapshotShowsLoadFailure(page.outline) && !snapshotShowsLoadFailure(before?.outline);
  if (hasFailed) return before ? 'open' : 'unknown';
  const isMeant = before || waitLiteralAuthoredOnStep(step.facts.step, awaited);
  return isMeant || isProvenOtherwise(report, step, awaited) ? 'settled' : 'unknown';
}

const isOnSameHost = (one: Look, other: Look): boolean =>
  URL.parse(one.url)?.host === URL.parse(other.url)?.host;

const notes = ownNotes(() => ({ hasLooked: false }));

/** The Runner sees for itself, once a run. Gives the steps for which that has changed nothing. */
async function lookOnceMore(report: Report, steps: StepReport[]): Promise<StepReport[]> {
  const { run, context } = report;
  if (steps.length === 0 || notes(run).hasLooked || !verifyConflictReconcileSnapshotEnabled()) return steps;
  notes(run).hasLooked = true;
  await lookAtApp(run, context);
  return steps.filter(step => {
    const { openCheck } = step.facts;
    return openCheck && judgeWait(report, step, openCheck.awaited) === 'open';
  });
}

// ---- What becomes of them

const listOf = (steps: readonly StepReport[]): string =>
  steps.map(({ facts }) => `step ${facts.index} ("${facts.step.text}")`).join(', ');

/** A sentence's part for people. */
export const reasonOf = ({ facts }: StepReport): string => absenceIn(facts) ?? MISSING;
const MISSING = 'the expected content never appeared on the page';

/** Where the step wants the text to be gone, that it was missing is not what is wrong. */
export function absenceIn(facts: StepFacts): string | undefined {
  const awaited = facts.openCheck?.awaited;
  return awaited && wantsItGone(facts, awaited)
    ? `the page does not bear out that "${awaited}" is gone`
    : undefined;
}

function askToVerify(steps: readonly StepReport[]): SendBack {
  for (const { facts } of steps) facts.wasReopened = true;
  const reasons = steps.map(({ facts }) => absenceIn(facts) ?? WAIT_FAILED);
  return {
    reason: 'verification_conflict',
    response: {
      conflictedSteps: steps.map(({ facts }) => facts.index),
      instruction: `Your verification for ${listOf(steps)} did not pass — ${[...new Set(reasons)].join(', ')} and was never re-verified successfully. Re-run the verification and confirm it now succeeds, or report the failure. Do not report the run passed until the verification actually passes. Where the page says it in other words than you have waited for, quote what stands there, letter by letter, in the note of each criterion.`,
    },
    returnTo: steps[0]!.facts,
  };
}
const WAIT_FAILED = 'the wait oracle (wait_for_element) failed or timed out';

function unconfirmed({ facts: { step } }: StepReport): string {
  const check = step.criteria?.[0]?.check.trim() || step.text;
  return `"${check}" — could not be independently confirmed on this run. Reported as unconfirmed rather than passed or failed.`;
}

function failAll({ run }: Report, steps: readonly StepReport[]): void {
  const retried = run.sentBack.has('verification_conflict') ? ', even after a retry' : '';
  for (const step of steps) {
    if (isOnlyWarnedOf(step.facts, step.facts.openCheck!.awaited)) {
      warn(step, unconfirmed(step));
      continue;
    }
    const reason = `did not pass — ${reasonOf(step)} and was not confirmed on a re-check`;
    const alike = steps.filter(other => reasonOf(other) === reasonOf(step));
    step.rulings.push({
      by: 'settleConflicts',
      atMost: 'failed',
      because: `Verification ${reason}.`,
      headline: `Failed: verification for ${listOf(alike)} ${reason}${retried}.`,
    });
  }
}
