// What earlier turns were told to do becomes history, or the model does it again.
import { type ChatSession, isRecord, type TraceEntry, type TracePart } from '@zorvanta/shared-types';
import { isSummaryEntry } from '../../trace/contextSummary.ts';
import { isFunctionCallPart, isFunctionResponsePart, isTextPart } from '../../trace/parts.ts';
import type { LeadAgent } from '../lead.ts';
import { ensureCoordinatorTraceLoaded } from './openConversation.ts';

const LONGEST_KEPT_PROMPT = 80;
const PROMPT_OF_EARLIER_TURN =
  '[previous turn — child task already completed; step details omitted as history, do not re-execute]';

/** Stores the conversation. What is unfinished stays word for word, with all that came after it. */
export async function stripPriorTurnActionDetailFromTrace(
  runtime: LeadAgent,
  session: ChatSession,
): Promise<void> {
  await ensureCoordinatorTraceLoaded(runtime, session);
  const trace = runtime.conversationTrace;
  const firstUnfinished = trace.findIndex(({ _pausedTurnObjective }) => _pausedTurnObjective);
  const past = trace.slice(1, firstUnfinished < 0 ? undefined : firstUnfinished);

  const parts = past.flatMap(entry => entry.parts);
  const strippedSpawns = parts.filter(hidePrompt).length;
  const strippedFindings = parts.filter(dropDraftSteps).length;
  const instructions = past.filter(isInstruction);
  // What the engine asked for is done, and tells nothing.
  const done = new Set(instructions.filter(({ _userTurnAt }) => _userTurnAt === undefined));
  trace.splice(0, trace.length, ...trace.filter(entry => !done.has(entry)));
  for (const entry of instructions) turnIntoHistory(entry);
  // A message that is yet to be done stays without what was noted for its own turn: "this message" is another one now.
  for (const entry of trace) if (entry._pausedTurnObjective) entry.parts.splice(1);

  const summarizedUserTurns = instructions.length;
  if (strippedSpawns + strippedFindings + summarizedUserTurns === 0) return;
  await runtime.persistConversationTrace(session, trace);
  runtime.log('info', 'CoordinatorRuntime', 'turn_bleed_guard: neutralized prior-turn detail', {
    strippedSpawns,
    strippedFindings,
    summarizedUserTurns,
  });
}

// ---- Tool calls

function hidePrompt(part: TracePart): boolean {
  if (!isFunctionCallPart(part) || part.functionCall.name !== 'spawn_agent') return false;
  const { prompt } = part.functionCall.args;
  if (typeof prompt !== 'string' || prompt.length <= LONGEST_KEPT_PROMPT || prompt === PROMPT_OF_EARLIER_TURN)
    return false;
  part.functionCall.args = { ...part.functionCall.args, prompt: PROMPT_OF_EARLIER_TURN };
  return true;
}

/** The chat keeps them. */
function dropDraftSteps(part: TracePart): boolean {
  const call = isFunctionCallPart(part) ? part.functionCall : undefined;
  const result = isFunctionResponsePart(part) ? part.functionResponse : undefined;
  if ((call ?? result)?.name !== 'present_checkpoint') return false;
  const areas = [call?.args.data, result?.response.data, result?.response]
    .flatMap(data => (isRecord(data) && Array.isArray(data.tested_areas) ? data.tested_areas : []))
    .filter(area => isRecord(area) && Array.isArray(area.draft_steps) && area.draft_steps.length > 0);
  for (const area of areas) area.draft_steps = [];
  return areas.length > 0;
}

// ---- Texts

const isInstruction = (entry: TraceEntry): boolean =>
  entry.role === 'user' &&
  !entry._priorTurnHistory &&
  !isSummaryEntry(entry) &&
  !entry.parts.some(isFunctionResponsePart) &&
  entry.parts.some(part => isTextPart(part) && part.text.trim() !== '');

const MOST_CHARS_KEPT = 400;

/** The user's own words stay, as a quotation, without what was noted for that turn. */
function turnIntoHistory(entry: TraceEntry): void {
  const [message = ''] = entry.parts.filter(isTextPart).map(({ text }) => text.trim());
  const quoted = message.length > MOST_CHARS_KEPT ? `${message.slice(0, MOST_CHARS_KEPT)} […]` : message;
  entry.parts = [
    {
      text: `[COMPLETED EARLIER TURN — read-only history, already done; NOT a task for this turn (do not repeat it unless THIS message explicitly says to continue or build on it): the user wrote "${quoted}"]`,
    },
  ];
  entry._priorTurnHistory = true;
}
