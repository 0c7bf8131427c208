// Checks that can be put as a formula over the page. Only a contradiction that the page itself shows fails a step.
import type {
  ConceptClassifier,
  PredicateBasisCompiler,
  PredicateBasisDecision,
} from '../../../contracts/grading.ts';
import {
  appendPredicateBasisNote,
  runPredicateBasisVerify,
  verifyStepAction,
} from '../../../grading/predicates/verify.ts';
import { deriveDifferentialTarget } from '../../../grading/screens/changes.ts';
import { isBlindAbsenceFail, routeDomVerify } from '../../../grading/screens/outlineFacts.ts';
import { deriveTargetDescriptor } from '../../../grading/screens/presence.ts';
import { compareTyped } from '../../../grading/values/compareTyped.ts';
import { predicateBasisVerifyEnabled } from '../../../ground/featureFlags.ts';
import { resolveTokens } from '../../../ground/textTokens.ts';
import { type CheckCandidate, candidatesOf, kindOfCheck } from '../../evidence/candidates.ts';
import type { PlanRun } from '../../planRun.ts';
import type { Stage, StepReport } from '../report.ts';
import { statusOf } from '../rulings.ts';
import { askOnce } from './askOnce.ts';

/**
 * Does nothing unless a compiler is at hand and the flag is on; a missing classifier is allowed
 * and only passed on as undefined. The grades stay as they are: what comes of a decision is a
 * ruling or a note on the report of the step.
 */
export const verifyPredicates: Stage = async report => {
  const { run } = report;
  const { predicateBasisCompiler, conceptClassifier } = run.runtime.baseDeps;
  if (!predicateBasisCompiler || !predicateBasisVerifyEnabled()) return;
  // Of a step that was looked at again, nobody knows which of its pages the grades are about.
  const candidates = candidatesOf(run).filter(
    ({ step, needsPicture }) => !needsPicture && !step.wasReopened && !step.isSkipped,
  );
  // The candidates are decided side by side, and each decision is applied as soon as it is there.
  // Two of one step may therefore land in either order.
  await Promise.all(
    candidates.map(async candidate => {
      const decision = await decide(run, candidate, predicateBasisCompiler, conceptClassifier);
      if (decision) apply(report.step(candidate.step.index)!, decision);
    }),
  );
};

async function decide(
  run: PlanRun,
  { step: { step }, kind, look }: CheckCandidate,
  compiler: PredicateBasisCompiler,
  classifier: ConceptClassifier | undefined,
): Promise<PredicateBasisDecision | undefined> {
  // The target comes from the raw step, with its tokens still in it. They are resolved only for
  // the route, against the values of this run.
  const target = kind === 'presence' ? deriveTargetDescriptor(step) : deriveDifferentialTarget(step, kind);
  const { frames } = routeDomVerify({
    assertionKind: kind,
    target: resolveTokens(target, run.tokenValues),
    afterSnapshot: look.outline,
  });
  // Without frames there is nothing to hold a formula against, so no model is asked.
  if (!frames) return undefined;
  const { decision } = await runPredicateBasisVerify({
    assertion: assertionOf(run, step, kind),
    frames,
    // The word in front keeps this key apart from those of classify, which are the bare JSON of a
    // question.
    compile: assertion => askOnce(run, `compile ${assertion}`, meter => compiler(assertion, meter)),
    typedComparator: compareTyped,
    classifier: classifier && (question => classify(run, classifier, question)),
    bucketOptions: { domGrounded: true },
    log: (level, event, details) => run.runtime.log(level, 'RunnerRuntime', event, details),
  });
  return decision ?? undefined;
}

/**
 * When askOnce brings no answer, an abstention takes its place, so the verification gets a
 * classification in any case.
 */
const classify = async (
  run: PlanRun,
  classifier: ConceptClassifier,
  question: Parameters<ConceptClassifier>[0],
): ReturnType<ConceptClassifier> =>
  (await askOnce(run, JSON.stringify(question), meter => classifier(question, meter))) ?? {
    classification: 'abstain',
    reason: 'classifier_error',
  };

/** The checks of the kind in question; else all of them; else the step's own words. */
function assertionOf(
  run: PlanRun,
  { text, criteria = [] }: StepReport['facts']['step'],
  kind: CheckCandidate['kind'],
): string {
  // Of a presence check and a count check on one step, the presence candidate takes only the words
  // of the first.
  const ofKind = criteria.filter(criterion => kindOfCheck(run, criterion) === kind);
  // Blank checks fall out here, so a list of nothing but blanks counts as empty and the next
  // source is tried.
  const checks = [ofKind, criteria].map(each => each.map(({ check }) => check.trim()).filter(Boolean));
  // "A is shown" and " B is shown " become "A is shown; B is shown".
  const assertion = checks.find(({ length }) => length > 0)?.join('; ') ?? text;
  // Whitespace is folded after the tokens are resolved, so line breaks inside a token's value go
  // as well.
  return resolveTokens(assertion, run.tokenValues).replace(/\s+/g, ' ').trim();
}

// ---- What follows

/** An outline tells how many things of a kind the page has, and not which of them the check means. */
const COUNTED: ReadonlySet<string | undefined> = new Set(['comparison_violated', 'count_changed_mismatch']);

function apply(step: StepReport, decision: PredicateBasisDecision): void {
  const { reason, bucket, via, confidence, denotationReason } = decision;
  // A blind absence is dropped before verifyStepAction has a say, whatever it would have made of
  // the decision.
  const action = isBlindAbsenceFail(denotationReason) ? 'none' : verifyStepAction(decision);
  // A step that has failed already gets neither a second ruling nor a note.
  if (action === 'none' || statusOf(step) === 'failed') return;
  // Either of the two turns a forced failure into advice: it then runs on to the note below
  // instead of returning with a ruling.
  const isAdvice = via === 'semantic' || COUNTED.has(denotationReason);
  if (action === 'force-fail' && !isAdvice) {
    const because = `Predicate-basis verify: grounded contradiction (${bucket}/${reason}).`;
    step.rulings.push({ by: 'verifyPredicates', atMost: 'failed', because });
    return;
  }
  // Compared with undefined and not by truth, so a confidence of 0 is still told.
  const certainty = confidence === undefined ? '' : `, confidence ${confidence}`;
  const route = via === 'semantic' ? 'semantic' : 'count';
  const sentence =
    action === 'warn'
      ? `Predicate-basis assessed (${reason}${certainty}).`
      : `Predicate-basis: whole-page ${route} contradiction (${reason}) is advisory only — the ${route} route renders the whole page and carries no scope information, so it cannot prove the contradiction is about the entity this criterion names; only a deterministic DOM contradiction blocks. Not blocking.`;
  // A warning, too, ends up only in the note; no ruling is pushed for it.
  step.note = appendPredicateBasisNote(step.note, sentence);
}
