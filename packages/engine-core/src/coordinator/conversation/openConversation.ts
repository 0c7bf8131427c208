// The conversation that the model sees: loaded once, opened with the system prompt, and fit for the next turn.
import type { ChatMessage, ChatSession, TraceEntry } from '@zorvanta/shared-types';
import { memoryWritebackEnabled } from '../../ground/featureFlags.ts';
import { isFunctionCallPart, isTextPart } from '../../trace/parts.ts';
import { trimDanglingToolCalls } from '../../trace/upkeep.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn, PendingChildResult } from '../turn.ts';
import { addressIn } from './prompt/sessionConfig.ts';
import { buildSystemPrompt } from './prompt/systemPrompt.ts';

/** Whoever touches the conversation calls it first. Works once a turn. */
export function ensureCoordinatorTraceLoaded(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn } = runtime;
  turn.conversation ??= open(runtime, session).catch(error => {
    turn.conversation = undefined;
    throw error;
  });
  return turn.conversation;
}

async function open(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { chat, baseDeps } = runtime;
  const trace = await runtime.ensureConversationTraceLoaded(session);
  chat.memoryWritebackEnabled =
    memoryWritebackEnabled(session) && baseDeps.memoryRepo.upsertVerified !== undefined;
  if (trace.length === 0 || tellsOtherApp(trace[0], session)) {
    const text = await buildSystemPrompt(runtime, session);
    trace[0] = { ...trace[0], role: 'user', parts: [{ text }] };
  }
  const opening = trace[0]?.parts[0];
  runtime.systemPromptText = opening && isTextPart(opening) ? opening.text : '';
  const overtaken = overtakenMessages(runtime, session);
  const results = unreadResults(runtime);
  if (results.length > 0) trace.push(resultsEntry(results));
  for (const message of overtaken) {
    addUserText(runtime, message.text ?? '', message.timestamp);
  }
  const tokenCount = session.lastTokenCount ?? runtime.tokenCount;
  const summary = { source: 'CoordinatorRuntime', iteration: 0, tokenCount };
  await runtime.summaryState.maybeSummarizeContext(session, summary);
}

/** The user has named another address since the chat began. Agents would be sent to the old one. */
function tellsOtherApp(opening: TraceEntry | undefined, { config }: ChatSession): boolean {
  const part = opening?.parts[0];
  const told = part && isTextPart(part) ? addressIn(part.text) : undefined;
  return told !== undefined && told !== config.initialUrl;
}

/** What children had found when a stop, a failure or a crash kept it from the conversation. */
function unreadResults({ conversationTrace, turn }: LeadAgent): string[] {
  const { earlierChildResults, childStates, earlierRuns } = turn;
  if (earlierChildResults.length === 0) return [];
  const known = JSON.stringify(conversationTrace.slice(1));
  const isKnown = ({ childId, message }: PendingChildResult) => {
    const child = childStates.get(childId) ?? earlierRuns.find(({ id }) => id === childId);
    const { result, run, background } = child ?? {};
    // The answer to a call that waited for the child does not name it.
    const content = background ? undefined : (result?.issues[0]?.id ?? result?.summary);
    const signs = [`${childId} `, `${childId}:`, run?.id, content, message];
    return signs.some(sign => sign && known.includes(JSON.stringify(sign).slice(1, -1)));
  };
  return earlierChildResults.filter(each => !isKnown(each)).map(({ message }) => message);
}

/** They never got a turn, because the user wrote on, but may hold half of what the next one is about. */
function overtakenMessages(
  { conversationTrace, turn }: LeadAgent,
  { summarizedUpToMessageId }: ChatSession,
): ChatMessage[] {
  const known = conversationTrace.slice(1);
  const latest = known.findLast(({ _userTurnAt }) => _userTurnAt !== undefined)?._userTurnAt;
  // Older conversations do not tell which messages they hold.
  if (latest === undefined && known.some(({ role }) => role === 'user')) return [];
  const summarized = turn.messages.find(({ id }) => id === summarizedUpToMessageId)?.timestamp;
  const last = Math.max(latest ?? 0, summarized ?? 0);
  return turn.messages.filter(
    ({ role, childAgent, text, timestamp }) => role === 'user' && !childAgent && text && timestamp > last,
  );
}

/** Puts the user's message, stored and shown already, into the conversation. `notes` are for this turn's model only. */
export async function addUserEntry(
  runtime: LeadAgent,
  session: ChatSession,
  message: string,
  notes = '',
): Promise<void> {
  await ensureCoordinatorTraceLoaded(runtime, session);
  const { attachments, messageAt = Date.now() } = runtime.turn;
  const files = attachments.map(({ originalName }) => originalName).join(', ');
  const text = files ? `${message}\n\n[Attached files: ${files}]` : message;
  const hide = (written: string) => withoutTypedSecrets(runtime, written);
  addUserText(runtime, hide(text), messageAt, hide(notes));
  await runtime.persistConversationTrace(session, runtime.conversationTrace);
}

/** Counts as unfinished until its turn has ended well, so that "continue" finds it word for word after a crash, too. */
function addUserText({ conversationTrace }: LeadAgent, text: string, _userTurnAt: number, notes = ''): void {
  addEntry(conversationTrace, {
    role: 'user',
    parts: notes ? [{ text }, { text: notes }] : [{ text }],
    _userTurnAt,
    _pausedTurnObjective: true,
  });
}

/** An instruction of the engine itself, and the results that it is about. */
export async function addInstruction(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  results: readonly string[] = [],
): Promise<void> {
  await ensureCoordinatorTraceLoaded(runtime, session);
  const { conversationTrace: trace } = runtime;
  if (results.length > 0) addEntry(trace, resultsEntry(results));
  if (text) addEntry(trace, { role: 'user', parts: [{ text }] });
  await runtime.persistConversationTrace(session, trace);
}

/** What was said beside the work, with the time of the user's message. It asks for nothing any more. */
export async function addRemark(
  runtime: LeadAgent,
  session: ChatSession,
  _userTurnAt: number,
  text: string,
): Promise<void> {
  await ensureCoordinatorTraceLoaded(runtime, session);
  addEntry(runtime.conversationTrace, { ...resultsEntry([text]), _userTurnAt });
  await runtime.persistConversationTrace(session, runtime.conversationTrace);
}

/** Nothing may stand between a call that is being carried out and its result. */
export function addEntry(trace: TraceEntry[], entry: TraceEntry): void {
  trace.splice(isCallOpen(trace) ? -1 : trace.length, 0, entry);
}

const isCallOpen = (trace: readonly TraceEntry[]): boolean =>
  trace.at(-1)?.parts.some(isFunctionCallPart) === true;

export const withoutOpenCall = (trace: readonly TraceEntry[]): readonly TraceEntry[] =>
  isCallOpen(trace) ? trace.slice(0, -1) : trace;

/** What was found, planned and shown. Later turns need it word for word, so it is history from the beginning. */
export const resultsEntry = (results: readonly string[]): TraceEntry => ({
  role: 'user',
  parts: [{ text: results.join('\n\n') }],
  _priorTurnHistory: true,
});

/** Leaves the conversation as any provider and the next turn can take it. Never fails. */
export async function closeConversation(
  runtime: LeadAgent,
  session: ChatSession,
  { hasFinished }: { hasFinished: boolean },
): Promise<void> {
  const { conversationTrace: trace, turn } = runtime;
  // One that was not loaded would overwrite what is stored.
  if (!turn.conversation || trace.length === 0) return;
  trimDanglingToolCalls(runtime, trace);
  // Behind the findings come only proposals, and the user need not wait for them.
  if ((hasFinished || turn.findingsPresented) && !awaitsReply(runtime)) finishObjectives(runtime);
  await runtime.persistConversationTrace(session, trace);
}

export const awaitsReply = ({ chat, turn }: LeadAgent): boolean => chat.wait !== undefined || asksUser(turn);

/** Not what an agent has asked in an earlier turn. */
export function asksUser({ isPaused, lastWord }: CoordinatorTurn): boolean {
  const { actionName, actionArgs } = lastWord ?? {};
  const isQuestion =
    actionName === 'ask_user' || (actionName === 'present_checkpoint' && actionArgs?.type !== 'findings');
  return isPaused || (isQuestion && actionArgs?.autoApproved !== true);
}

/** A mere answer leaves open what was open before it. */
function finishObjectives({ conversationTrace, turn }: LeadAgent): void {
  const isAnswer = turn.lane === 'answer' || turn.lane === 'refuse' || turn.lane === 'control';
  for (const entry of conversationTrace) {
    if (!isAnswer || entry._userTurnAt === turn.messageAt) delete entry._pausedTurnObjective;
  }
}
