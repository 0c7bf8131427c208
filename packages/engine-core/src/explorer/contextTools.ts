// Tools that bring earlier knowledge into the conversation, or keep what is on the screen for later.

import { type ChatMessage, newId } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolResponse } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { addMessage } from '../ground/postMessage.ts';
import { buildJournalRecallBlock } from '../memory/recallContext.ts';
import { credentialToolName, describeCredentials } from '../prompts/memorySection.ts';
import { answer, textArgument } from '../runtime/toolAnswer.ts';
import { hydrateProjectCredentialContext } from './credentialRoles.ts';
import { fuzzyMatch, truncateObservationString } from './text.ts';
import type { Explorer, LoggedObservation } from './types.ts';

// ---- Recalling

const MAX_HISTORY_LINES = 10;
const MAX_ASSISTANT_LENGTH = 500;
const MAX_ARGUMENTS_LENGTH = 200;
const RECALLED_JOURNAL_ENTRIES = 5;

/**
 * Both sources are read at once, but the query filters only the chat history. The journal comes
 * back whichever words were asked for, and its absence leaves the history alone.
 */
export async function handleRecallHistory(
  runtime: Explorer,
  { args }: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const [history, journal] = await Promise.all([
    searchHistory(runtime, textArgument(args.query)),
    recallProjectJournal(runtime, context),
  ]);
  return answer({ results: journal ? `${history}\n\n${journal}` : history });
}

export async function searchHistory({ baseDeps, sessionId }: Explorer, query: string): Promise<string> {
  const messages = await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false });
  // A match with neither readable text nor an action yields no line, so the count below is of
  // lines, not of matching messages.
  const lines = messages.filter(message => matches(message, query)).flatMap(describeMessage);
  if (lines.length === 0) return `No matches found for "${query}". Try different keywords.`;
  // The total is given even when lines are cut, so 12 matches show as "Found 12" above ten lines
  // and the agent can tell that a narrower query would help.
  return `Found ${lines.length} relevant entries:\n${lines.slice(0, MAX_HISTORY_LINES).join('\n')}`;
}

/**
 * The arguments are searched as JSON, so their key names match as well. An empty query is
 * contained in any text and therefore matches each message.
 */
function matches({ text = '', actionName = '', actionArgs = {} }: ChatMessage, query: string): boolean {
  const searched = `${text} ${actionName} ${JSON.stringify(actionArgs)}`.toLowerCase();
  return searched.includes(query.toLowerCase()) || fuzzyMatch(query, searched);
}

/**
 * Text wins over the action when a user or model message has both. Messages of other roles, such
 * as the system notes of log_observation, appear only through their action and its arguments. What
 * a user wrote is not shortened.
 */
function describeMessage({ role, text, actionName, actionArgs = {} }: ChatMessage): string[] {
  if (text && role === 'user') return [`[User]: ${text}`];
  if (text && role === 'model') return [`[Assistant]: ${text.slice(0, MAX_ASSISTANT_LENGTH)}`];
  if (!actionName) return [];
  return [`[Action ${actionName}]: ${JSON.stringify(actionArgs).slice(0, MAX_ARGUMENTS_LENGTH)}`];
}

/** What earlier sessions tested and found. Nothing when that cannot be read: the session's own history remains. */
export async function recallProjectJournal(
  runtime: Explorer,
  { session }: Pick<ToolCallContext, 'session'>,
): Promise<string | null> {
  const { journalRepo, appMapRepo } = runtime.baseDeps;
  // An empty project id falls through to the runtime's own, which is why this tests for truth and
  // not just for null.
  const projectId = session.projectId || runtime.currentProjectId;
  if (!projectId || !journalRepo) return null;
  try {
    // Without an app map repository the second value is simply undefined and becomes null below.
    // If either read fails, the whole block is given up, not just its half.
    const [entries, appMap] = await Promise.all([
      journalRepo.list(projectId, RECALLED_JOURNAL_ENTRIES),
      appMapRepo?.get(projectId),
    ]);
    return buildJournalRecallBlock(entries, appMap ?? null);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'recall_history:journal_fetch_failed', details);
    return null;
  }
}

export async function handleRefreshContext(
  runtime: Explorer,
  _call: ToolCall,
  { session, isMobile }: ToolCallContext,
): Promise<ToolCallResult> {
  const credentials = await hydrateProjectCredentialContext(runtime, session);
  const items = await runtime.baseDeps.memoryRepo.list(session.projectId);
  const counts = { credentials: credentials.length, memoryItems: items.length };
  // Only the counts go to the log, never the credentials or the remembered texts.
  runtime.log('info', 'ExplorerRuntime', 'refresh_context', counts);
  const tool = credentialToolName(isMobile);
  // The placeholders tell the model that a list was read and is empty. How credentials are
  // described depends on the tool name, which differs on mobile.
  return answer({
    credentials: credentials.length > 0 ? describeCredentials(credentials, tool) : ['(none)'],
    memory: items.length > 0 ? items.map(({ text }) => text) : ['(empty)'],
  });
}

// ---- Noting what a screen shows

const MAX_PLACE_LENGTH = 200;
/**
 * Holds for a new fact and for each older fact it replaces, so both are cut at the same place and
 * a long one can still be compared.
 */
const MAX_FACT_LENGTH = 240;
const MAX_SUBJECT_LENGTH = 120;
/**
 * Limits the observations of one call and also the replaced facts of one observation.
 */
const MAX_OBSERVATIONS = 8;

/** The agent may leave the screen once it has looked for facts worth keeping, also when there were none. */
export async function handleLogObservation(
  runtime: Explorer,
  { args }: ToolCall,
  _context: ToolCallContext,
): Promise<ToolCallResult> {
  // Anything but exactly "none" counts as capture, a missing decision included, so facts are not
  // dropped because the field was forgotten.
  const decision = args.decision === 'none' ? 'none' : 'capture';
  const page = truncateObservationString(args.page, MAX_PLACE_LENGTH);
  const url = truncateObservationString(args.url, MAX_PLACE_LENGTH);
  const written = decision === 'capture' ? asList(args.observations) : [];
  // Unreadable entries go before the cut and take up no place. Of ten entries with one unreadable,
  // nine remain, eight are kept, and two are reported as lost.
  const observations = written.flatMap(readObservation).slice(0, MAX_OBSERVATIONS);
  // The agent believes that its facts are safe, and leaves the screen on which they stand.
  if (decision === 'capture' && observations.length === 0) return answer(NOTHING_READABLE);
  const noted = { ...(page && { page }), ...(url && { url }), observations };

  const place = page || url;
  const facts = observations.map(({ fact }) => fact).join('; ') || 'no durable observations';
  const message: ChatMessage = {
    id: newId('msg'),
    sessionId: runtime.sessionId,
    role: 'system',
    timestamp: Date.now(),
    text: place ? `${place}: ${facts}` : facts,
    actionName: 'log_observation',
    actionArgs: { decision, ...noted },
  };
  // Stored first: after a failure the model tries again, and nothing may count twice.
  await addMessage(runtime, message);
  // A place without facts is still recorded, with an empty list. With neither there is nothing to
  // record, but the screen is marked below all the same.
  if (place || observations.length > 0) runtime.turn.loggedObservationCheckpoints.push(noted);
  runtime.screenCheckpoints.markObservationCheckpoint();
  // With "none" nothing was taken from the call, so this is 0 and the instruction stays out.
  const lost = written.length - observations.length;
  const result = answer({
    status: 'logged',
    decision,
    factCount: observations.length,
    ...(lost > 0 && {
      instruction: `${lost} of the observations were NOT kept. ${OBSERVATION_FORM} Log those that you still need again.`,
    }),
  });
  // The finding is added only for real facts, so the filler about no durable observations never
  // passes as one.
  return observations.length > 0 ? { ...result, finding: facts } : result;
}

const OBSERVATION_FORM = `Each needs a "fact" and a "purpose", which is "include_in_plan" or "context_only", and one call takes ${MAX_OBSERVATIONS} of them.`;
/**
 * Returned before anything is stored or marked, so the screen still counts as not looked at.
 */
const NOTHING_READABLE: ToolResponse = {
  status: 'error',
  error: 'Nothing was noted: "observations" holds no readable one.',
  instruction: `${OBSERVATION_FORM} Call log_observation again, with decision "none" if this screen holds nothing worth keeping.`,
};

/**
 * Returns a list of one or none, so that flatMap drops the unreadable entries.
 */
function readObservation(written: unknown): LoggedObservation[] {
  // Null becomes an empty object, and a bare string yields no "fact" property, so both fail the
  // test below instead of throwing.
  const { purpose, ...entry } = (written ?? {}) as Record<string, unknown>;
  const fact = truncateObservationString(entry.fact, MAX_FACT_LENGTH);
  if (!fact || (purpose !== 'include_in_plan' && purpose !== 'context_only')) return [];
  const subject = truncateObservationString(entry.subject, MAX_SUBJECT_LENGTH);
  const replaces = asList(entry.replaces)
    .map(old => truncateObservationString(old, MAX_FACT_LENGTH))
    .filter(Boolean)
    .slice(0, MAX_OBSERVATIONS);
  return [{ fact, purpose, ...(subject && { subject }), ...(replaces.length > 0 && { replaces }) }];
}

/**
 * A single object is not wrapped: whatever is no array counts as an empty list.
 */
const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
