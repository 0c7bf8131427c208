// An agent marks facts that its plan will need, long before it writes the plan. What the plan then leaves out would be
// lost with the agent, so its report is sent back. But a fact also tells of the run in which it was noted, and of what was
// wrong there, and an agent that is asked for that spoils its plan to obey.
import type { PlanStep } from '@zorvanta/shared-types';
import { tokenizeCanonicalTestingEmail } from '../accounts/testingEmailPolicy.ts';
import type { DraftTestCase } from '../contracts/explorer.ts';
import type { ToolCallContext } from '../contracts/loop.ts';
import { resolveTokens } from '../ground/textTokens.ts';
import type { UserProvenanceCorpus } from '../plans/userTexts.ts';
import { proseContainsCandidate } from '../plans/verbatimText.ts';
import { compareAmounts } from '../reading/money.ts';
import { numbersIn } from '../reading/numbers.ts';
import { mentions, unifyQuotes } from '../reading/words.ts';
import { normalizeObservationCoverageText } from './text.ts';
import type { Explorer, LoggedObservation } from './types.ts';

type ObservingRuntime = Pick<Explorer, 'turn'>;

/** Without the voucher that the user has named, "Enter the voucher" is a riddle to the next run. */
export function findLostValues(
  { baseDeps: { planRequest }, typedValues }: Pick<Explorer, 'baseDeps' | 'typedValues'>,
  { steps }: Pick<DraftTestCase, 'steps'>,
  { corpus, files }: Pick<UserProvenanceCorpus, 'corpus' | 'files'>,
): MissingObservation[] {
  const written = steps.flatMap(textsOfStep).join('\n');
  const asked = planRequest ? [...planRequest.texts, ...(planRequest.texts.length > 0 ? files : [])] : corpus;
  return (
    typedValues
      .getCapturedTypedValues()
      .filter(
        value =>
          // A single letter or digit stands in any text.
          value.trim().length > 1 &&
          asked.some(text => proseContainsCandidate(text, value)) &&
          !holds(written, value),
      )
      // Perhaps by chance: testers enter "test", and users write it for something else.
      .map(value => ({ fact: `You have entered "${value}", as the user has written it`, oneOf: [value] }))
  );
}

/** Of this agent alone: agents that share a chat look at other areas, which are in other plans. */
export const extractLoggedObservations = ({ turn }: ObservingRuntime): LoggedObservation[] =>
  turn.loggedObservationCheckpoints.flatMap(({ observations }) => observations);

/** The facts that belong in the plan and still hold, oldest first. */
function collectActivePlanObservationFacts(runtime: ObservingRuntime): string[] {
  const active = new Set<string>();
  for (const { fact, purpose, replaces = [] } of extractLoggedObservations(runtime)) {
    for (const outdated of replaces) active.delete(outdated);
    if (purpose === 'include_in_plan') active.add(fact);
  }
  return [...active];
}

export interface MissingObservation {
  /** In the agent's words. */
  fact: string;
  /** With one of these values the plan tells of it; absent for a fact that names none. */
  oneOf?: string[];
}

/** A note with more values shows how all stood at one moment, and no plan has to lead there again. */
const MOST_VALUES = 3;

/** The noted facts that the plan does not hold. */
export function findMissingPlanObservations(
  runtime: ObservingRuntime,
  { session, turnTimestamp }: Pick<ToolCallContext, 'session' | 'turnTimestamp'>,
  { steps }: Pick<DraftTestCase, 'steps'>,
): MissingObservation[] {
  const written = steps.flatMap(textsOfStep).join('\n');
  // The agent saw "Anna" with the letters of this run behind it where its plan rightly says "Anna{{unique}}".
  const draftText = `${written}\n${resolveTokens(written, turnTimestamp)}`;
  const defects = runtime.turn.reportedIssues.map(({ title, description }) => `${title}\n${description}`);
  const isOfDefect = (value: string) => holds(defects.join('\n'), value);
  return collectActivePlanObservationFacts(runtime).flatMap(fact => {
    const named = tokenizeCanonicalTestingEmail(fact, session.config);
    if (isPlanObservationCovered(named, draftText)) return [];
    const values = valuesOf(named);
    if (values.length === 0) return [{ fact }];
    if (values.length > MOST_VALUES) return [];
    const oneOf = values.filter(value => !isOfDefect(value));
    return oneOf.length > 0 ? [{ fact, oneOf }] : [];
  });
}

function textsOfStep({ text, verbatimInput, credentialRole, authCheck, criteria = [] }: PlanStep): string[] {
  const checks = criteria.flatMap(({ check, expectedValue }) => [check, expectedValue]);
  const texts = [text, verbatimInput, credentialRole, authCheck?.pattern, authCheck?.text, ...checks];
  return texts.filter(value => typeof value === 'string');
}

// ---- One fact ----

/**
 * One of its values is enough: nobody notes a price without the product and the sum beside it. A fact without values may
 * stand there in other words: an agent that is made to copy whole sentences makes checks of them, which fail as soon as
 * somebody rewords the page.
 */
export function isPlanObservationCovered(fact: string, draftText: string): boolean {
  const values = valuesOf(fact);
  if (values.length > 0) return values.some(value => holds(draftText, value));
  const [draft, noted] = [draftText, fact].map(normalizeObservationCoverageText) as [string, string];
  // A date, the number of an order, the address of a page: the next run has others, or gets there by itself.
  if (/\d|https?:/.test(noted) || mentions(draft, noted)) return true;
  const terms = extractSignificantObservationTerms(noted);
  const found = terms.filter(term => mentionsTerm(draft, term)).length;
  return found >= Math.max(Math.min(2, terms.length), terms.length / 3);
}

/** An amount in any notation, all else letter by letter. */
function holds(text: string, value: string): boolean {
  const [amount] = numbersIn(value);
  if (amount?.text === value) return numbersIn(text).some(each => compareAmounts(each, amount) !== 'other');
  return mentions(normalizeObservationCoverageText(text), normalizeObservationCoverageText(value));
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
  const terms = value.split(/[^\p{L}\p{N}]+/u).filter(term => term !== '' && !STOP_WORDS.has(term));
  return [...new Set(terms)];
}

const PAGES = /https?:\/\/[^\s"'`<>]+/gi;
const MAILBOXES = /(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}/gi;
const QUOTES = /"([^"]+)"|`([^`]+)`|(?<![\p{L}\p{N}])'([^']+(?:'[\p{L}\p{N}][^']*)*)'/gu;
const LONGEST_LABEL_WORDS = 4;

/** Labels, mail addresses, amounts and counts: what a plan names as it is. */
function valuesOf(fact: string): string[] {
  const text = unifyQuotes(fact).replace(PAGES, ' ');
  const mailboxes = text.match(MAILBOXES) ?? [];
  const rest = text.replace(MAILBOXES, ' ');
  const quotes = Array.from(rest.matchAll(QUOTES), match => match.slice(1).find(Boolean)!.trim());
  const numbers = numbersIn(rest).map(number => number.text);
  const values = [
    ...mailboxes,
    ...quotes.filter(quote => isLabel(quote) && !isOfOneRun(quote)),
    ...numbers.filter(number => !isOfOneRun(number)),
  ];
  // A plan has a 1 somewhere, whatever it leaves out.
  const telling = values.filter(value => !/^\d$/.test(value));
  return [...new Set(telling.length > 0 ? telling : values)];
}

const isLabel = (quote: string): boolean =>
  /\p{L}/u.test(quote) && !/[.!?…]$|[,;:] /.test(quote) && quote.split(' ').length <= LONGEST_LABEL_WORDS;

/** The number of an order, an identifier, a date. */
const isOfOneRun = (value: string): boolean =>
  /^\d{5,}$/.test(value) || (/\d{3}/.test(value) && numbersIn(value).length === 0);
