// Whether a recorded run proves the fact that an agent wants to remember from it.
import type { CriterionResult, TestPlanV2Run, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { plainWords } from '../reading/words.ts';

export const MEMORY_WRITE_KINDS = ['selector-repair', 'regression-oracle', 'flake-counter'] as const;
export type MemoryWriteKind = (typeof MEMORY_WRITE_KINDS)[number];

export const isMemoryWriteKind = (value: unknown): value is MemoryWriteKind =>
  MEMORY_WRITE_KINDS.some(kind => kind === value);

/** The fact, and what the agent cites for it. */
export interface MemoryClaim {
  factText: string;
  /** What the fact is about: the repaired label, or the bug. */
  target?: string;
  /** The criterion of the cited step, in the agent's words. */
  criterion?: string;
  /** Counted from 1. */
  stepIndex?: number;
  observedFails?: number;
  observedTotal?: number;
}

export type EvidenceVerdict =
  | { ok: false; reason: string }
  | {
      ok: true;
      stepIndex: number;
      /** What the run and the fact have in common, word for word. */
      anchor: string;
      evidence: 'run-step-passed' | 'run-step-failed' | 'run-distribution';
      observed?: { fails: number; total: number };
    };

type CitedRun = TestPlanV2Run | null | undefined;

const refuse = (reason: string): EvidenceVerdict => ({ ok: false, reason });

export function evaluateKindEvidence(
  kind: string,
  run: CitedRun,
  projectId: string,
  claim: MemoryClaim,
): EvidenceVerdict {
  switch (kind) {
    case 'selector-repair':
      return gateSelectorRepair(run, projectId, claim);
    case 'regression-oracle':
      return gateRegressionOracle(run, projectId, claim);
    case 'flake-counter':
      return gateFlakeCounter(run, projectId, claim);
    default:
      return refuse(`unknown memory write kind: ${kind}`);
  }
}

// ---- Facts that one step of a run proves

/** What such a fact needs of its step, and how its absence is put to the agent. */
interface StepProof {
  stepStatus: 'passed' | 'failed';
  evidence: 'run-step-passed' | 'run-step-failed';
  noStepCited: string;
  otherStatus(step: number, status: string): string;
  otherCriteria(step: number): string;
  noCriterionCited: string;
  otherCriterion(criterion: string, step: number): string;
  noAnchor(check: string): string;
  anchorNotInFact(anchor: string): string;
  noTarget: string;
}

/** A repaired label or selector is proven by the step that passed with it. */
const REPAIR: StepProof = {
  stepStatus: 'passed',
  evidence: 'run-step-passed',
  noStepCited: 'a selector-repair fact must cite the confirming step_index',
  otherStatus: (step, status) => `cited step ${step} is not passed (status=${status})`,
  otherCriteria: step => `cited step ${step} has a failed strict criterion`,
  noCriterionCited: 'a selector-repair fact must cite the confirming strict criterion',
  otherCriterion: (criterion, step) =>
    `criterion "${criterion}" does not match a passing strict criterion of step ${step}`,
  noAnchor: check => `no machine anchor extractable from criterion "${check}"`,
  anchorNotInFact: anchor => `fact text does not reference the confirming anchor "${anchor}"`,
  noTarget: 'a selector-repair fact must name the repaired selector/label as target',
};

/** A bug to watch for is proven by the criterion that caught it. */
const ORACLE: StepProof = {
  stepStatus: 'failed',
  evidence: 'run-step-failed',
  noStepCited: 'a regression-oracle fact must cite the failing step_index',
  otherStatus: (step, status) =>
    `cited step ${step} did not confirm a bug (status=${status}, expected failed)`,
  otherCriteria: step =>
    `cited step ${step} has no failed strict criterion — a passing run cannot back a regression oracle`,
  noCriterionCited: 'a regression-oracle fact must cite the failed strict criterion',
  otherCriterion: (criterion, step) =>
    `criterion "${criterion}" does not match the failed strict criterion of step ${step}`,
  noAnchor: check => `no machine anchor extractable from failed criterion "${check}"`,
  anchorNotInFact: anchor => `fact text does not record the watched target "${anchor}"`,
  noTarget: 'a regression-oracle fact must name the bug target',
};

export const gateSelectorRepair = (run: CitedRun, projectId: string, claim: MemoryClaim): EvidenceVerdict =>
  gateStepFact(run, projectId, claim, REPAIR);

export const gateRegressionOracle = (run: CitedRun, projectId: string, claim: MemoryClaim): EvidenceVerdict =>
  gateStepFact(run, projectId, claim, ORACLE);

function gateStepFact(
  run: CitedRun,
  projectId: string,
  { factText, target = '', criterion = '', stepIndex }: MemoryClaim,
  proof: StepProof,
): EvidenceVerdict {
  if (run?.projectId !== projectId) return refuse(foreignRun(projectId));
  if (typeof stepIndex !== 'number') return refuse(proof.noStepCited);
  const step = run.stepResults?.find(result => result.stepIndex === stepIndex);
  if (!step) return refuse(`run has no step at index ${stepIndex}`);
  if (step.status !== proof.stepStatus) return refuse(proof.otherStatus(stepIndex, step.status));

  const provenByFailure = proof.stepStatus === 'failed';
  const strict = (step.criteriaResults ?? []).filter(result => result.strict);
  if (strict.some(result => !result.passed) !== provenByFailure)
    return refuse(proof.otherCriteria(stepIndex));
  if (!criterion.trim()) return refuse(proof.noCriterionCited);
  const proving = strict.find(
    result => result.passed !== provenByFailure && isMeant(criterion, result, expectedValueOf(step, result)),
  );
  if (!proving) return refuse(proof.otherCriterion(criterion, stepIndex));

  const anchor = extractAnchor(proving.check, expectedValueOf(step, proving));
  if (!anchor) return refuse(proof.noAnchor(proving.check));
  if (!holdsWords(factText, anchor)) return refuse(proof.anchorNotInFact(anchor));
  if (!target.trim()) return refuse(proof.noTarget);
  if (!includesNormalized(factText, target)) {
    return refuse(`fact text is not about the claimed target "${target}"`);
  }
  return { ok: true, stepIndex, anchor, evidence: proof.evidence };
}

const foreignRun = (projectId: string): string => `cited run does not belong to project ${projectId}`;

/** Grades carry the words of the plan's criterion, but not the value that it expects. */
const expectedValueOf = ({ step }: TestPlanV2StepResult, { check }: CriterionResult): string | undefined =>
  step?.criteria?.find(criterion => criterion.check === check)?.expectedValue;

/** Agents cite a criterion in part, or with more words around it. */
function isMeant(cited: string, { check }: CriterionResult, expectedValue = ''): boolean {
  return [check, expectedValue].some(
    text => includesNormalized(text, cited) || includesNormalized(cited, text),
  );
}

const REFERENCE_CODE = /\b[A-Z]{2,}-?\d{2,}\b/;
/** An apostrophe within a word opens and closes nothing. */
const QUOTED_LABEL = /"([^"]+)"|(?<![\p{L}\p{N}])'([^']+(?:'(?=[\p{L}\p{N}])[^']+)*)'(?![\p{L}\p{N}])/u;

/** The part of a criterion that a fact about it has to hold: its value, else a code or a label in its words. */
export function extractAnchor(check: string, expectedValue?: string): string | null {
  const label = QUOTED_LABEL.exec(check);
  const anchor =
    expectedValue?.trim() || REFERENCE_CODE.exec(check)?.[0] || (label?.[1] ?? label?.[2] ?? '').trim();
  // A single character would be found in any text.
  return (anchor.match(/[\p{L}\p{N}]/gu)?.length ?? 0) >= 2 ? anchor : null;
}

// ---- Facts that rest on many attempts

export function gateFlakeCounter(run: CitedRun, projectId: string, claim: MemoryClaim): EvidenceVerdict {
  const { factText, observedFails: fails, observedTotal: total } = claim;
  if (run?.projectId !== projectId) return refuse(foreignRun(projectId));
  if (!isInteger(fails) || !isInteger(total)) {
    return refuse('a flake-counter fact requires integer observed_fails and observed_total');
  }
  if (fails <= 0 || fails >= total) {
    return refuse(`not a genuine flake: need 0 < fails (${fails}) < total (${total})`);
  }
  if (!holdsWords(factText, String(fails)) || !holdsWords(factText, String(total))) {
    return refuse(`fact text must state the observed counts (${fails} and ${total})`);
  }
  return {
    ok: true,
    stepIndex: run.stepResults?.[0]?.stepIndex ?? 0,
    anchor: `${fails}/${total}`,
    evidence: 'run-distribution',
    observed: { fails, total },
  };
}

const isInteger = (value: number | undefined): value is number => Number.isInteger(value);

// ---- Comparing texts

function includesNormalized(text: string, part: string): boolean {
  const wanted = plainWords(part);
  return wanted !== '' && plainWords(text).includes(wanted);
}

function holdsWords(text: string, words: string): boolean {
  const wanted = plainWords(words);
  return wanted !== '' && ` ${plainWords(text)} `.includes(` ${wanted} `);
}
