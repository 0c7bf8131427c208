// What the model's copy of a user's message is told besides: decisions on cards, and what earlier turns produced.
import {
  type AppMap,
  type ChatMessage,
  type ChatSession,
  isRecord,
  type JournalEntry,
  type TraceEntry,
} from '@zorvanta/shared-types';
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import { messageOf } from '../../errors/errorText.ts';
import { buildPersistedRecallContext } from '../../memory/recallContext.ts';
import { cardsOf } from '../chat/cards.ts';
import { applyPersistedScopeAdjustments } from '../chat/pendingScope.ts';
import type { LeadAgent } from '../lead.ts';

/** More than the prompt recalls: a suggested action may rest on an older entry. */
const JOURNAL_ENTRIES = 50;

/** On which a suggested action rests. */
export async function entryBehindAction(
  runtime: LeadAgent,
  { projectId }: ChatSession,
  entryId: string | undefined,
): Promise<JournalEntry | undefined> {
  if (entryId === undefined) return undefined;
  try {
    const entries = await runtime.baseDeps.journalRepo?.list(projectId, JOURNAL_ENTRIES);
    return entries?.find(({ id }) => id === entryId);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'Smart action rehydration failed', details);
    return undefined;
  }
}

export async function buildRehydrationGrounding(
  runtime: LeadAgent,
  session: ChatSession,
  entryId: string,
): Promise<string | undefined> {
  const entry = await entryBehindAction(runtime, session, entryId);
  const context = entry && buildPersistedRecallContext([entry], null);
  return context
    ? `[Grounding for this request — from your prior session on this project. Treat it as the verified baseline; re-verify or extend it as asked:\n${context}]`
    : undefined;
}

const MOST_EARLIER_TASKS = 5;

/**
 * The latest first. What broke off has findings only if its chat went on with it, and otherwise is still to be done. What
 * cannot be read is missing, and the chat goes on.
 */
export async function tasksOfOtherChats(
  { baseDeps }: LeadAgent,
  { id, projectId }: ChatSession,
  most = MOST_EARLIER_TASKS,
): Promise<JournalEntry[]> {
  // Questions have entries, too.
  const entries = (await baseDeps.journalRepo?.list(projectId, 4 * most).catch(() => [])) ?? [];
  const tasks = entries.filter(({ sessionId, findings, isTask }) => sessionId !== id && (findings || isTask));
  const isLatest = ({ sessionId }: JournalEntry, place: number) =>
    tasks.findIndex(other => other.sessionId === sessionId) === place;
  return tasks.filter((task, place) => task.findings || isLatest(task, place)).slice(0, most);
}

/** What other chats of the project found. This one's conversation tells of itself, and in more detail. */
export async function recallOtherChats(
  runtime: LeadAgent,
  session: ChatSession,
  appMap: AppMap | null = null,
): Promise<string | undefined> {
  const runs = buildPersistedRecallContext(await tasksOfOtherChats(runtime, session), appMap);
  return runs ? `EARLIER RUNS OF THIS PROJECT:\n${runs}` : undefined;
}

// ---- What the last turn produced

const MOST_RATIONALE_CHARS = 400;
const MOST_AREAS = 3;
const MOST_STEPS = 12;
const MOST_STEP_CHARS = 160;

/**
 * So that "the cards I made" finds them. Nothing when the latest card shows no findings, or when the conversation still
 * holds all that led to it.
 */
export function buildPriorTurnGroundingFromCheckpoint({
  turn,
  conversationTrace,
}: Pick<LeadAgent, 'turn' | 'conversationTrace'>): string | undefined {
  const latest = turn.messages.findLast(({ actionName }) => actionName === 'present_checkpoint');
  const [card] = latest ? cardsOf([latest], 'findings') : [];
  if (!card || holdsPlansOf(card, conversationTrace)) return undefined;
  const { verdict, tested_areas = [] } = card.data;
  const rationale = verdict?.rationale?.trim().slice(0, MOST_RATIONALE_CHARS);
  const lines = [
    ...(rationale ? [`Result: ${rationale}`] : []),
    ...tested_areas.slice(0, MOST_AREAS).flatMap(describeArea),
  ];
  if (lines.length === 0) return undefined;
  return `[Prior work you already completed on THIS chat — the concrete outputs of the previous turn. When this message refers to what was created or tested earlier (for example "the cards I made", "all three objects" or "them"), resolve those references against the facts below and verify against them. Carry the specific attributes such as names, colors, labels and positions into any child task that you spawn. Do not re-create or re-discover what was already produced:\n${lines.join('\n')}]`;
}

function holdsPlansOf({ data }: FindingsMessageArgs, conversation: readonly TraceEntry[]): boolean {
  const steps = (data.tested_areas ?? []).flatMap(({ draft_steps = [] }) => draft_steps);
  const told = JSON.stringify(conversation.slice(1));
  return steps.length > 0 && steps.every(({ text }) => told.includes(JSON.stringify(text).slice(1, -1)));
}

function describeArea({
  name,
  status,
  layout,
  draft_steps = [],
}: FindingsMessageArgs['data']['tested_areas'][number]): string[] {
  const steps = draft_steps.slice(0, MOST_STEPS).flatMap(({ text }) => text?.trim() || []);
  // "Go on with the error messages" is meant for the same size.
  const details = [status, layout && `with layout "${layout}"`].filter(Boolean).join(', ');
  return [
    ...(name ? [`Area: ${name}${details && ` [${details}]`}`] : []),
    ...steps.map(text => `  - ${text.slice(0, MOST_STEP_CHARS)}`),
  ];
}

// ---- What the user decided on the last card

const TASK_SCOPES = {
  continuation:
    'continue from and build on the prior result or checkpoint of this chat; do not restart or re-run completed work, unless this message asks for it again; extend it with exactly what this message asks',
  addition:
    'nobody has finished what the user wrote right before this message: treat both as one fresh objective, and do only what they ask; earlier results and saved plans are history, not a to-do list',
  fresh:
    'treat this message as a fresh objective and do only what it asks; do not re-run or re-create work of earlier turns unless it explicitly says to continue or build on it; earlier results and saved plans are history, not a to-do list',
};

/** How a message belongs to what was done before. */
export type TaskRelation = keyof typeof TASK_SCOPES;

/** Empty while no card stands in the chat. */
export function describeCuration(runtime: LeadAgent, relation: TaskRelation = 'fresh'): string {
  const made = decisionsOnLastCard(runtime);
  if (!made) return '';
  const areas = applyPersistedScopeAdjustments(runtime);
  const decisions = [...made, ...(areas ? [`User adjusted scope to only these areas: ${areas}`] : [])];
  const curation = decisions.length > 0 ? `[User curation context: ${decisions.join('. ')}]\n\n` : '';
  return `${curation}[Per-turn task scope: ${TASK_SCOPES[relation]}]`;
}

/** Each in a few words for the model. Nothing while no card stands in the chat. */
export function decisionsOnLastCard({ turn }: LeadAgent): string[] | undefined {
  const args = turn.messages.findLast(isResultCard)?.actionArgs;
  return args && [...describeDecisions(args), ...describeSavedPlans(args)];
}

const isResultCard = ({ role, actionName }: ChatMessage): boolean =>
  role === 'model' && (actionName === 'present_checkpoint' || actionName === 'task_result');

/** Older cards keep their findings directly in the arguments. */
const findingsOf = (args: Record<string, unknown>): Partial<FindingsMessageArgs['data']> =>
  isRecord(args.data) ? args.data : args;

function describeDecisions(args: Partial<FindingsMessageArgs>): string[] {
  const { issueDecisions = {} } = args;
  const issues = findingsOf(args).reported_issues ?? [];
  const titlesOf = (decision: string) =>
    Object.entries(issueDecisions)
      .filter(([, decided]) => decided === decision)
      .map(([id]) => issues.find(issue => issue.id === id)?.title ?? id)
      .join(', ');
  const [confirmed, dismissed] = [titlesOf('confirmed'), titlesOf('dismissed')];
  return [
    ...(confirmed ? [`Confirmed issues: ${confirmed}`] : []),
    ...(dismissed ? [`Dismissed issues: ${dismissed}`] : []),
  ];
}

function describeSavedPlans(args: Partial<FindingsMessageArgs> & { savedTestPlanId?: unknown }): string[] {
  const { savedPlanIdsByIndex = {}, savedTestPlanId } = args;
  const areas = findingsOf(args).tested_areas ?? [];
  const plans = Object.entries(savedPlanIdsByIndex).map(([index, id]) => {
    const { name, draft_title: title = name } = areas[Number(index)] ?? {};
    return title ? `"${title}" (ID: ${id})` : `ID: ${id}`;
  });
  if (plans.length > 0) return [`User saved test plans: ${plans.join(', ')}`];
  return savedTestPlanId ? [`User saved a test plan (ID: ${savedTestPlanId})`] : [];
}
