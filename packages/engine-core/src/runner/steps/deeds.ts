// What was done to the app, and which step it may have been for. Markers come late or not at all, so a deed may belong
// to a neighbour of the step that was active.

import { actionsOf, mobileActionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallResult } from '../../contracts/loop.ts';
import { contentWords, holdsWord } from '../../evidence/claims/sharedWords.ts';
import { resolveTokens } from '../../ground/textTokens.ts';
import { findNamedControl, unusedControls } from '../../plans/controlNames.ts';
import { quotedControlsForStep, type StepControls } from '../../plans/stepControls.ts';
import { remembering } from '../../reading/remembering.ts';
import { textOf, wordsOnly } from '../../reading/words.ts';
import { isPassive } from '../evidence/observations.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { type AnsweredDialog, answerWanted, dialogsIn, isAnsweredSo } from './dialogSteps.ts';

/** An action that changed the app, or could have. */
export interface Deed {
  /** None before the first step. */
  step: StepFacts | undefined;
  /** Of the control as the app and the agent call it, and of pressed keys. */
  names: string[];
  /** An option may be chosen by typing it. Never shown to anybody: it may be a secret. */
  written: string;
  /** It only puts the cursor into a field. */
  isFocus: boolean;
  /** A click on something without a name, which may have been any control. */
  isNameless: boolean;
  /** Not what people do. */
  isScript: boolean;
  /** Names of uploaded files. */
  files: string[];
  /** The browser's own, which it has opened. */
  dialogs: AnsweredDialog[];
  /** How many pages had been seen by then, its own included. */
  looks: number;
}

const deedsOf = ownNotes<Deed[]>(() => []);
export const deedsIn = (run: PlanRun): readonly Deed[] => deedsOf(run);

const CLICKS = actionsOf('click', 'menu');

export function noteDeed(run: PlanRun, call: ToolCall, result: ToolCallResult): Deed {
  const names = namesOfUsed(call, result);
  const isClick = CLICKS.has(call.name);
  const { metadata } = result.observation ?? {};
  const deed: Deed = {
    step: run.currentStep,
    names,
    written: textOf(call.args.text) || textOf(call.args.value),
    isFocus: isClick && /^text(?:box)?$/.test(result.response.clickTarget?.role ?? ''),
    isNameless: (isClick && names.length === 0 && !metadata?.noObservedEffect) || isUnseenClick(call, result),
    isScript: call.name === 'run_js',
    files: call.name === 'upload_file' ? [call.args.filePaths].flat().map(textOf).map(fileNameOf) : [],
    dialogs: dialogsIn(result.response.note),
    looks: run.looks.length,
  };
  deedsOf(run).push(deed);
  return deed;
}

const WRITES = mobileActionsOf('write', 'secret');

/** On a phone, a field is tapped before anything is typed into it. Alone, that has done nothing for a step. */
export function forgetFocus(run: PlanRun, { name }: ToolCall): void {
  if (WRITES.has(name) && deedsOf(run).at(-1)?.isFocus) deedsOf(run).pop();
}

/** A dialog that an action has opened may only show at the next look. */
export function noteLateAnswer(run: PlanRun, { response }: ToolCallResult): void {
  deedsOf(run)
    .at(-1)
    ?.dialogs.push(...dialogsIn(response.note));
}

export const fileNameOf = (path: string): string => path.split(/[\\/]/).at(-1)!;

/** The Enter key uses the button of a form, and files need no click at all. A script is not what people do. */
const isUnseenClick = ({ name, args }: ToolCall, { observation }: ToolCallResult): boolean =>
  name === 'upload_file' ||
  (Boolean(observation?.changes?.length) && (args.pressEnter === true || keysOf(args) === 'Enter'));

const keysOf = ({ keys }: ToolCall['args']): string => (Array.isArray(keys) ? keys.join('+') : '');

function namesOfUsed({ args }: ToolCall, { response }: ToolCallResult): string[] {
  const { clickTarget: target, typedIntoField } = response;
  // Its text holds all options, and none of them is chosen yet.
  const isList = target?.tag === 'select' || target?.role === 'listbox';
  const names = [
    ...[target?.accessibleName, isList ? '' : target?.text],
    ...[typedIntoField, args.label, args.destinationLabel],
    ...[keysOf(args), args.pressEnter === true && 'Enter', args.button],
  ];
  return names.map(textOf).filter(name => name.trim());
}

// ---- For which step

const readControls = remembering(100_000, quotedControlsForStep);

export const textOfStep = ({ tokenValues }: PlanRun, { step }: StepFacts): string =>
  resolveTokens(step.text, tokenValues);

export const controlsOf = (run: PlanRun, step: StepFacts): StepControls =>
  readControls(textOfStep(run, step));

export const deedsUnder = (run: PlanRun, step: StepFacts): Deed[] =>
  deedsOf(run).filter(deed => deed.step === step);

/** Markers come late or not at all, so what was done up to the next checks may have been for this step. */
export function deedsNear(run: PlanRun, { index }: StepFacts): Deed[] {
  const { steps } = run;
  const before = steps.findLastIndex(({ isVerify, index: other }) => isVerify && other < index);
  const begun = steps.findLastIndex(
    ({ startedAt, lacksMarker, index: other }) => startedAt && !lacksMarker && other <= index,
  );
  const end = steps.findIndex(({ isVerify, index: other }) => isVerify && other > index);
  const near = steps.slice(Math.max(0, Math.min(before, begun)), end < 0 ? undefined : end + 1);
  return deedsOf(run).filter(({ step }) => !step || near.includes(step));
}

/** That may be all that a step wants, in whatever language. */
export const hasLookedOrWaited = ({ looks }: PlanRun, { index }: StepFacts): boolean =>
  looks.some(({ step, actionName }) => step === index && isPassive(actionName));

/** An earlier action has opened the dialog that this step wants to be answered. */
export function wasAnsweredBefore(run: PlanRun, step: StepFacts): boolean {
  const wantedBy = (each: StepFacts) => answerWanted(textOfStep(run, each), controlsOf(run, each));
  const wanted = wantedBy(step);
  if (!wanted || step.isVerify) return false;
  const earlier = run.steps
    .slice(0, step.index - 1)
    .filter(({ isVerify, isSkipped }) => !isVerify && !isSkipped);
  const opening = earlier.findLastIndex(each => !wantedBy(each));
  const answering = [...earlier.slice(opening + 1), step];
  const near = new Set([undefined, earlier[opening], ...answering]);
  const answered = deedsOf(run)
    .flatMap(deed => (near.has(deed.step) && !deed.isScript ? deed.dialogs : []))
    .filter(dialog => isAnsweredSo(dialog, wanted, controlsOf(run, step)));
  return answered.length >= answering.filter(each => wantedBy(each) === wanted).length;
}

/** By its quoted controls; a step without any may say it in plain words: "Add the lamp to the cart" */
export function speaksOf(run: PlanRun, step: StepFacts, { names, written }: Deed): boolean {
  const controls = controlsOf(run, step);
  const said = [...names, written].filter(Boolean);
  if (said.some(name => (findNamedControl(controls, name)?.kind ?? 'forbidden') !== 'forbidden')) return true;
  if (controls.expected.length > 0) return false;
  const text = wordsOnly(textOfStep(run, step)).split(' ');
  return said.map(contentWords).some(words => words.length > 0 && words.every(word => holdsWord(text, word)));
}

/** The expected controls of the step that none of the deeds has used, each with its alternative names. */
export function unusedBy(controls: StepControls, deeds: readonly Deed[]): string[][] {
  const options = controls.expected.flatMap(({ names }) => names).map(wordsOnly);
  // A message that says "Send" somewhere has sent nothing.
  const chosen = deeds
    .map(({ written }) => written)
    .filter(written => wordsOnly(written) && options.some(option => option.includes(wordsOnly(written))));
  return unusedControls(controls, [...deeds.flatMap(({ names }) => names), ...chosen]).map(
    ({ names }) => names,
  );
}
