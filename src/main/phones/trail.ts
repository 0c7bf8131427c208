// How agents got to what a phone shows. A link may lead to anybody's page, and people who write in an app can put one there.
// Its buttons are the app's own, though some open what people have entered.
import type { Rectangle, ScreenElement } from '@zorvanta/engine-core';
import { ACCOUNT_WORDS, areaOf, isWithin, loginBehind, sizeOf } from '@zorvanta/engine-core/browser';

export const FIELD = /(?:EditText|Text(?:Field|Area)|SearchField|AutoCompleteTextView)$/;
const CHOICE = /(?:CheckBox|CheckedTextView|RadioButton|Switch\w*|Toggle(?:Button)?|Spinner|SeekBar|Slider)$/;
const BUTTON = /Button$/;
/** Its icons open apps, as the phone's owner has them. */
export const HOME_SCREEN = /launcher|springboard|^com\.(?:miui|sonymobile)\.home$/i;
/** Where the phone asks which app is to open what another one has led to. */
const CHOOSER = /^android$|intentresolver$/;
/** Their buttons open links as well, whoever has sent them. */
const NOTIFICATIONS = 'com.android.systemui';
/** Where the phone asks whether an app may do something, mostly at its first start. */
const PERMISSION = /(?:permissioncontroller|packageinstaller)$/;
/** "shop.test/login", for a field that opens it */
const ADDRESS = /^\s*(?:https?:\/\/|(?:(?:[\p{L}\p{N}_-]+\.)+\p{L}{2,}|\d+(?:\.\d+){3})(?:[:/?#]|\s*$))/iu;

/** Whole words: "Visit Central Lamps" is none of them. */
const SIGN_IN = new RegExp(
  `(?<!\\p{Script=Latin})(?:${ACCOUNT_WORDS.signIn}|${ACCOUNT_WORDS.account})(?!\\p{Script=Latin})`,
  'iu',
);
const ASKS_WHO = new RegExp(`${ACCOUNT_WORDS.user}|${ACCOUNT_WORDS.password}`, 'iu');

export interface Point {
  x: number;
  y: number;
}

/** What people can tap has a place. */
interface PlacedElement extends ScreenElement {
  area: Rectangle;
}

interface Answers {
  isRunning(app: string): Promise<boolean>;
  /** Be it beneath a dialog. */
  showsPage(app: string): Promise<boolean>;
  /** Of the web page there. */
  readAddresses(shown: string | undefined, at: Point): Promise<string[]>;
}

/** And nothing of the phone itself. */
export const isAnApp = (name: string): boolean =>
  name !== NOTIFICATIONS && ![HOME_SCREEN, CHOOSER, PERMISSION].some(kind => kind.test(name));

/** The way through one app on one phone, whichever agent went it. */
export class Trail {
  /** Under test. */
  readonly app: string;
  /** Where the app itself had led before anybody followed a link. */
  own: readonly string[] = [];
  /** What the agent has opened by its address, until it follows a link there. */
  opened: string | undefined;
  /**
   * Whether the app's last button was there to sign in, by its name or by the fields around it. Others, such as "Visit the
   * seller" or that of an advertisement, open what people have entered.
   */
  signsIn = true;
  /** The page on which such a button stood, where another one had led to it. */
  from: readonly string[] = [];
  /** The name of the last one that was not there to sign in: what it has opened may be anybody's. */
  door: string | undefined;
  /** The names of those that were followed. */
  #links: string[] = [];
  /** The agent may have gone to another app by itself. */
  #isAway = false;
  #elements: readonly PlacedElement[] = [];
  /** By their titles, those that the app has shown since it began, and before any such button. */
  readonly #ownPages = new Set<string>();
  #inFront: string | undefined;
  #hasShownPage = false;
  /** Nothing was done since it was seen. */
  #isFresh = false;
  #isWhole = true;

  constructor(app: string) {
    this.app = app;
  }

  /** The app runs anew. */
  begin(): void {
    this.own = [];
    this.opened = undefined;
    this.#links = [];
    this.signsIn = true;
    this.from = [];
    this.door = undefined;
    this.#ownPages.clear();
    this.#isAway = false;
  }

  /** Some listings are not whole: they leave out links. */
  see(elements: readonly ScreenElement[], inFront: string | undefined, isWhole = true): void {
    this.#elements = elements.flatMap(element => {
      const area = areaOf(element);
      return area ? { ...element, area } : [];
    });
    this.#isWhole = isWhole;
    this.#inFront = inFront;
    this.#isFresh = true;
    this.#hasShownPage ||= elements.some(({ inPage }) => inPage);
    if (inFront === this.app) this.#isAway = false;
    const isPage = inFront === this.app && elements.some(({ inPage }) => inPage);
    if (isPage && this.#links.length === 0 && this.door === undefined) this.#ownPages.add(this.#title);
  }

  get #title(): string {
    return this.#elements.find(({ type = '', text }) => type.endsWith('WebView') && text)?.text ?? '';
  }

  /** As far as anything tells, where buttons alone have led to a page whose address nobody knows. */
  get isOnOwnPage(): boolean {
    return this.door === undefined || this.#ownPages.has(this.#title);
  }

  /** Whether nothing but the app under test has led to what this one shows. */
  isLedByApp(shown: string): boolean {
    return this.#links.length === 0 && (shown === this.app || !this.#isAway);
  }

  /** In words that the user can confirm. */
  get login(): string | undefined {
    return loginBehind(this.#links.length > 0 ? this.#links : [this.door ?? ''], this.app);
  }

  /** To be told of each action before it is carried out. */
  async follow(tool: string, args: Record<string, unknown>, answers: Answers): Promise<void> {
    const app = args.packageName ?? args.bundle_id;
    const isFresh = this.#isFresh;
    if (/^mobile_(?:click|long_press|swipe|type|press|launch|open)_/.test(tool)) this.#isFresh = false;
    if (/^mobile_(?:click|long_press)_/.test(tool)) {
      await this.#tap({ x: Number(args.x), y: Number(args.y) }, isFresh, answers);
    } else if (tool === 'mobile_type_keys' && (ADDRESS.test(String(args.text)) || this.#isInBrowsersBar())) {
      await this.#leave(answers);
    } else if (tool === 'mobile_open_url') {
      await this.#leave(answers);
      this.opened = String(args.url);
    } else if (/^mobile_(?:launch|terminate|uninstall)_app$/.test(tool)) {
      const isRunning = async () => tool === 'mobile_launch_app' && answers.isRunning(this.app);
      if (app === this.app && !(await isRunning())) this.begin();
      // Behind an app that ends or closes lies what was open before.
      this.#isAway = true;
    } else if (/^mobile_(?:press|swipe)_/.test(tool) && args.button !== 'ENTER') {
      // The way back out of the app
      this.#isAway ||= this.#inFront === this.app;
    }
  }

  async #tap(at: Point, isFresh: boolean, answers: Answers): Promise<void> {
    const isHome = this.#inFront !== this.app && HOME_SCREEN.test(this.#inFront ?? '');
    if (isHome) this.#isAway = true;
    else if (this.#inFront === this.app) this.#isAway = false;
    if (isHome || CHOOSER.test(this.#inFront ?? '')) return;
    const element = this.#elementAt(at);
    if (!element) return this.#isWhole && this.#elements.length > 0 ? undefined : this.#leave(answers, at);
    const { type = '', app, inPage, clickable } = element;
    // Of a page the phone tells which texts are links.
    if (FIELD.test(type) || CHOICE.test(type) || (inPage && !clickable)) return;
    if (!BUTTON.test(type) || app === NOTIFICATIONS) return this.#leave(answers, at);
    if (this.#inFront === this.app) await this.#press(at, inPage, answers);
    // Pages can draw buttons, and those around or over a page may belong to it.
    if (inPage) this.opened = undefined;
    // Listings that leave out links do not tell what is a page.
    const isOwnScreen =
      isFresh && this.#isWhole && this.#inFront === this.app && !this.#elements.some(each => each.inPage);
    if (this.#links.length > 0 && isOwnScreen && !(await answers.showsPage(this.app))) this.begin();
  }

  async #press(button: Point, inPage: boolean | undefined, answers: Answers): Promise<void> {
    const signsIn = this.#signsInAt(button);
    if (signsIn && inPage && !this.signsIn) {
      if (this.isOnOwnPage) this.door = undefined;
      // One sign-in may lead through several pages.
      if (this.from.length === 0) this.from = await answers.readAddresses(this.app, button);
      return;
    }
    this.signsIn = signsIn;
    this.from = [];
    const isOnOwnPage = inPage && this.isOnOwnPage;
    if (signsIn) this.door = undefined;
    else if (isOnOwnPage) this.door = this.#nameAt(button);
    // A dialog over a page opens nothing that the page could not.
    else if (!inPage && !(this.#hasShownPage && (await answers.showsPage(this.app)))) {
      this.door = this.#nameAt(button);
      this.#ownPages.clear();
    }
  }

  #signsInAt(button: Point): boolean {
    // The names of some fields are texts of their own.
    const nameOf = (field: ScreenElement) =>
      (namesOf(field).length > 0 ? [field] : this.#elements).flatMap(namesOf).join('\n');
    const fields = this.#elements.filter(each => FIELD.test(each.type ?? '') && ASKS_WHO.test(nameOf(each)));
    const isNext = fields.some(field => this.#buttonAfter(field.area) === this.#elementAt(button));
    return isNext || SIGN_IN.test(this.#nameAt(button));
  }

  /** Beside the field or below it. What lies on it only shows its text. */
  #buttonAfter(field: Rectangle): PlacedElement | undefined {
    return this.#elements
      .filter(({ type = '' }) => BUTTON.test(type))
      .filter(each => centreOf(each).y > field.y && !isWithin(centreOf(each), field))
      .toSorted((one, other) => centreOf(one).y - centreOf(other).y)[0];
  }

  /** Where a mere word leads to whatever a search finds. */
  #isInBrowsersBar(): boolean {
    const field = this.#elements.find(({ focused }) => focused);
    return this.#inFront !== this.app && field !== undefined && !field.inPage;
  }

  async #leave(answers: Answers, from?: Point): Promise<void> {
    this.opened = undefined;
    this.#links.push(from ? this.#nameAt(from) : '');
    if (this.#links.length > 1) return;
    const [largest] = this.#elements
      .filter(({ inPage }) => inPage)
      .toSorted((one, other) => sizeOf(other.area) - sizeOf(one.area));
    const at = from ?? (largest && centreOf(largest));
    const mayBePage = this.#elements.length === 0 || largest !== undefined;
    if (at && mayBePage && !this.#isAway) this.own = await answers.readAddresses(this.#inFront, at);
  }

  /** Of some links only their parts have one. */
  #nameAt(at: Point): string {
    const link = this.#elementAt(at);
    const parts = this.#elements.filter(each => link && isWithin(centreOf(each), link.area));
    return [link ?? {}, ...parts].flatMap(namesOf)[0] ?? '';
  }

  /** The smallest control, or else the smallest text. */
  #elementAt({ x, y }: Point): PlacedElement | undefined {
    const hit = this.#elements
      .filter(({ area }) => isWithin({ x, y, width: 0, height: 0 }, area))
      .toSorted((one, other) => sizeOf(one.area) - sizeOf(other.area));
    const isControl = ({ type = '', clickable }: ScreenElement) =>
      clickable || [BUTTON, FIELD, CHOICE].some(kind => kind.test(type));
    return hit.find(isControl) ?? hit[0];
  }
}

const namesOf = ({ text, label, name }: ScreenElement): string[] =>
  [text, label, name].flatMap(each => each || []);

const centreOf = ({ area: { x, y, width, height } }: PlacedElement): Rectangle => ({
  x: x + width / 2,
  y: y + height / 2,
  width: 0,
  height: 0,
});
