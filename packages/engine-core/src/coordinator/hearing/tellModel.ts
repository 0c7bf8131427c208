import { applyPersistedScopeAdjustments } from '../chat/pendingScope.ts';
import { stripPriorTurnActionDetailFromTrace } from '../conversation/earlierTurns.ts';
import {
  buildPriorTurnGroundingFromCheckpoint,
  buildRehydrationGrounding,
  describeCuration,
} from '../conversation/grounding.ts';
import { addUserEntry, ensureCoordinatorTraceLoaded } from '../conversation/openConversation.ts';
import { recallRevealedFacts } from '../conversation/revealedFacts.ts';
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
  const told = [meaningOfOffer(text), place, ...notes, grounding, recallRevealedFacts(runtime, session)];
  await addUserEntry(runtime, session, text, told.filter(Boolean).join('\n\n'));
}

async function notesFor(message: Incoming, wish: Wish): Promise<readonly (string | undefined)[]> {
  const { runtime, turn, session, smartActionEntryId } = message;
  switch (wish.kind) {
    case 'task':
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
      ];
    default:
      return [];
  }
}
