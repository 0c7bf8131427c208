// What is wrong with the steps of a drafted plan, and what the agent that wrote them is told. Takes steps as models
// write them: arguments that break their schema reach the handler too.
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

export const VALID_STEP_TYPES: readonly unknown[] = ['setup', 'action', 'verify'];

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
  if (!VALID_STEP_TYPES.includes(type)) return [`type ${quote(type)} is not allowed`];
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

export const INTERACTION_VERB_RE =
  /^(?:set|configure|select|choose|pick|click|press|tap|enter|type|fill|toggle|switch|check|uncheck|open|navigate|go|submit|apply|save|confirm|cancel|close|clear|add|remove|delete|upload|attach|drag|drop|expand|collapse|search|sort|scroll|hover|log|sign)\b/i;
export const NAVIGATION_VERB_RE = /^(?:navigate|open|go|visit|load)\b/i;
/** A field and its value without a verb, as in "Quantity to 3" or "Size = M", but not "Wait for it to load" or "1 to 3". */
export const ELLIPTICAL_ASSIGNMENT_RE =
  /^(?!wait\b|\d)(?:the\s+)?\S+(?:\s+\S+){0,5}?(?:\s+to\s+|\s*=\s*)(?!(?:the|an?)\b)\S/i;

const AUTH_TERMS =
  'e-?mail|user ?name|password|passcode|credentials?|log[ -]?in|sign[ -]?in|sign[ -]?on|unlock|otp|2fa|authenticator';
export const AUTH_CLAUSE_RE = new RegExp(`\\b(?:${AUTH_TERMS})\\b`, 'i');
const AUTH_LABEL = new RegExp(`^(?:${AUTH_TERMS})$`, 'i');

/** More of a step than this tells nothing new, and the patterns stay fast. */
const MAX_JUDGED_CHARS = 2000;

/** Whether the text asks for several interactions. Navigation in stages and signing in count as one. */
export function isCompoundInteractionStep(text: unknown): boolean {
  if (typeof text !== 'string') return false;
  const judged = text.slice(0, MAX_JUDGED_CHARS).replace(SUGGESTION_CHOSEN, '$1');
  const clauses = splitClauses(joinSingleActions(maskLiterals(judged)));
  const interactions = clauses.filter(isInteractionClause);
  const others = interactions.filter(clause => !NAVIGATION_VERB_RE.test(clause));
  return interactions.length > 1 && !others.every(clause => AUTH_CLAUSE_RE.test(clause));
}

/**
 * Quoted labels and values neither split a step nor count in it. Only the names of what people sign in with stay, so
 * that "click 'Sign in'" is still a part of signing in.
 */
export function maskLiterals(text: string): string {
  return (
    text
      .replace(/\bhttps?:\/\/\S+/gi, 'VAL')
      // Neither a price nor an address ends a sentence with its point.
      .replace(/\d+(?:[.,]\d+)+/g, 'VAL')
      .replace(/[\w@%+-]+(?:\.[\w@%+-]+)+(?:\/\S*)?/g, 'VAL')
      .replace(/\{\{[^{}]*\}\}/g, token => (token === '{{unique-email}}' ? 'email' : 'VAL'))
      .replace(/["“”«»][^"“”«»]*["“”«»]/g, maskQuoted)
      .replace(/(?<![\p{L}\p{N}])['‘][^'‘’]*(?:['’][\p{L}\p{N}][^'‘’]*)*['’]/gu, maskQuoted)
  );
}

function maskQuoted(quoted: string): string {
  const label = quoted.slice(1, -1).trim();
  return AUTH_LABEL.test(label) ? label : 'VAL';
}

const LINK = '\\s*,?\\s+(?:and\\s+|then\\s+)+';
/** "Type Par into City and choose Paris below it": what is chosen begins with what was typed. */
const SUGGESTION_CHOSEN = new RegExp(
  `\\b((?:type|enter|search for)\\s+["'“‘]?([\\p{L}\\p{N}]{2,})\\b[^;.\\n]{0,200}?)${LINK}(?:choose|select|pick|click|tap)\\s+["'“‘]?\\2(?:(?!\\s+(?:and|then)\\b)[^,;.\\n])*`,
  'giu',
);

const LISTS = 'list|drop-?down|menu|picker|combo ?box|select(?:or| box| field)';
/** Up to the next action. */
const REST = '(?:(?!\\s(?:and|then)\\b)[^,;.])*?';

/** The browser's own dialog is answered with the click that opens it. */
const ITS_DIALOG = [
  'that\\b[^,;.]*',
  'it',
  "(?:(?:the|its|this|any)\\s+)?(?:[\\w']+\\s+)?(?:dialog|confirmation|prompt|alert|question|pop-?up|warning|deletion|removal)(?:\\s+(?:in|of|with)\\b[^,;.]*?)?",
].join('|');

/** What reads like two actions and is one, since both are for one control. */
const SINGLE_ACTIONS: [RegExp, string][] = [
  [/\b(drag\b[^,;]*?)\sand\s+drop\b/gi, '$1 drop'],
  [
    new RegExp(
      `\\b((?:type|enter|search|fill)\\b[^,;.]*?)${LINK}(?:press|hit)\\s+(?:the\\s+)?(?:enter|return|tab)\\b(?:\\s+key)?`,
      'gi',
    ),
    '$1',
  ],
  [
    new RegExp(
      `\\b((?:type|enter|search)\\b[^,;.]*?)${LINK}(?:choose|select|pick|click|tap)\\s+(?:\\S+\\s+){1,4}?(?:from|in)\\s+the\\s+(?:list|suggestions?|drop-?down|suggestion list|result list)\\b`,
      'gi',
    ),
    '$1',
  ],
  [
    new RegExp(
      `\\b((?:click|press|tap|choose|select)\\b${REST})${LINK}(?:confirm|accept|cancel|dismiss)(?:\\s+(?:${ITS_DIALOG}))?(?=\\s*(?:[,;.]|$)|\\s+(?:and|then)\\b)`,
      'gi',
    ),
    '$1',
  ],
  // It changes nothing, and nobody scrolls for its own sake.
  [new RegExp(`\\bscroll\\b${REST}${LINK}`, 'gi'), ''],
  // "Open" counts as going somewhere, and two choices are two steps.
  [
    new RegExp(
      `\\b(?:open|click|tap|press|expand)\\s+(${REST}\\b(?:${LISTS})\\b${REST})${LINK}(?:choose|select|pick)\\b`,
      'gi',
    ),
    'choose $1',
  ],
];

/** A control such as "Save and Close" is one, too. */
const PAIR_OF_VERBS =
  /\b(\w+) (?:and|&) (\w+)(?= (?:button|option|menu|tab|link|icon|dialog|control)s?\b|\s*(?:[,.;:]|$))/gi;

function joinSingleActions(text: string): string {
  const joined = SINGLE_ACTIONS.reduce((result, [form, single]) => result.replace(form, single), text);
  return joined.replace(PAIR_OF_VERBS, (pair, first: string, second: string) =>
    INTERACTION_VERB_RE.test(first) && INTERACTION_VERB_RE.test(second) ? `${first} ${second}` : pair,
  );
}

export function splitClauses(text: string): string[] {
  return text
    .split(/[,;&\n]|[.!?]\s|\b(?:and|then)\b/i)
    .map(clause => clause.trim())
    .filter(clause => clause !== '');
}

export const isInteractionClause = (clause: string): boolean =>
  INTERACTION_VERB_RE.test(clause) || ELLIPTICAL_ASSIGNMENT_RE.test(clause);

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

Write each choice, value and click as a step of its own, in the order in which they happen. What belongs to one control, a click and the browser's dialog that it opens, signing in, and the plain fields of one form may stay together. ${REPORT_AGAIN}`;
