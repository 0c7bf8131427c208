// An agent marks facts that its plan will need, long before it writes the plan. Whatever the plan then leaves out would
// be lost with the agent, so its report is sent back.
import type { PlanStep } from '@zorvanta/shared-types';
import { tokenizeCanonicalTestingEmail } from '../accounts/testingEmailPolicy.ts';
import type { DraftTestCase } from '../contracts/explorer.ts';
import type { ToolCallContext } from '../contracts/loop.ts';
import { mentions } from '../textMentions.ts';
import { resolveTokens } from '../textTokens.ts';
import type { ExplorerRuntime } from './explorerRuntime.ts';
import { normalizeObservationCoverageText } from './text.ts';
import type { LoggedObservation } from './types.ts';

type ObservingRuntime = Pick<ExplorerRuntime, 'turn'>;

/** Of this agent alone: agents that share a chat look at other areas, which are in other plans. */
export const extractLoggedObservations = ({ turn }: ObservingRuntime): LoggedObservation[] =>
  turn.loggedObservationCheckpoints.flatMap(({ observations }) => observations);

/** The facts that belong in the plan and still hold, oldest first. */
export function collectActivePlanObservationFacts(runtime: ObservingRuntime): string[] {
  const active = new Set<string>();
  for (const { fact, purpose, replaces = [] } of extractLoggedObservations(runtime)) {
    for (const outdated of replaces) active.delete(outdated);
    if (purpose === 'include_in_plan') active.add(fact);
  }
  return [...active];
}

/** The noted facts that the plan does not hold, in the agent's words. */
export function findMissingPlanObservations(
  runtime: ObservingRuntime,
  { session, turnTimestamp }: Pick<ToolCallContext, 'session' | 'turnTimestamp'>,
  { steps }: Pick<DraftTestCase, 'steps'>,
): string[] {
  const written = steps.flatMap(textsOfStep).join('\n');
  // The agent saw "Anna" with the letters of this run behind it where its plan rightly says "Anna{{unique}}".
  const draftText = `${written}\n${resolveTokens(written, turnTimestamp)}`;
  return collectActivePlanObservationFacts(runtime).filter(
    fact => !isPlanObservationCovered(tokenizeCanonicalTestingEmail(fact, session.config), draftText),
  );
}

function textsOfStep({ text, verbatimInput, credentialRole, authCheck, criteria = [] }: PlanStep): string[] {
  const checks = criteria.flatMap(({ check, expectedValue }) => [check, expectedValue]);
  const texts = [text, verbatimInput, credentialRole, authCheck?.pattern, authCheck?.text, ...checks];
  return texts.filter(value => typeof value === 'string');
}

// ---- One fact ----

export function isPlanObservationCovered(fact: string, draftText: string): boolean {
  const normalizedFact = normalizeObservationCoverageText(fact);
  const normalizedDraft = normalizeObservationCoverageText(draftText);
  if (mentions(normalizedDraft, normalizedFact)) return true;
  if (isStateValueObservationCovered(normalizedFact, normalizedDraft)) return true;
  const literals = extractObservationCoverageLiterals(fact).map(normalizeObservationCoverageText);
  return literals.length > 0 && literals.every(literal => mentions(normalizedDraft, literal));
}

const SUBJECT = '^(?:the )?(.+?) (?:is|are|was|were)';
/** "The country filter is set to Germany": a plan says the same in other words. */
const STATE_VALUE_SHAPES = [
  `${SUBJECT} set to (.+)$`,
  `${SUBJECT} selected (?:as|to) (.+)$`,
  `${SUBJECT} filled (?:with|as|to) (.+)$`,
  `${SUBJECT} entered (?:as|to) (.+)$`,
  `${SUBJECT} entered$`,
  `${SUBJECT} (.+)$`,
].map(shape => new RegExp(shape));

/** Takes both texts normalized. */
export function isStateValueObservationCovered(normalizedFact: string, normalizedDraft: string): boolean {
  const fact = normalizedFact.replace(/(?<![.!?])[.!?]+$/, '');
  return STATE_VALUE_SHAPES.some(shape => {
    const [, subject, value = ''] = shape.exec(fact) ?? [];
    if (!subject) return false;
    const terms = [...new Set([subject, value].flatMap(extractSignificantObservationTerms))];
    return terms.length > 1 && terms.every(term => mentionsTerm(normalizedDraft, term));
  });
}

/** A size "M" is a word of its own; "item" is also in "items". */
function mentionsTerm(text: string, term: string): boolean {
  if (term.length > 1) return mentions(text, term);
  return new RegExp(`(?<![\\p{L}\\p{N}])${term}(?![\\p{L}\\p{N}])`, 'u').test(text);
}

const STOP_WORDS: ReadonlySet<string> = new Set(
  'a an and are as at field filter for in input is of on or select selected set the to value with'.split(' '),
);

export function extractSignificantObservationTerms(value: string): string[] {
  const terms = value
    .toLowerCase()
    .split(/[^\p{L}\p{N}$/.@:-]+/u)
    // A mark alone is no term.
    .filter(term => /[\p{L}\p{N}]/u.test(term) && !STOP_WORDS.has(term));
  return [...new Set(terms)];
}

const LITERALS = [
  /"([^"]+)"|`([^`]+)`|(?<![\p{L}\p{N}])'([^']+(?:'[\p{L}\p{N}][^']*)*)'/gu,
  /\p{Sc} ?\d[\d,]*(?:\.\d+)?(?:\s*\/\s*[a-z]+)?/giu,
  /(?<![\d.,])\d[\d.,]* ?\p{Sc}/gu,
  /https?:\/\/[^\s"'`<>]*[^\s"'`<>.,;:!?)]/gi,
  /(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}/gi,
  /\d[\d,]*(?:\.\d+)?%/g,
];

/** What has to be in the plan letter by letter: quoted texts, prices, addresses and percentages. */
export function extractObservationCoverageLiterals(fact: string): string[] {
  const straight = fact.replace(/[“”]/g, '"').replace(/[‘’]/g, "'");
  const literals = new Map<string, string>();
  for (const pattern of LITERALS) {
    for (const match of straight.matchAll(pattern)) {
      const literal = (match.slice(1).find(Boolean) ?? match[0]).trim();
      const key = normalizeObservationCoverageText(literal);
      if (key.length > 1 && !literals.has(key)) literals.set(key, literal);
    }
  }
  return [...literals.values()];
}
