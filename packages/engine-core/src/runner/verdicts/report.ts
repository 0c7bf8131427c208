// The model's report on a run, on its way to a verdict.
import type { CriterionResult, PlanCriterion, StepEvidenceRef, StepStatus } from '@zorvanta/shared-types';
import type { ToolCallContext, ToolResponse } from '../../contracts/loop.ts';
import type { PlanRun, SendBackReason, StepFacts } from '../planRun.ts';

/** A limit to what a step can end as, with its reason. The strictest one counts, and none can undo another. */
export interface Ruling {
  /** The stage that ruled, for diagnostics. */
  by: string;
  atMost: Exclude<StepStatus, 'passed'>;
  /** A sentence for people; it stands in front of the step's note. */
  because: string;
  /** What the run's summary says of it, in place of the reason. Several steps may share one. */
  headline?: string;
  /** Nobody has done or seen what the step wants, which says nothing of the app. */
  isOpen?: true;
}

/** Why a pass does not count. */
export interface Refusal {
  /** The stage that refused, for diagnostics. */
  by: string;
  /** A sentence for people. */
  because: string;
}

/** One check as the model has graded it, and what the rules make of that. */
export interface Grade {
  /** None when the plan never asked for it. */
  readonly criterion: PlanCriterion | undefined;
  /** How the model has named the check, for the model. */
  readonly reference: string;
  /** In the model's words. */
  readonly said: Readonly<Pick<CriterionResult, 'passed' | 'note' | 'observed'>>;
  /** What the model calls the check. */
  readonly named?: string;
  /** As it is stored. Stages correct it in place, by `refuse`. */
  readonly result: CriterionResult;
  refusal?: Refusal;
  /** The agent has passed the step and said nothing of this check. */
  isForgotten?: boolean;
}

/** By the agent. What a rule has refused the agent has passed. */
export const isFailed = ({ criterion, said, refusal }: Grade): boolean =>
  criterion !== undefined && !said.passed && !refusal;

export function refuse(grade: Grade, by: Refusal['by'], because: string): void {
  const { note } = grade.said;
  grade.refusal = { by, because };
  grade.result.passed = false;
  // It says the opposite.
  grade.result.note = inFrontOf(note && `The agent's note was: ${note}`, because);
  // No later run shall expect what this one has refused.
  delete grade.result.groundingObservation;
}

/** What the model is told as a clause, for people. */
export const asSentence = (clause: string): string => `${clause.charAt(0).toUpperCase()}${clause.slice(1)}.`;

/** Sentences for people, each once. */
export const inFrontOf = (note: string | undefined, ...sentences: string[]): string =>
  [...new Set([...sentences, note])].filter(Boolean).join(' ');

/** What the model and the rules make of one step. */
export interface StepReport {
  readonly facts: StepFacts;
  /** What the model said; nothing when it left the step out. */
  reported: StepStatus | undefined;
  note: string;
  grades: Grade[];
  readonly rulings: Ruling[];
  /** The picture that it was judged by. */
  evidence?: StepEvidenceRef;
}

/** The report goes back to the model, which may mend it. The run stays open. */
export interface SendBack {
  reason: SendBackReason;
  response: ToolResponse & { instruction: string };
  /** The step that needs another look or action; it becomes the active one, or both would count for another. */
  returnTo?: StepFacts;
}

export class Report {
  readonly run: PlanRun;
  /** Of the call that brought it, for stages that look at the app once more. */
  readonly context: ToolCallContext;
  status: 'passed' | 'failed';
  /** In the model's words. */
  readonly summary: string;
  readonly reflection: string;
  /** In the order of the plan, each step once. */
  readonly steps: readonly StepReport[];
  /** Sentences for people that come before the model's summary. */
  readonly headlines: string[] = [];
  /** A failed check has ended the run, and an issue tells of it. */
  isBlockedByIssue = false;
  /** What the run was to find out could not be tested, so that it has no verdict. In sentences for people. */
  untested: { step: StepFacts; obstacle: string; question: string } | undefined;

  constructor(content: Pick<Report, 'run' | 'context' | 'status' | 'summary' | 'reflection' | 'steps'>) {
    this.run = content.run;
    this.context = content.context;
    this.status = content.status;
    this.summary = content.summary;
    this.reflection = content.reflection;
    this.steps = content.steps;
  }

  step(index: number): StepReport | undefined {
    return this.steps[index - 1];
  }

  rule(step: number, ruling: Ruling): void {
    this.step(step)?.rulings.push(ruling);
  }

  /** Each reason counts once a run. In the concluding turn there is nobody left to mend anything. */
  maySendBack(reason: SendBackReason): boolean {
    const { sentBack, isConcluding } = this.run;
    return !isConcluding && !sentBack.has(reason);
  }
}

/** Corrects grades, adds rulings, or sends the report back. A stage that fails abstains. */
// biome-ignore lint/suspicious/noConfusingVoidType: most stages answer nothing.
export type Stage = (report: Report) => SendBack | void | Promise<SendBack | void>;
