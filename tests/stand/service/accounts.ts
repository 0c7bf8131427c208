// Who may sign in, and with which tokens.
import type { AuthUser, SignInTokens } from '../../../src/shared/records.ts';
import { Refusal, type Routes } from './routes.ts';

export interface Member extends AuthUser {
  organisation?: string;
}

interface Issued {
  member: Member;
  endsAt: number;
}

export class Accounts {
  readonly members: Member[] = [
    { id: 'u-anna', email: 'anna@shop.test', name: 'Anna', role: 'user', organisation: 'shop' },
    { id: 'u-ben', email: 'ben@shop.test', name: 'Ben', role: 'user', organisation: 'shop' },
    { id: 'u-cleo', email: 'cleo@elsewhere.test', name: 'Cleo', role: 'user' },
  ];
  tokenLifeMs = 60 * 60_000;
  /** How far the clock of the service is ahead of that of the application. */
  clockAheadMs = 0;
  /** Tokens say who they are for. Others have to be shown to the service to learn it. */
  tokensNameTheirUser = true;
  /** Who is signed in in the browser itself, for a page that runs there. */
  browserMember: Member | undefined;
  /** How often a sign-in was renewed. */
  renewals = 0;
  readonly #access = new Map<string, Issued>();
  readonly #refresh = new Map<string, Member>();
  #issued = 0;

  get now(): number {
    return Date.now() + this.clockAheadMs;
  }

  named(name: string): Member {
    return this.members.find(member => member.name === name) as Member;
  }

  issue(member: Member): SignInTokens {
    const endsAt = this.now + this.tokenLifeMs;
    const [iat, exp] = [this.now, endsAt].map(time => Math.floor(time / 1000));
    const { organisation: _, ...user } = member;
    const number = ++this.#issued;
    const payload = { jti: String(number), iat, exp, ...(this.tokensNameTheirUser && user) };
    const accessToken = `${encoded({ alg: 'none' })}.${encoded(payload)}.access-${number}`;
    const refreshToken = `refresh-${number}-${member.id}`;
    this.#access.set(accessToken, { member, endsAt });
    this.#refresh.set(refreshToken, member);
    return { accessToken, refreshToken };
  }

  /** The link with which the service's own page sends the user back to the application. */
  linkFor(member: Member): string {
    const { accessToken, refreshToken } = this.issue(member);
    const query = new URLSearchParams({ access_token: accessToken, refresh_token: refreshToken });
    return `zorvanta://auth?${query}`;
  }

  /** All tokens end before their time. Sign-ins can still be renewed, unless they are refused as well. */
  revoke({ signIns = false } = {}): void {
    this.#access.clear();
    if (signIns) this.#refresh.clear();
  }

  memberOf(accessToken: string): Member {
    const issued = this.#access.get(accessToken);
    if (!issued || issued.endsAt <= this.now) throw new Refusal(401, { error: 'The token has ended' });
    return issued.member;
  }

  /** Each one serves once: a second use may be a thief's. */
  renew(refreshToken: string): SignInTokens {
    const member = this.#refresh.get(refreshToken);
    if (!member) throw new Refusal(401, { error: 'This sign-in has ended' });
    this.#refresh.delete(refreshToken);
    this.renewals++;
    return this.issue(member);
  }

  /** Whether a text holds any token that was ever issued. */
  isToldIn(text: string): boolean {
    return /\.access-\d|refresh-\d+-u/.test(text);
  }

  readonly routes: Routes = {
    'GET /api/health': { isOpen: true, answer: () => ({ ok: true }) },
    'GET /api/users/me': { answer: ({ member: { organisation: _, ...user } }) => ({ user }) },
    'POST /api/auth/refresh': {
      isOpen: true,
      fields: ['refreshToken'],
      answer: ({ body }) => this.renew(body.refreshToken),
    },
    'GET /api/auth/session-token': {
      isOpen: true,
      answer: () => {
        if (!this.browserMember) throw new Refusal(401);
        const { organisation: _, ...user } = this.browserMember;
        return { ...this.issue(this.browserMember), user, expiresIn: this.tokenLifeMs / 1000 };
      },
    },
    'GET /api/auth/session-signout': {
      isOpen: true,
      answer: () => {
        this.browserMember = undefined;
        return {};
      },
    },
    'POST /api/auth/pending-start-url/consume': { answer: () => ({}) },
    'POST /api/auth/session-token': {
      answer: ({ member }) => ({ token: `engine-${++this.#issued}-${member.id}`, expiresInSeconds: 300 }),
    },
    'GET /api/llm/access': { query: ['revalidate'], answer: () => ({ mode: 'byok' }) },
  };
}

function encoded(value: object): string {
  const bytes = new TextEncoder().encode(JSON.stringify(value));
  return btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replaceAll('=', '');
}
