// "Importing 12 contacts…": an app that says so has not failed yet, and who looks too early would blame it.
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { pause } from '../../ground/abort.ts';
import { readOutline } from '../../reading/outline.ts';
import { withoutNumbers } from '../../reading/words.ts';
import { type Look, ownNotes, type PlanRun } from '../planRun.ts';
import { bookLook, seeApp } from './observations.ts';
import { isReadable } from './outlines.ts';
import { showInstead } from './pins.ts';

/** Agents are told to wait as long. */
const PATIENCE_MS = 10_000;
const ROUND_MS = 1000;

const LOOKS = actionsOf('look');

/** Some dots stay for ever, and nobody waits for them twice. An app that shortens its texts has others on every page. */
const notes = ownNotes(() => ({ endless: new Set<string>(), wastedMs: 0 }));
const MOST_WASTED_MS = 2 * PATIENCE_MS;

const MOST_TOLD = 5;

/** Whoever looks at a check sees the page as it is when the work is done, or when anything else has happened on it. */
export async function awaitAnnouncedWork(
  run: PlanRun,
  { name }: ToolCall,
  context: ToolCallContext,
  result: ToolCallResult,
): Promise<void> {
  // Looks may tell only what is new.
  const seen = run.looks.findLast(look => isReadable(look) && look.epoch === run.epoch);
  if (!run.currentStep?.isVerify || !LOOKS.has(name) || !seen) return;
  const own = notes(run);
  if (own.wastedMs >= MOST_WASTED_MS) return;
  const workOn = (look: Look) =>
    textsOn(look).flatMap(({ text, isWork }) => (isWork && !own.endless.has(text) ? text : []));
  const start = Date.now();
  const isInTime = () => Date.now() < start + PATIENCE_MS;
  let now = seen;
  // A message may be gone when the agent looks again.
  while (workOn(now).length > 0 && restOf(now) === restOf(seen) && isInTime()) {
    await pause(ROUND_MS, run.signal);
    const next = await seeApp(run, context);
    if (!next) return;
    now = next;
  }
  const left = workOn(now);
  if (left.length > 0) own.wastedMs += Date.now() - start;
  if (!isInTime()) for (const text of left) own.endless.add(text);
  // Later looks tell only what is new since this one.
  if (now.outline === seen.outline) return;
  bookLook(run, now);
  // A check may be about that very message.
  const there = new Set(textsOn(now).map(({ text }) => text));
  const told = textsOn(seen).flatMap(({ text }) => (there.has(text) ? [] : `"${text}"`));
  showInstead(now, result, told.length > 0 ? ` and said ${told.slice(0, MOST_TOLD).join(', ')}` : '');
}

/** All but the work itself, which may go on to the next file. */
const restOf = (look: Look): string =>
  withoutNumbers(
    textsOn(look)
      .flatMap(({ text, isWork }) => (isWork ? [] : text))
      .join('\n'),
  );

/** Longer ones are the beginning of an article. */
const LONGEST = 60;
/** There, dots say that more follows a click, or that something is to be typed. */
const CONTROLS = new Set(['button', 'link', 'menuitem', 'option', 'tab', 'textbox', 'searchbox', 'combobox']);

const textsOn = ({ outline }: Look): { text: string; isWork: boolean }[] =>
  readOutline(outline).flatMap(({ role, text }) => {
    const isWork = !CONTROLS.has(role) && text.length <= LONGEST && /\p{L}\s?(?:…|\.{3})$/u.test(text);
    return text ? { text, isWork } : [];
  });
