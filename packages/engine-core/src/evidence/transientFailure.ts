// A stalled network looks like a broken application. The first report of such a failure is sent back with the request to
// try the same thing once more; what still fails then is put down to the surroundings.
import type { EnvironmentRetry } from '@zorvanta/shared-types';
import type { EvidenceAction } from '../contracts/loop.ts';
import { extractUrlLiterals, parseUrlLiteral } from '../reading/urls.ts';
import { normalizeNegativeStateText } from '../reading/words.ts';
import { registrableDomain } from '../scope/navigationBoundary.ts';
import { WAIT_TOOLS } from '../tools/browserTools.ts';

/** So many steps of a run get a second try: with more, the run tests the network. */
const TRANSIENT_ENV_RETRY_MAX_STEPS = 2;

const REPRODUCED_ON_RETRY_SENTENCE = 'Reproduced on retry — 2 attempts.';
const BUDGET_EXHAUSTED_SENTENCE = 'Environment degraded — not retried (budget exhausted).';
const NOT_RETRIED_SENTENCE = 'Environment degraded — not retried.';

/** Of one run. */
export interface TransientEnvRetryState {
  /** By the number of the step, from 1. */
  retriedSteps: Map<number, { firstAttemptAt: number; firstDigest: EvidenceAction[] }>;
  budgetUsed: number;
}

export const createTransientEnvRetryState = (): TransientEnvRetryState => ({
  retriedSteps: new Map(),
  budgetUsed: 0,
});

export interface FailureReport {
  /** Whether failures get a second try at all. */
  enabled: boolean;
  stepIndex: number;
  claimText: string;
  /** Oldest first. */
  evidenceActions: EvidenceAction[];
  now: number;
  /** What the agent takes the failure for. */
  modelCategory?: string;
}

export type TransientEnvRetryDecision =
  /** Nothing speaks for a transient failure. */
  | { kind: 'inactive' }
  /** The agent has to try again first. */
  | { kind: 'bounce' }
  /** To be filed as a failure of the environment, with this sentence. */
  | { kind: 'passthrough'; accounting: EnvironmentRetry; appendSentence: string };

export function decideTransientEnvRetry(
  state: TransientEnvRetryState,
  { enabled, stepIndex, claimText, evidenceActions, now, modelCategory }: FailureReport,
): TransientEnvRetryDecision {
  if (!enabled) return { kind: 'inactive' };
  const first = state.retriedSteps.get(stepIndex) ?? findRepeatedFailure(evidenceActions);
  const later = first ? evidenceActions.filter(({ timestamp }) => timestamp > first.firstAttemptAt) : [];
  // To wait once more for the same answer is no second try.
  const wasRetried = later.some(({ toolName }) => !WAIT_TOOLS.has(toolName));
  const actions = wasRetried ? later : evidenceActions;
  const leastStatus = wasRetried ? GATEWAY_FAILURE : SERVER_FAILURE;
  if (!isTransientEnvironmentFailure(claimText, actions, leastStatus)) return { kind: 'inactive' };

  const originalCategory = modelCategory && { originalCategory: modelCategory };
  if (first && wasRetried) {
    return {
      kind: 'passthrough',
      accounting: {
        attempts: 2,
        attemptTimestamps: [first.firstAttemptAt, now],
        attemptDigests: [first.firstDigest, later],
        ...originalCategory,
      },
      appendSentence: REPRODUCED_ON_RETRY_SENTENCE,
    };
  }
  const isExhausted = !first && state.budgetUsed >= TRANSIENT_ENV_RETRY_MAX_STEPS;
  if (first || isExhausted) {
    return {
      kind: 'passthrough',
      accounting: {
        attempts: 1,
        attemptTimestamps: [now],
        attemptDigests: [evidenceActions],
        ...(isExhausted && { notRetriedReason: 'budget_exhausted' }),
        ...originalCategory,
      },
      appendSentence: isExhausted ? BUDGET_EXHAUSTED_SENTENCE : NOT_RETRIED_SENTENCE,
    };
  }
  state.retriedSteps.set(stepIndex, { firstAttemptAt: now, firstDigest: evidenceActions });
  state.budgetUsed += 1;
  return { kind: 'bounce' };
}

/** Careful agents try again by themselves. The first of two equal actions whose same request has failed. */
function findRepeatedFailure(
  actions: readonly EvidenceAction[],
): { firstAttemptAt: number; firstDigest: EvidenceAction[] } | undefined {
  const failuresOf = ({ toolName, events }: EvidenceAction): string[] => [
    ...(events?.recentWrites ?? [])
      .filter(({ status }) => status >= SERVER_FAILURE)
      .map(({ url }) => `${toolName} ${url}`),
    ...(events?.failedRequests ?? []).map(({ url }) => `${toolName} ${url}`),
  ];
  const action = actions.find((each, index) => {
    const later = new Set(actions.slice(index + 1).flatMap(failuresOf));
    return failuresOf(each).some(failure => later.has(failure));
  });
  return action && { firstAttemptAt: action.timestamp, firstDigest: [action] };
}

export function transientEnvRetryInstruction(): string {
  return 'This failure carries an environment signature — a failed network request, a CORS/Network Error, or a 5xx response — rather than an application defect, and such stalls are frequently transient. Repeat the EXACT action that triggered this failure once, then re-observe. If it now succeeds, continue the test and record the transient failure as a non-blocking note. Only report_issue or block if the SAME failure reproduces on this retry.';
}

/** The application's own server failed, something got stuck over it, and the report is not about a wrong value. */
export function isTransientEnvironmentFailure(
  claimText: string,
  actions: readonly EvidenceAction[],
  leastStatus = SERVER_FAILURE,
): boolean {
  return (
    hasEnvironmentSignature(actions, leastStatus) && actions.some(isStalled) && !isAboutWrongValue(claimText)
  );
}

// ---- The server

const SERVER_FAILURE = 500;
/** From here on it is not the application that answers. One that fails with 500 again has a defect. */
const GATEWAY_FAILURE = 502;

const NETWORK_ERROR =
  /\bcors\b|cross-origin|access-control-allow-origin|network\s*error|axioserror|net::err_|err_(?:network|connection|internet_disconnected|name_not_resolved|timed_out)|fetch\s*failed|failed\s*to\s*fetch|load\s*failed|\be(?:connrefused|connreset|timedout|notfound)\b/i;
/** The doing of an extension, such as an ad blocker. */
const BLOCKED_BY_CLIENT = /err_blocked_by_client/i;

export function hasEnvironmentSignature(
  actions: readonly EvidenceAction[],
  leastStatus = SERVER_FAILURE,
): boolean {
  const domains = new Set(actions.flatMap(addressesOf).map(domainOf));
  domains.delete(undefined);
  const isOwn = (url: string) => domains.has(domainOf(url));
  return actions.some(({ events = {} }) => {
    const { failedRequests = [], recentWrites = [], consoleErrors = [], pageErrors = [] } = events;
    const messages = [
      ...consoleErrors.map(({ text }) => text),
      ...pageErrors.map(({ name, message }) => `${name} ${message}`),
    ];
    return (
      failedRequests.some(({ url, error }) => !BLOCKED_BY_CLIENT.test(error) && isOwn(url)) ||
      recentWrites.some(({ url, status }) => status >= leastStatus && isOwn(url)) ||
      messages.some(
        text =>
          NETWORK_ERROR.test(text) && !BLOCKED_BY_CLIENT.test(text) && extractUrlLiterals(text).some(isOwn),
      )
    );
  });
}

/** The pages, and the servers that take their changes. A tracker that the network blocks never answers. */
const addressesOf = ({ url = '', events }: EvidenceAction): string[] => [
  url,
  ...(events?.recentWrites ?? []).filter(({ status }) => status > 0).map(write => write.url),
];

const domainOf = (address: string): string | undefined =>
  registrableDomain(parseUrlLiteral(address)?.hostname ?? '') || undefined;

// ---- The stall

/** "Changed" is no "hang", but "TimeoutError" is a time-out. */
const STALLED =
  /\b(?:e?timed?[\s-]?out|(?:stuck|hang|hangs|hanging|hanged|hung|frozen|freeze|freezes)\b|still (?:loading|waiting|pending)\b|never (?:load|appear|complete|finish|respond|resolve)(?:s|d|ed)?\b|(?:did|does)(?: not|n'?t) (?:load|complete|respond|finish|appear|resolve)\b)/;

function isStalled({ toolName, status, error, errorClass }: EvidenceAction): boolean {
  if (WAIT_TOOLS.has(toolName) && (status === 'error' || error || errorClass)) return true;
  return STALLED.test(normalizeNegativeStateText([status, error, errorClass].filter(Boolean).join(' ')));
}

// ---- The claim

const LONGEST_CLAIM = 10_000;
/** Not beyond the sentence, which the period of "10.50" does not end. */
const CONTRAST =
  /\b(?:expected|should (?:be|have|read|show))\b(?:[^.]|\.(?=\d)){0,60}?\b(?:but|instead|however|actual|got|saw|shows?|displayed|rendered)\b((?:[^.]|\.(?=\d)){0,80})/g;
const WRONG_VALUE =
  /mismatch|\b(?:incorrect|wrong) (?:value|text|number|amount|total|price|count|date|label)/;
/** "Expected the order to be saved, but the page keeps loading" is about no value. */
const NO_ANSWER =
  /\b(?:spinner|loading|nothing|never|errors?|fail(?:s|ed|ure)?|unresponsive|no (?:response|answer))\b/;

function isAboutWrongValue(claimText: string): boolean {
  const claim = normalizeNegativeStateText(claimText.slice(0, LONGEST_CLAIM));
  const seen = [
    ...[...claim.matchAll(CONTRAST)].map(match => match[1]!),
    ...[...claim.matchAll(/ instead of /g)].map(({ index }) => claim.slice(Math.max(0, index - 80), index)),
  ];
  return WRONG_VALUE.test(claim) || seen.some(text => !STALLED.test(text) && !NO_ANSWER.test(text));
}
