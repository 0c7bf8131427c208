// What the user wrote to be typed character for character. The agent reads it with its step, and models change white space
// and quotation marks when they copy.
import { WRITTEN_ARGUMENT, writtenText } from '../../accounts/testingEmailPolicy.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { verbatimInputPinEnabled } from '../../ground/featureFlags.ts';
import { deEscapeLiteralWhitespace, normalizedEquals } from '../../plans/verbatimText.ts';
import { readOutline } from '../../reading/outline.ts';
import { textOf, wordsOnly } from '../../reading/words.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { withWrittenText } from './credentials.ts';

const noteOf = ownNotes(() => ({ wasReplaced: false, isEntered: false }));

const pinOfStep = (step: StepFacts | undefined): string | undefined =>
  verbatimInputPinEnabled() ? step?.step.verbatimInput || undefined : undefined;

/** Any other text is meant for another field, whatever that is called by now. */
export function typeVerbatim(run: PlanRun, call: ToolCall): ToolCall {
  const { currentStep: step } = run;
  const pin = pinOfStep(step);
  const text = textOf(writtenText(call.name, call.args));
  if (!step || !pin || !text) return call;
  const isCopy = [text, deEscapeLiteralWhitespace(text)].some(copy => normalizedEquals(copy, pin));
  if (!isCopy && !isNamedField(run, step, call)) return call;
  noteOf(step).wasReplaced = text !== pin;
  return withWrittenText(call, pin);
}

/** The plan may know the field from the run in which it was drafted. */
function isNamedField(run: PlanRun, { step }: StepFacts, { args: { label, ref } }: ToolCall): boolean {
  const wanted = wordsOnly(step.verbatimInputSource?.fieldIdentity ?? '');
  return wanted !== '' && wordsOnly(textOf(label) || nameOfRef(run, textOf(ref))) === wanted;
}

function nameOfRef({ looks, startPage }: PlanRun, ref: string): string {
  const whole = looks.findLast(({ outline, outlineKind }) => outline && outlineKind !== 'incremental');
  const lines = (whole?.outline ?? textOf(startPage?.pageSnapshot)).split('\n');
  const line = ref && lines.find(each => each.includes(`[ref=${ref}]`));
  return (line && readOutline(line)[0]?.name) || '';
}

export function confirmVerbatimInput(
  { currentStep: step }: PlanRun,
  { name, args }: ToolCall,
  _context: ToolCallContext,
  { response }: ToolCallResult,
): void {
  const pin = pinOfStep(step);
  if (!step || !pin || !WRITTEN_ARGUMENT.has(name)) return;
  const note = noteOf(step);
  const isEntered = response.status !== 'error' && !response.error && writtenText(name, args) === pin;
  note.isEntered ||= isEntered;
  if (isEntered && note.wasReplaced) response.note = [response.note, REPLACED].filter(Boolean).join(' ');
  note.wasReplaced = false;
}

const REPLACED =
  'This step carries a pinned verbatim input; the exact required text was typed instead of the provided draft. Treat the field value as correct — do not re-type it.';

/** For an agent that leaves the step. */
export function remindOfText(step: StepFacts | undefined): string | undefined {
  return pinOfStep(step) && !noteOf(step!).isEntered
    ? `The text to enter of step ${step!.index} has not been entered as it stands in the plan. If another one stands there now, go back and correct it.`
    : undefined;
}
