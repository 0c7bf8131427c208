// What one call was for and what came of it, in a form that can be compared with the calls before.
import { pageTextOf } from '../actions/actionResponse.ts';
import { readableTexts } from '../actions/readableTexts.ts';
import type { EnvState, PageChange } from '../contracts/browserService.ts';
import type { ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { pageKey } from '../reading/urls.ts';
import { textOf, withoutNumbers } from '../reading/words.ts';
import { canvasPixelProgressEnabled, hashScreenshotSample } from '../supervision/canvasProgress.ts';
import { isBrowserAction } from '../tools/browserTools.ts';
import { isMobileAction } from '../tools/mobileTools.ts';
import { buildKey, LOOKS, SCROLL_ACTIONS } from './actionKey.ts';

export interface Outcome {
  /** The page that it led to; empty on a phone. */
  page: string;
  /** The control or place that it was for. None when it only looked or scrolled, or did not take place. */
  target?: string;
  /** What it entered there. */
  value?: string;
  /** Without what goes on by itself. */
  changes: readonly PageChange[];
  /** The control has reacted, if only by its looks. */
  hasReacted: boolean;
  /** Something on the page goes on by itself, so every picture of it is another one. */
  isRestless: boolean;
  /** What the agent can read now: the screen, what a script brought back, and on a canvas a picture's checksum. */
  sights: readonly string[];
  /** Its checksum, where there is nothing to read. */
  picture?: string;
  /** Requests that the server accepted, by method and address without its query. */
  writes: readonly string[];
  /** What the agent has found out and kept, in its own words. */
  finding?: string;
}

export const actsOnApp = (name: string): boolean => isBrowserAction(name) || isMobileAction(name);

/** False when the call was refused or failed. */
export function hasTakenPlace({ name }: ToolCall, { response, isMetaTool = false }: ToolCallResult): boolean {
  if (response.status === 'error' || response.error || response.reason) return false;
  // Who answers an action without carrying it out says so in this way. But a look that was answered from memory has shown it.
  return !isMetaTool || !actsOnApp(name) || (LOOKS.has(name) && response.status === 'ok');
}

export function outcomeOf(call: ToolCall, result: ToolCallResult): Outcome {
  const { response, observation, finding } = result;
  const { url = '', changes = [], metadata } = observation ?? {};
  const isDeed = actsOnApp(call.name) && !LOOKS.has(call.name) && !SCROLL_ACTIONS.has(call.name);
  const value = textOf(call.args.text) || textOf(call.args.value);
  const writes = response.events?.recentWrites ?? [];
  const hasReacted = metadata?.effectObserved === true;
  const ownChanges = changes.filter(change => (hasReacted ? mayAnswer(change) : !isTicking(change)));
  const hasOnlyTicked = changes.length > 0 && ownChanges.length === 0;
  return {
    page: pageKey(url) ?? '',
    ...(isDeed && hasTakenPlace(call, result) && { target: targetOf(call, result), ...(value && { value }) }),
    changes: ownChanges,
    hasReacted,
    isRestless: changes.some(isTicking),
    ...(observation ? sightsOf(observation, hasOnlyTicked) : { sights: [] }),
    writes: writes
      .filter(({ status }) => status > 0 && status < 400)
      .map(({ method, url }) => `${method} ${url.split('?', 1)}`),
    ...(finding && { finding }),
  };
}

const CLOCK = /\d:\d\d|\d ?(?:s|sec|seconds?|sekunden?|secondes?|segundos?)(?!\p{L})/iu;
/** The time and nothing else. */
const TIME = /^\d{1,2}:\d\d(?::\d\d)?(?: ?[ap]\.?m\.?)?$/i;
/** A time that can be chosen is a control, or an entry of a list. */
const PLAIN_TEXTS: ReadonlySet<string> = new Set(['time', 'timer', 'text', 'generic', 'paragraph', 'status']);

/** Clocks do it all the time, and many are not there before they first do. A counter does it when the page reacts. */
export const isTicking = ({ what, role, name, before = '', after = '' }: PageChange): boolean =>
  what === 'text'
    ? withoutNumbers(before) === withoutNumbers(after)
    : ['came', 'gone'].includes(what) && PLAIN_TEXTS.has(role) && TIME.test(name);

/** Whether the page may have done it in answer to an action: a counter goes on then, and a clock always. */
export const mayAnswer = (change: PageChange): boolean =>
  !isTicking(change) || !CLOCK.test(change.after ?? change.name);

/** By its name where it has one: references change whenever a page draws itself anew. Counters in names go on. */
function targetOf({ name, args }: ToolCall, { response }: ToolCallResult): string {
  const { clickTarget, typedIntoField } = response;
  const found = clickTarget ? clickTarget.accessibleName || clickTarget.text : textOf(typedIntoField);
  const label = found || textOf(args.label);
  return label ? `${name} ${withoutNumbers(label).toLowerCase()}` : buildKey({ name, args });
}

function sightsOf(observation: EnvState, hasOnlyTicked: boolean): Pick<Outcome, 'sights' | 'picture'> {
  const { screenshot, canvasDominant } = observation;
  const texts = readableTexts(pageTextOf(observation));
  const answers = answersIn(observation);
  const sights = [...(hasOnlyTicked ? [] : texts.filter(text => !TIME.test(text))), ...answers];
  const picture = screenshot && `picture ${hashScreenshotSample(screenshot)}`;
  if (canvasDominant)
    return { sights: picture && canvasPixelProgressEnabled() ? [...sights, picture] : sights };
  return { sights, ...(picture && texts.length + answers.length === 0 && { picture }) };
}

/** What a script or a request of the agent brought back. */
const answersIn = ({ metadata }: EnvState): string[] =>
  [metadata?.jsResult?.value, metadata?.httpResponse?.body].filter(text => text !== undefined);
