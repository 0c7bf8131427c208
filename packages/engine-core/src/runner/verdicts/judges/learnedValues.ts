// Values that the plan or earlier runs expect, and that the agent tells in other words. Whether they mean the same, a judge
// has to say.
import type { DriftItem, DriftJudge, DriftVerdict } from '../../../contracts/grading.ts';
import { pickLines } from '../../../evidence/claims/evidenceLines.ts';
import { killSwitchEnabled } from '../../../ground/featureFlags.ts';
import {
  boundGateText,
  extractCitedObservedValueDetail,
  groundingValueForCriterion,
  noteCitesValueLike,
} from '../../../plans/observedValues.ts';
import { pinOf } from '../../../plans/pinnedValues.ts';
import { citationSubstantiates } from '../../../reading/citations.ts';
import { amountOf } from '../../../reading/money.ts';
import { readOutline } from '../../../reading/outline.ts';
import { quickHash } from '../../../reading/quickHash.ts';
import { pageOf } from '../../evidence/outlines.ts';
import type { Look, PlanRun } from '../../planRun.ts';
import { breathe } from '../breathe.ts';
import { accept, type Grade, refuse, type Stage, type StepReport } from '../report.ts';
import { isOnPages, readPicture, showsValue } from '../seenTexts.ts';
import { askOnce } from './askOnce.ts';

export const judgeLearnedValues: Stage = async report => {
  if (!killSwitchEnabled('GROUNDED_EXPECTATIONS')) return;
  const { run } = report;
  const graded = report.steps.flatMap(step => step.grades.map(grade => ({ step, grade })));
  const found: Promise<Drift | undefined>[] = [];
  for (const { step, grade } of graded) {
    await breathe();
    found.push(driftOf(run, step, grade));
  }
  const drifts = (await Promise.all(found)).filter(drift => drift !== undefined);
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
  /** None when nobody knows what was seen, so that there is nothing to judge. */
  observed: string | undefined;
  provenance: DriftItem['provenance'];
}

async function driftOf(run: PlanRun, step: StepReport, grade: Grade): Promise<Drift | undefined> {
  const expected = grade.refusal?.lacking;
  if (!expected) {
    const isPinned = pinOf(grade.criterion, run.tokenTimestamp) !== undefined;
    return isPinned ? undefined : driftFromLearned(run, step, grade);
  }
  const observed = await observedFor(run, step, grade, expected);
  return { step, grade, expected, observed, provenance: { kind: 'pinned' } };
}

/** What the agent says it has seen counts only where the page shows it, or nobody else can tell. Else the page speaks. */
async function observedFor(
  run: PlanRun,
  { facts }: StepReport,
  { criterion, said, result }: Grade,
  pin: string,
): Promise<string | undefined> {
  const check = criterion?.check ?? result.check;
  const { value, specific } = extractCitedObservedValueDetail(said, pin);
  const page = pageOf(facts);
  if (page) return specific && isOnPages(facts, value) ? value : excerptOf(page, [check, pin, said.note]);
  const read = await readPicture(run, facts, check, pin);
  return read ?? (specific || noteCitesValueLike(said.note, pin) ? value : undefined);
}

const LONGEST_EXCERPT = 300;

function excerptOf({ outline }: Look, about: readonly (string | undefined)[]): string {
  const lines = readOutline(outline).flatMap(({ text }) => text || []);
  return pickLines(lines, about.join(' '), LONGEST_EXCERPT).join(' | ');
}

function driftFromLearned(run: PlanRun, step: StepReport, grade: Grade): Drift | undefined {
  const { value: expected, greens } = learnedFor(run, step, grade) ?? {};
  const observed = groundingValueForCriterion(grade.criterion, grade.said, run.tokenTimestamp);
  if (!expected || !observed || !grade.result.passed || !mayStandOnPage(step, observed)) return undefined;
  const { note = '', observed: said = '' } = grade.said;
  if ([note, said].some(text => citationSubstantiates(text, expected))) return undefined;
  // Whoever names something else may have looked elsewhere. But an amount may also stand beside the one that is meant.
  if (isOnPages(step.facts, expected) && !(isAmount(expected) && isAmount(observed))) return undefined;
  const provenance = { kind: 'confirmed-grounding', greens } as const;
  return { step, grade, expected, observed, provenance };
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
    if (drift.observed === undefined) return undefined;
    const item = itemOf(drift, drift.observed);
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

const itemOf = ({ grade, expected, provenance }: Drift, observedValue: string): DriftItem => ({
  checkText: grade.criterion?.check ?? grade.result.check,
  pinnedValue: expected,
  observedValue,
  provenance,
});

function settle(run: PlanRun, drift: Drift, verdict: DriftVerdict | undefined): void {
  const { step, grade, expected, observed = '', provenance } = drift;
  const { criterion, result } = grade;
  const isPinned = provenance.kind === 'pinned';
  if (!verdict) {
    if (isPinned) settleAlone(run, drift);
    return;
  }
  result.driftVerdict = verdict.relation;
  result.healed = verdict.relation === 'cosmetic';
  // "A price is shown": nobody has asked for the one of last week.
  if (!result.healed && !isPinned && !citationSubstantiates(result.check, expected)) {
    const because = `"${criterion!.check}": earlier runs have shown "${expected}", and this one "${observed}".`;
    step.rulings.push({ by: 'judgeLearnedValues', atMost: 'warning', because });
    offer(run, drift);
  } else if (!result.healed) {
    const because = `Observed value differs from the expected "${expected}" (observed "${observed}") — ${verdict.reason}`;
    refuse(grade, 'judgeLearnedValues', because);
  } else if (isPinned) {
    accept(grade, `Observed value substantiated by the drift judge (same meaning as "${expected}").`);
  } else {
    const because = `Healed: observed value ruled the same meaning as the confirmed "${expected}".`;
    result.note = [because, result.note].filter(Boolean).join(' ');
    offer(run, drift);
  }
}

/** The plan may expect the new value from now on. */
function offer(run: PlanRun, { step, grade, expected, observed = '' }: Drift): void {
  const envKey = envKeyOf(run, step);
  grade.result.healProposal = { fromValue: expected, toValue: observed, evidence: observed, envKey };
}

/** Without a verdict. Where a judge was asked, nobody knows whether the page says the same in another notation. */
function settleAlone(run: PlanRun, { step, grade, expected, observed }: Drift): void {
  const { criterion } = grade;
  const wasAsked = run.runtime.baseDeps.driftJudge !== undefined && observed !== undefined;
  if (criterion && showsValue(run, step.facts, criterion)) accept(grade);
  else if (wasAsked && pageOf(step.facts)) {
    accept(grade);
    const because = `The page does not show "${expected}" as it is written here, and nobody has compared the two.`;
    step.rulings.push({ by: 'judgeLearnedValues', atMost: 'warning', because });
  }
}

// ---- What the next runs may expect

function learnFrom(run: PlanRun, step: StepReport, { criterion, said, result }: Grade): void {
  const { tokenTimestamp, record } = run;
  const envKey = envKeyOf(run, step);
  if (!result.passed || result.unauthored || result.driftVerdict || !envKey) return;
  const value = groundingValueForCriterion(criterion, said, tokenTimestamp);
  if (!value || !(pinOf(criterion, tokenTimestamp) || mayStandOnPage(step, value))) return;
  const evidence = boundGateText(said.note ?? '');
  const observedAt = new Date().toISOString();
  result.groundingObservation = { value, evidence, envKey, observedAt, runId: record.id };
}
