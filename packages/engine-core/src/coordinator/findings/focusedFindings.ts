// The findings of a single focused task, which need no model to be put together.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';
import { persistFocusedTaskToAppMap, type TestedPage } from '../project/appMap.ts';
import { UNNAMED } from '../scoping/directTask.ts';
import { showBarrier } from '../sending/barrier.ts';
import { childResultMessage } from '../sending/child/childResult.ts';
import { showFindingsUnasked } from './card.ts';
import { wasSignedIn } from './signInState.ts';

/**
 * The order of steps matters here. A barrier ends the function before any card is shown or any
 * area remembered, and the verdict that decides about the description can be read only once the
 * card has been awaited.
 */
export async function emitFocusedFindings(
  runtime: LeadAgent,
  session: ChatSession,
  { title, text }: { title: string; text: string },
  child: ChildState,
): Promise<void> {
  if (await showBarrier(runtime, session)) return;
  // Only the area gets the title of the draft test case, and only when the task is still UNNAMED
  // and that title is not empty. The card keeps `title` either way.
  const name = (title === UNNAMED && child.result?.draftTestCase?.title) || title;
  const claims = { areas: [{ name, childId: child.id }], verdict: {}, suggestions: [] };
  const card = { title, claims, results: [childResultMessage(child)] };
  await showFindingsUnasked(runtime, session, card, { request: text, isFocused: true });
  // What the card doubts would stand there for good.
  const isClear = runtime.turn.findings?.verdict === 'ship';
  // The area is remembered whatever the verdict, but with an empty description unless it was
  // 'ship'. A sign-in that was itself under test does not put the area behind a login.
  await rememberArea(runtime, session, {
    name,
    description: (isClear && child.result?.summary) || '',
    isBehindLogin: wasSignedIn(child) && child.intent?.area.authMode !== 'under_test',
  });
}

/** The card does not depend on it. */
async function rememberArea(runtime: LeadAgent, session: ChatSession, area: TestedPage): Promise<void> {
  try {
    // Awaited inside the `try`, since a rejection of a promise merely returned would pass the
    // `catch` by.
    await persistFocusedTaskToAppMap(runtime, session, area);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'Focused task not added to the app map', details);
  }
}
