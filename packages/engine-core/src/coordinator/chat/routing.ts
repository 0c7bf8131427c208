/*
 * Merges new fields into the routing context of a session and stores the result, logging a failed
 * write as a warning.
 */
import type { ChatRoutingContext, ChatSession } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';

/** How the chat began, for whoever opens it later. Never fails. */
export async function noteRouting(
  runtime: LeadAgent,
  session: ChatSession,
  fields: Partial<ChatRoutingContext>,
): Promise<void> {
  // Changes the caller's session before the write, so it holds the new fields even if storing
  // fails. Given fields replace earlier ones of the same name.
  session.routingContext = { ...session.routingContext, ...fields };
  const { routingContext } = session;
  try {
    await runtime.baseDeps.chatRepo.updateSessionFields(session.id, { routingContext });
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'The beginning of the chat could not be noted', details);
  }
}
