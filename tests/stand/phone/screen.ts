import { setTimeout as wait } from 'node:timers/promises';
import type { Browser, BrowserContext, CDPSession, Dialog, Page } from 'playwright-core';
import { borrowBrowser, DENSITY, returnBrowser } from './browser.ts';
import { moveFinger, type Point } from './finger.ts';
import type { ShownApp } from './index.ts';
import { KEYBOARD } from './keyboard.ts';
import { type Choice, homeScreen, LOCK_SCREEN, PICKER, questionScreen } from './systemPages.ts';
import { describeScreen } from './viewTree.ts';

/** In CSS pixels, upright. */
const WIDTH = 360;
const HEIGHT = 760;
export const PHYSICAL_SIZE = `${WIDTH * DENSITY}x${HEIGHT * DENSITY}`;
export const DOTS_PER_INCH = 160 * DENSITY;

const PAGE_CHANGES_WITHIN_MS = 5000;
const DRAWN_WITHIN_MS = 2000;
const USER_AGENT =
  'Mozilla/5.0 (Linux; Android 14; Stand Phone) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0.0.0 Mobile Safari/537.36';
export const LAUNCHER = 'com.android.launcher3';
export const BROWSER = 'com.android.chrome';

export interface App extends ShownApp {
  name: string;
  /** What it shows in place of that for as long as it knows nothing. */
  first?: string;
  activity: string;
  /** Came with the phone. */
  system?: boolean;
  /** Has no icon. */
  hidden?: boolean;
  /** The checksum of the file that has brought it. */
  file?: string;
}

interface Toast {
  text: string;
  app: string;
  until: number;
}

/** As short ones last. */
const TOAST_MS = 2000;

/** What a phone shows, and what fingers and keys do to it. The browser starts with the first look. */
export class Screen {
  landscape = false;
  /** The package of the app in front; none at the home screen. */
  front?: string;
  /** What takes the lock screen away, while there is one. */
  lock?: 'swipe' | 'secret';
  readonly #apps: ReadonlyMap<string, App>;
  /** Each app that has ever run: its data lives as long as its context. */
  readonly #opened = new Map<string, Promise<BrowserContext>>();
  /** The number of each app that runs. */
  readonly #processes = new Map<string, number>();
  #lastProcess = 2000;
  /** Oldest first. */
  readonly exits: { name: string; process: number; reason: number }[] = [];
  readonly #devTools = new WeakMap<Page, Promise<CDPSession>>();
  #browser?: Promise<Browser>;
  #shown?: Page;
  /** Where the phone shows what is no app: its home screen, and its questions. */
  #system?: Promise<Page>;
  #drawn?: { content: string; done: Promise<void> };
  #ended = false;
  /** What the phone itself asks over the app. */
  #question?: { content: string; answer(choice: Choice): void };
  /** Resolves with the next question. */
  #asked = Promise.withResolvers<void>();

  #toast?: Toast;

  constructor(apps: ReadonlyMap<string, App>) {
    this.#apps = apps;
  }

  /** The page that fills the screen. */
  async page(): Promise<Page> {
    const app =
      this.front && !this.#question && !this.lock && (await this.#opened.get(this.front))?.pages().at(-1);
    const page = app || (await this.#systemPage());
    const [width, height] = this.landscape ? [HEIGHT, WIDTH] : [WIDTH, HEIGHT];
    if (page.viewportSize()?.width !== width) await page.setViewportSize({ width, height });
    // The browser draws pages behind others once a second, and every finger would wait for that.
    if (page !== this.#shown) await page.bringToFront();
    this.#shown = page;
    if (!app) await this.#drawSystem(page);
    return page;
  }

  async open(name: string, url?: string): Promise<void> {
    const app = this.#apps.get(name)!;
    const start = this.#opened.has(name) ? app.url : (app.first ?? app.url);
    if (!this.#opened.has(name)) this.#opened.set(name, this.#newContext());
    const context = await this.#opened.get(name)!;
    const running = context.pages().at(-1);
    this.front = name;
    if (running && !url) return;
    if (!running) this.#processes.set(name, ++this.#lastProcess);
    const page = running ?? (await context.newPage());
    // An address that does not answer is for the user to see.
    await page.goto(url ?? start, { waitUntil: 'commit' }).catch(() => {});
  }

  /** For a reason of Android's own: its user has asked for it, or 4, it has crashed. */
  async stop(name: string, reason = 10): Promise<void> {
    if (this.front === name) await this.home();
    const context = await this.#opened.get(name);
    const process = this.processOf(name);
    if (process) this.exits.push({ name, process, reason });
    this.#processes.delete(name);
    await Promise.all(context?.pages().map(page => page.close()) ?? []);
  }

  /** Stops the app and forgets all that it has stored. */
  async forget(name: string): Promise<void> {
    await this.stop(name);
    const context = this.#opened.get(name);
    this.#opened.delete(name);
    await (await context)?.close();
  }

  processOf(name: string): number | undefined {
    return this.#processes.get(name);
  }

  async home(): Promise<void> {
    this.front = undefined;
    this.#question?.answer({});
  }

  /** The system's own, beyond all views of the app. */
  get toast(): Toast | undefined {
    return this.#toast && this.#toast.until > Date.now() ? this.#toast : undefined;
  }

  /** Where it begins, if it is there. A page that stands still or leaves has none. */
  async keyboardTop(): Promise<number | undefined> {
    const page = await this.page();
    if (this.#question) return undefined;
    const top = await page.evaluate<number | undefined>('standPhoneKeyboard.top()').catch(() => undefined);
    return top && Math.round(top * DENSITY);
  }

  async back(): Promise<void> {
    const page = await this.page();
    if (await this.keyboardTop()) return page.evaluate('standPhoneKeyboard.hide()');
    if (this.#question) return this.#question.answer({});
    if (!this.front) return;
    const covered = await page
      .locator('dialog:modal')
      .count()
      .catch(() => 0);
    if (covered) return this.press('Escape');
    const devTools = await this.#talkTo(page);
    const { currentIndex, entries } = await this.#look(() => devTools.send('Page.getNavigationHistory'));
    const earlier = entries[currentIndex - 1];
    if (earlier && earlier.url !== 'about:blank') {
      await devTools.send('Page.navigateToHistoryEntry', { entryId: earlier.id });
    } else if (page.context().pages().length > 1) await page.close();
    else await this.home();
  }

  async tap(at: Point): Promise<void> {
    await this.swipe(at, at, 0);
  }

  /** Without a way to go it is a long press. */
  async swipe(from: Point, to: Point, ms: number): Promise<void> {
    const page = await this.page();
    const devTools = await this.#talkTo(page);
    await this.#unlessAsked(page, async () => {
      // A page that has just come is touched where it will show its controls, not where they are before it has its styles.
      await nextFrame(page).catch(() => {});
      await moveFinger(devTools, from, to, ms);
    });
  }

  async type(text: string): Promise<void> {
    const page = await this.page();
    await this.#unlessAsked(page, () => page.keyboard.type(text));
  }

  /** One after the other, as the browser names them; those pressed together are joined by "+". */
  async press(...keys: string[]): Promise<void> {
    const page = await this.page();
    await this.#unlessAsked(page, async () => {
      for (const key of keys) await page.keyboard.press(key);
    });
  }

  picture(): Promise<Buffer> {
    return this.#look(async page => {
      const devTools = await this.#talkTo(page);
      const drawn = devTools.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true });
      // The browser forgets the request when the page changes under it.
      const late = wait(DRAWN_WITHIN_MS, undefined, { ref: false }).then(() => {
        throw new Error('The screen was not drawn in time.');
      });
      const { data } = await Promise.race([drawn, late]);
      return Buffer.from(data, 'base64');
    });
  }

  describe(): Promise<string> {
    return this.#look(async page => {
      await page.waitForLoadState('domcontentloaded');
      const name = this.lock ? 'com.android.systemui' : (this.front ?? LAUNCHER);
      // Questions lie over a page, and are no part of it.
      const isNative = this.#question !== undefined || !(await this.showsPage(page));
      return describeScreen(page, { name, isNative, isBrowser: name === BROWSER }, DENSITY);
    });
  }

  /** Whether it is one to the app, which may have views of its own as well. */
  async showsPage(page?: Page): Promise<boolean> {
    const { isNative, url } = this.#apps.get(this.front ?? '') ?? {};
    const shown = page ?? (await this.#opened.get(this.front ?? ''))?.pages().at(-1);
    return !isNative || (shown !== undefined && new URL(shown.url()).origin !== new URL(url!).origin);
  }

  /** As they tell those who debug them. Nothing for an app that has none, or lets nobody. */
  async pagesOf(process: number): Promise<object[] | undefined> {
    const [name = ''] = [...this.#processes].find(([, number]) => number === process) ?? [];
    // The browser has no web view.
    const isSealed = name === BROWSER || this.#apps.get(name)?.isSealed;
    if (name !== this.front || isSealed || !(await this.showsPage())) return undefined;
    const page = await this.page();
    const { width, height } = page.viewportSize()!;
    const place = { screenX: 0, screenY: 0, width: width * DENSITY, height: height * DENSITY };
    const description = JSON.stringify({ attached: true, visible: true, ...place });
    return [{ type: 'page', url: page.url(), description }];
  }

  async end(): Promise<void> {
    if (this.#ended) return;
    this.#ended = true;
    this.#question?.answer({});
    const contexts = await Promise.all([
      ...this.#opened.values(),
      this.#system?.then(page => page.context()),
    ]);
    await Promise.all(contexts.map(context => context?.close()));
    if (this.#browser) await returnBrowser();
  }

  /** A page that leaves while it is looked at answers nothing; the next one is what the screen shows. */
  async #look<T>(look: (page: Page) => Promise<T>): Promise<T> {
    for (const deadline = Date.now() + PAGE_CHANGES_WITHIN_MS; ; await wait(20)) {
      try {
        return await look(await this.page());
      } catch (error) {
        if (this.#ended || Date.now() > deadline) throw error;
      }
    }
  }

  async #newContext(): Promise<BrowserContext> {
    this.#browser ??= borrowBrowser();
    const context = await (await this.#browser).newContext({
      viewport: { width: WIDTH, height: HEIGHT },
      deviceScaleFactor: DENSITY,
      isMobile: true,
      hasTouch: true,
      userAgent: USER_AGENT,
    });
    context.on('dialog', dialog => void this.#showDialog(dialog));
    await context.exposeBinding('standPhonePick', async (_, options: string[]) => {
      const { button } = await this.#ask('', options);
      return button;
    });
    await context.exposeBinding('standPhoneToast', (_, text: string) => {
      this.#toast = { text, app: this.front ?? LAUNCHER, until: Date.now() + TOAST_MS };
    });
    // As apps do for a sign-in.
    await context.exposeBinding('standPhoneBrowse', (_, url: string) => this.open(BROWSER, url));
    await context.addInitScript(PICKER);
    await context.addInitScript(KEYBOARD);
    return context;
  }

  #systemPage(): Promise<Page> {
    this.#system ??= this.#newContext().then(async context => {
      await context.exposeBinding('standPhonePressed', async (_, choice: Choice) => {
        if (this.#question) this.#question.answer(choice);
        else await this.open(this.#icons()[choice.button!]![0]);
      });
      return context.newPage();
    });
    return this.#system;
  }

  #icons(): [name: string, app: App][] {
    return [...this.#apps].filter(([, { hidden }]) => !hidden);
  }

  async #drawSystem(page: Page): Promise<void> {
    const home = this.#question?.content ?? homeScreen(this.#icons().map(([, { name }]) => name));
    const content = this.lock ? LOCK_SCREEN : home;
    if (content !== this.#drawn?.content) this.#drawn = { content, done: page.setContent(content) };
    await this.#drawn.done;
  }

  /** The page stands still until its dialog is answered, so another one asks in its place. */
  async #showDialog(dialog: Dialog): Promise<void> {
    const [type, message] = [dialog.type(), dialog.message()];
    const leaving = type === 'beforeunload';
    const buttons = type === 'alert' ? ['OK'] : ['Cancel', leaving ? 'Leave' : 'OK'];
    const initial = type === 'prompt' ? dialog.defaultValue() : undefined;
    const { button, text } = await this.#ask(
      leaving ? 'Leave site? Changes you made may not be saved.' : message,
      buttons,
      initial,
    );
    const agreed = button === buttons.length - 1;
    await (agreed ? dialog.accept(text) : dialog.dismiss()).catch(() => {});
  }

  async #ask(message: string, buttons: string[], initial?: string): Promise<Choice> {
    this.#question?.answer({});
    const { promise, resolve: answer } = Promise.withResolvers<Choice>();
    const question = { content: questionScreen(message, buttons, initial), answer };
    this.#question = question;
    this.#asked.resolve();
    this.#asked = Promise.withResolvers();
    const choice = await promise;
    if (this.#question === question) this.#question = undefined;
    return choice;
  }

  /** A page that asks something answers no finger and no key until it is answered. */
  async #unlessAsked(page: Page, act: () => Promise<unknown>): Promise<void> {
    const asked = this.#asked.promise;
    // A browser says that a touch is over before it makes the click of it.
    const acted = act().then(() => nextFrame(page));
    // A page that leaves under the finger is no failure of the finger.
    await Promise.race([acted.catch(() => {}), asked]);
  }

  #talkTo(page: Page): Promise<CDPSession> {
    const known = this.#devTools.get(page) ?? page.context().newCDPSession(page);
    this.#devTools.set(page, known);
    return known;
  }
}

const nextFrame = (page: Page) => page.evaluate(() => new Promise(requestAnimationFrame));
