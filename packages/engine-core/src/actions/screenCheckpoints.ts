import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type { RuntimeHooks } from '../contracts/runtime.ts';
import { quickHash } from '../runtime/quickHash.ts';
import { OBSERVATION_STATE_CHANGING_WEB_ACTIONS } from '../tools/browserTools.ts';
import { isMobileAction, OBSERVATION_STATE_CHANGING_MOBILE_ACTIONS } from '../tools/mobileTools.ts';

const COMPARED_SCREEN_TEXT = 2000;

export type ScreenCheckpointsHost = Pick<RuntimeHooks, 'isObservationCheckpointEnabled'>;

/** Sees to it that an exploring agent notes down a screen before it leaves it: afterwards it has forgotten. */
export class ScreenCheckpoints {
  /** Null before any screen was seen. */
  currentObservationScreenKey: string | null = null;
  readonly checkpointedObservationScreenKeys = new Set<string>();
  readonly #host: ScreenCheckpointsHost;

  constructor(host: ScreenCheckpointsHost) {
    this.#host = host;
  }

  updateObservationScreenState(url?: string, screenContent?: string): void {
    const address = textOf(url);
    const screen = textOf(screenContent);
    if (!address && !screen) return;
    this.currentObservationScreenKey = `${address}|${quickHash(screen.slice(0, COMPARED_SCREEN_TEXT))}`;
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
