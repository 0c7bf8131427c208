// What the service knows, and how strictly it is asked for it.
import type { Member } from './accounts.ts';

export interface Call {
  /** Whose token came along. */
  member: Member;
  /** What stands in the places of the path that begin with ":". */
  places: string[];
  query: Record<string, string>;
  // biome-ignore lint/suspicious/noExplicitAny: it has the fields that the route names; their values are the route's business.
  body: any;
}

export interface Route {
  /** Others are answered only with a token. */
  isOpen?: true;
  /** Asked with the token for engines in place of the other one. */
  isForEngine?: true;
  query?: readonly string[];
  /** Of the body; one with "?" may be missing. Without a list there is no body. */
  fields?: readonly string[];
  answer(call: Call): unknown;
}

/** "GET /api/things/:id" */
export type Routes = Readonly<Record<string, Route>>;

/** An answer that is no success. */
export class Refusal extends Error {
  readonly status: number;
  readonly body: object;

  constructor(status: number, body: object = {}) {
    super(`${status} ${JSON.stringify(body)}`);
    this.status = status;
    this.body = body;
  }
}

/** What the real service would at best ignore: the application has no business asking so. */
export class Misuse extends Error {}

export function findRoute(
  routes: Routes,
  method: string,
  path: string,
): { route: Route; places: string[] } | undefined {
  const asked = path.split('/');
  // Paths that are written out come before those with places.
  const names = Object.keys(routes).toSorted((a, b) => a.split(':').length - b.split(':').length);
  for (const name of names) {
    const [ownMethod, ownPath = ''] = name.split(' ');
    const parts = ownPath.split('/');
    const isMeant = parts.every((part, place) =>
      part.startsWith(':') ? asked[place] : part === asked[place],
    );
    if (ownMethod !== method || parts.length !== asked.length || !isMeant) continue;
    const places = asked.filter((_, place) => parts[place]?.startsWith(':')).map(decodeURIComponent);
    return { route: routes[name] as Route, places };
  }
  return undefined;
}

export function checkFields(what: string, given: object, allowed: readonly string[]): void {
  const names = allowed.map(name => name.replace('?', ''));
  const unknown = Object.keys(given).filter(name => !names.includes(name));
  const missing = allowed.filter(name => !name.endsWith('?') && !(name in given));
  if (unknown.length > 0) throw new Misuse(`${what}: unknown ${unknown.join(', ')}`);
  if (missing.length > 0) throw new Misuse(`${what}: without ${missing.join(', ')}`);
}
