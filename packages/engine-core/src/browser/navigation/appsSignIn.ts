// Where the app itself sends people to sign in. Links, pages and plans can lead an agent anywhere, so a visitor who knows
// none of them goes and looks, from addresses that say nothing of where the app shall lead.
import type { BrowserContext, Page } from 'playwright-core';
import { ACCOUNT_WORDS } from '../../accounts/accountWords.ts';
import { isSignInAddress } from '../../scope/navigationBoundary.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { appUnderTestUrl } from './sessionRoute.ts';

const LIMIT_MS = 15_000;
/** Many pages draw their controls, or go on to the sign-in, only after they have loaded. */
const DRAWING_MS = 2000;
const LEAVING_MS = 2000;
/** To the app's sign-in page, from there to another company's, and from there to a further one. */
const MOST_STEPS = 3;
const MOST_CONTROLS = 5;

const LINK = { name: new RegExp(ACCOUNT_WORDS.signIn!, 'iu') };
/** Also "Continue with ...", which would be too much for a link: many talk of something with something. */
const BUTTON = { name: new RegExp(`${ACCOUNT_WORDS.signIn}|${ACCOUNT_WORDS.with}`, 'iu') };
/** Such as "/login", "/en/login" and "/users/sign_in". Other pages, such as "/wiki/login", may be written by users. */
const SIGN_IN_PAGE =
  /^(?:\/[a-z]{2}(?:-[a-z]{2})?)?(?:\/(?:auth|accounts?|users?))?\/(?:log[-_]?in|sign[-_]?in)\/?$/i;

/** Whether the app leads new visitors to this host. Asked once for each. */
export function isAppsSignIn(session: BrowserSession, host: string): Promise<boolean> {
  const { appsSignIns } = session.route;
  const answer =
    appsSignIns.get(host) ??
    findWay(session, host).catch(() => {
      appsSignIns.delete(host); // On a busy machine the next search may come to its end.
      return false;
    });
  appsSignIns.set(host, answer);
  return answer;
}

async function findWay(session: BrowserSession, host: string): Promise<boolean> {
  const visitor = await session.host.openVisitor(session);
  const arrival = new Promise<true>(resolve => {
    const look = (page: Page) => URL.parse(page.url())?.host === host && resolve(true);
    visitor.on('page', page => {
      page.on('framenavigated', () => look(page));
      look(page);
    });
  });
  const search = Promise.allSettled(
    entrancesOf(session).map(address => signIn(visitor, address, MOST_STEPS)),
  );
  try {
    return await withLimit('way to sign in', LIMIT_MS, Promise.race([arrival, search.then(() => false)]));
  } finally {
    await visitor.close();
  }
}

function entrancesOf({ config, route }: BrowserSession): string[] {
  const app = route.withoutRefusedCertificate(appUnderTestUrl(config, route) ?? '');
  // Without an address of the project's own, the agent has chosen one, perhaps because a page said so.
  const start = config.initialUrl ? app : '/';
  return [start, '/login'].map(path => bare(new URL(path, app).href));
}

const bare = (address: string): string => address.replace(/[?#].*$/s, '');

/** Takes every way that the page offers for signing in, and goes on from there. */
async function signIn(visitor: BrowserContext, address: string, steps: number): Promise<void> {
  if (steps === 0) return;
  const { page, controls } = await open(visitor, address);
  const ways = Array.from({ length: Math.min(await controls.count(), MOST_CONTROLS) }, (_, index) =>
    press(visitor, address, index, steps),
  );
  const signInPage = await linkedSignInPage(page);
  if (signInPage) ways.push(signIn(visitor, signInPage, steps - 1));
  await Promise.allSettled(ways); // Some lead nowhere.
}

async function press(visitor: BrowserContext, address: string, index: number, steps: number): Promise<void> {
  const { page, controls } = await open(visitor, address);
  const before = page.url();
  // New visitors are asked about cookies first, and that question may lie over everything.
  await controls.nth(index).dispatchEvent('click', undefined, { timeout: LEAVING_MS });
  await page.waitForURL(({ href }) => href !== before, { waitUntil: 'commit', timeout: LEAVING_MS });
  await signIn(visitor, page.url(), steps - 1);
}

async function open(visitor: BrowserContext, address: string) {
  const page = await visitor.newPage();
  await page.goto(address, { waitUntil: 'domcontentloaded' });
  const buttons = page.getByRole('button', BUTTON);
  const all = buttons.or(page.getByRole('link', LINK));
  const drawn = all.first().waitFor({ timeout: DRAWING_MS });
  await drawn.catch(() => {}); // It has none.
  // Users can put links and forms into the pages of an app, but not into its sign-in page.
  const isSignIn = isSignInAddress(new URL(page.url()));
  const controls = isSignIn ? all : buttons.and(page.locator(':not(a, a *, form *, [form])'));
  return { page, controls };
}

/** The only one that the page names, apart from the usual one, which is looked at anyway. */
async function linkedSignInPage(page: Page): Promise<string | undefined> {
  const { origin, href } = new URL(page.url());
  const links = await page.evaluate(() => [...document.links].map(link => link.href));
  const isSignInPage = (link: string) => {
    const url = URL.parse(link);
    return url?.origin === origin && SIGN_IN_PAGE.test(url.pathname);
  };
  const [only, another] = new Set(links.map(bare).filter(isSignInPage));
  return another || [bare(href), `${origin}/login`].includes(only ?? '') ? undefined : only;
}
