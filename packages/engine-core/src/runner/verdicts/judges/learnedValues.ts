// Values that earlier runs have shown, and that this one tells in other words. Whether they mean the same, a judge has to say.
import type { DriftItem, DriftJudge, DriftVerdict } from '../../../contracts/grading.ts';
import { breathe } from '../../../ground/breathe.ts';
import { killSwitchEnabled } from '../../../ground/featureFlags.ts';
import { boundGateText, groundingValueForCriterion } from '../../../plans/observedValues.ts';
import { pinOf } from '../../../plans/pinnedValues.ts';
import { citationSubstantiates } from '../../../reading/citations.ts';
import { amountOf } from '../../../reading/money.ts';
import { quickHash } from '../../../reading/quickHash.ts';
import { pageOf } from '../../evidence/outlines.ts';
import { isOnPages } from '../../evidence/shownTexts.ts';
import type { PlanRun } from '../../planRun.ts';
import type { Grade, Stage, StepReport } from '../report.ts';
import { askOnce } from './askOnce.ts';

export const judgeLearnedValues: Stage = async report => {
  if (!killSwitchEnabled('GROUNDED_EXPECTATIONS')) return;
  const { run } = report;
  const graded = report.steps.flatMap(step => step.grades.map(grade => ({ step, grade })));
  const drifts: Drift[] = [];
  for (const { step, grade } of graded) {
    await breathe();
    const drift = driftOf(run, step, grade);
    if (drift) drifts.push(drift);
  }
  const verdicts = await judge(run, drifts);
  drifts.forEach((drift, index) => {
    settle(run, drift, verdicts[index]);
  });
  for (const { step, grade } of graded) {
    await breathe();
    learnFrom(run, step, grade);
  }
};

// ---- Differences

interface Drift {
  step: StepReport;
  grade: Grade;
  expected: string;
  observed: string;
  greens: number | undefined;
}

function driftOf(run: PlanRun, step: StepReport, grade: Grade): Drift | undefined {
  // What the plan pins, every run expects.
  if (pinOf(grade.criterion, run.tokenValues)) return undefined;
  const { value: expected, greens } = learnedFor(run, step, grade) ?? {};
  const observed = groundingValueForCriterion(grade.criterion, grade.said, run.tokenValues);
  if (!expected || !observed || !grade.result.passed || !mayStandOnPage(step, observed)) return undefined;
  const { note = '', observed: said = '' } = grade.said;
  if ([note, said].some(text => citationSubstantiates(text, expected))) return undefined;
  // Whoever names something else may have looked elsewhere. But an amount may also stand beside the one that is meant.
  if (isOnPages(step.facts, expected) && !(isAmount(expected) && isAmount(observed))) return undefined;
  return { step, grade, expected, observed, greens };
}

const mayStandOnPage = ({ facts }: StepReport, text: string): boolean =>
  !pageOf(facts) || isOnPages(facts, text);

function learnedFor(run: PlanRun, step: StepReport, { criterion }: Grade) {
  const learned = criterion?.grounding;
  const envKey = envKeyOf(run, step);
  return learned?.status === 'confirmed' && envKey && learned.envKey === envKey ? learned : undefined;
}

/** Values of another app say nothing about this one, nor do those that other steps or accounts have led to. */
function envKeyOf({ appHost, steps }: PlanRun, { facts }: StepReport): string {
  const done = steps
    .slice(0, facts.index - 1)
    .filter(({ isVerify, step }) => !isVerify && step.authRole !== 'probe')
    .map(({ step: { text, verbatimInput, credentialRole, fileAssets } }) => {
      return [text, verbatimInput, credentialRole, fileAssets?.map(({ originalName }) => originalName)];
    });
  return appHost && done.length > 0 ? `${appHost} ${quickHash(JSON.stringify(done))}` : appHost;
}

const isAmount = (text: string): boolean => amountOf(text)?.text === text.trim();

// ---- The judge

/** One question for all of them. */
async function judge(run: PlanRun, drifts: readonly Drift[]): Promise<(DriftVerdict | undefined)[]> {
  const { driftJudge } = run.runtime.baseDeps;
  if (!driftJudge) return [];
  const items: DriftItem[] = [];
  let answer: ReturnType<DriftJudge> | undefined;
  const verdicts = drifts.map(async drift => {
    const item = itemOf(drift);
    const verdict = await askOnce(run, JSON.stringify(item), async meter => {
      const place = items.push(item) - 1;
      // By then, all of them are there.
      answer ??= Promise.resolve().then(() => driftJudge(items, meter));
      return (await answer)[place];
    });
    return verdict?.isUnanswered ? undefined : verdict;
  });
  return Promise.all(verdicts);
}

const itemOf = ({ grade, expected, observed, greens }: Drift): DriftItem => ({
  checkText: grade.criterion?.check ?? grade.result.check,
  pinnedValue: expected,
  observedValue: observed,
  provenance: { kind: 'confirmed-grounding', greens },
});

function settle(run: PlanRun, drift: Drift, verdict: DriftVerdict | undefined): void {
  if (!verdict) return;
  const { step, grade, expected, observed } = drift;
  const { result } = grade;
  result.driftVerdict = verdict.relation;
  result.healed = verdict.relation === 'cosmetic';
  if (result.healed) {
    const because = `Healed: observed value ruled the same meaning as the confirmed "${expected}".`;
    result.note = [because, result.note].filter(Boolean).join(' ');
  } else {
    // "A price is shown": nobody has asked for the one of last week. Nor has the app failed where data of earlier runs counts in.
    // Whether the check holds, the judge of passes tells, who sees the pages.
    const because = `"${result.check}": earlier runs have shown "${expected}", and this one "${observed}".`;
    step.rulings.push({ by: 'judgeLearnedValues', atMost: 'warning', because });
  }
  // The plan may expect the new value from now on.
  const envKey = envKeyOf(run, step);
  result.healProposal = { fromValue: expected, toValue: observed, evidence: observed, envKey };
}

// ---- What the next runs may expect

function learnFrom(run: PlanRun, step: StepReport, { criterion, said, result }: Grade): void {
  const { tokenValues, record } = run;
  const envKey = envKeyOf(run, step);
  if (!result.passed || result.unauthored || result.driftVerdict || !envKey) return;
  const value = groundingValueForCriterion(criterion, said, tokenValues);
  if (!value || !(pinOf(criterion, tokenValues) || mayStandOnPage(step, value))) return;
  const evidence = boundGateText(said.note ?? '');
  const observedAt = new Date().toISOString();
  result.groundingObservation = { value, evidence, envKey, observedAt, runId: record.id };
}
