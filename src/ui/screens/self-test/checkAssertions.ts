/*
 * Checks what a self-test expects against the page and the messages of one turn, and words the
 * first thing that does not hold. DOM and expression checks come first and ask the page one after
 * the other through the given evaluate; the checks on the reported issue and the status then need
 * only the messages. Throughout, undefined means that the check holds, so the helpers can be
 * chained and the first text wins.
 */
import { type ChatMessage, type IssueEvidence, isRecord, severityRank } from '@zorvanta/shared-types';
import type { ExpectedEvidence, ExpectedIssue, SelfTestAssert } from './testList.ts';

/** Gives the value of an expression in the page that the agent has left open. */
export type Evaluate = (expression: string) => Promise<unknown>;

/** What does not hold after a turn, in words; nothing when all of it does. */
export async function findFailure(
  { dom = {}, evaluate: values = {}, reportedIssue, reportStatus }: SelfTestAssert,
  messages: readonly ChatMessage[],
  evaluate: Evaluate,
): Promise<string | undefined> {
  for (const [selector, expected] of Object.entries(dom)) {
    // JSON.stringify makes the selector a valid string literal whatever quotes it contains. A
    // missing element gives null, which no expected text equals, so the message reads "got null".
    const expression = `document.querySelector(${JSON.stringify(selector)})?.textContent.trim() ?? null`;
    const failure = await differs(`DOM assertion failed: "${selector}"`, expression, expected, evaluate);
    if (failure) return failure;
  }
  for (const [expression, expected] of Object.entries(values)) {
    const failure = await differs(
      `evaluate assertion failed: "${expression}"`,
      expression,
      expected,
      evaluate,
    );
    if (failure) return failure;
  }
  return (
    (reportedIssue && issueFailure(reportedIssue, messages)) ||
    (reportStatus && statusFailure(reportStatus, messages)) ||
    undefined
  );
}

async function differs(
  what: string,
  expression: string,
  expected: unknown,
  evaluate: Evaluate,
): Promise<string | undefined> {
  // An expression that throws counts as an assertion that does not hold; the error does not leave
  // this function.
  try {
    const value = await evaluate(expression);
    // Strict equality without conversion: the number 2 does not meet an expected "2".
    if (value === expected) return undefined;
    return `${what} expected ${JSON.stringify(expected)}, got ${JSON.stringify(value)}`;
  } catch (error) {
    return `${what}: ${error instanceof Error ? error.message : String(error)}`;
  }
}

/**
 * Takes the first message with that action. A call without arguments gives an empty object and a
 * missing call gives undefined, so callers can tell the two apart.
 */
const argsOf = (messages: readonly ChatMessage[], name: string) => {
  const message = messages.find(({ actionName }) => actionName === name);
  return message && (message.actionArgs ?? {});
};

function issueFailure(expected: true | ExpectedIssue, messages: readonly ChatMessage[]): string | undefined {
  const issue = argsOf(messages, 'report_issue');
  if (!issue) return 'Expected report_issue call, but none found';
  // Plain true asks only that an issue was reported, whatever it says.
  if (expected === true) return undefined;
  const { category, severityAtLeast, evidence } = expected;
  if (category && issue.category !== category) {
    return `report_issue category: expected "${category}", got "${issue.category ?? 'none'}"`;
  }
  const severity = String(issue.severity ?? 'none');
  // The floor of 1 keeps a threshold that ranks lower from accepting everything: a reported
  // severity ranked below 1 fails against any threshold.
  if (severityAtLeast && severityRank(severity) < Math.max(1, severityRank(severityAtLeast))) {
    return `report_issue severity: expected at least "${severityAtLeast}", got "${severity}"`;
  }
  return evidence && evidenceFailure(evidence, issue.evidence);
}

function evidenceFailure(expected: ExpectedEvidence, evidence: unknown): string | undefined {
  if (!isRecord(evidence) || !Array.isArray(evidence.actions)) {
    return 'report_issue has no evidence attached — runtime did not populate actionArgs.evidence';
  }
  const { minActions = 0, consoleErrorRegex, writeStatusIn = [], writeUrlMatches } = expected;
  const actions = evidence.actions as IssueEvidence['actions'];
  if (actions.length < minActions) {
    return `evidence.actions: expected at least ${minActions}, got ${actions.length}`;
  }
  // Gathers the errors of all actions, so it does not matter during which action the error
  // appeared. Actions without events add nothing.
  const errors = actions.flatMap(({ events }) => events?.consoleErrors ?? []);
  if (consoleErrorRegex && !errors.some(({ text }) => new RegExp(consoleErrorRegex, 'i').test(text))) {
    return `evidence.consoleErrors: no entry matches /${consoleErrorRegex}/ (saw ${errors.length} errors)`;
  }
  const writes = actions.flatMap(({ events }) => events?.recentWrites ?? []);
  // One and the same write must fit both status and URL: a 500 elsewhere and a 200 at the right
  // URL do not add up to a match. The URL pattern counts only together with a list of statuses.
  const isMeant = ({ status, url }: (typeof writes)[number]) =>
    writeStatusIn.includes(status) && new RegExp(writeUrlMatches ?? '').test(url);
  if (writeStatusIn.length > 0 && !writes.some(isMeant)) {
    const where = writeUrlMatches ? ` at URL matching /${writeUrlMatches}/` : '';
    return `evidence.recentWrites: no write with status in [${writeStatusIn}]${where} (saw ${writes.length} writes)`;
  }
  return undefined;
}

function statusFailure(expected: string, messages: readonly ChatMessage[]): string | undefined {
  const isBlocked = argsOf(messages, 'exploration_blocked') !== undefined;
  // The status in the agent's report takes precedence; a blocked exploration fills in only when
  // the report is missing or names none.
  const status = argsOf(messages, 'assistant_v2_report')?.status ?? (isBlocked ? 'blocked' : 'none');
  // Here the exploration_blocked call itself is required, and a report with the status "blocked"
  // does not replace it.
  if (expected === 'blocked') {
    return isBlocked ? undefined : 'Report status: expected "blocked" (exploration_blocked), but not found';
  }
  // A turn that ended blocked also satisfies "needs_user", but not the other way round.
  const isMet = status === expected || (expected === 'needs_user' && status === 'blocked');
  return isMet ? undefined : `Report status: expected "${expected}", got "${status}"`;
}
