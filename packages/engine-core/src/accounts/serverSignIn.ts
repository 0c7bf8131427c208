// Some servers ask for a name and a password before they show any page. The browser answers them, and no form of the app
// would take these two.
import type { ServerSignIn } from '../contracts/services.ts';

/** What an address holds in front of its host. `url` is where the agents go. */
export function signInOf({ username, password }: URL, url: string): ServerSignIn | undefined {
  if (!username && !password) return undefined;
  return { origin: new URL(url).origin, username: decoded(username), password: decoded(password) };
}

/** A password may hold a percent sign that encodes nothing. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** From "Test https://anna:secret@staging.shop.test" */
export const signInsWithin = (text: string): ServerSignIn[] =>
  (text.match(ADDRESS_WITH_SIGN_IN) ?? []).flatMap(written => {
    const address = URL.parse(written);
    const signIn = address && signInOf(address, address.href);
    return signIn?.password ? signIn : [];
  });
const ADDRESS_WITH_SIGN_IN = /https?:\/\/[^\s/?#,;|]+@[^\s/?#@]+/gi;

// ---- Told in words

/** Nobody but the server of `app` may get it, whatever other addresses stand beside it. */
export function signInTold(
  { login = '', secret }: { login?: string; secret: string },
  app = 'about:blank',
): ServerSignIn | undefined {
  const { origin = 'null' } = URL.parse(app) ?? {};
  return origin === 'null' ? undefined : { origin, username: login, password: secret };
}
