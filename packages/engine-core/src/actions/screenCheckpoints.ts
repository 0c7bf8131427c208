import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type { RuntimeHooks } from '../contracts/runtime.ts';
import { quickHash } from '../runtime/quickHash.ts';
import { OBSERVATION_STATE_CHANGING_WEB_ACTIONS } from '../tools/browserTools.ts';
import { isMobileAction, OBSERVATION_STATE_CHANGING_MOBILE_ACTIONS } from '../tools/mobileTools.ts';
import { readableTexts } from './readableTexts.ts';

const COMPARED_SCREEN_TEXT = 2000;

export type ScreenCheckpointsHost = Pick<RuntimeHooks, 'isObservationCheckpointEnabled'>;

/** Sees to it that an exploring agent notes down a screen before it leaves it: afterwards it has forgotten. */
export class ScreenCheckpoints {
  /** Null before any screen was seen. */
  currentObservationScreenKey: string | null = null;
  readonly checkpointedObservationScreenKeys = new Set<string>();
  readonly #host: ScreenCheckpointsHost;
  #address = '';
  /** All that could be read at this address since the agent came there. */
  #knownTexts = new Set<string>();

  constructor(host: ScreenCheckpointsHost) {
    this.#host = host;
  }

  /** Answers with what could not be read there before. Clocks and counters go on by themselves, so numbers are no news. */
  updateObservationScreenState(url?: string, screenContent?: string): string[] {
    const address = textOf(url);
    const texts = readableTexts(textOf(screenContent));
    if (!address && texts.length === 0) return [];
    const isFirst = this.currentObservationScreenKey === null;
    const isSameAddress = !isFirst && address === this.#address;
    const newTexts = texts.filter(text => !this.#knownTexts.has(text));
    const knownForms = new Set([...this.#knownTexts].map(withoutNumbers));
    this.#address = address;
    this.#knownTexts = new Set(isSameAddress ? [...this.#knownTexts, ...texts] : texts);

    // Without any new text, it is still the same screen.
    const key = `${address}|${quickHash(texts.join('\n').slice(0, COMPARED_SCREEN_TEXT))}`;
    const isKnown = this.checkpointedObservationScreenKeys.has(key);
    if (!isSameAddress || newTexts.length > 0 || isKnown) this.currentObservationScreenKey = key;
    return isFirst ? [] : newTexts.filter(text => !knownForms.has(withoutNumbers(text)));
  }

  markObservationCheckpoint(): void {
    if (this.currentObservationScreenKey !== null)
      this.checkpointedObservationScreenKeys.add(this.currentObservationScreenKey);
  }

  maybeBlockForObservationCheckpoint(call: ToolCall, context: ToolCallContext): ToolCallResult | null {
    const screen = this.currentObservationScreenKey;
    if (!this.#host.isObservationCheckpointEnabled(context) || screen === null) return null;
    if (!this.isObservationStateChangingAction(call, context)) return null;
    if (this.checkpointedObservationScreenKeys.has(screen)) return null;
    return {
      response: {
        status: 'observation_required',
        reason: 'checkpoint current screen before leaving or changing it; requested action was not executed',
        instruction:
          'Call log_observation now. Use decision="capture" for exact facts required as future inputs, stable locators, expected outcomes, or fixed prices/amounts; use context_only for screen inventory/current-state notes; use decision="none" only if nothing durable needs to be preserved. Then retry the same action.',
      },
      isMetaTool: true,
    };
  }

  isObservationStateChangingAction({ name, args }: ToolCall, { isMobile }: ToolCallContext): boolean {
    if (!isMobile || !isMobileAction(name)) return OBSERVATION_STATE_CHANGING_WEB_ACTIONS.has(name);
    if (name === 'mobile_press_button') return ['BACK', 'HOME'].includes(String(args.button).toUpperCase());
    return OBSERVATION_STATE_CHANGING_MOBILE_ACTIONS.has(name);
  }
}

/** Callers pass on what pages and models gave them. */
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

const withoutNumbers = (text: string): string => text.replace(/\d+/g, '0');
