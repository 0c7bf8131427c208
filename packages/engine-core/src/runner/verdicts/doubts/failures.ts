// Checks that the agent has failed while the page may bear them out: it has overlooked a value, or was too early. Who insists
// is believed.
import { pinOf } from '../../../plans/pinnedValues.ts';
import { waitLiteralHasSignificantTokens } from '../../../plans/planLiterals.ts';
import { checkTextAssertsAbsence } from '../../../reading/absence.ts';
import { readOutline } from '../../../reading/outline.ts';
import { withoutNumbers } from '../../../reading/words.ts';
import { lookAtApp } from '../../evidence/observations.ts';
import { pageOf } from '../../evidence/outlines.ts';
import type { Look, PlanRun } from '../../planRun.ts';
import { isProvenOnPage } from '../provenOnPage.ts';
import type { Grade, Report, SendBack, Stage, StepReport } from '../report.ts';
import { showsValue } from '../seenTexts.ts';

/**
 * One failed criterion that is to be put to the agent again, with the ground for doubting the
 * failure.
 */
interface Slip {
  step: StepReport;
  grade: Grade;
  /** A clause for the model. */
  reason: string;
}

/**
 * Tries the pages already recorded first and looks at the app anew only if they give no ground for
 * doubt. The permission to send back is checked before either, as without it the findings could
 * not be used. Returning undefined lets the failures stand.
 */
export const questionFailures: Stage = async report => {
  if (!report.maySendBack('failure_in_doubt')) return undefined;
  // Grades without a criterion are dropped here, and slipOf relies on that where it asserts that
  // the criterion exists.
  const failures = report.steps.flatMap(step =>
    step.grades.filter(({ criterion, said }) => criterion && !said.passed).map(grade => ({ step, grade })),
  );
  const slips = failures.flatMap(failure => slipOf(report.run, failure) ?? []);
  if (slips.length > 0) return askAboutFailures(slips);
  const late = await changedSince(report, failures);
  return late.length > 0 ? askAboutFailures(late) : undefined;
};

function slipOf(run: PlanRun, { step, grade }: Omit<Slip, 'reason'>): Slip | undefined {
  const { criterion, refusal } = grade;
  const value = pinOf(criterion, run.tokenTimestamp);
  // What nobody has graded was not failed.
  if (refusal) return undefined;
  // Without a pinned value there is no text to search for, so the criterion as a whole has to be
  // proven by the step's own looks.
  if (!value) {
    const isBorneOut = isProvenOnPage(run, step.facts.looks, criterion!);
    return isBorneOut ? { step, grade, reason: 'the page bears it out' } : undefined;
  }
  // Where the check wants the value gone, finding it on the page speaks for the failure and not
  // against it.
  if (checkTextAssertsAbsence(criterion!.check, value)) return undefined;
  // A "1" stands on most pages.
  return waitLiteralHasSignificantTokens(value) && showsValue(run, step.facts, criterion!)
    ? { step, grade, reason: `the page shows "${value}"` }
    : undefined;
}

/** Nobody has done anything since the look, and yet the page says something else by now. */
async function changedSince(
  { run, context }: Report,
  failures: readonly Omit<Slip, 'reason'>[],
): Promise<Slip[]> {
  // A page from an earlier epoch is left out, since a difference from it could come from what was
  // done in between.
  const open = failures.filter(
    ({ step, grade }) => !grade.refusal && pageOf(step.facts)?.epoch === run.epoch,
  );
  if (open.length === 0) return [];
  // Taken before the new look, so that the comparison keeps the page by which the agent judged,
  // whatever pageOf would give afterwards.
  const before = new Map(open.map(({ step }) => [step, pageOf(step.facts)!]));
  const now = await lookAtApp(run, context);
  if (!now || !pageOf({ looks: [now] })) return [];
  return open
    .filter(({ step }) => saysOther(before.get(step)!, now))
    .map(failure => ({ ...failure, reason: 'the page has changed since you looked at it' }));
}

/**
 * Numbers are left out, so that a counter or clock that merely runs on does not pass for a changed
 * page.
 */
const textsOn = ({ outline }: Look): string =>
  readOutline(outline)
    .map(({ text }) => withoutNumbers(text))
    .join('\n');

/**
 * Another address is not taken as a change: a different page says something else anyway, which
 * tells nothing about a check made too early.
 */
const saysOther = (one: Look, other: Look): boolean =>
  one.url === other.url && textsOn(one) !== textsOn(other);

/**
 * Two slips on step 2 and one on step 4 are spelled out as three places, but the indexes are just
 * 2 and 4. The agent is returned to the step of the first slip.
 */
function askAboutFailures(slips: readonly Slip[]): SendBack {
  const places = slips.map(
    ({ step, grade: { result }, reason }) =>
      `step ${step.facts.index}, criterion ${result.criterionIndex} ("${result.check}"): ${reason}`,
  );
  return {
    reason: 'failure_in_doubt',
    response: {
      offendingStepIndexes: [...new Set(slips.map(({ step }) => step.facts.index))],
      instruction: `Your run_complete fails criteria that the app may meet — ${places.join('; ')}. Look at it again (call signal_step for the step first) and resubmit run_complete. If the criterion fails all the same, say so again, and what stands there in its place.`,
    },
    returnTo: slips[0]!.step.facts,
  };
}
