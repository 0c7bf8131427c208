/*
 * Builds the request with which a model condenses a chat. `toTranscript` turns messages into
 * lines, and `summaryPrompt` puts that text below an earlier summary, if there is one, so that the
 * new summary can take in the old.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { standInFor, withoutToldPasswords } from '../accounts/typedAccounts.ts';

export function summaryPrompt(existingSummary: string | undefined, transcript: string): string {
  const existing = existingSummary
    ? `EXISTING SUMMARY (merge with new information):\n${existingSummary}\n\n`
    : '';
  return `You are summarizing a QA testing conversation for context compression.

${existing}NEW MESSAGES TO SUMMARIZE:
${transcript}

Create a structured summary that preserves:
1. Session Goal - What is the user trying to test/accomplish?
2. Pages Visited - URLs and key pages explored
3. Actions Performed - Key steps taken (login, form submissions, etc.)
4. Issues Detected - Any issues found (confirmed or dismissed)
5. Test Plans Created - Any test plans generated
6. Logged Observations / Exact Facts - Preserve log_observation facts verbatim
7. Current State - Where we left off

Be concise but preserve critical details like URLs, credentials used, and test data.
Output ONLY the structured summary, no preamble.`;
}

/** The chat in plain text, a line for each message that says something. */
export const toTranscript = (messages: readonly ChatMessage[]): string =>
  messages.flatMap(message => toLine(message) ?? []).join('\n');

/**
 * The order decides: words of the user or the model win over an action on the same message.
 * Undefined means no line, as for a system text without an action.
 */
function toLine(message: ChatMessage): string | undefined {
  const { role, text, actionName, actionArgs } = message;
  // Told passwords are replaced here, before the text becomes part of a prompt.
  if (role === 'user' && text) return `User: ${withoutToldPasswords(message, standInFor)}`;
  if (role === 'model' && text) return `Assistant: ${text}`;
  // The arguments are read only if the message has no text.
  if (actionName === 'log_observation') return `[Observation] ${text || observedFacts(actionArgs)}`;
  return actionName && actionName !== 'context_summarized' ? `[Action: ${actionName}]` : undefined;
}

/**
 * Blank facts and those that are not strings are skipped. With a page, the result reads like
 * "/cart: Two items; No tax".
 */
function observedFacts({ observations, facts, page }: Record<string, unknown> = {}): string {
  const noted = listOf(observations)
    .map(observation => (observation as { fact?: unknown } | null)?.fact)
    .flatMap(fact => (typeof fact === 'string' && fact.trim() ? [fact.trim()] : []));
  // Chats from before facts had fields of their own.
  const all = noted.length > 0 ? noted : listOf(facts).filter(fact => typeof fact === 'string');
  return (typeof page === 'string' ? `${page}: ` : '') + all.join('; ');
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
