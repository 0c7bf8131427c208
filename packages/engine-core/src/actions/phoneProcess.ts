// Whether an app has closed by itself. Android often starts it anew at once, so only its process tells.
import type { ScreenElement } from '../contracts/mobileService.ts';

/**
 * What the host knows of the app's process: how often apps have ended by then for other reasons than their own, and its number
 * if it runs. To find the reasons, the host has to hear which number was known, and whether something else covered the app.
 */
type Ask = (known?: string, isCovered?: boolean) => Promise<string>;

/** Follows the app under test, also behind what it has opened: many crash when a photo or a permission comes back. */
export class PhoneProcess {
  #known: string | undefined;
  /** At the latest look, and at the one before. */
  #inFront: string | undefined;
  #before: string | undefined;

  /** Before an action that may bring it down. Some phones do not tell whose screen it is. */
  async know(app: string, ask: Ask): Promise<void> {
    if (app && this.#inFront) this.#known ??= await ask();
  }

  /** It is started or stopped on purpose. */
  forget(): void {
    this.#known = undefined;
  }

  see(elements: readonly ScreenElement[]): void {
    this.#before = this.#inFront;
    this.#inFront = elements.find(({ app }) => app)?.app;
  }

  /** After a look. */
  async hasClosed(app: string, ask: Ask): Promise<boolean> {
    const before = this.#known;
    const [ends, process] = before?.split(' ') ?? [];
    const now = before === undefined ? undefined : await ask(process, this.#before !== app);
    this.#known = now;
    return !!process && now !== before && now!.startsWith(`${ends} `);
  }
}
