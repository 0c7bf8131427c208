// What the user wrote to be typed character for character.
import { writtenText } from '../../accounts/testingEmailPolicy.ts';
import { browserActionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { verbatimInputPinEnabled } from '../../ground/featureFlags.ts';
import { isIdentifyingFingerprint } from '../../plans/verbatimInputPin.ts';
import { readOutline } from '../../reading/outline.ts';
import { textOf, wordsOnly } from '../../reading/words.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { withWrittenText } from './credentials.ts';

/** The field of a step that the pinned text has gone into. */
interface PinnedField {
  isBound: boolean;
  /** How the model addressed it. */
  target?: string;
  /** The same however it is addressed. */
  fingerprint?: string;
  /** The model does not know yet that its own text was replaced. */
  hasReplaced: boolean;
}

const fieldOf = ownNotes<PinnedField>(() => ({ isBound: false, hasReplaced: false }));

/** A step that the agent comes back to may have gone wrong before. */
export function releasePinnedField(step: StepFacts): void {
  Object.assign(fieldOf(step), { isBound: false, target: undefined, fingerprint: undefined });
}

const WRITES = browserActionsOf('write');

function pinFor({ currentStep }: PlanRun, { name }: ToolCall): string | undefined {
  return WRITES.has(name) && verbatimInputPinEnabled()
    ? currentStep?.step.verbatimInput || undefined
    : undefined;
}

export function typeVerbatim(run: PlanRun, call: ToolCall): ToolCall {
  const pin = pinFor(run, call);
  if (!pin || !isForPinnedField(run, call)) return call;
  fieldOf(run.currentStep!).hasReplaced = writtenText(call.name, call.args) !== pin;
  return withWrittenText(call, pin);
}

/** Before the first write nobody knows the field, unless the plan names it. */
function isForPinnedField(run: PlanRun, { args }: ToolCall): boolean {
  const { isBound, target } = fieldOf(run.currentStep!);
  if (isBound) return target !== undefined && target === targetOf(args);
  const wanted = namedField(run);
  if (!wanted) return true;
  const name = nameOfTarget(run, args);
  // What is sent at once cannot be corrected afterwards.
  return name ? wordsOnly(name) === wanted : args.pressEnter === true;
}

function targetOf({ label, ref, x, y }: ToolCall['args']): string | undefined {
  if (textOf(label).trim()) return `label:${textOf(label).trim()}`;
  if (textOf(ref).trim()) return `ref:${textOf(ref).trim()}`;
  return typeof x === 'number' && typeof y === 'number' ? `xy:${x},${y}` : undefined;
}

const lastOutline = ({ looks, startPage }: PlanRun): string =>
  looks.findLast(({ outline, outlineKind }) => outline && outlineKind !== 'incremental')?.outline ??
  textOf(startPage?.pageSnapshot);

/** The field that the plan names, as long as the app still calls it so. */
function namedField(run: PlanRun): string | undefined {
  const identity = run.currentStep?.step.verbatimInputSource?.fieldIdentity ?? '';
  const name = identity.startsWith('ref:') ? '' : wordsOnly(identity);
  const nodes = readOutline(lastOutline(run));
  const isThere = nodes.length === 0 || nodes.some(node => wordsOnly(node.name) === name);
  return name && isThere ? name : undefined;
}

function nameOfTarget(run: PlanRun, { label, ref }: ToolCall['args']): string | undefined {
  if (textOf(label).trim()) return textOf(label);
  if (!textOf(ref)) return undefined;
  const line = lastOutline(run)
    .split('\n')
    .find(each => each.includes(`[ref=${ref}]`));
  return line && readOutline(line)[0]?.name;
}

/** Only a write that succeeded uses the text up. One that reached its field by another way is corrected. */
export async function confirmVerbatimInput(
  run: PlanRun,
  call: ToolCall,
  context: ToolCallContext,
  result: ToolCallResult,
): Promise<void> {
  const pin = pinFor(run, call);
  const { status, error } = result.response;
  if (!pin || status === 'error' || error) return;
  const field = fieldOf(run.currentStep!);
  const fingerprint = isIdentifyingFingerprint(result.writeElementFingerprint)
    ? result.writeElementFingerprint
    : undefined;
  if (writtenText(call.name, call.args) !== pin) {
    const { typedIntoField } = result.response;
    const isPinned = field.isBound
      ? fingerprint === field.fingerprint
      : wordsOnly(textOf(typedIntoField)) === namedField(run);
    if (!fingerprint || !isPinned || !(await retype(run, call, context, result, pin, fingerprint))) return;
  }
  field.target ??= targetOf(call.args);
  field.fingerprint ??= fingerprint;
  field.isBound = true;
  if (!field.hasReplaced) return;
  field.hasReplaced = false;
  result.response.note = [result.response.note, REPLACED].filter(Boolean).join(' ');
}

const REPLACED =
  'This step carries a pinned verbatim input; the exact required text was typed instead of the provided draft. Treat the field value as correct — do not re-type it.';

/** Whether it was done: the focus may have left the field by now. */
async function retype(
  run: PlanRun,
  { name: via }: ToolCall,
  context: ToolCallContext,
  result: ToolCallResult,
  value: string,
  expectedElementFingerprint: string,
): Promise<boolean> {
  const { runtime, currentStep } = run;
  const correction = { name: 'set_focused_input_value', args: { value, expectedElementFingerprint } };
  const corrected = await runtime.actionPaths.executeAction(correction, context);
  const isDone = !corrected.writeGuardMismatch;
  const event = isDone ? 'verbatim_pin_reapplied' : 'verbatim_pin_reapply_skipped';
  runtime.log('info', 'RunnerRuntime', event, { stepIndex: currentStep?.index, via });
  if (!isDone) return false;
  const { response, screenshotBase64, loopDetectorUpdate } = corrected;
  Object.assign(result, {
    response,
    ...(screenshotBase64 && { screenshotBase64 }),
    ...(loopDetectorUpdate && { loopDetectorUpdate }),
  });
  fieldOf(currentStep!).hasReplaced = true;
  return true;
}
