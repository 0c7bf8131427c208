// What one call was for and what came of it, in a form that can be compared with the calls before.
import { readableTexts } from '../actions/readableTexts.ts';
import type { EnvStateMetadata, PageChange } from '../contracts/browserService.ts';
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
  changes: readonly PageChange[];
  /** What the agent can read now: the screen, what a script brought back, and on a canvas a picture's checksum. */
  sights: readonly string[];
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
  const { response, changes = [], finding, effectObserved } = result;
  const isDeed = actsOnApp(call.name) && !LOOKS.has(call.name) && !SCROLL_ACTIONS.has(call.name);
  const value = textOf(call.args.text) || textOf(call.args.value);
  const writes = response.events?.recentWrites ?? [];
  return {
    page: pageKey(result.loopDetectorUpdate?.url ?? '') ?? '',
    ...(isDeed && hasTakenPlace(call, result) && { target: targetOf(call, result), ...(value && { value }) }),
    changes: changes.filter(change => effectObserved || !isTicking(change)),
    sights: sightsOf(result),
    writes: writes
      .filter(({ status }) => status > 0 && status < 400)
      .map(({ method, url }) => `${method} ${url.split('?', 1)}`),
    ...(finding && { finding }),
  };
}

/** Clocks do it all the time; a counter does it when the page was seen to react. */
export const isTicking = ({ what, before = '', after = '' }: PageChange): boolean =>
  what === 'text' && withoutNumbers(before) === withoutNumbers(after);

const CLOCK = /\d:\d\d|\d ?(?:s|sec|seconds?|sekunden?|secondes?|segundos?)(?!\p{L})/iu;

/** Whether the page may have done it in answer to an action: a counter goes on then, and a clock always. */
export const mayAnswer = (change: PageChange): boolean =>
  !isTicking(change) || !CLOCK.test(change.after ?? '');

/** By its name where it has one: references change whenever a page draws itself anew. Counters in names go on. */
function targetOf({ name, args }: ToolCall, { response }: ToolCallResult): string {
  const { clickTarget, typedIntoField } = response;
  const found = clickTarget ? clickTarget.accessibleName || clickTarget.text : textOf(typedIntoField);
  const label = found || textOf(args.label);
  return label ? `${name} ${withoutNumbers(label).toLowerCase()}` : buildKey({ name, args });
}

function sightsOf(result: ToolCallResult): string[] {
  const { loopDetectorUpdate: update, screenshotBase64 } = result;
  if (!update) return [];
  const texts = [...readableTexts(update.screenContent ?? ''), ...answersIn(result)];
  const isDrawn = update.canvasDominant ? canvasPixelProgressEnabled() : texts.length === 0;
  return isDrawn && screenshotBase64
    ? [...texts, `picture ${hashScreenshotSample(screenshotBase64)}`]
    : texts;
}

/** What a script or a request of the agent brought back. */
function answersIn({ response }: ToolCallResult): string[] {
  const { jsResult, httpResponse } = response as Pick<EnvStateMetadata, 'jsResult' | 'httpResponse'>;
  return [jsResult?.value, httpResponse?.body].filter(text => text !== undefined);
}
