// Pictures that somebody reads who does not know what is looked for, compared with the plan. No verdict changes: the log
// tells how often such readings agree with the agent.
import type {
  Parity,
  ShadowVerdict,
  StateExtractionOutcome,
  StateExtractor,
} from '../../../contracts/grading.ts';
import { buildExtractionQuestion } from '../../../grading/judges/stateExtractor.ts';
import { compareDifferential, deriveDifferentialTarget } from '../../../grading/screens/changes.ts';
import { buildVerifierEscalation } from '../../../grading/screens/escalation.ts';
import {
  evaluateFineTuneTrigger,
  foldFineTuneOutcome,
  newFineTuneMetric,
} from '../../../grading/screens/extractorMetric.ts';
import { comparePresence, deriveTargetDescriptor } from '../../../grading/screens/presence.ts';
import {
  groundedStateDifferentialEnabled,
  groundedStateExtractEnabled,
  groundedStateFineTuneMetricEnabled,
  groundedStateInconclusiveEnabled,
  groundedStateUnifiedEnabled,
  groundedStateVerifierEnabled,
} from '../../../ground/featureFlags.ts';
import { resolveTokens } from '../../../ground/textTokens.ts';
import { type CheckCandidate, candidatesOf } from '../../evidence/candidates.ts';
import type { Look, PlanRun } from '../../planRun.ts';
import type { Stage } from '../report.ts';
import { statusOf } from '../rulings.ts';
import { askOnce } from './askOnce.ts';

/**
 * Functions, not values, so that each run of the stage asks anew. The switches for the metric and
 * for inconclusive lines are not among them: alone they start nothing.
 */
const SWITCHES = [
  groundedStateVerifierEnabled,
  groundedStateExtractEnabled,
  groundedStateDifferentialEnabled,
  groundedStateUnifiedEnabled,
];

/**
 * Returns nothing and adds no ruling, so it can neither send the agent back nor change a status.
 * Its results leave through the log alone.
 */
export const compareScreens: Stage = async report => {
  if (!SWITCHES.some(isOn => isOn())) return;
  const { run } = report;
  const { stateExtractor } = run.runtime.baseDeps;
  const log = (event: string, details: object) => run.runtime.log('info', 'RunnerRuntime', event, details);
  const candidates = candidatesOf(run);
  // Comes before the test for an extractor, because these lines need no reading and are written
  // without one too.
  if (groundedStateVerifierEnabled()) for (const each of candidates) logEscalation(each, log);
  const read = candidates.filter(isRead);
  if (!stateExtractor || read.length === 0) return;

  const metric = newFineTuneMetric();
  // The checks are read side by side, so their lines may come in another order than the steps. All
  // of them fold into the one `metric`, which is therefore evaluated only after the last has
  // ended.
  await Promise.all(
    read.map(async candidate => {
      // The default applies only under the unified switch: otherwise `isRead` has dropped every
      // candidate without `needsPicture`.
      const { step, kind: assertionKind, needsPicture: reason = 'dom_groundable' } = candidate;
      const finding = await compare(run, candidate, stateExtractor);
      const { verdict: shadowVerdict, why, isUnread } = finding;
      const driverStatus = statusOf(report.step(step.index)!);
      const parity = parityOf(shadowVerdict, driverStatus === 'passed');
      const about = { stepIndex: step.index, assertionKind };
      log(eventOf(assertionKind), { ...about, reason, shadowVerdict, why, driverStatus, parity });
      // Keeps a picture that gave no facts apart from facts that did not settle the check. A look
      // without a picture, for instance, counts as `extractor_abstain`.
      const undecided = isUnread ? 'extractor_abstain' : 'comparator_inconclusive';
      foldFineTuneOutcome(metric, reason, parity === 'inconclusive' ? undecided : parity);
      // The `warning` is only a word in the log; the step keeps its status.
      if (parity === 'inconclusive' && groundedStateInconclusiveEnabled()) {
        log('grounded_state_inconclusive', { ...about, abstainReason: why, stepStatus: 'warning' });
      }
    }),
  );
  if (groundedStateFineTuneMetricEnabled() && metric.size > 0) {
    log('grounded_state_finetune_metric', evaluateFineTuneTrigger(metric));
  }
};

/** Each kind of check has a switch of its own. */
function isRead({ kind, needsPicture }: CheckCandidate): boolean {
  if (groundedStateUnifiedEnabled()) return true;
  // A count goes by the differential switch as well, although `eventOf` logs it under a name of
  // its own.
  const isEnabled = kind === 'presence' ? groundedStateExtractEnabled : groundedStateDifferentialEnabled;
  return needsPicture !== undefined && isEnabled();
}

function eventOf(kind: CheckCandidate['kind']): string {
  if (groundedStateUnifiedEnabled()) return 'grounded_state_unified';
  if (kind === 'presence') return 'grounded_state_extract';
  return kind === 'count' ? 'grounded_state_count' : 'grounded_state_differential';
}

function logEscalation(
  { step, kind: assertionKind, look: { captureMode }, needsPicture: reason }: CheckCandidate,
  log: (event: string, details: object) => void,
): void {
  if (!reason) return;
  // The builder names the event itself; what is left of its result becomes the details.
  const { event, ...details } = buildVerifierEscalation({
    stepIndex: step.index,
    assertionKind,
    reason,
    captureMode,
  });
  log(event, details);
}

// ---- One check

interface Finding {
  verdict: ShadowVerdict;
  /**
   * The reason given by the reader or the comparison. The prefix `before_` marks the earlier
   * picture as the one that could not be read.
   */
  why: string;
  /** The picture itself told nothing. */
  isUnread?: true;
}

/**
 * `comparePresence` has its own words for the outcome, while `compareDifferential` already answers
 * with a `ShadowVerdict`.
 */
const VERDICTS = { present: 'would_pass', absent: 'would_fail', inconclusive: 'inconclusive' } as const;

async function compare(
  run: PlanRun,
  { step: { step }, kind, look }: CheckCandidate,
  extractor: StateExtractor,
): Promise<Finding> {
  const isChange = kind === 'absence' || kind === 'modification';
  // Absence and modification need a state to start from, which is the first look of the run that
  // has a picture. If there is none, `readPicture` gets undefined and abstains with
  // `missing_image`, logged as `before_missing_image`.
  const [after, before] = await Promise.all([
    readPicture(run, look, extractor),
    isChange ? readPicture(run, run.looks.find(({ picture }) => picture)!, extractor) : undefined,
  ]);
  if (after.kind === 'abstain') return { verdict: 'inconclusive', why: after.reason, isUnread: true };
  if (before?.kind === 'abstain') {
    return { verdict: 'inconclusive', why: `before_${before.reason}`, isUnread: true };
  }
  const target = kind === 'presence' ? deriveTargetDescriptor(step) : deriveDifferentialTarget(step, kind);
  const wanted = resolveTokens(target, run.tokenValues);
  if (kind === 'presence') {
    const { verdict, reason } = comparePresence(after.facts, wanted);
    return { verdict: VERDICTS[verdict], why: reason };
  }
  // For a count no earlier picture was read, so the facts of the later one stand on both sides.
  const { verdict, reason } = compareDifferential((before ?? after).facts, after.facts, wanted, kind);
  return { verdict, why: reason };
}

/** Checks that share a picture share its reading. */
async function readPicture(
  run: PlanRun,
  look: Look | undefined,
  extractor: StateExtractor,
): Promise<StateExtractionOutcome> {
  const picture = look?.picture;
  if (!picture) return { kind: 'abstain', reason: 'missing_image' };
  // The question is the same for every picture and names no check. Hence the index of the look is
  // enough as a key; a question that depended on the check would have to be part of it.
  const question = { question: buildExtractionQuestion(), images: [picture] };
  const answer = await askOnce(run, `inventory ${run.looks.indexOf(look)}`, meter =>
    extractor(question, meter),
  );
  return answer ?? { kind: 'abstain', reason: 'extractor_error' };
}

/**
 * Anything but `passed` counts as not passed, a warning too: `would_fail` agrees with a step at
 * `warning` and disagrees with one that has passed.
 */
function parityOf(verdict: ShadowVerdict, isPassed: boolean): Parity {
  if (verdict === 'inconclusive') return 'inconclusive';
  return (verdict === 'would_pass') === isPassed ? 'agree' : 'disagree';
}
