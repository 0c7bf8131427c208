// Where the app itself sends people to sign in. Links, pages and plans can lead an agent anywhere, so a visitor who knows
// none of them goes and looks, from addresses that say nothing of where the app shall lead.
import type { BrowserContext, Locator, Page } from 'playwright-core';
import { ACCOUNT_WORDS } from '../../accounts/accountWords.ts';
import { isEmailLike } from '../../accounts/testingEmailPolicy.ts';
import { isSignInAddress } from '../../scope/navigationBoundary.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { isNamedForSecrets, siteOf } from './boundary.ts';
import { acceptCertificates } from './certificates.ts';
import { appUnderTestUrl } from './sessionRoute.ts';

/** Many pages draw their controls, or go on to the sign-in, only after they have loaded. */
const DRAWING_MS = 5000;
const LEAVING_MS = 2000;
const SAME_MS = 1000;
/** On a busy machine, or in a slow app, what a page does next takes about as long as to open it. */
const OPENINGS = 3;
/** To the app's sign-in page, from there to another company's, and from there to the one of the user's own. */
const MOST_STEPS = 4;
const MOST_WAYS = 5;
const MOST_IN_MENU = 8;
const MOST_LOGINS = 2;
const MOST_PAGES = 50;

const LINK = { name: new RegExp(ACCOUNT_WORDS.signIn!, 'iu') };
/** "My account" asks new visitors who they are. */
const MENU_LINK = { name: new RegExp(`${ACCOUNT_WORDS.signIn}|${ACCOUNT_WORDS.account}`, 'iu') };
/** Also "Continue with ...", which would be too much for a link: many talk of something with something. */
const BUTTON = { name: new RegExp(`${ACCOUNT_WORDS.signIn}|${ACCOUNT_WORDS.with}`, 'iu') };

const SIGN_IN = 'log[-_]?in|sign[-_]?in|auth|oauth2?|authorization|sso|saml2?|oidc';
/**
 * Such as "/login", "/en/login", "/users/sign_in" and "/api/auth/signin/google". Other pages, such as "/wiki/login", may
 * be written by users.
 */
const SIGN_IN_PAGE = new RegExp(
  String.raw`^(?:/[a-z]{2}(?:-[a-z]{2})?)?(?:/(?:api|accounts?|users?|customer|identity|${SIGN_IN}))*/(?:${SIGN_IN})(?:/[\w-]+)?/?$`,
  'i',
);

/** "/anmelden" */
const SIGN_IN_WORD = new RegExp(`^/(?:${ACCOUNT_WORDS.signIn})/?$`, 'iu');

/** Browsers take a backslash for a slash, and leave tabs and line breaks out. */
const ELSEWHERE = ['//', ':', String.raw`\\`, String.raw`\9 `, String.raw`\a `, String.raw`\d `]
  .map(part => `[action*="${part}"]`)
  .join();
/** Nobody but the app says where such a button leads. What users write into a page may hold forms, but none that post. */
const OTHERS_FORM = `form:is([action]:not([method=post i]), ${ELSEWHERE})`;
const BY_APP = `:not(a, a *, ${OTHERS_FORM} :not([type=button]), [form], [formaction])`;
const LOGIN_FIELDS = ['[type=email]', '[autocomplete~=username]', '[autocomplete~=email]', '[name=loginfmt]'];
const TEXT_FIELDS = ['[type=email]', '[type=text]', ':not([type])'];
const MENU = ['header', 'nav', '[role=navigation]'].map(menu => `${menu}:not(main *, article *)`).join();
const visibleInput = (kinds: string[]): string => `input:is(${kinds.join()}):visible`;
/** More would be what people have written, and their forms lead where they like. */
const LONGEST_SIGN_IN_TEXT = 1000;

/** Whether the app leads new visitors to this host; nothing when that could not be found out. Asked once for each. */
export function isAppsSignIn(session: BrowserSession, host: string): Promise<boolean | undefined> {
  const known = knownSignIns(session);
  const answer =
    known.get(host) ??
    findWay(session, host).catch(() => {
      known.delete(host); // On a busy machine the next search may come to its end.
      return undefined;
    });
  known.set(host, answer);
  return answer;
}

/**
 * What was found out by host, from where the user enters the app. The first search may begin before that is known, at an
 * address that somebody else has written, and then says nothing.
 */
export function knownSignIns(session: BrowserSession): Map<string, Promise<boolean | undefined>> {
  const { appsSignIns } = session.route;
  const entrances = entrancesOf(session).join(' ');
  const known = appsSignIns.get(entrances) ?? new Map<string, Promise<boolean | undefined>>();
  appsSignIns.set(entrances, known);
  return known;
}

async function findWay(session: BrowserSession, host: string): Promise<boolean> {
  const entrances = entrancesOf(session);
  // The first search knew fewer of them, and a way that it has found is one all the same.
  const earlier = [...session.route.appsSignIns].map(([from, answers]) =>
    from.split(' ').every(each => entrances.includes(each)) ? answers.get(host) : false,
  );
  if ((await Promise.all(earlier)).includes(true)) return true;
  const context = await session.host.openVisitor(session);
  const { promise: arrival, resolve: arrive } = Promise.withResolvers<true>();
  const merelyLinked = new Set<Page>();
  const look = (page: Page) => {
    const url = URL.parse(page.url());
    if (url?.host === host && (!merelyLinked.has(page) || isSignInAddress(url))) arrive(true);
  };
  context.on('page', page => {
    page.on('framenavigated', () => look(page));
    look(page);
  });
  await context.addInitScript(keepEmptyForms);
  const visitor = new Visitor(context, session, { host, merelyLinked, arrive: () => arrive(true) });
  const search = Promise.allSettled(entrances.map(address => visitor.signIn(address, MOST_STEPS)));
  try {
    const { signInSearch } = session.host.patience;
    return await withLimit('way to sign in', signInSearch, Promise.race([arrival, search.then(() => false)]));
  } finally {
    await context.close();
  }
}

/** Runs in each page: an app may count what comes of its own form as a failed attempt to sign in. */
function keepEmptyForms(): void {
  const fields = 'input:is([type=email], [type=text], [type=password], :not([type]))';
  const keep = (event: SubmitEvent) => {
    const inputs = [...(event.target as HTMLFormElement).querySelectorAll<HTMLInputElement>(fields)];
    if (inputs.length === 0 || inputs.some(({ value }) => value)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('submit', keep, { capture: true });
}

/** Addresses first: by them an app tells to whose sign-in people belong. */
const loginsOf = ({ config: { loginCredentialIdentities: logins = [] } }: BrowserSession): string[] =>
  logins
    .toSorted((one, other) => Number(isEmailLike(other)) - Number(isEmailLike(one)))
    .slice(0, MOST_LOGINS);

/** Plans may begin elsewhere, such as at the sign-in, and whoever else writes in a project can give it another address. */
export function usersApp(session: BrowserSession): string | undefined {
  const { config, route } = session;
  const { secretHosts, entrances = [] } = config.userPlaces ?? {};
  return [appUnderTestUrl(config, route) ?? '', ...entrances].find(
    url => /^https?:/i.test(url) && (!secretHosts || isNamedForSecrets(session, url)),
  );
}

function entrancesOf(session: BrowserSession): string[] {
  const { config, route } = session;
  const address = usersApp(session);
  if (!address) return [];
  const app = route.withoutRefusedCertificate(address);
  const { host } = new URL(app);
  // Agents begin where a page or a plan has led them. The user has named the way into the app.
  const { entrances = [config.initialUrl ? app : '/'] } = config.userPlaces ?? {};
  const ofApp = entrances.map(path => new URL(path, app)).filter(url => url.host === host);
  return [...new Set([...ofApp, new URL('/', app), new URL('/login', app)].map(({ href }) => bare(href)))];
}

/** Some apps keep the place within them behind the "#". */
const bare = (address: string): string =>
  address.replace(/^([^?#]*)(?:\?[^#]*)?(?:(#!?\/[^?]*)|#)?.*$/s, (_, page, route = '') => page + route);

interface Goal {
  host: string;
  /** Pages behind links that say nothing of signing in. They count only if they ask for it. */
  merelyLinked: Set<Page>;
  arrive(): void;
}

const PASSWORD = visibleInput(['[type=password]']);
const ASKS_WHO = visibleInput(['[type=password]', ...LOGIN_FIELDS]);

/** Whether people sign in by a frame from there. Where the app asks for passwords itself, only advertisements do so as well. */
async function asksInFrame(page: Page, host: string): Promise<boolean> {
  if ((await page.locator(PASSWORD).count()) > 0) return false;
  const frames = page.frames().filter(each => each.parentFrame() && URL.parse(each.url())?.host === host);
  const counts = await Promise.all(frames.map(frame => frame.locator(ASKS_WHO).count()));
  return counts.some(count => count > 0);
}

const sendsPasswords = (page: Page, host: string): Promise<boolean> =>
  page
    .locator('form[action]:has([type=password])')
    .evaluateAll(
      (forms, to) =>
        forms.some(form => URL.parse(form.getAttribute('action')!, document.baseURI)?.host === to),
      host,
    );

interface OpenedPage {
  page: Page;
  isSignIn: boolean;
  /** By which people go and sign in. */
  controls: Locator;
  /** Asks who somebody is, before it asks for a password or sends them to where they sign in. */
  login: Locator | undefined;
}

class Visitor {
  private readonly context: BrowserContext;
  private readonly session: BrowserSession;
  private readonly goal: Goal;
  private readonly logins: readonly string[];
  private readonly seen = new Set<string>();
  private pages = 0;

  constructor(context: BrowserContext, session: BrowserSession, goal: Goal) {
    this.context = context;
    this.session = session;
    this.goal = goal;
    this.logins = loginsOf(session);
  }

  /** Takes every way that the page offers for signing in, and goes on from there. */
  async signIn(address: string, steps: number): Promise<void> {
    if (steps === 0 || this.seen.has(address)) return;
    this.seen.add(address).add(bare(address));
    const { page, isSignIn, controls, login } = await this.open(address);
    const count = Math.min(await controls.count(), MOST_WAYS);
    const acts = [
      ...Array.from(
        { length: count },
        (_, index) => (opened: OpenedPage) => press(opened.controls.nth(index)),
      ),
      ...(login ? this.logins : []).map(name => (opened: OpenedPage) => give(opened.login!, name)),
    ];
    const pages = await linkedSignInPages(page);
    const inMenu = steps === MOST_STEPS ? await addressesBehind(page.locator(MENU).locator('a')) : [];
    const isOwn = isOfSite(page);
    const ways = (isSignIn ? await linkedSignIns(page) : [])
      .filter(link => !pages.includes(link) && !this.seen.has(bare(link)))
      .filter(link => isOwn(link) || new URL(link).host === this.goal.host);
    // Some lead nowhere.
    await Promise.allSettled([
      ...acts.map(act => this.leaveBy(act, page, { address, steps })),
      ...pages.map(each => this.signIn(each, steps - 1)),
      ...ways.slice(0, MOST_WAYS).map(async way => {
        const end = (await this.open(way)).page.url();
        // What the site itself shows there may be written by users, such as "/wiki/login".
        if (!isOwn(end)) await this.signIn(end, steps - 1);
      }),
    ]);
    // Many pages at once, and most apps need none of them.
    await Promise.allSettled([
      // Whatever is for members alone sends everybody else to sign in.
      ...inMenu
        .filter(each => isOwn(each) && !this.seen.has(each))
        .slice(0, MOST_IN_MENU)
        .map(each => this.open(each)),
      // Many products have a site that tells about them, and the app itself elsewhere.
      ...inMenu
        .filter(each => !isOwn(each) && new URL(each).host === this.goal.host)
        .slice(0, MOST_WAYS)
        .map(each => this.open(each, true)),
    ]);
  }

  private async leaveBy(
    act: (opened: OpenedPage) => Promise<void>,
    untouched: Page,
    { address, steps }: { address: string; steps: number },
  ): Promise<void> {
    const opened = await this.open(address);
    const { page } = opened;
    const before = page.url();
    const commit = { waitUntil: 'commit' } as const;
    const next = Promise.any([
      page.waitForURL(({ href }) => href !== before, commit).then(() => page),
      page.waitForEvent('popup').then(async popup => {
        await popup.waitForURL(/^http/, commit);
        return popup;
      }),
    ]);
    next.catch(() => {}); // The act may fail before it.
    await act(opened);
    const left = await next.catch(() => undefined);
    if (left) return this.signIn(left.url(), steps - 1);
    // Some sign-ins open over the page. Advertisements are there without being asked.
    const { host, arrive } = this.goal;
    if ((await asksInFrame(page, host)) && !(await asksInFrame(untouched, host))) arrive();
  }

  private async open(address: string, isMerelyLinked = false): Promise<OpenedPage> {
    this.pages += 1;
    if (this.pages > MOST_PAGES) throw new Error('There are too many ways.');
    const began = performance.now();
    const page = await this.context.newPage();
    if (isMerelyLinked) this.goal.merelyLinked.add(page);
    await acceptCertificates(this.session, page, address);
    await page.goto(address, { waitUntil: 'domcontentloaded' });
    const patience = OPENINGS * (performance.now() - began);
    page.setDefaultTimeout(Math.max(LEAVING_MS, patience));
    const buttons = page.getByRole('button', BUTTON);
    const all = buttons.or(page.getByRole('link', LINK));
    const menu = page.locator(MENU).first().getByRole('link', MENU_LINK);
    const fields = page.locator(visibleInput(TEXT_FIELDS));
    await all
      .or(menu)
      .or(fields)
      .first()
      .waitFor({ timeout: Math.max(DRAWING_MS, patience) })
      .catch(() => {}); // It has none.
    // Users can put links and forms into the pages of an app, but neither into its menu nor into its sign-in page.
    const isSignIn = isSignInAddress(new URL(page.url())) && !(await this.isStartPage(page));
    const { host, arrive } = this.goal;
    if (isSignIn && ((await asksInFrame(page, host)) || (await sendsPasswords(page, host)))) arrive();
    const controls = isSignIn ? all : buttons.and(page.locator(BY_APP)).or(menu);
    const asksForLogin = (await fields.count()) > 0 && (isSignIn || (await saysLittle(page)));
    const hasPassword = (await page.locator(PASSWORD).count()) > 0;
    const named = page.locator(visibleInput(LOGIN_FIELDS));
    const login = (await named.count()) > 0 ? named : fields;
    const isAnswered = asksForLogin && !hasPassword && this.knowsLogins(page.url());
    return { page, isSignIn, controls, login: isAnswered ? login.first() : undefined };
  }

  /** Some apps show that at every address, with all the links that people have put there. */
  private async isStartPage(page: Page): Promise<boolean> {
    const address = new URL('/', page.url()).href;
    const isOfApp = siteOf(usersApp(this.session) ?? '') === siteOf(address);
    if (!isOfApp || (await page.locator(PASSWORD).count()) > 0) return false;
    const start = await this.context.newPage();
    await acceptCertificates(this.session, start, address);
    await start.goto(address, { waitUntil: 'domcontentloaded' });
    const shown = await page.locator('body').innerText();
    // biome-ignore lint/performance/useDomNodeTextContent: scripts hold tokens that are others each time
    const showsIt = (text: string) => document.body.innerText === text;
    const isSame = await start.waitForFunction(showsIt, shown, { timeout: SAME_MS }).catch(() => undefined);
    return isSame !== undefined && !isSignInAddress(new URL(start.url()));
  }

  /** Of all the companies by which one could sign in, only those hear of a login that the agent itself has turned to. */
  private knowsLogins(address: string): boolean {
    const { signInHosts } = this.session.route;
    const app = usersApp(this.session) ?? '';
    return siteOf(app) === siteOf(address) || signInHosts.has(new URL(address).host);
  }
}

const saysLittle = async (page: Page): Promise<boolean> =>
  (await page.locator('body').innerText()).length < LONGEST_SIGN_IN_TEXT;

/** New visitors are asked about cookies first, and that question may lie over everything. */
const press = (control: Locator): Promise<void> => control.dispatchEvent('click');

async function give(field: Locator, login: string): Promise<void> {
  await field.fill(login);
  await field.press('Enter');
  // Without a form, the key does nothing.
  await press(field.locator('xpath=following::button[1]')).catch(() => {});
}

async function linkedSignInPages(page: Page): Promise<string[]> {
  const isSignInPage = (link: string) => {
    const { hash, pathname } = new URL(link);
    const path = /^#!?(\/.*)/.exec(hash)?.[1] ?? pathname;
    return SIGN_IN_PAGE.test(path) || SIGN_IN_WORD.test(path.replaceAll('-', ' '));
  };
  const links = await addressesBehind(page.locator('a'));
  return links.filter(link => isOfSite(page)(link) && isSignInPage(link)).slice(0, MOST_WAYS);
}

/** What a sign-in page offers beside its form is called as the company is, "GitHub", and leads nowhere without its "?". */
const linkedSignIns = async (page: Page): Promise<string[]> =>
  (await linksOf(page.locator('a'))).filter(link => isSignInAddress(new URL(link)));

const isOfSite = (page: Page) => (link: string) => new URL(link).origin === new URL(page.url()).origin;

const addressesBehind = async (links: Locator): Promise<string[]> => [
  ...new Set((await linksOf(links)).map(bare)),
];

async function linksOf(links: Locator): Promise<string[]> {
  const addresses = await links.evaluateAll(all => all.map(link => (link as HTMLAnchorElement).href));
  return addresses.filter(link => URL.canParse(link));
}
