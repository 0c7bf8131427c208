// Whether an app has closed by itself. Android often starts it anew at once, so only its process tells.
import type { MobileConfig } from '@zorvanta/shared-types';
import type { ScreenElement } from '../contracts/mobileService.ts';

/**
 * What the host knows of the app's process: how often apps have ended by then for other reasons than their own, and its number
 * if it runs. To find the reasons, the host has to hear which number was known, and whether something else covered the app.
 */
type Ask = (app: string, known?: string, isCovered?: boolean) => Promise<string>;

/** Follows the app under test, also behind what it has opened: many crash when a photo or a permission comes back. */
export class PhoneProcess {
  #known: string | undefined;
  /** What was in front when that was asked. */
  #inFrontThen: string | undefined;
  /** Whose process that is. */
  #app = '';
  #hasStayed = false;
  /** At the latest look, and at the one before. */
  #inFront: string | undefined;
  #before: string | undefined;

  /** The app under test; where the project names none, the one that the phone shows. */
  appOf({ appIdentifier }: MobileConfig = {}): string {
    return appIdentifier || this.#inFront || '';
  }

  /** Before an action that may bring it down. Some phones do not tell whose screen it is. */
  async know(app: string, ask: Ask): Promise<void> {
    if (app !== this.#app) this.forget();
    this.#app = app;
    if (!app || !this.#inFront || this.#known !== undefined) return;
    this.#inFrontThen = this.#inFront;
    this.#known = await ask(app);
  }

  /** It is started or stopped on purpose. */
  forget(): void {
    this.#known = undefined;
  }

  see(elements: readonly ScreenElement[]): void {
    this.#before = this.#inFront;
    this.#inFront = elements.find(({ app }) => app)?.app;
  }

  /** It is in front again as it was left, and not as one that has begun anew. */
  get hasComeBack(): boolean {
    return this.#hasStayed && this.#inFront === this.#app && this.#before !== this.#app;
  }

  /** After a look: the app that is gone, by its own fault or by that of a phone which was lost, or has ended it. */
  async findClosed(ask: Ask): Promise<{ app: string; isFault: boolean } | undefined> {
    const [before, app, then] = [this.#known, this.#app, this.#inFrontThen];
    const [ends, process] = before?.split(' ') ?? [];
    const now = before === undefined ? undefined : await ask(app, process, this.#before !== app);
    this.#known = now;
    this.#inFrontThen = this.#inFront;
    this.#hasStayed = !!process && now === before;
    const [endsNow, processNow] = now?.split(' ') ?? [];
    if (!process || processNow === process) return undefined;
    const isFault = endsNow === ends;
    // What ends behind another app begins anew when somebody goes back to it.
    const isMissed = then === app && this.#inFront !== app;
    return isFault || isMissed ? { app, isFault } : undefined;
  }
}
