// People judge an app as they have left it. Whoever loads the page anew first never sees the list that does not follow, so
// the judge of passes gets to see both.
import { actionsOf, INPUTS } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext } from '../../contracts/loop.ts';
import { type Look, ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { seeApp, stepsAhead } from './observations.ts';
import { isReadable } from './outlines.ts';

const USES = actionsOf(...INPUTS);
const GOINGS = actionsOf('navigate', 'tab');

/** Of a step: the page for it that was loaded anew. */
const notes = ownNotes(() => ({ left: undefined as Look | undefined }));

/** Holds nothing back: without the reload, nobody would learn whether a change was kept. */
export async function lookBeforeReload(
  run: PlanRun,
  call: ToolCall,
  context: ToolCallContext,
): Promise<undefined> {
  const { looks, currentStep: current } = run;
  // What an action step does first is what it wants, such as "Reload the page".
  const isOwn = ({ step }: Look) => current?.isVerify !== false || step === current.index;
  if (!isReload(run, call) || !usesOf(looks).some(isOwn)) return;
  // It may have come up to date by itself since the agent looked.
  const left = await seeApp(run, context);
  if (!left || !isReadable(left)) return;
  for (const step of [current ?? [], stepsAhead(run)].flat()) notes(step).left = left;
}

const RELOAD_KEYS = /^(?:(?:control|ctrl|meta|command|cmd)\+(?:shift\+)?r|(?:(?:control|ctrl)\+)?f5)$/i;

function isReload({ looks }: PlanRun, { name, args }: ToolCall): boolean {
  if (name === 'key_combination') return RELOAD_KEYS.test([args.keys].flat().join('+'));
  const url = looks.at(-1)?.url;
  return name === 'navigate' && Boolean(url) && addressOf(args.url, url) === addressOf(url, url);
}

const addressOf = (url: unknown, base?: string): string | undefined =>
  URL.parse(`${url}`, base)?.href.replace(/#$/, '');

/** Since the page was opened. */
const usesOf = (looks: readonly Look[]): Look[] =>
  looks
    .slice(looks.findLastIndex(({ actionName }) => GOINGS.has(actionName)) + 1)
    .filter(({ actionName }) => USES.has(actionName));

/** How the app was left for the step, where the last of its pages shows it only loaded anew. */
export function pageBeforeReload(
  run: PlanRun,
  step: StepFacts,
  looks: readonly Look[] = step.looks,
): Look | undefined {
  const { left } = notes(step);
  const last = looks.at(-1);
  if (!left || !last || last.epoch <= left.epoch || addressOf(left.url) !== addressOf(last.url))
    return undefined;
  // The reload itself may have been a key.
  const isSince = ({ epoch }: Look) => epoch > left.epoch + 1;
  return usesOf(run.looks.slice(0, run.looks.indexOf(last) + 1)).some(isSince) ? undefined : left;
}
