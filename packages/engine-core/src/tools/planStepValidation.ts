// What is wrong with the steps of a drafted plan, and what the agent that wrote them is told. Takes steps as models
// write them: arguments that break their schema reach the handler too.
import { PLAN_STEP_TYPES } from '@zorvanta/shared-types';
import { credentialRoleLoginIssue, MISSING_CRITERIA } from './planStepSchemas.ts';

export { credentialRoleLoginIssue };

export interface DraftPlanStepIssue {
  /** From 1; 0 when the draft has no steps at all. */
  step: number;
  type?: unknown;
  /** The step's text, where that is what has to change. */
  text?: string;
  issue: string;
}

type WrittenStep = Readonly<Record<string, unknown>>;

const STEP_TYPES: readonly unknown[] = PLAN_STEP_TYPES;

/** What is repeated to the model stays short, whatever it wrote. */
const MAX_QUOTE_CHARS = 500;

export function validateDraftPlanSteps(steps: unknown): DraftPlanStepIssue[] {
  if (!Array.isArray(steps)) return [];
  if (steps.length === 0) return [{ step: 0, issue: 'draftTestCase has no steps' }];
  return steps.flatMap((step: WrittenStep | null, index) =>
    structuralIssues(step ?? {}).map(issue => ({ step: index + 1, type: step?.type, issue })),
  );
}

function structuralIssues(step: WrittenStep): string[] {
  const { type, text, criteria } = step;
  if (!STEP_TYPES.includes(type)) return [`type ${quote(type)} is not allowed`];
  const issues: string[] = [];
  if (!isFilled(text)) issues.push('step has no text');
  if (type === 'verify' && !(Array.isArray(criteria) && criteria.some(entry => isFilled(entry?.check)))) {
    issues.push('verify step has no criteria');
  }
  const roleIssue = credentialRoleLoginIssue(step);
  if (roleIssue) issues.push(roleIssue);
  return issues;
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** In JSON form; "undefined" for a missing value. */
const quote = (value: unknown): string => String(JSON.stringify(value)).slice(0, MAX_QUOTE_CHARS);

// ---- Several interactions in one step ----

const COMPOUND_ISSUE =
  'this step chains multiple state-changing interactions; split it so each selection, field assignment, click, or confirmation is its own step';

/** A step that types a text of the user's is told by that text, whose wording is none of the agent's. */
export function findCompoundStepIssues(steps: unknown): DraftPlanStepIssue[] {
  if (!Array.isArray(steps)) return [];
  return steps.flatMap((step: WrittenStep | null, index) => {
    const { type, text, verbatimInput } = step ?? {};
    const isJudged = (type === 'setup' || type === 'action') && typeof verbatimInput !== 'string';
    if (!isJudged || !isCompoundInteractionStep(text)) return [];
    return [{ step: index + 1, type, text: text as string, issue: COMPOUND_ISSUE }];
  });
}

/** What begins so is an action of its own. */
const FIRST =
  /^(?:set|configure|select|choose|pick|click|press|tap|enter|type|fill|toggle|switch|check|uncheck|open|navigate|go|submit|apply|save|confirm|clear|add|remove|delete|upload|attach|drag|log|sign)\b/i;
/**
 * Of what follows, only a click is one for certain: "Reset and sign in" and "Refund & cancel order" are buttons. The key that
 * sends what was typed belongs to the typing.
 */
const CLICK = /^(?:click|press|tap)\b(?!\s+(?:the\s+)?(?:enter|return|tab)\b)/i;
const SIGN_IN =
  /\b(?:e-?mail|user ?name|password|passcode|credentials?|log[ -]?in|sign[ -]?in|sign[ -]?on|unlock|otp|2fa|authenticator)\b/i;

/** More of a step than this tells nothing new, and the patterns stay fast. */
const MAX_JUDGED_CHARS = 2000;

/** Whether the text asks for several interactions. Signing in counts as one. */
export function isCompoundInteractionStep(text: unknown): boolean {
  if (typeof text !== 'string') return false;
  const judged = text.slice(0, MAX_JUDGED_CHARS);
  const clauses = maskLiterals(judged)
    .split(/[,;\n]|[.!?]\s|\b(?:and|then)\b/i)
    .map(clause => clause.trim());
  const first = clauses.findIndex(clause => FIRST.test(clause));
  const isCompound = first >= 0 && clauses.slice(first + 1).some(clause => CLICK.test(clause));
  return isCompound && !SIGN_IN.test(judged);
}

/** Quoted labels and values neither split a step nor count in it. */
export const maskLiterals = (text: string): string =>
  text
    .replace(/\bhttps?:\/\/\S+/gi, 'VAL')
    // Neither a price nor an address ends a sentence with its point.
    .replace(/\d+(?:[.,]\d+)+/g, 'VAL')
    .replace(/[\w@%+-]+(?:\.[\w@%+-]+)+(?:\/\S*)?/g, 'VAL')
    .replace(/\{\{[^{}]*\}\}/g, 'VAL')
    .replace(/["“”«»][^"“”«»]*["“”«»]/g, 'VAL')
    .replace(/(?<![\p{L}\p{N}])['‘][^'‘’]*(?:['’][\p{L}\p{N}][^'‘’]*)*['’]/gu, 'VAL');

// ---- What the agent is told ----

const listIssues = (issues: readonly DraftPlanStepIssue[]): string =>
  issues
    .map(({ step, text, issue }) => {
      const line = `  - step ${step}: ${issue}`;
      return text === undefined ? line : `${line}\n    Current text: ${quote(text)}`;
    })
    .join('\n');

const REPORT_AGAIN = 'Then call assistant_v2_report again.';

export const buildInvalidDraftPlanInstruction = (issues: readonly DraftPlanStepIssue[]): string =>
  `Your draftTestCase has invalid steps:
${listIssues(issues)}

A plan has at least one step, and each step the type "setup", "action" or "verify". ${MISSING_CRITERIA} ${REPORT_AGAIN}`;

export const buildMissingDraftPlanInstruction = (): string =>
  `Your report lacks its draftTestCase, the plan with which others repeat what you did. Write the way that worked, from the start to the outcome that you verified, with the exact values. ${REPORT_AGAIN} Only if you never got to see what you were to test, report "blocked" instead.`;

export const buildCompoundStepInstruction = (issues: readonly DraftPlanStepIssue[]): string =>
  `Some steps of your draftTestCase hold several interactions:
${listIssues(issues)}

Give each click a step of its own, in the order in which they happen. Only signing in may stay together. ${REPORT_AGAIN}`;
