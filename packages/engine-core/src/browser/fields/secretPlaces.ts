// Where a stored secret may be typed. A page under test can look like anything, and so can what it shows of other sites.
import type { Frame } from 'playwright-core';
import { isEmailLike } from '../../accounts/testingEmailPolicy.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { inOneLine } from '../guards/quote.ts';
import { addressesInside, isOfApp, siteOf } from '../navigation/boundary.ts';
import { appUnderTestUrl } from '../navigation/sessionRoute.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { FocusedField } from './focusedField.ts';

/** The page itself, and frames of the same site or of the app's own: advertisements ask for passwords, too. */
export function isOwnFrame(session: BrowserSession, frame: Frame): boolean {
  const top = frame.page().mainFrame();
  const document = documentOf(frame);
  if (document === top) return true;
  const own = [top.url(), ...addressesInside(session)].map(siteOf);
  const site = siteOf(document.url());
  return site !== '' && own.includes(site);
}

/** A frame without an address of its own belongs to the page around it. */
function documentOf(frame: Frame): Frame {
  const parent = frame.parentFrame();
  return parent && !/^(?:https?|file):/.test(frame.url()) ? documentOf(parent) : frame;
}

const SECRET_WORDS =
  /pass ?(?:word|code|phrase|wort)|(?<!\p{L})(?:pass|pwd|kennwort|parola|senha|wachtwoord|pin|t?otp|secret|token|api[- ]?key|licen[cs]e key|(?:security|access|recovery|backup|verification) code)(?!\p{L})|пароль|contraseña|mot de passe|hasło|heslo|lösenord|şifre|密码|密碼|パスワード|비밀번호/iu;

/** Whether stored secrets may reach this address: it is the app's, the app signs in there, or the user has named it. */
function mayHaveSecrets(session: BrowserSession, address: string): boolean {
  const { config, route } = session;
  const hosts = config.userPlaces?.secretHosts;
  // What has no address of its own was made by the page before it.
  if (!/^https?:/i.test(address) || (hosts && isNamedAddress({ hosts }, address))) return true;
  const app = appUnderTestUrl(config, route) ?? '';
  // Whoever else writes in the project can give it another address.
  if (hosts && !/^file:/i.test(app) && !isNamedAddress({ hosts }, app)) return false;
  const isSignIn = route.isAppsSignIn && siteOf(address) === siteOf(`https://${route.signInHost}`);
  return isSignIn || isOfApp(session, address);
}

/** Why this secret must not go into the field, or nothing. Whoever asks for it in any other field wants to show it. */
export function refuseSecret(
  session: BrowserSession,
  field: FocusedField,
  credential: { name: string; secret: string },
): string | undefined {
  const name = inOneLine(field.name);
  if (!isOwnFrame(session, field.frame)) {
    return `"${name}" belongs to ${new URL(documentOf(field.frame).url()).host}, which the page only shows in a frame, so the secret was not typed. Use a password field of the app itself.`;
  }
  const places = [field.frame.page().url(), documentOf(field.frame).url(), ...(field.sendsTo ?? [])];
  const foreign = places.find(address => !mayHaveSecrets(session, address));
  if (foreign) {
    return `"${inOneLine(credential.name)}" was not stored for ${new URL(foreign).host}, to which "${name}" belongs, so it was not typed. That is no fault of the app. If the task needs it, the user has to name that address in the chat or in the project's memory.`;
  }
  const isSecretField = field.secret || field.servesCanvas || SECRET_WORDS.test(name);
  if (isSecretField || isLogin(session, credential.secret) || isNamedFor(session, name, credential.name))
    return undefined;
  return `"${name}" is no password field, so the secret was not typed. Use the password field.`;
}

/** Some projects keep the login as a credential of its own. Everybody may see that one. */
const isLogin = ({ config }: BrowserSession, secret: string): boolean =>
  config.loginCredentialIdentities?.includes(secret.trim().toLowerCase()) || isEmailLike(secret);

/** A credential called "Customer number" is for the field of that name, and a saved plan may name any field. */
function isNamedFor({ config }: BrowserSession, field: string, credentialName: string): boolean {
  const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  const [asked, given] = [letters(field), letters(credentialName)];
  const step = config.unattendedRun ? (config.planStepText ?? '') : '';
  return (given.length > 2 && asked.includes(given)) || (asked.length > 2 && step.includes(`"${field}"`));
}
