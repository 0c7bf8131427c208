// Whether the controls that a step names were used, and no others in their place. In doubt they were.
import { hasSucceeded } from '../../actions/typedValues.ts';
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { findNamedControl } from '../../plans/controlNames.ts';
import { criteriaOf } from '../../plans/planCriteria.ts';
import { matcherOf } from '../../reading/negators.ts';
import { textOf, wordsOnly } from '../../reading/words.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { isPassive } from '../evidence/observations.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import {
  controlsOf,
  type Deed,
  deedsFor,
  deedsUnder,
  isNoUse,
  noteDeed,
  noteLateEffect,
  speaksOf,
  textOfStep,
  unusedBy,
  wasAnsweredBefore,
} from './deeds.ts';
import { needsNoDeed, onlyOpensApp } from './passiveSteps.ts';
import { hasSentFiles } from './sentFiles.ts';

const forbiddenClicks = ownNotes(() => ({ wasRefused: false, deviations: [] as string[] }));

const inQuotes = (names: readonly string[], joint: string): string =>
  names.map(name => `"${name}"`).join(joint);

// ---- Controls that a step warns of

/** Others only ask what can be done with a control: "Do not open the file, use its context menu". */
const USES = actionsOf('click');

/** Once for each step: who insists shall not be held up for ever, but the step will not pass. */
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

// ---- What was done

/** Only what succeeded: a click that failed has done no step. */
export function recordClick(
  run: PlanRun,
  call: ToolCall,
  _context: ToolCallContext,
  result: ToolCallResult,
): void {
  const { response, changes = [] } = result;
  // Scripts mostly read.
  const isDeed = call.name === 'run_js' ? changes.length > 0 : !isPassive(call.name);
  if (!isDeed) noteLateEffect(run, result);
  if (!isDeed || !hasSucceeded(response)) return;
  const [name] = noteDeed(run, call, result).names;
  const { currentStep: step, runtime } = run;
  if (!step || !USES.has(call.name) || !name || !isForbidden(run, step, name)) return;
  const description = `clicked "${name}", but step ${step.index} rules it out`;
  forbiddenClicks(step).deviations.push(description);
  runtime.log('warn', 'RunnerRuntime', 'step_deviation_recorded', { stepIndex: step.index, description });
  const warning = `Off-plan: this click resolved to "${name}". ${ordersOf(run, step)} ${NO_SUBSTITUTE}`;
  response.instruction = [response.instruction, warning].filter(Boolean).join(' ');
}

/** Each in a sentence for people, without its full stop. */
export function deviationsOf(run: PlanRun, step: StepFacts): string[] {
  const { deviations } = forbiddenClicks(step);
  const own = deedsUnder(run, step);
  // Where nothing was clicked, the step may not have needed it.
  if (step.isSkipped || !own.some(({ isClick }) => isClick) || own.some(({ isNameless }) => isNameless)) {
    return deviations;
  }
  if (wasAnsweredBefore(run, step)) return deviations;
  const clicked = own.flatMap(({ isClick, names }) => (isClick ? names.slice(0, 1) : []));
  const instead = ` (clicked ${inQuotes([...new Set(clicked)], ', ')})`;
  const unused = unusedBy(controlsOf(run, step), deedsFor(run, step));
  return [
    ...deviations,
    ...unused.map(
      names => `step ${step.index} instructs ${inQuotes(names, ' or ')} but no click landed on it${instead}`,
    ),
  ];
}

export interface Bypass {
  /** Of the control that did nothing. */
  name: string;
  /** It was clicked once more since, and the step went no other way after that. */
  wasTriedAgain: boolean;
}

/** The step's control did nothing, and something that no action step speaks of led on: a pass would hide the defect. */
export function findBypass(run: PlanRun, step: StepFacts): Bypass | undefined {
  if (mayBeDoneOtherwise(run, step)) return undefined;
  const own = deedsUnder(run, step);
  const isForStep = deedsMeantBy(run, step);
  const controls = controlsOf(run, step);
  const working = deedsFor(run, step).filter(deed => !deed.isInVain && isForStep(deed));
  const unused = unusedBy(controls, working).flat();
  const isDead = ({ isInVain, names }: Deed) =>
    isInVain && names.some(name => unused.includes(findNamedControl(controls, name)?.name ?? ''));
  const dead = own.find(isDead);
  const others = run.steps.filter(each => each !== step && !each.isVerify);
  const detour = own.findLastIndex(
    deed => deed.leadsOn && !isForStep(deed) && !others.some(each => speaksOf(run, each, deed)),
  );
  if (!dead || detour < own.indexOf(dead)) return undefined;
  return { name: dead.names[0]!, wasTriedAgain: own.findLastIndex(isDead) > detour };
}

/** Nobody can tell whose deeds these were, or what they were done with. */
function mayBeDoneOtherwise(run: PlanRun, step: StepFacts): boolean {
  const next = run.steps
    .slice(step.index)
    .find(each => !each.isVerify && !each.isSkipped && !isDoneByItself(run, each));
  // They may have been for the next step, whose marker was forgotten.
  if (next && deedsUnder(run, next).length === 0) return true;
  // A script may have done anything, but not what people do.
  return deedsFor(run, step).some(
    ({ isInVain, isNameless, isClick, leadsOn }) => !isInVain && isNameless && (isClick || !leadsOn),
  );
}

/** Tells of a deed whether it was what the step asks for. */
function deedsMeantBy(run: PlanRun, step: StepFacts): (deed: Deed) => boolean {
  const { expected, mentioned } = controlsOf(run, step);
  const planned = [...expected.flatMap(({ names }) => names), ...mentioned].map(wordsOnly);
  const isPlanned = ({ names, written }: Deed) =>
    [...names, written].some(name => planned.includes(wordsOnly(name)));
  // Where the very control of the plan was clicked, one with a similar name is another.
  const isExact = deedsUnder(run, step).some(deed => deed.isInVain && isPlanned(deed));
  return isExact ? isPlanned : deed => speaksOf(run, step, deed);
}

/** Whether anything succeeded that may have been this step, also under another step's marker. */
export function wasDone(run: PlanRun, step: StepFacts): boolean {
  if (step.isSkipped || wasAnsweredBefore(run, step)) return true;
  // Nobody can put files on a phone.
  if (run.session.config.platform !== 'mobile' && !hasSentFiles(run, step)) return false;
  const { expected } = controlsOf(run, step);
  const deeds = deedsFor(run, step).filter(
    deed => !isNoUse(deed) || (deed.isScript ? wantsScript(run, step) : wantsRefusal(run, step)),
  );
  if (expected.length === 0) return deeds.length > 0 || isDoneByItself(run, step);
  // Who has clicked something else has left the plan, which is another matter.
  const hasClicked = deeds.some(deed => deed.isNameless || (deed.isClick && deed.step === step));
  return hasClicked || unusedBy(controlsOf(run, step), deeds).length === 0;
}

const wantsScript = (run: PlanRun, step: StepFacts): boolean => SCRIPT.test(textOfStep(run, step));
const SCRIPT = matcherOf(
  'scripts?|java ?script|js|console|konsole|consol[ae]|(?:local|session) ?storage|cookies?',
);
/** Some plans click a disabled control to see that it takes no click. */
function wantsRefusal(run: PlanRun, { index, step }: StepFacts): boolean {
  const next = run.step(index + 1);
  const checks = next?.isVerify ? criteriaOf(next.step).map(({ check }) => check) : [];
  return [step.text, ...checks].some(text => DISABLED.test(text));
}
const DISABLED = matcherOf(
  "disabled|inactive|gr[ae]yed|(?:not|un)(?: be)? ?(?:clickable|clicked|pressed|available)|cannot be|can['’]t be|try(?: to)?|attempt\\p{L}*|nothing happens|deaktiviert|ausgegraut|versuch\\p{L}*|désactivée?|grisée?|essa(?:ye|ie)\\p{L}*|desactivad[ao]|intent\\p{L}*",
);

function isDoneByItself(run: PlanRun, step: StepFacts): boolean {
  const text = textOfStep(run, step);
  const isFirst = run.steps.slice(0, step.index - 1).every(earlier => deedsUnder(run, earlier).length === 0);
  return needsNoDeed(text) || (isFirst && onlyOpensApp(text));
}
