// Whether an app has closed by itself. Android often starts it anew at once, so only its process tells.
import type { ScreenElement } from '../contracts/mobileService.ts';

/**
 * What the host knows of the app's process: how often apps have ended by then for other reasons than their own, and its number
 * if it runs. To find the reasons, the host has to hear which number was known.
 */
type Ask = (known?: string) => Promise<string>;

/** Follows the app under test while it is in front: others are closed to save memory. */
export class PhoneProcess {
  #known: string | undefined;
  #inFront: string | undefined;

  /** Before an action that may bring it down. */
  async know(app: string, ask: Ask): Promise<void> {
    if (this.#inFront === app) this.#known ??= await ask();
  }

  /** It is started or stopped on purpose. */
  forget(): void {
    this.#known = undefined;
  }

  see(elements: readonly ScreenElement[]): void {
    this.#inFront = elements.find(({ app }) => app)?.app;
  }

  /** After a look. */
  async hasClosed(app: string, ask: Ask): Promise<boolean> {
    const before = this.#known;
    const [ends, process] = before?.split(' ') ?? [];
    const now = before === undefined ? undefined : await ask(process);
    this.#known = this.#inFront === app ? now : undefined;
    return !!process && now !== before && now!.startsWith(`${ends} `);
  }
}
