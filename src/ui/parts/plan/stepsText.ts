// The steps of a plan as a text that people edit, and the way back.
import {
  fileLinesOf,
  isCheckAlone,
  isStrict,
  PLAN_STEP_TYPES,
  type PlanCriterion,
  type PlanStep,
  type PlanStepType,
  readFileLine,
  readInputBelow,
  textWithInput,
  withAccountNamed,
} from '@zorvanta/shared-types';
import { beginsValue, oneValueEach, withValue } from './exactValues.ts';
import { expectedValueInCheck } from './stepGrades.ts';

/** Nobody indents a step or a check this far, so such a line always continues what is above it. */
const CONTINUED = ' '.repeat(6);

export function renderStepsText(steps: readonly PlanStep[]): string {
  return steps.map((step, index) => `${index + 1}. ${renderStep(step)}`).join('\n');
}

function renderStep(step: PlanStep): string {
  const { type, criteria = [] } = step;
  const text = textWithInput(withAccountNamed(step));
  const checks = (type === 'verify' ? criteria : []).map(
    criterion => `${isStrict(criterion) ? '•' : '○'} ${inOnePiece(renderCheck(criterion))}`,
  );
  const lines = isCheckAlone(step) ? checks : [inOnePiece(text), ...fileLinesOf(step), ...checks];
  return lines.join('\n   ');
}

export function renderCheck({ check, expectedValue }: PlanCriterion): string {
  // Older proposals hold numbers as the model had written them.
  const value = String(expectedValue ?? '');
  const isNamed = value.trim() === '' || expectedValueInCheck(check, value);
  return isNamed ? check : withValue(check, value);
}

export const LINE_BREAK = /\r\n?|\n/g;

const inOnePiece = (text: string): string => text.replace(LINE_BREAK, `\n${CONTINUED}`);

/**
 * What somebody adds between `before` and `after`, as it has to be written: a list that is pasted into a text that a step enters
 * would otherwise become steps and checks. Behind the last line a new one is a new line of the plan.
 */
export function insertedText(added: string, before: string, after: string): string {
  const isContinued = before.slice(before.lastIndexOf('\n') + 1).startsWith(CONTINUED);
  const isEnd = after === '' || (after.startsWith('\n') && !after.startsWith(`\n${CONTINUED}`));
  const isOwnLine = isEnd && /^[\r\n]/.test(added);
  // Lines that were copied from a plan are written like this already.
  if (!isContinued || isOwnLine || added.includes(`\n${CONTINUED}`)) return added;
  return inOnePiece(isEnd ? added.trimEnd() : added);
}

// ---- Reading

export interface WrittenCriterion {
  /** With its value, as `renderCheck` writes it. */
  line: string;
  strict: boolean;
}

export interface ParsedStep {
  /** Without its tag. A step that says nothing but checks has the line of the first. */
  text: string;
  /** With it: the step may have had this word all along. */
  written: string;
  inferredType: PlanStepType;
  /** Names. */
  files: string[];
  criteria: WrittenCriterion[];
}

/** "2.5 kg are shown" is no second step. */
const STEP_LINE = /^\d+[.)](?!\d)\s*(.*)$/s;
/** Few keyboards have the marks of the rendered text, so a dash or a star does as well. */
const CHECK_LINE = /^(?:([•○])\s*|[-*–·▪●]\s+)(\S.*)$/s;
const TAG = new RegExp(`^\\[(${PLAN_STEP_TYPES.join('|')})\\]\\s*(?=\\S)`, 'i');

/** Lists from elsewhere may have other marks than numbers, or none at all. Their first line shows how a step begins. */
function beginningIn(lines: readonly string[]): RegExp | undefined {
  if (lines.some(line => !line.startsWith(CONTINUED) && STEP_LINE.test(line.trim()))) return undefined;
  return CHECK_LINE.test(lines.find(line => line.trim()) ?? '') ? CHECK_LINE : /^[\p{L}\p{N}"'“„«「(]/u;
}

/** Whoever copies steps from a page, also from ours, gets each number and mark on a line of its own. */
const ALONE = /^(\d+[.)]|[•○])[^\S\n]*\n(?=\S)(?!\d+[.)]|[-*–·▪●]\s)/gm;

/** What has neither a number nor a mark continues the line above, and no word is ever left out. */
export function parseStepsText(text: string): ParsedStep[] {
  const steps: { lines: string[]; files: string[]; checks: { strict: boolean; lines: string[] }[] }[] = [];
  const lines = text.replace(LINE_BREAK, '\n').replace(ALONE, '$1 ').split('\n');
  const beginning = beginningIn(lines);
  for (const line of lines) {
    const step = steps.at(-1);
    const above = step?.checks.at(-1) ?? step;
    const words = line.trim();
    const stepText = STEP_LINE.exec(words)?.[1];
    const [, mark, check] = CHECK_LINE.exec(stepText ?? words) ?? [];
    // "1.- Pay" is how many people number what is to be done.
    const isCheck = check && !beginsValue(check) && (mark || stepText === undefined);
    const checks = isCheck ? [{ strict: mark !== '○', lines: [check] }] : [];
    const file = readFileLine(words);
    if (above && line.startsWith(CONTINUED)) above.lines.push(line.slice(CONTINUED.length));
    else if (stepText !== undefined)
      steps.push({ lines: checks.length > 0 ? [] : [stepText], files: [], checks });
    else if (step && file !== undefined) step.files.push(...(file ? [file] : []));
    else if (beginning?.test(line)) steps.push({ lines: [check ?? words], files: [], checks: [] });
    else if (step && checks.length > 0) step.checks.push(...checks);
    else if (above && words) above.lines.push(check ?? words);
    else if (words) steps.push({ lines: [check ?? words], files: [], checks: [] });
  }
  return steps.map(({ lines, files, checks }) => {
    const criteria = checks.flatMap(({ strict, lines }) =>
      oneValueEach(lines.join('\n')).map(line => ({ line, strict })),
    );
    return { ...readTag(lines.join('\n') || (criteria[0]?.line ?? '')), files, criteria };
  });
}

function readTag(written: string): Omit<ParsedStep, 'criteria' | 'files'> {
  const [tag = '', type] = TAG.exec(written) ?? [];
  const text = written.slice(tag.length);
  return {
    written,
    text,
    inferredType: (type?.toLowerCase() as PlanStepType) ?? inferStepType(readInputBelow(text).text),
  };
}

export const DEED =
  /^(?:click|press|tap|type|enter|write|fill|select|choose|pick|set|put|turn|switch|toggle|submit|send|open|go|navigate|visit|reload|refresh|log (?:in|out)|sign (?:in|out)|upload|drag|move|copy|scroll|search|add|create|make|rename|change|edit|clear|remove|delete|archive|undo|save|close)\b/i;

/** 'Click "Please confirm"' and "Click Check out" check nothing. */
const withoutNames = (text: string): string =>
  DEED.test(text)
    ? text.replace(/["“„«][^"”“»]*["”“»]/g, '""').replace(/^(?:click|press|tap)(?: on)?(?: the)? \S+/i, '')
    : text;

export function inferStepType(text: string): PlanStepType {
  if (/\b(?:verify|check|confirm|assert|ensure)\b/i.test(withoutNames(text))) return 'verify';
  return /^(?:navigate|go to|open|log in|login|sign in|signin)\b/i.test(text) ? 'setup' : 'action';
}
