import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type { RuntimeHooks } from '../contracts/runtime.ts';
import { pageKey } from '../reading/urls.ts';
import { OBSERVATION_STATE_CHANGING_WEB_ACTIONS } from '../tools/browserTools.ts';
import { isMobileAction, OBSERVATION_STATE_CHANGING_MOBILE_ACTIONS } from '../tools/mobileTools.ts';

/** So much an agent may do on a page before it is reminded. */
const DEEDS_WITHOUT_NOTE = 25;

const REMINDER =
  'You have noted nothing down for a while, and what leaves this conversation is forgotten. Call log_observation for exact facts that later steps need or that the result has to show.';

/** A call of one of them, anywhere in the same answer, is a look at the page. */
const NOTES: ReadonlySet<string> = new Set(['log_observation', 'report_issue']);

export type ScreenCheckpointsHost = Pick<RuntimeHooks, 'isObservationCheckpointEnabled'>;

/**
 * Reminds an exploring agent to note down what it finds: once a page has left the conversation, its facts are forgotten.
 * The reminder costs one call and never comes twice in a row, so that no work is lost to it.
 */
export class ScreenCheckpoints {
  /** Null before any page was seen; a phone shows none. */
  currentObservationScreenKey: string | null = null;
  readonly checkpointedObservationScreenKeys = new Set<string | null>();
  readonly #host: ScreenCheckpointsHost;
  #deedsWithoutNote = 0;
  #owesReminder = false;

  constructor(host: ScreenCheckpointsHost) {
    this.#host = host;
  }

  /** A panel that opens is no new page, nor is another list on it. */
  updateObservationScreenState(url?: string): void {
    if (url) this.currentObservationScreenKey = pageKey(url) ?? url;
  }

  markObservationCheckpoint(): void {
    this.checkpointedObservationScreenKeys.add(this.currentObservationScreenKey);
    this.#deedsWithoutNote = 0;
  }

  maybeBlockForObservationCheckpoint(call: ToolCall, context: ToolCallContext): ToolCallResult | null {
    if (!this.#host.isObservationCheckpointEnabled(context)) return null;
    if (!this.isObservationStateChangingAction(call, context)) return null;
    const isNoted =
      this.checkpointedObservationScreenKeys.has(this.currentObservationScreenKey) ||
      context.calls.some(({ name }) => NOTES.has(name));
    this.#deedsWithoutNote = isNoted ? 0 : this.#deedsWithoutNote + 1;
    // Nobody can have noted what an earlier action of the same answer has just shown.
    if (this.#deedsWithoutNote <= DEEDS_WITHOUT_NOTE || context.callIndex > 0) return null;
    this.#deedsWithoutNote = 0;
    if (context.calls.length > 1) {
      this.#owesReminder = true;
      return null;
    }
    return {
      response: {
        status: 'observation_required',
        reason:
          'you have noted nothing down for a while, and what leaves this conversation is forgotten; the action was not carried out',
        instruction:
          'Send the action again together with log_observation in one answer. Use decision="capture" for exact facts that later steps need or that the result has to show, and decision="none" when there are none.',
      },
      isMetaTool: true,
    };
  }

  /** For an action that was carried out: to refuse it would cost all that the agent has sent with it. */
  takeReminder(): string | undefined {
    const owesReminder = this.#owesReminder;
    this.#owesReminder = false;
    return owesReminder ? REMINDER : undefined;
  }

  isObservationStateChangingAction({ name, args }: ToolCall, { isMobile }: ToolCallContext): boolean {
    if (!isMobile || !isMobileAction(name)) return OBSERVATION_STATE_CHANGING_WEB_ACTIONS.has(name);
    if (name === 'mobile_press_button') return ['BACK', 'HOME'].includes(String(args.button).toUpperCase());
    return OBSERVATION_STATE_CHANGING_MOBILE_ACTIONS.has(name);
  }
}
