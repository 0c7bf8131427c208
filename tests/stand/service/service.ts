// The web service as the application may use it, in plain web terms: a server and a page's own `fetch` both speak them.
import { Accounts } from './accounts.ts';
import { StandEngine } from './engine.ts';
import { ProjectThings } from './projectThings.ts';
import { Records } from './records.ts';
import { Reports } from './reports.ts';
import { type Call, checkFields, findRoute, Misuse, Refusal, type Route, type Routes } from './routes.ts';
import { SharedAccounts } from './sharedAccounts.ts';

export interface AskedRequest {
  method: string;
  path: string;
}

/** What comes in the place of an answer, or before it. Throws to break the connection. */
export type Disturbance = (asked: AskedRequest) => Response | undefined | Promise<Response | undefined>;

export class StandService {
  readonly accounts = new Accounts();
  readonly records = new Records();
  readonly projects = new ProjectThings();
  readonly reports = new Reports();
  readonly sharedAccounts = new SharedAccounts();
  readonly engine = new StandEngine(this.accounts, this.records);
  /** Every request in its order, the disturbed ones too: "GET /api/health". */
  readonly requests: string[] = [];
  /** What the application had no business to ask, or to ask so. */
  readonly misuses: string[] = [];
  disturb: Disturbance = () => undefined;
  /** Throws to lose an answer on its way: the service has done what was asked. */
  afterAnswer: (asked: AskedRequest) => void = () => {};
  readonly #routes: Routes = {
    ...this.accounts.routes,
    ...this.records.routes,
    ...this.projects.routes,
    ...this.reports.routes,
    ...this.sharedAccounts.routes,
    ...this.engine.routes,
  };

  readonly answer = async (request: Request): Promise<Response> => {
    const { pathname, searchParams } = new URL(request.url);
    const asked = { method: request.method, path: pathname };
    this.requests.push(`${asked.method} ${asked.path}`);
    const disturbed = await this.disturb(asked);
    if (disturbed) return disturbed;
    const answer = await this.#answerTo(request, asked, Object.fromEntries(searchParams));
    this.afterAnswer(asked);
    return answer;
  };

  async #answerTo(request: Request, asked: AskedRequest, query: Record<string, string>): Promise<Response> {
    try {
      const answer = await this.#serve(request, asked, query);
      return answer instanceof Response ? answer : json(answer);
    } catch (error) {
      if (error instanceof Refusal) return json(error.body, error.status);
      this.misuses.push(`${asked.method} ${asked.path}: ${error instanceof Error ? error.message : error}`);
      return json({ error: 'The request makes no sense' }, 400);
    }
  }

  /** To be asked at the end of each test. */
  demandRightUse(): void {
    if (this.misuses.length > 0) throw new Error(`The service was misused:\n${this.misuses.join('\n')}`);
  }

  async #serve(request: Request, { method, path }: AskedRequest, query: Record<string, string>) {
    const found = findRoute(this.#routes, method, path);
    if (!found) throw new Misuse('there is no such path');
    const { route, places } = found;
    const optional = (route.query ?? []).map(name => `${name}?`);
    checkFields('query', query, optional);
    const text = await request.text();
    if (Boolean(text) !== Boolean(route.fields)) throw new Misuse(text ? 'takes no body' : 'without a body');
    if (text && !request.headers.get('content-type')?.startsWith('application/json')) {
      throw new Misuse('the body is not called JSON');
    }
    const body = text && JSON.parse(text);
    if (route.fields && route.fields[0] !== '*') checkFields('body', body, route.fields);
    const member = route.isOpen ? undefined : this.#senderOf(request, route);
    return route.answer({ member, places, query, body } as Call);
  }

  #senderOf(request: Request, { isForEngine }: Route) {
    if (!isForEngine) return this.accounts.memberOf(tokenOf(request));
    const member = this.engine.memberOf(request.headers.get('x-session-token'));
    if (!member) throw new Misuse('without a token for engines');
    return member;
  }
}

function tokenOf(request: Request): string {
  const [, token] = /^Bearer (.+)$/.exec(request.headers.get('authorization') ?? '') ?? [];
  if (!token) throw new Misuse('without a token');
  return token;
}

export function json(body: unknown, status = 200): Response {
  return new Response(JSON.stringify(body), { status, headers: { 'content-type': 'application/json' } });
}

/** What the sign-in pages of hotels and companies say to everything. */
export function webPage(status = 200): Response {
  return new Response('<form>Welcome to our network</form>', {
    status,
    headers: { 'content-type': 'text/html; charset=utf-8' },
  });
}

/** Never answers. */
export const silence = (): Promise<never> => new Promise(() => {});
