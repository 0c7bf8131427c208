// The findings of a single focused task, which need no model to be put together.
import type { ChatSession } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { childResultMessage } from '../children/childAnswer.ts';
import { askAside } from '../conversation/askAside.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { persistFocusedTaskToAppMap } from '../knowledge/appMapTools.ts';
import type { ChildState } from '../turn.ts';
import { showBarrier, showFindingsUnasked } from './findings.ts';

/**
 * Turns the end of one child into a findings card and then into an entry of the app map. The
 * barrier comes first: where it was shown, neither the card nor the entry follows. The card is
 * awaited before the entry is written, so an error in showing it leaves the map untouched, while
 * an error in the map is only logged. The title comes from the caller; generateFocusedTaskTitle
 * makes one from the task's text.
 */
export async function emitFocusedFindings(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  { title, text }: { title: string; text: string },
  child: ChildState,
): Promise<void> {
  if (await showBarrier(runtime, session)) return;
  // A child that failed may have no result: the area then bears the given title, and its summary
  // is empty. An empty draft title falls back in the same way.
  const { draftTestCase, summary = '' } = child.result ?? {};
  const name = draftTestCase?.title || title;
  const claims = { areas: [{ name, childId: child.id }], verdict: {}, suggestions: [] };
  const card = { title, claims, results: [childResultMessage(child)] };
  await showFindingsUnasked(runtime, session, card, { request: text, isFocused: true });
  await rememberArea(runtime, session, name, summary);
}

/** The card does not depend on it. */
async function rememberArea(
  runtime: CoordinatorRuntime,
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

// ---- Its title

const MAX_TITLE_CHARS = 60;

/** Throws only when the turn is over. */
export async function generateFocusedTaskTitle(runtime: CoordinatorRuntime, text: string): Promise<string> {
  const title = await askAside(runtime, 'Naming a focused task', {
    prompt: `${TITLE_TASK}\n\n${text}`,
    // Room for models that cannot help thinking first.
    maxOutputTokens: 1000,
    timeoutMs: 8000,
  });
  // Models may quote the name all the same. One quote goes at each end, so "Pricing Page" in
  // quotes becomes Pricing Page, and apostrophes inside stay.
  const name = title.replace(/^["']|["']$/g, '').trim();
  // Cut to 60 characters. An answer with nothing left in it still yields a title.
  return name.slice(0, MAX_TITLE_CHARS) || 'Focused Task';
}

const TITLE_TASK = `Name what is to be tested in the task below: the feature, page, flow or thing itself, in 2 to 4 words with capital letters, in the language of the task. Answer with the bare name, without quotes or punctuation, without what is done to it, and never with "test", "check", "verification", "validation", "QA", "guide", "scenario" or "coverage".
"Test the pricing page" → Pricing Page
"Make sure that the discount is right for three items" → Cart Discount
"Check the login flow with invalid credentials" → Login Flow
"Can people delete their account?" → Account Deletion`;
