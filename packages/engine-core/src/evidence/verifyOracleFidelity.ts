// Users often write the checks of a test themselves, as a list below "Acceptance criteria:". Agents that draft the plan
// tend to sum them up, so whatever the plan then does not check is added in the user's own words.
import type { PlanStep } from '@zorvanta/shared-types';
import type { LogLevel } from '../contracts/sink.ts';
import { messageOf } from '../errors/errorText.ts';
import {
  contentTokens,
  countLooseBullets,
  extractAtoms,
  extractVerificationItems,
  normCov,
  type VerificationItem,
} from '../plans/userChecks.ts';
import { canonicalizeToUserSpan } from '../plans/verbatimText.ts';
import { mentions } from '../reading/words.ts';

export interface FidelityResult {
  steps: PlanStep[];
  /** Checks that the user wrote. */
  bullets: number;
  covered: number;
  appended: number;
  lookbackCaptured: boolean;
  looseBullets: number;
  errored: boolean;
}

interface FidelityArgs {
  steps: PlanStep[];
  userCorpus: readonly string[];
  /** These are about other things as well: only what the plan has to do with is owed to it. */
  sharedCorpus?: readonly string[];
  /** What the plans beside it are about, where anybody knows. */
  others?: readonly string[];
  /** Lines of the user's lists that are checks, where somebody has understood them. */
  listed?: ReadonlySet<string>;
  /** Otherwise the checks are only counted. */
  apply: boolean;
}

/** Never throws: a plan is worth more than its completion. */
export function runVerifyOracleFidelityGate({
  log,
  ...args
}: FidelityArgs & { log(level: LogLevel, message: string, data: object): void }): PlanStep[] {
  const { steps, ...counts } = applyVerifyOracleFidelity(args, error =>
    log('warn', 'oracle_fidelity: gate error, saved unchanged', {
      corpusUnits: args.userCorpus.length,
      errored: true,
      error: messageOf(error),
    }),
  );
  log('info', 'oracle_fidelity', { ...counts, disabled: !args.apply });
  return steps;
}

export function applyVerifyOracleFidelity(
  args: FidelityArgs,
  onError: (error: unknown) => void = () => {},
): FidelityResult {
  const unchanged = {
    steps: args.steps,
    bullets: 0,
    covered: 0,
    appended: 0,
    lookbackCaptured: false,
    looseBullets: 0,
    errored: false,
  };
  try {
    return { ...unchanged, ...appendMissingChecks(args) };
  } catch (error) {
    onError(error);
    return { ...unchanged, errored: true };
  }
}

function appendMissingChecks(args: FidelityArgs): Partial<FidelityResult> {
  const { steps, userCorpus: ownCorpus, sharedCorpus = [], others, listed, apply } = args;
  const userCorpus = [...ownCorpus, ...sharedCorpus];
  const checkedText = verifySideText(steps);
  const wholeText = allStepsText(steps);
  const subject = [wholeText, ...steps.map(({ verbatimInput }) => verbatimInput ?? '')].join('\n');
  const own = new Set(extractVerificationItems(ownCorpus, listed).map(({ text }) => text));
  const items = extractVerificationItems(userCorpus, listed).filter(
    ({ text }) => own.has(text) || isAbout(text, subject, others),
  );
  const missing = items.filter(
    item => !isItemCovered(item, item.kind === 'bullet' ? checkedText : wholeText),
  );
  const added = apply ? [...missing].sort(warningsFirst).map(item => toStep(item, userCorpus)) : [];
  return {
    steps: added.length > 0 ? [...steps, ...added] : steps,
    bullets: items.length,
    covered: items.length - missing.length,
    appended: added.length,
    lookbackCaptured: items.some(({ kind }) => kind === 'lookback'),
    looseBullets: countLooseBullets(userCorpus),
  };
}

const warningsFirst = (a: VerificationItem, b: VerificationItem): number =>
  Number(a.kind === 'bullet') - Number(b.kind === 'bullet');

function toStep({ text: found, kind }: VerificationItem, userCorpus: readonly string[]): PlanStep {
  const text = canonicalizeToUserSpan(found, userCorpus);
  if (kind === 'lookback') return { type: 'action', text };
  return { type: 'verify', text, criteria: [{ check: text, strict: true }] };
}

// ---- What the plan checks already ----

export const allStepsText = (steps: readonly PlanStep[]): string =>
  steps
    .flatMap(({ text, criteria = [] }) => [
      text,
      ...criteria.flatMap(({ check, expectedValue }) => [check, expectedValue]),
    ])
    .filter(text => typeof text === 'string')
    .join('\n');

export const verifySideText = (steps: readonly PlanStep[]): string =>
  allStepsText(steps.filter(({ type }) => type === 'verify'));

const MIN_SHARED_WORDS = 0.6;

/** Exact values have to be there; a check without any is known by most of its words. */
export function isItemCovered({ text }: VerificationItem, planText: string): boolean {
  const atoms = extractAtoms(text);
  if (atoms.length > 0) {
    const plan = normCov(planText);
    return atoms.every(atom => mentions(plan, normCov(atom)));
  }
  return shareOfWords(text, planText) >= MIN_SHARED_WORDS;
}

/** The total of the cart is nothing that a test of the search could look at. */
function isAbout(text: string, planText: string, others?: readonly string[]): boolean {
  const share = contentTokens(text).size > 0 ? shareOfWords(text, planText, stemOf) : 0;
  if (!others) return share >= MIN_WORDS_OF_SUBJECT;
  return share > Math.max(0, ...others.map(other => shareOfWords(text, other, stemOf)));
}
/** "Searching" is about the search. */
const stemOf = (word: string): string => word.slice(0, 5);
const MIN_WORDS_OF_SUBJECT = 0.4;

function shareOfWords(text: string, planText: string, form = (word: string) => word): number {
  const words = [...contentTokens(text)].map(form);
  const planWords = new Set([...contentTokens(planText)].map(form));
  return words.length === 0 ? 1 : words.filter(word => planWords.has(word)).length / words.length;
}
