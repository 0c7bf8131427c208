// "Importing 12 contacts…": an app that says so has not failed yet, and who looks too early would blame it.
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { pause } from '../../ground/abort.ts';
import { readOutline } from '../../reading/outline.ts';
import { type Look, ownNotes, type PlanRun } from '../planRun.ts';
import { bookLook, seeApp } from './observations.ts';
import { showInstead } from './pins.ts';

/** Agents are told to wait as long. */
const PATIENCE_MS = 10_000;
const ROUND_MS = 1000;

const LOOKS = actionsOf('look');

/** Some dots stay for ever, and nobody waits for them twice. */
const notes = ownNotes(() => ({ endless: new Set<string>() }));

/** Whoever looks at a check sees the page as it is when the work is done. */
export async function awaitAnnouncedWork(
  run: PlanRun,
  { name }: ToolCall,
  context: ToolCallContext,
  result: ToolCallResult,
): Promise<void> {
  // A look at a page that has not changed comes without an outline.
  const seen = run.looks.findLast(({ outline, epoch }) => outline && epoch === run.epoch);
  if (!run.currentStep?.isVerify || !LOOKS.has(name) || !seen) return;
  const { endless } = notes(run);
  const workOn = (look: Look) => announcedOn(look).filter(text => !endless.has(text));
  const end = Date.now() + PATIENCE_MS;
  // A check may be about that very message.
  const told = workOn(seen);
  let [now, work] = [seen, told];
  while (work.length > 0 && Date.now() < end) {
    await pause(ROUND_MS, run.signal);
    const next = await seeApp(run, context);
    if (!next) return;
    [now, work] = [next, workOn(next)];
  }
  for (const text of work) endless.add(text);
  if (now === seen || work.length > 0) return;
  bookLook(run, now);
  showInstead(now, result, ` and said ${told.map(text => `"${text}"`).join(', ')}`);
}

/** Longer ones are the beginning of an article. */
const LONGEST = 60;
/** There, dots say that more follows a click, or that something is to be typed. */
const CONTROLS = new Set(['button', 'link', 'menuitem', 'option', 'tab', 'textbox', 'searchbox', 'combobox']);

const announcedOn = ({ outline }: Look): string[] =>
  readOutline(outline)
    .filter(
      ({ role, text }) => !CONTROLS.has(role) && text.length <= LONGEST && /\p{L}\s?(?:…|\.{3})$/u.test(text),
    )
    .map(({ text }) => text);
