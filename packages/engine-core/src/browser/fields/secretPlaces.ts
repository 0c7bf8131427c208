// Where a stored secret may be typed and sent. Pages can look like anything, and so can what they show of other sites.
import type { Frame, Page } from 'playwright-core';
import { ACCOUNT_WORDS } from '../../accounts/accountWords.ts';
import { isEmailLike } from '../../accounts/testingEmailPolicy.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { inOneLine } from '../guards/quote.ts';
import { isAppsSignIn } from '../navigation/appsSignIn.ts';
import { addressesInside, siteOf } from '../navigation/boundary.ts';
import { appUnderTestUrl } from '../navigation/sessionRoute.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { FocusedField } from './focusedField.ts';

/** The page itself, and frames of its site, of the app's own or of the user's choice: advertisements ask for passwords, too. */
export function isOwnFrame(session: BrowserSession, frame: Frame): boolean {
  const top = frame.page().mainFrame();
  const document = documentOf(frame);
  if (document === top) return true;
  const own = [top.url(), ...addressesInside(session)].map(siteOf);
  const site = siteOf(document.url());
  return site !== '' && (own.includes(site) || isNamedForSecrets(session, document.url()));
}

/** A frame without an address of its own belongs to the page around it. */
function documentOf(frame: Frame): Frame {
  const parent = frame.parentFrame();
  return parent && !/^(?:https?|file):/.test(frame.url()) ? documentOf(parent) : frame;
}

const SECRET_WORDS = new RegExp(
  String.raw`${ACCOUNT_WORDS.password}|pass ?(?:word|code|phrase|wort)|kennwort|(?<!\p{L})(?:pass|pin|t?otp|secret|token|(?:api|access)[- ]?key|licen[cs]e key|(?:security|access|recovery|backup|verification) code|heslo)(?!\p{L})`,
  'iu',
);

function isNamedForSecrets({ config }: BrowserSession, address: string): boolean {
  const { secretHosts: hosts = [] } = config.userPlaces ?? {};
  return isNamedAddress({ hosts }, address);
}

/** Whether stored secrets may reach this address: it is the app's, the app signs in there, or the user has named it. */
async function mayHaveSecrets(session: BrowserSession, address: string): Promise<boolean> {
  const { config, route } = session;
  // What has no address of its own was made by the page before it.
  if (!/^https?:/i.test(address) || isNamedForSecrets(session, address)) return true;
  const app = appUnderTestUrl(config, route) ?? '';
  // Whoever else writes in the project can give it another address.
  const isUsersApp = !config.userPlaces?.secretHosts || isNamedForSecrets(session, app);
  if (!/^https?:/i.test(app) || !isUsersApp) return false;
  return siteOf(app) === siteOf(address) || isAppsSignIn(session, new URL(address).host);
}

/** Why this secret must not go into the field, or nothing. Whoever asks for it in any other field wants to show it. */
export async function refuseSecret(
  session: BrowserSession,
  field: FocusedField,
  credential: { name: string; secret: string },
): Promise<string | undefined> {
  const name = inOneLine(field.name);
  if (!isOwnFrame(session, field.frame)) {
    return `"${name}" belongs to ${new URL(documentOf(field.frame).url()).host}, which the page only shows in a frame, so the secret was not typed. Use a password field of the app itself. If the app signs in there, the user has to name that address in the chat or in the project's memory.`;
  }
  const places = [field.frame.page().url(), documentOf(field.frame).url(), ...(field.sendsTo ?? [])];
  for (const place of new Set(places)) {
    if (await mayHaveSecrets(session, place)) continue;
    return `"${inOneLine(credential.name)}" was not stored for ${new URL(place).host}, to which "${name}" belongs, so it was not typed. That is no fault of the app. If the app signs in there, the user has to name that address once, in the chat or in the project's memory.`;
  }
  const isSecretField = field.secret || field.servesCanvas || SECRET_WORDS.test(name);
  if (isSecretField || isLogin(session, credential.secret) || isNamedFor(session, name, credential.name))
    return undefined;
  return `"${name}" is no password field, so the secret was not typed. Use the password field. A secret for another field goes by that field's name among the project's credentials.`;
}

const watched = new WeakSet<Page | Frame>();

/**
 * Where a form goes is certain only when it goes: the page may change its target, and servers pass on what they get. What
 * the app's own scripts send is the app's affair. To be called before a secret is typed.
 */
export async function keepSecretsInside(session: BrowserSession, page: Page): Promise<void> {
  const inFrames = page.frames().map(frame => watch(session, frame).catch(() => {})); // Most belong to their page.
  await Promise.all([watch(session, page), ...inFrames]);
}

async function watch(session: BrowserSession, place: Page | Frame): Promise<void> {
  if (watched.has(place)) return;
  const devTools = await session.context.newCDPSession(place);
  devTools.on('Fetch.requestPaused', async ({ requestId, request }) => {
    const isRefused = holdsSecret(session, request) && !(await mayHaveSecrets(session, request.url));
    if (isRefused) {
      session.note(
        `The form was about to hand a stored secret to ${new URL(request.url).host}, for which it was not stored, so the browser held it back. That the form got no answer is no fault of the app. If the app signs in there, the user has to name that address once, in the chat or in the project's memory.`,
      );
    }
    const answer = isRefused
      ? devTools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : devTools.send('Fetch.continueRequest', { requestId });
    answer.catch(() => {}); // The page has given the request up.
  });
  // Only this way redirects can be held back, too.
  await devTools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
  watched.add(place);
}

/** As the whole content of a field: short passwords are parts of many texts. */
function holdsSecret(session: BrowserSession, { url, postData = '' }: { url: string; postData?: string }) {
  const sent = [
    ...new URL(url).searchParams.values(),
    ...new URLSearchParams(postData).values(),
    ...postData.split(/\r\n(?:\r\n)?/), // Forms with files
  ].map(inAnyCharset);
  return session.guards.secrets.all.some(
    secret => !isLogin(session, secret) && sent.includes(inAnyCharset(secret)),
  );
}

/** Old pages send letters beyond ASCII in a way of their own. */
const inAnyCharset = (text: string): string => text.replace(/[^!-~]/g, '') || text;

/** Some projects keep the login as a credential of its own. Everybody may see that one. */
const isLogin = ({ config }: BrowserSession, secret: string): boolean =>
  config.loginCredentialIdentities?.includes(secret.trim().toLowerCase()) || isEmailLike(secret);

/** A credential called "Customer number" is for the field of that name, and the user's own plans may name any field. */
function isNamedFor({ config }: BrowserSession, field: string, credentialName: string): boolean {
  // "Customer number (required):", but not "Message to the admin" for the password of "admin".
  const letters = (text: string) => text.toLowerCase().replace(/\(.*?\)|[^\p{L}\p{N}]/gu, '');
  const [asked, given] = [letters(field), letters(credentialName)];
  const hasSay = config.unattendedRun && !config.userPlaces?.hasOthersPlans;
  const step = hasSay ? (config.planStepText ?? '') : '';
  return (given !== '' && asked === given) || (asked.length > 2 && step.includes(`"${field}"`));
}
