// What was done to the app, and which step it may have been for. Markers come late or not at all, so a deed may belong
// to a neighbour of the step that was active.

import { actionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallResult } from '../../contracts/loop.ts';
import { isPropertyOnlyEffectTarget } from '../../errors/clickEffect.ts';
import { contentWords, holdsWord } from '../../evidence/claims/sharedWords.ts';
import { resolveTokens } from '../../ground/textTokens.ts';
import { isTicking } from '../../loop/outcome.ts';
import { findNamedControl, unusedControls } from '../../plans/controlNames.ts';
import { quotedControlsForStep, type StepControls } from '../../plans/stepControls.ts';
import { remembering } from '../../reading/remembering.ts';
import { textOf, wordsOnly } from '../../reading/words.ts';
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
  isClick: boolean;
  /** A click on something without a name, which may have been any control. */
  isNameless: boolean;
  /** A click after which nothing has happened, as far as the browser can tell. */
  isInVain: boolean;
  /** The control was disabled. */
  isRefused: boolean;
  isScript: boolean;
  /** A click with an effect, or a way past the app's controls: an address, a script or a request. */
  leadsOn: boolean;
  /** Names of uploaded files. */
  files: string[];
  /** The browser's own, which it has opened. */
  dialogs: AnsweredDialog[];
  /** How many pages had been seen by then, its own included. */
  looks: number;
}

/** No control of the app has taken anything of it. */
export const isNoUse = ({ isInVain, isRefused, isScript }: Deed): boolean =>
  isScript || (isInVain && isRefused);

const deedsOf = ownNotes<Deed[]>(() => []);
export const deedsIn = (run: PlanRun): readonly Deed[] => deedsOf(run);

const CLICKS = actionsOf('click', 'menu');

export function noteDeed(run: PlanRun, call: ToolCall, result: ToolCallResult): Deed {
  const names = namesOfUsed(call, result);
  const isClick = CLICKS.has(call.name);
  const deed: Deed = {
    step: run.currentStep,
    names,
    written: textOf(call.args.text) || textOf(call.args.value),
    isClick,
    isNameless: (isClick && names.length === 0 && !result.noObservedEffect) || isUnseenClick(call, result),
    isInVain: isClick && hasNoEffect(result),
    isRefused: isClick && result.response.clickTarget?.disabled === true,
    isScript: call.name === 'run_js',
    leadsOn: isClick ? result.effectObserved === true : goesPastControls(call),
    files: call.name === 'upload_file' ? [call.args.filePaths].flat().map(textOf).map(fileNameOf) : [],
    dialogs: dialogsIn(result.response.note),
    looks: run.looks.length,
  };
  deedsOf(run).push(deed);
  return deed;
}

const goesPastControls = ({ name, args }: ToolCall): boolean =>
  ['navigate', 'run_js'].includes(name) || (name === 'http_request' && (args.method ?? 'GET') !== 'GET');

/** Only where an effect would have been seen: a phone, a canvas and the state of a checkbox tell of none. */
function hasNoEffect({ response, changes = [], effectObserved, ...result }: ToolCallResult): boolean {
  const { clickTarget: target, events } = response;
  const isBlind = result.groundingCanvasDominant === true || isPropertyOnlyEffectTarget(target);
  const isStill = changes.every(isTicking) && !events?.recentWrites?.length;
  return !isBlind && isStill && (effectObserved === false || target?.disabled === true);
}

/** What a click has begun may only show at the next look. */
export function noteLateEffect(run: PlanRun, { response, changes = [] }: ToolCallResult): void {
  const deed = deedsOf(run).at(-1);
  deed?.dialogs.push(...dialogsIn(response.note));
  if (deed?.isInVain && !changes.every(isTicking)) deed.isInVain = false;
}

export const fileNameOf = (path: string): string => path.split(/[\\/]/).at(-1)!;

/** The Enter key uses the button of a form, and files need no click at all. A script is not what people do. */
const isUnseenClick = ({ name, args }: ToolCall, { changes = [] }: ToolCallResult): boolean =>
  name === 'upload_file' || (changes.length > 0 && (args.pressEnter === true || keysOf(args) === 'Enter'));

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

export const textOfStep = ({ tokenTimestamp }: PlanRun, { step }: StepFacts): string =>
  resolveTokens(step.text, tokenTimestamp);

export const controlsOf = (run: PlanRun, step: StepFacts): StepControls =>
  readControls(textOfStep(run, step));

export const deedsUnder = (run: PlanRun, step: StepFacts): Deed[] =>
  deedsOf(run).filter(deed => deed.step === step);

/** Its own deeds, and those around it that were for no other step. */
export function deedsFor(run: PlanRun, step: StepFacts): Deed[] {
  const mayBeMeant = (deed: Deed) => deed.isNameless || speaksOf(run, step, deed);
  return [...deedsUnder(run, step), ...spareDeedsAround(run, step).filter(mayBeMeant)];
}

function spareDeedsAround(run: PlanRun, step: StepFacts): Deed[] {
  const neighbours = neighboursOf(run, step);
  return [
    ...(neighbours[0] ? [] : unmarkedDeeds(run, step)),
    ...neighbours.flatMap(other => (other ? spareDeeds(run, other) : [])),
  ];
}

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
  const opener = earlier[opening];
  const deeds = new Set([
    ...(opener ? deedsFor(run, opener) : []),
    ...answering.flatMap(each => deedsUnder(run, each)),
  ]);
  const answered = [...deeds]
    .flatMap(({ isScript, dialogs }) => (isScript ? [] : dialogs))
    .filter(dialog => isAnsweredSo(dialog, wanted, controlsOf(run, step)));
  return answered.length >= answering.filter(each => wantedBy(each) === wanted).length;
}

/** From before the first marker, without those that earlier steps ask for: one click sends no form twice. */
function unmarkedDeeds(run: PlanRun, { index }: StepFacts): Deed[] {
  const earlier = run.steps.slice(0, index - 1).filter(({ isVerify }) => !isVerify);
  const counts = new Map<string, number>();
  const unmarked = deedsOf(run).filter(({ step }) => !step);
  return unmarked.filter(deed => {
    const name = wordsOnly(deed.names[0] ?? deed.written);
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return count > earlier.filter(step => speaksOf(run, step, deed)).length;
  });
}

/** The steps before and after it under which something was done. */
function neighboursOf(run: PlanRun, step: StepFacts): (StepFacts | undefined)[] {
  const hasDeeds = (other: StepFacts) => deedsUnder(run, other).length > 0;
  return [run.steps.slice(0, step.index - 1).findLast(hasDeeds), run.steps.slice(step.index).find(hasDeeds)];
}

/** All that was done around it was for other steps, so it was not done under another name either. */
export const cannotHaveBeenDone = (run: PlanRun, step: StepFacts): boolean =>
  deedsUnder(run, step).every(isNoUse) &&
  spareDeedsAround(run, step).every(isNoUse) &&
  !neighboursOf(run, step).some(other => other && deedsUnder(run, other).some(deed => deed.isNameless));

/** What the step does not speak of, and what was done more often than it asks for. */
function spareDeeds(run: PlanRun, step: StepFacts): Deed[] {
  const used = new Set<string>();
  return deedsUnder(run, step).filter(deed => {
    const name = wordsOnly(deed.names[0] ?? deed.written);
    const isRepeated = used.has(name);
    used.add(name);
    return isRepeated || !speaksOf(run, step, deed);
  });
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
