// Asks a phone what is on its screen, also while that comes to rest.
import type { IMobileMcpService, ScreenElement } from '../contracts/mobileService.ts';
import { isPhoneLost } from '../errors/deviceErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import { pause } from '../ground/abort.ts';
import { readElements } from './mobileElements.ts';
import { textInAnswer } from './mobileServerCalls.ts';
import type { PhoneScreen } from './phoneScreen.ts';

/** The screen comes to rest in this time. */
const REST_MS = 3000;
/** What is there to be read stays longer. */
const GLIMPSE_DELAY = 600;

export class PhoneReader {
  readonly #mobileMcp: Pick<IMobileMcpService, 'callTool'>;
  /** How long the phone took at last to tell what it shows. */
  #listingMs = 0;

  constructor(mobileMcp: Pick<IMobileMcpService, 'callTool'>) {
    this.#mobileMcp = mobileMcp;
  }

  /** Looks in between, if it gets the screen: "Saved" or "No connection" may be gone by then. */
  async waitForRest(
    sessionId: string,
    screen: Pick<PhoneScreen, 'glimpse'> | undefined,
    signal?: AbortSignal,
  ): Promise<void> {
    const end = Date.now() + REST_MS;
    // On a slow phone one look has to do, and on a very slow one none, or each step would take twice as long.
    while (screen && Date.now() + Math.max(this.#listingMs, GLIMPSE_DELAY) < end) {
      await pause(GLIMPSE_DELAY, signal);
      try {
        screen.glimpse(await this.glimpse(sessionId, signal));
      } catch {
        // The look that follows tells why.
        signal?.throwIfAborted();
        break;
      }
    }
    await pause(Math.max(end - Date.now(), 0), signal);
  }

  /** The agent does not get to see it yet, and goes on aiming at what it has seen. */
  glimpse(sessionId: string, signal?: AbortSignal): Promise<ScreenElement[]> {
    return this.#ask(sessionId, { isGlimpse: true }, signal);
  }

  /** Without the keyboard that a tap before has brought, as a tap will find it. */
  glimpseBeforeTap(sessionId: string, signal?: AbortSignal): Promise<ScreenElement[]> {
    return this.#ask(sessionId, { isGlimpse: true, isBeforeTap: true }, signal);
  }

  list(sessionId: string, signal?: AbortSignal): Promise<ScreenElement[]> {
    return this.#ask(sessionId, {}, signal);
  }

  /** Empty when it cannot be told: the picture has to do then. */
  async #ask(sessionId: string, how: object, signal?: AbortSignal): Promise<ScreenElement[]> {
    const start = Date.now();
    try {
      const tool = 'mobile_list_elements_on_screen';
      const answer = await this.#mobileMcp.callTool(sessionId, tool, { format: 'json', ...how }, signal);
      const listing = textInAnswer(answer);
      if (!answer.isError && listing) return readElements(listing);
      console.warn('[MobileElements] No text content returned from mobile_list_elements_on_screen');
    } catch (error) {
      // Of a locked phone, too, a picture can be taken.
      if (isPhoneLost(messageOf(error))) throw error;
      // The message of a parser quotes what it read, which may be a typed secret.
      const reason = error instanceof SyntaxError ? 'the answer is no JSON' : messageOf(error);
      console.warn('[MobileElements] No elements:', reason);
    } finally {
      this.#listingMs = Date.now() - start;
    }
    return [];
  }
}
