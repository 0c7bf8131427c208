// The findings of a single focused task, which need no model to be put together.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';
import { persistFocusedTaskToAppMap } from '../project/appMap.ts';
import { showBarrier } from '../sending/barrier.ts';
import { childResultMessage } from '../sending/child/childResult.ts';
import { showFindingsUnasked } from './card.ts';

export async function emitFocusedFindings(
  runtime: LeadAgent,
  session: ChatSession,
  { title, text }: { title: string; text: string },
  child: ChildState,
): Promise<void> {
  if (await showBarrier(runtime, session)) return;
  const { draftTestCase, summary = '' } = child.result ?? {};
  const name = draftTestCase?.title || title;
  const claims = { areas: [{ name, childId: child.id }], verdict: {}, suggestions: [] };
  const card = { title, claims, results: [childResultMessage(child)] };
  await showFindingsUnasked(runtime, session, card, { request: text, isFocused: true });
  // What the card doubts would stand there for good.
  const isClear = runtime.turn.findings?.verdict === 'ship';
  await rememberArea(runtime, session, name, isClear ? summary : '');
}

/** The card does not depend on it. */
async function rememberArea(
  runtime: LeadAgent,
  session: ChatSession,
  name: string,
  summary: string,
): Promise<void> {
  try {
    await persistFocusedTaskToAppMap(runtime, session, name, summary);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'Focused task not added to the app map', details);
  }
}
