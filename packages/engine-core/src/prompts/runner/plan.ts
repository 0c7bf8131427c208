// The plan of a Runner and what goes with it, for runs and for the talk between them.
import { type PlanStep, typedCredentialRole } from '@zorvanta/shared-types';
import { criteriaOf, renderVerifyCriteriaLines } from '../../plans/planCriteria.ts';
import { resolveTokens } from '../../textTokens.ts';
import { section } from '../section.ts';

export interface PrintedStep {
  step: PlanStep;
  /** Absolute paths of its files. */
  files: readonly string[];
  /** The agent leaves it out. */
  isSkipped: boolean;
}

export interface PlanFacts {
  title: string;
  steps: readonly PrintedStep[];
  beganSignedIn: boolean;
  /** As for `resolveTokens`. */
  timestamp: number;
}

export function buildPlanSection(facts: PlanFacts): string {
  const { title, steps } = facts;
  return section(
    `TEST PLAN: ${title}`,
    ...steps.flatMap((printed, position) => linesOf(printed, position + 1, facts)),
    steps.some(({ files }) => files.length > 0) && FILES,
  );
}

function linesOf(
  { step, files, isSkipped }: PrintedStep,
  number: number,
  { timestamp, beganSignedIn }: PlanFacts,
): string[] {
  const role = typedCredentialRole(step);
  const line = [
    `${number}. [${step.type.toUpperCase()}] ${resolveTokens(step.text, timestamp)}`,
    role && ` (account role: "${role}")`,
    isSkipped && (beganSignedIn ? ALREADY_SIGNED_IN : ALREADY_LOOKED_UP),
  ];
  const names = (step.fileAssets ?? []).map(({ originalName }) => originalName);
  return [
    line.filter(Boolean).join(''),
    ...(step.verbatimInput ? [`   [text to enter] ${step.verbatimInput}`] : []),
    ...[renderVerifyCriteriaLines(criteriaOf(step), timestamp)].filter(Boolean),
    ...files.map((path, index) => `   [file: ${names[index]}] ${path}`),
  ];
}

const ALREADY_SIGNED_IN = ' (already satisfied — session is authenticated; do NOT perform)';
const ALREADY_LOOKED_UP = ' (looked up already: nobody is signed in; do NOT perform)';

const FILES =
  'Upload the files of a step by exactly these paths. What the app has read from them must agree with the files themselves (`read_source_document`), also where the plan expects something else.';

export function buildRunMemorySection(memory: ReadonlyMap<string, string>): string {
  const values = [...memory].map(([key, value]) => `- ${key}: ${value}`);
  return section(
    'RUN MEMORY',
    ...(values.length > 0 ? values : ['(empty)']),
    'Where a step names such a key, take the value that is listed here or that you have saved since with `save_to_memory`, and never another one that fits.',
  );
}
