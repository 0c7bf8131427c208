import type { ChildState } from '../../contracts/coordinator.ts';
import { applyPersistedScopeAdjustments } from '../chat/pendingScope.ts';
import { stripPriorTurnActionDetailFromTrace } from '../conversation/earlierTurns.ts';
import {
  buildPriorTurnGroundingFromCheckpoint,
  buildRehydrationGrounding,
  describeCuration,
} from '../conversation/grounding.ts';
import { addUserEntry, ensureCoordinatorTraceLoaded } from '../conversation/openConversation.ts';
import { describeNews } from '../conversation/prompt/systemPrompt.ts';
import { recallRevealedFacts } from '../conversation/revealedFacts.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { describeAttached } from './attachedFiles.ts';
import { describeSizes } from './foundInSize.ts';
import { meaningOfOffer } from './offeredTests.ts';
import type { Incoming, Wish } from './wish.ts';

/** Puts the message into the conversation, with what the model should know for it. */
export async function tellModel(message: Incoming, wish: Wish): Promise<void> {
  const { runtime, session, text, smartActionEntryId } = message;
  const notes = await notesFor(message, wish);
  const grounding = smartActionEntryId
    ? await buildRehydrationGrounding(runtime, session, smartActionEntryId)
    : undefined;
  // May summarise what was said so far.
  await ensureCoordinatorTraceLoaded(runtime, session);
  // An earlier note may still call it unclear.
  const isSettled = runtime.turn.wasPlaceOpen && !runtime.turn.isPlaceUnclear;
  const place = isSettled && `[It is clear now where tests are to run: ${session.config.initialUrl}]`;
  // One agent alone reads them by itself.
  const files = wish.kind === 'direct_task' ? '' : await describeAttached(runtime);
  const isNewChat = runtime.turn.messages.length === 0;
  const news = wish.kind === 'answer' || isNewChat ? '' : await describeNews(runtime, session);
  const told = [
    meaningOfOffer(text),
    place,
    ...notes,
    grounding,
    recallRevealedFacts(runtime, session),
    news,
    files,
  ];
  await addUserEntry(runtime, session, text, told.filter(Boolean).join('\n\n'));
}

async function notesFor(message: Incoming, wish: Wish): Promise<readonly (string | undefined)[]> {
  const { runtime, turn, session, smartActionEntryId } = message;
  switch (wish.kind) {
    case 'task':
      return [...wish.notes, describeStopped(turn)];
    case 'retest':
      return wish.notes;
    case 'approved_scope': {
      const areas = applyPersistedScopeAdjustments(runtime);
      return [areas && `[User curation context: User adjusted scope to only these areas: ${areas}]`];
    }
    case 'follow_up':
      await ensureCoordinatorTraceLoaded(runtime, session);
      // Whoever goes back to earlier work needs it word for word, and everybody else would do it again.
      if (wish.relation !== 'continuation') await stripPriorTurnActionDetailFromTrace(runtime, session);
      return [
        describeCuration(runtime, wish.relation),
        smartActionEntryId === undefined ? buildPriorTurnGroundingFromCheckpoint(runtime) : undefined,
        turn.isAfterFix && !turn.layout ? describeSizes(turn, session.config) : undefined,
        describeStopped(turn),
      ];
    default:
      return [];
  }
}

/** Agents of the chat that had to end so that somebody could read this message, which may only add to their work. */
export const stoppedForMessage = ({
  startedAt,
  messageAt = startedAt,
  childStates,
  earlierRuns,
}: CoordinatorTurn): ChildState[] =>
  [...childStates.values(), ...earlierRuns].filter(
    ({ isEarlier, status, endTime = 0 }) => isEarlier && status === 'interrupted' && endTime >= messageAt,
  );

function describeStopped(turn: CoordinatorTurn): string | undefined {
  // Then nobody goes out before the user has said more.
  if (turn.isPlaceUnclear || turn.scopeRun === 'closed') return undefined;
  const labels = stoppedForMessage(turn).map(({ label }) => `"${label}"`);
  return labels.length > 0
    ? `[To read this message, these agents were stopped before they were done: ${labels.join(', ')}. Send out new ones, under the same labels, for all of their work that the user still wants.]`
    : undefined;
}
