import type { Account, SiteState, Visitor } from './state.ts';

export interface Visit {
  url: URL;
  /** The parts of the path that the route names with a colon. */
  params: Record<string, string>;
  form: FormData;
  site: SiteState;
  visitor: Visitor;
  /** Who is signed in. */
  account: Account | undefined;
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /** Cookie name to value; an empty value removes the cookie. */
  cookies?: Record<string, string>;
  body?: string | Buffer;
}

/** "GET /products/:slug" to what answers it. */
export type Routes = Record<string, (visit: Visit) => Reply | Promise<Reply>>;

export function findRoute(routes: Routes, method: string, path: string) {
  const wanted = path.split('/');
  for (const [route, answer] of Object.entries(routes)) {
    const [routeMethod, pattern] = route.split(' ') as [string, string];
    const parts = pattern.split('/');
    if (routeMethod !== method || parts.length !== wanted.length) continue;
    if (!parts.every((part, index) => part.startsWith(':') || part === wanted[index])) continue;
    const named = parts.flatMap((part, index) =>
      part.startsWith(':') ? [[part.slice(1), wanted[index]!]] : [],
    );
    return { answer, params: Object.fromEntries(named) as Record<string, string> };
  }
  return undefined;
}

export function redirect(to: string, cookies?: Record<string, string>): Reply {
  return { status: 303, headers: { location: to }, cookies };
}

export function json(value: unknown, status = 200): Reply {
  return { status, headers: { 'content-type': 'application/json' }, body: JSON.stringify(value) };
}

/** A field's text without the blanks around it; empty when the field is missing or holds a file. */
export function textOf(form: FormData, name: string): string {
  const value = form.get(name);
  return typeof value === 'string' ? value.trim() : '';
}

/** A number from the address, kept within bounds, so that a mistyped address cannot stall the site. */
export function numberOf(url: URL, name: string, usual: number, most: number): number {
  const value = Number(url.searchParams.get(name) ?? usual);
  return Number.isFinite(value) ? Math.min(Math.max(value, 0), most) : usual;
}
