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
const ADDRESS_WITH_SIGN_IN = /https?:\/\/[^\s/?#@]+@[^\s/?#@]+/gi;

// ---- Told in words

/** Nobody but the server of `app` may get it, whatever other addresses stand beside it. */
export function signInTold(
  { login = '', secret }: { login?: string; secret: string },
  app = 'about:blank',
): ServerSignIn | undefined {
  const { origin = 'null' } = URL.parse(app) ?? {};
  return origin === 'null' ? undefined : { origin, username: login, password: secret };
}

const SERVER = [
  String.raw`(?:http[ -]?)?basic[ -]?(?:http[ -]?)?auth\p{L}*|http[ -]?auth\p{L}*|\.?ht(?:access|passwd)|basis-?auth\p{L}*|(?:verzeichnis|server)schutz`,
  `(?:browser|server)(?:['’]s)?[ -]?(?:pop-?up|dialog|prompt|window|fenster|abfrage)s?`,
  String.raw`auth\p{L}* (?:http )?(?:basique|de base)|aut[eo]n\p{L}* (?:http )?(?:básica|(?:di )?base)`,
  String.raw`базов\p{L}+ (?:http[ -]?)?(?:аутентификац|авторизац)\p{L}+|(?:basic|ベーシック)認証`,
].join('|');
const BEFORE = new RegExp(`(?<![\\p{L}\\p{N}])(?:${SERVER})`, 'giu');
/** "dana / kettle (basic auth)", but not "dana / kettle, basic auth: …" */
const BEHIND = new RegExp(
  String.raw`^["'”’]?\s*(?:\(|(?:is|are|for|ist|sind|für|pour|para|per|для)\s)(?!(?:no|not|without|kein|nicht|ohne|sans|sin|без)\P{L})[^.,;:\n()]{0,20}?(?:${SERVER})(?!\s*[:=])`,
  'iu',
);
/** Whoever goes on with one of these has come to the app's own login. */
const APP = new RegExp(
  [
    `(?:log|sign)[ -]?in (?:as|to|with|using)|(?:melde?|logge?) (?:dich|euch)|(?:ein|an)(?:loggen|melden)|connecte|inicia|accedi|войди|зайди`,
    String.raw`(?:test|demo|user|shop|app)[ -]?(?:account|user|login|konto|zugang)|(?:in|to|for|im|für|dans|pour|en|para) (?:\p{L}{2,3} )?(?:app|application|shop)(?!\p{L})`,
  ].join('|'),
  'iu',
);

/** Which accounts of a text are for the server, by what stands before and behind each. `ends` are their first and last places. */
export function askedForByServer(text: string, ends: readonly (readonly [number, number])[]): boolean[] {
  let from = 0;
  return ends.map(([start, end], index) => {
    const named = [...text.slice(from, start).matchAll(BEFORE)].at(-1);
    const behind = text.slice(end, ends[index + 1]?.[0]).match(BEHIND)?.[0] ?? '';
    const isNamed = named && !APP.test(text.slice(from + named.index + named[0].length, start));
    from = end + behind.length;
    return isNamed ?? behind !== '';
  });
}
