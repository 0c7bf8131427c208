// Sees to it that a finger hits what the agent has seen, however much has moved since.
import type { IMobileMcpService, Rectangle, ScreenElement } from '../contracts/mobileService.ts';
import type { Point } from './mobileCoordinates.ts';
import type { PhoneReader } from './phoneReader.ts';
import { type Aimed, hasGone, MISSED, ON_KEYBOARD, type PhoneScreen } from './phoneScreen.ts';
import { isWithin } from './phoneThings.ts';
import { looksSame } from './sameLook.ts';

/** Whoever does something else between two looks, such as scrolling or sending a search, expects another screen. */
const STAYING: ReadonlySet<unknown> = new Set([
  'mobile_tap',
  'mobile_long_press',
  'mobile_type_text',
  'mobile_type_credential',
]);

interface Tap extends Point {
  sessionId: string;
  /** What was done since the last sight, this tap included. */
  deeds: readonly unknown[];
  signal: AbortSignal | undefined;
}

export class PhoneAim {
  readonly #phones: Pick<IMobileMcpService, 'takeScreenshot'>;
  readonly #reader: PhoneReader;
  readonly #screen: PhoneScreen;
  /** What the same answer has done, up to the latest look of somebody else. */
  #earlier: readonly unknown[] = [];
  /** Where something went before it was tapped. The agent was told to tap it at once when it comes again. */
  #awaited: Rectangle | undefined;
  /** The sight by which the latest tap was aimed, if it was refused. */
  #refused: object | undefined;
  /** The sight after which the phone did not tell its screen. While a film runs, it tries for ten seconds each time. */
  #silent: object | undefined;

  constructor(phones: Pick<IMobileMcpService, 'takeScreenshot'>, reader: PhoneReader, screen: PhoneScreen) {
    this.#phones = phones;
    this.#reader = reader;
    this.#screen = screen;
  }

  /** By now, the agent has seen all that others have looked at. */
  beginAnswer(): void {
    this.#earlier = [];
    this.#screen.catchUp();
  }

  /** Whether it still aims at what it saw before these deeds: the rest of its answer is written already. */
  keepsSight(deeds: readonly unknown[], isFollowed: boolean | undefined): boolean {
    const all = [...this.#earlier, ...deeds];
    const isKept = isFollowed === true && all.every(deed => STAYING.has(deed));
    this.#earlier = isKept ? all : [];
    return isKept;
  }

  /** `missed` holds only if the tap has no effect. Throws where it would hit something else than was meant. */
  async take(now: Tap): Promise<Aimed & { missed?: string; remark?: string }> {
    const tap = { ...now, deeds: [...this.#earlier, ...now.deeds] };
    const { x, y, deeds } = tap;
    // Of several actions in one answer, only the first one meets the screen as it was listed.
    const isFirst = deeds.length === 1;
    if (isFirst) await this.#learnScreen(tap);
    else if (this.#isAwaited(tap)) return { x, y };
    const aimed = this.#follow(tap, await this.#lookAgain(tap));
    if (aimed.clickTarget || now.deeds.length > 1) return aimed;
    return {
      ...aimed,
      ...(this.#screen.hasMissed(x, y) && { missed: MISSED }),
      ...(isFirst && this.#screen.isBeneathKeyboard(x, y) && { remark: ON_KEYBOARD }),
    };
  }

  /** A busy phone does not always tell what it shows, and of a tap without a name nobody knows whether it was the right one. */
  async #learnScreen({ sessionId, signal }: Tap): Promise<void> {
    if (this.#screen.isUntold) this.#screen.learn(await this.#reader.glimpse(sessionId, signal));
  }

  /** Another look would take as long as it stays, and nobody knows yet whether it comes. */
  #isAwaited({ x, y }: Tap): boolean {
    const isHere = this.#awaited !== undefined && isWithin({ x, y, width: 0, height: 0 }, this.#awaited);
    if (isHere) this.#awaited = undefined;
    return isHere;
  }

  /** Empty where the screen is still as the agent has seen it, or does not tell. */
  async #lookAgain(tap: Tap): Promise<ScreenElement[]> {
    const { sessionId, x, y, deeds, signal } = tap;
    const { sight, isTold } = this.#screen;
    if (!isTold || this.#silent === sight) return [];
    const mayHaveMoved =
      deeds.length > 1
        ? deeds.every(deed => STAYING.has(deed))
        : this.#screen.guestAt(x, y) || (await this.#isOther(tap));
    if (!mayHaveMoved) return [];
    const elements = await this.#reader.glimpseBeforeTap(sessionId, signal);
    if (elements.length === 0) this.#silent = sight;
    return elements;
  }

  /**
   * What an agent does at one go, or a banner that comes while it thinks, may move the screen under its finger: "Cancel order"
   * would be tapped in place of "Pay".
   */
  #follow({ x, y, deeds }: Tap, elements: readonly ScreenElement[]): Aimed {
    const { sight } = this.#screen;
    // Of offers that take turns, nobody would ever tap one.
    const isRestless = this.#refused !== undefined && this.#refused !== sight;
    this.#refused = undefined;
    if (elements.length === 0) return { x, y, clickTarget: this.#screen.touch(x, y) };
    const isUntouched = deeds.length === 1;
    if (isUntouched) this.#demandGuest({ x, y }, elements);
    const aimed = this.#screen.aimAnew({ x, y }, elements, isUntouched && !isRestless);
    if (!('instead' in aimed)) return aimed;
    this.#refused = sight;
    const there = aimed.instead ? `"${aimed.instead}" stands there by now` : 'nothing stands there any more';
    throw new Error(
      `The screen has changed since you looked, and ${there}, so nothing was tapped. Look at it before you go on.`,
    );
  }

  /** While the agent thought, an "Undo" may have gone. What lies beneath would be tapped, and the app blamed for it. */
  #demandGuest({ x, y }: Point, elements: readonly ScreenElement[]): void {
    const guest = this.#screen.guestAt(x, y);
    if (!guest || !hasGone(guest, elements)) return;
    this.#awaited = guest.area;
    throw new Error(
      `"${guest.name}" has gone by itself since the last look, so nothing was tapped. That is no fault of the app: bring it back, and tap it in the same answer as what brings it.`,
    );
  }

  /** By a picture, which takes a phone less time than to tell its elements. Without one, the tap tells what is wrong. */
  async #isOther({ sessionId, signal }: Tap): Promise<boolean> {
    const { picture } = this.#screen;
    const now = picture && (await this.#phones.takeScreenshot(sessionId, signal).catch(() => undefined));
    return !!now && !(await looksSame(picture, now.base64));
  }
}
