import type { ChatSession, TurnIntent } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';

/** With the turn, and with the session for the diagnostics. Never fails: the work itself does not depend on it. */
export async function keepIntent(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  turnIntent: TurnIntent,
): Promise<void> {
  turn.intent = turnIntent;
  try {
    await runtime.baseDeps.chatRepo.updateSessionFields(session.id, { turnIntent });
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', "The turn's intent could not be stored", details);
  }
}
