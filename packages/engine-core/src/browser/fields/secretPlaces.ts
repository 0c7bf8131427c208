// Where a stored secret may be typed and sent. Pages can look like anything, and so can what they show of other sites.
import type { Frame, Page } from 'playwright-core';
import { SECRET_NAME } from '../../accounts/accountWords.ts';
import { isLogin } from '../../accounts/projectCredentials.ts';
import { STAND_IN } from '../../accounts/typedAccounts.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { devToolsOf } from '../capture/picture.ts';
import { inOneLine } from '../guards/quote.ts';
import { isAppsSignIn, knownSignIns, usersApp } from '../navigation/appsSignIn.ts';
import { addressesInside, isNamedForSecrets, siteOf } from '../navigation/boundary.ts';
import { holdDocuments, letGo } from '../navigation/heldDocuments.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { FocusedField } from './focusedField.ts';

/** The page itself, and frames of its site, of the app's own or of the user's choice: advertisements ask for passwords, too. */
export async function isOwnFrame(session: BrowserSession, frame: Frame): Promise<boolean> {
  const top = frame.page().mainFrame();
  const document = await documentOf(frame);
  if (document === top || document.url().startsWith('chrome-extension:')) return true;
  const own = [top.url(), ...addressesInside(session)].map(siteOf);
  const site = siteOf(document.url());
  return site !== '' && (own.includes(site) || isNamedForSecrets(session, document.url()));
}

/** These say nothing of who has made a document, and any page can go on to one. */
const WITHOUT_HOST = /^(?:about|blob|data):/i;

/** A frame without an address of its own belongs to the page around it, if that page may read it. */
async function documentOf(frame: Frame): Promise<Frame> {
  const parent = frame.parentFrame();
  if (!parent || !WITHOUT_HOST.test(frame.url())) return frame;
  const element = await frame.frameElement();
  const isOfParent = await element.evaluate(each => Boolean((each as HTMLIFrameElement).contentDocument));
  return isOfParent ? documentOf(parent) : frame;
}

/** The page's address, or the origin of whoever has made it: advertisements open windows without an address. */
export async function ownerOf(page: Page): Promise<string> {
  const url = page.url();
  if (!WITHOUT_HOST.test(url)) return url;
  const devTools = await devToolsOf(page);
  const { frame } = (await devTools.send('Page.getFrameTree')).frameTree;
  // Where no script of the page can answer in the browser's place.
  const { executionContextId } = await devTools.send('Page.createIsolatedWorld', { frameId: frame.id });
  const question = { contextId: executionContextId, expression: 'origin' };
  const { value: origin } = (await devTools.send('Runtime.evaluate', question)).result;
  const isOfBrowser = origin === 'null' && url.startsWith('about:') && !(await page.opener());
  return isOfBrowser ? url : String(origin);
}

/**
 * Whether stored secrets may reach this address: it is the app's, the app signs in there, or the user has named it. Nothing
 * when the time was too short to find that out.
 */
async function mayHaveSecrets(session: BrowserSession, address: string): Promise<boolean | undefined> {
  const { config } = session;
  // Nobody tells whose document it is.
  if (address === 'null') return false;
  // Extensions and files
  if (!/^https?:/i.test(address)) return true;
  const { secretHosts = [] } = config.userPlaces ?? {};
  const named = secretHosts.filter(host => isNamedAddress({ hosts: [host] }, address));
  for (const host of named) if (await hasSameOwner(session, `http://${host}`, address)) return true;
  const app = usersApp(session);
  if (!app) return false;
  if (await hasSameOwner(session, app, address)) return true;
  // Forms also go to another host of whoever asks.
  for (const [host, isKnown] of knownSignIns(session))
    if ((await isKnown) && (await hasSameOwner(session, `http://${host}`, address))) return true;
  return isAppsSignIn(session, new URL(address).host);
}

/** Below the domain of a hosting service everybody has a site. The browser knows which sites may share a cookie. */
export async function hasSameOwner(
  { page }: Pick<BrowserSession, 'page'>,
  app: string,
  address: string,
): Promise<boolean> {
  if (siteOf(app) !== siteOf(address)) return false;
  const [own, other] = [new URL(app).hostname, new URL(address).hostname].map(host => host.split('.'));
  const ahead = other!.length - own!.length;
  const differsUpTo = own!.findLastIndex((label, index) => label !== other![index + ahead]);
  if (differsUpTo < 0 || siteOf(app) === 'localhost') return true;
  const devTools = await devToolsOf(page);
  const domain = `.${own!.slice(differsUpTo + 1).join('.')}`;
  const cookie = { name: 'zorvanta', domain, path: '/zorvanta' };
  await devTools.send('Network.setCookie', { ...cookie, value: '' });
  const urls = [new URL(cookie.path, address).href];
  const { cookies } = await devTools.send('Network.getCookies', { urls });
  await devTools.send('Network.deleteCookies', cookie);
  return cookies.some(({ name }) => name === cookie.name);
}

/** Why this secret must not go into the field, or nothing. Whoever asks for it in any other field wants to show it. */
export async function refuseSecret(
  session: BrowserSession,
  field: FocusedField,
  credential: { name: string; secret: string },
): Promise<string | undefined> {
  const name = inOneLine(field.name);
  const document = await documentOf(field.frame);
  const isOwn = await isOwnFrame(session, field.frame);
  const mayBeThere =
    isOwn || (/^http/.test(document.url()) && (await mayHaveSecrets(session, document.url())));
  if (mayBeThere === undefined) return tooSlowFor(document.url());
  if (!mayBeThere) {
    return `"${name}" belongs to ${hostOf(document.url())}, which the page only shows in a frame, so the secret was not typed. Use a password field of the app itself. If the app signs in there, the user has to say so, with that address, in the chat or in the project's memory.`;
  }
  const page = document.page();
  const owner = document === page.mainFrame() ? [] : [document.url()];
  const places = [await ownerOf(page), ...owner, ...(field.sendsTo ?? [])];
  for (const place of new Set(places)) {
    const isAllowed = await mayHaveSecrets(session, place);
    if (isAllowed) continue;
    if (isAllowed === undefined) return tooSlowFor(place);
    return `"${inOneLine(credential.name)}" was not stored for ${hostOf(place)}, to which "${name}" belongs, so it was not typed. That is no fault of the app. If the test needs that account there, the user has to say so once, with that address, in the chat or in the project's memory.`;
  }
  const isSecretField =
    field.secret ||
    field.servesCanvas ||
    asksForSecret(name, credential.name) ||
    (CODE.test(credential.secret) && ASKS_FOR_CODE.test(name));
  if (isSecretField || isLogin(session.config, credential.secret) || isNamedInPlan(session, name))
    return undefined;
  return `"${name}" is no password field, so the secret was not typed. Use the password field. A secret for another field goes by that field's name among the project's credentials.`;
}

const tooSlowFor = (place: string): string =>
  `The search for a way from the app to ${hostOf(place)} took too long, so nothing was typed. That is no fault of the app. Type the secret again. If that fails as well, the user has to say that the app signs in there, with that address, in the chat or in the project's memory.`;

const hostOf = (address: string): string => URL.parse(address)?.host || 'a document without an address';

/** Second factors show what is typed, and on test servers users know the code. */
const CODE = /^\d{4,8}$/;
const ASKS_FOR_CODE =
  /(?<!(?:zip|post(?:al)?|promo\p{L}*|discount|voucher|coupon|gift|country|area|bar|qr|product)[ -]?)(?:code|código|код)(?!\p{L})/iu;

/** Of scripts and requests. The app would take the name of a secret for the secret, and refuse it. */
export const refuseName = (...texts: readonly string[]): string | undefined =>
  texts.some(text => STAND_IN.test(text))
    ? 'This holds the name of a stored secret, which only a field of the app gets, so nothing was done: type the secret with "type_project_credential_at".'
    : undefined;

const watched = new WeakSet<Page | Frame>();

/**
 * Where a form goes is certain only when it goes: the page may change its target, and servers pass on what they get. What
 * the app's own scripts send is the app's affair. To be called before a secret is typed.
 */
export async function keepSecretsInside(session: BrowserSession, frame: Frame): Promise<void> {
  const page = frame.page();
  await askPage(frame, 'sendFormHere'); // Nobody would watch a new window in time.
  const inFrames = page.frames().map(frame => watch(session, frame).catch(() => {})); // Most belong to their page.
  await Promise.all([watch(session, page), ...inFrames]);
}

async function watch(session: BrowserSession, place: Page | Frame): Promise<void> {
  if (watched.has(place)) return;
  const devTools = await session.context.newCDPSession(place);
  devTools.on('Fetch.requestPaused', async held => {
    const { requestId, request } = held;
    const isRefused = holdsSecret(session, request) && !(await mayHaveSecrets(session, request.url));
    if (isRefused) {
      session.note(
        `The form was about to hand a stored secret to ${new URL(request.url).host}, for which it was not stored, so the browser held it back. That the form got no answer is no fault of the app. If the test needs that account there, the user has to say so once, with that address, in the chat or in the project's memory.`,
      );
    }
    const answer = isRefused
      ? devTools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : letGo(devTools, held);
    answer.catch(() => {}); // The page has given the request up.
  });
  // Only this way redirects can be held back, too.
  await holdDocuments(devTools, session.context);
  watched.add(place);
}

/** As the whole content of a field: short passwords are parts of many texts. */
function holdsSecret(session: BrowserSession, { url, postData = '' }: { url: string; postData?: string }) {
  const sent = [
    ...new URL(url).searchParams.values(),
    ...new URLSearchParams(postData).values(),
    // Forms with files, and those that send plain text
    ...postData.split('\r\n').flatMap(line => [line, line.slice(line.indexOf('=') + 1)]),
  ].map(inAnyCharset);
  return session.guards.secrets.all.some(
    secret => !isLogin(session.config, secret) && sent.includes(inAnyCharset(secret)),
  );
}

/** Old pages send letters beyond ASCII in a way of their own. */
const inAnyCharset = (text: string): string => text.replace(/[^!-~]/g, '') || text;

/** By its name. A credential called "Customer number" is for the field of that name. */
export function asksForSecret(field: string, credentialName: string): boolean {
  const given = lettersOf(credentialName);
  return SECRET_NAME.test(field) || (given !== '' && lettersOf(field) === given);
}

/** "Customer number (required):", but not "Message to the admin" for the password of "admin". */
const lettersOf = (text: string): string => text.toLowerCase().replace(/\(.*?\)|[^\p{L}\p{N}]/gu, '');

/** The user's own plans may name any field. */
function isNamedInPlan({ config }: BrowserSession, field: string): boolean {
  const hasSay = config.unattendedRun && !config.userPlaces?.hasOthersPlans;
  return Boolean(hasSay && lettersOf(field).length > 2 && config.planStepText?.includes(`"${field}"`));
}
