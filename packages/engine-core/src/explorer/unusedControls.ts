// Leads an agent from the ordinary way to where others have not looked: in the middle of its work, while there is time for
// it, and once more when it wants to report.
import type { ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { interactionsIn } from '../evidence/claims/interactions.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { claimsCompletion } from './reportArguments.ts';
import type { ReportGate } from './reportGates.ts';
import type { Explorer } from './types.ts';
import { tellUntriedControls } from './untriedControls.ts';

/** Who was sent for less has done what it was sent for. */
const FEWEST_DEEDS = 8;
/** By then an agent has gone the ordinary way, and by each further time it is deep in one corner. */
const DEEDS_BEFORE = [25, 60, 120];

/** What another agent has used before it, nobody can tell here. A phone tells of no changes. */
const mayGoOn = (
  { baseDeps, loopGuards }: Explorer,
  { isMobile }: Pick<ToolCallContext, 'isMobile'>,
): boolean =>
  !isMobile && !baseDeps.isDiscoveryRun && !baseDeps.takesOverPage && loopGuards.wrapUpUntil === null;

/**
 * Tells an agent that wants to report which controls it has seen and never used. Whoever has heard of them in the middle
 * of its work has had its time for them, and no finished report comes back for more.
 */
export const tellUnusedControls: ReportGate = async (runtime, report) => {
  const { turn, loopEvidence } = runtime;
  const { session } = report.context;
  const isDue = claimsCompletion(report) && turn.timesSentFurther === 0 && mayGoOn(runtime, report.context);
  if (!isDue || interactionsIn(loopEvidence.actionsOfRun).length < FEWEST_DEEDS) return undefined;
  turn.timesSentFurther = 1;
  const controls = await tellUntriedControls(runtime, session.id);
  if (controls.length === 0) return undefined;
  return answer({
    status: 'controls_unused',
    instruction: `You have seen these and never used them:\n${controls.join('\n')}\nTry now what belongs to your task, then send this report again. If none does, send it as it is.`,
  });
};

/** Stands beside the answer to an action. */
export async function lookFurther(
  runtime: Explorer,
  context: ToolCallContext,
  { message }: ToolCallResult,
): Promise<{ untried?: string }> {
  const { turn, loopEvidence } = runtime;
  const fewest = DEEDS_BEFORE[turn.timesSentFurther];
  if (fewest === undefined || !mayGoOn(runtime, context)) return {};
  if (interactionsIn(loopEvidence.actionsOfRun).length < fewest) return {};
  turn.timesSentFurther += 1;
  const controls = await tellUntriedControls(runtime, context.session.id, message && [message]);
  return {
    untried: [
      'By now you know the ordinary way. In a thorough test, go from breadth to depth: take what you have created, change it to what was not offered first, copy, move, undo and delete it, load the page anew, and compare all places where it shows.',
      ...(controls.length > 0 ? ['Seen and never used:', ...controls] : []),
    ].join('\n'),
  };
}
