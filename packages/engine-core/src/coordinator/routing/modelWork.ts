// What the routes let the lead agent's own model do.
import type { AttachmentMeta, ChatSession } from '@zorvanta/shared-types';
import { letModelPresent } from '../checkpoints/drain.ts';
import { buildRehydrationGrounding } from '../conversation/grounding.ts';
import { runModelLoop } from '../conversation/modelLoop.ts';
import { addUserEntry } from '../conversation/openConversation.ts';
import { applyPersistedScopeAdjustments } from '../conversation/pendingScope.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { executeCapturedScope } from '../fanOut/capturedScope.ts';
import { testRemainingAreas, tryAutoFanOutFromScope } from '../fanOut/fanOut.ts';
import type { CoordinatorTurn } from '../turn.ts';

/** A message of the user, which stands in the chat already. */
export interface UserRequest {
  text: string;
  attachments: readonly AttachmentMeta[];
  /** The journal entry behind the suggested action that the user sent. */
  smartActionEntryId?: string;
  /** It is the task of an earlier message, whose obstacle is gone now. */
  isRepeated?: boolean;
}

export interface Incoming extends UserRequest {
  runtime: CoordinatorRuntime;
  turn: CoordinatorTurn;
  session: ChatSession;
}

export type Work = () => Promise<void>;

/** Puts the message into the conversation, with what the model should know for it. */
export async function tellModel(
  { runtime, session, text, smartActionEntryId }: Incoming,
  ...notes: (string | undefined)[]
): Promise<void> {
  const grounding = smartActionEntryId
    ? await buildRehydrationGrounding(runtime, session, smartActionEntryId)
    : undefined;
  await addUserEntry(runtime, session, text, [...notes, grounding].filter(Boolean).join('\n\n'));
}

/** It works with all its tools. The areas of a scope that it presents are tested at once. */
export async function letModelWork(message: Incoming, ...notes: (string | undefined)[]): Promise<void> {
  await tellModel(message, ...notes);
  await goOn(message);
}

/** The message stands in the conversation already. */
export async function goOn({ runtime, turn, session, text }: Incoming): Promise<void> {
  await runModelLoop(runtime, session, text);
  if (turn.scopeRun === 'due') await executeCapturedScope(runtime, session, { hasUserScope: true });
}

export const hasPendingScope = ({ chat }: CoordinatorRuntime): boolean =>
  (chat.pendingScope?.initial_plans.length ?? 0) > 0;

/** What a go-ahead sets off, if anything waits for one. `approval` is what the user wrote, or English for it. */
export function startScope(message: Incoming, approval: string): Work | undefined {
  const { chat } = message.runtime;
  if (hasPendingScope(message.runtime)) return () => testApprovedScope(message, approval);
  return chat.unfinished?.approved ? () => testRestOfScope(message) : undefined;
}

async function testApprovedScope(message: Incoming, approval: string): Promise<void> {
  const { runtime, session } = message;
  const areas = applyPersistedScopeAdjustments(runtime);
  await tellModel(
    message,
    areas && `[User curation context: User adjusted scope to only these areas: ${areas}]`,
  );
  if (!(await tryAutoFanOutFromScope(runtime, session, approval))) return goOn(message);
  recallRequest(message.turn);
  await letModelPresent(runtime, session, 'Present findings from auto-fan-out');
}

/** The test of an approved scope broke off, and some of its areas were not tested to the end. */
async function testRestOfScope(message: Incoming): Promise<void> {
  const { runtime, turn, session } = message;
  await tellModel(message);
  recallRequest(turn);
  await testRemainingAreas(runtime, session);
  await letModelPresent(runtime, session, 'Present findings of the approved scope');
}

/** Findings and journal tell what the user had asked for, and not that they said "continue". */
function recallRequest(turn: CoordinatorTurn): void {
  const card = turn.messages.findLastIndex(({ actionArgs }) => actionArgs?.type === 'scope');
  const request = turn.messages.slice(0, Math.max(card, 0)).findLast(({ role }) => role === 'user');
  turn.goal = request?.text ?? turn.goal;
}
