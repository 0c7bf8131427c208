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

function appendMissingChecks({ steps, userCorpus, apply }: FidelityArgs): Partial<FidelityResult> {
  const items = extractVerificationItems(userCorpus);
  const checkedText = verifySideText(steps);
  const wholeText = allStepsText(steps);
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
  const words = [...contentTokens(text)];
  const planWords = contentTokens(planText);
  const shared = words.filter(word => planWords.has(word));
  return words.length === 0 || shared.length / words.length >= MIN_SHARED_WORDS;
}
