// Controls that a step warns of. Whether a step was carried out as it says, the judge of passes can tell by the actions.
import { hasSucceeded } from '../../actions/typedValues.ts';
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { findNamedControl } from '../../plans/controlNames.ts';
import { textOf } from '../../reading/words.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { isPassive } from '../evidence/observations.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { controlsOf, deedsUnder, forgetFocus, noteDeed, noteLateAnswer, unusedBy } from './deeds.ts';

const forbiddenClicks = ownNotes(() => ({ wasRefused: false }));

const inQuotes = (names: readonly string[], joint: string): string =>
  names.map(name => `"${name}"`).join(joint);

/** Others only ask what can be done with a control: "Do not open the file, use its context menu". */
const USES = actionsOf('click');

/** Once for each step, as a question: words mislead, and who insists may do it. */
export function refuseForbiddenClick(run: PlanRun, { name, args }: ToolCall): ToolCallResult | undefined {
  const { currentStep: step, runtime } = run;
  const label = textOf(args.label).trim();
  if (!step || !USES.has(name) || !label || killSwitchDisabled('PLAN_OBEDIENCE')) return undefined;
  const note = forbiddenClicks(step);
  if (note.wasRefused || !isForbidden(run, step, label)) return undefined;
  note.wasRefused = true;
  const { expected, forbidden } = controlsOf(run, step);
  const expectedControls = expected.flatMap(({ names }) => names);
  const details = { expectedControls, attempted: label };
  const log = { stepIndex: step.index, forbiddenControls: forbidden, ...details };
  runtime.log('warn', 'RunnerRuntime', 'step_deviation_rejected', log);
  return answer({
    status: 'step_deviation_rejected',
    ...details,
    instruction: `${ordersOf(run, step)} You targeted "${label}". ${NO_SUBSTITUTE}`,
  });
}

const NO_SUBSTITUTE =
  'If the instructed control is absent or the step is impossible on the current page, the step must FAIL (report it failed in run_complete with a note), or call propose_update — do NOT substitute a different control or flow.';

function ordersOf(run: PlanRun, step: StepFacts): string {
  const { expected, forbidden } = controlsOf(run, step);
  const names = expected.flatMap(control => control.names);
  return names.length > 0
    ? `Step ${step.index} instructs interacting with ${inQuotes(names, ' or ')}.`
    : `Step ${step.index} says not to use ${inQuotes(forbidden, ' or ')}.`;
}

function isForbidden(run: PlanRun, step: StepFacts, name: string): boolean {
  const controls = controlsOf(run, step);
  // "Check that there is no 'Undo' button" says nothing of clicks.
  if (step.isVerify || findNamedControl(controls, name)?.kind !== 'forbidden') return false;
  // A later step may want it, and its marker has been forgotten.
  const isDone = unusedBy(controls, deedsUnder(run, step)).length === 0;
  const later = run.steps.slice(step.index);
  return !(
    isDone && later.some(other => findNamedControl(controlsOf(run, other), name)?.kind === 'expected')
  );
}

/** Only what succeeded: a click that failed has done no step. */
export function recordClick(
  run: PlanRun,
  call: ToolCall,
  _context: ToolCallContext,
  result: ToolCallResult,
): void {
  const { response, observation } = result;
  // Scripts mostly read.
  const isDeed = call.name === 'run_js' ? Boolean(observation?.changes?.length) : !isPassive(call.name);
  if (!isDeed) noteLateAnswer(run, result);
  // A list whose page is still loading shows the old choice for a moment. What came of it, only a judge can tell.
  const hasActed = hasSucceeded({ ...response, valueMismatch: false });
  if (isDeed && !hasActed) forgetFocus(run, call);
  if (!isDeed || !hasActed) return;
  const [name] = noteDeed(run, call, result).names;
  const { currentStep: step, runtime } = run;
  if (!step || !USES.has(call.name) || !name || !isForbidden(run, step, name)) return;
  const description = `clicked "${name}", but step ${step.index} rules it out`;
  runtime.log('warn', 'RunnerRuntime', 'step_deviation_recorded', { stepIndex: step.index, description });
  const warning = `Off-plan: this click resolved to "${name}". ${ordersOf(run, step)} ${NO_SUBSTITUTE}`;
  response.instruction = [response.instruction, warning].filter(Boolean).join(' ');
}
