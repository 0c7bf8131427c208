import { randomUUID } from 'node:crypto';

export const DEFECTS = ['dead-button', 'wrong-total', 'failing-request', 'empty-list', 'lost-input'] as const;
export type Defect = (typeof DEFECTS)[number];

export interface Account {
  name: string;
  email: string;
  /** Absent for people who come from the outside sign-in. */
  password?: string;
  /** The visitor who signed up; resetting that visitor removes the account. */
  createdBy?: string;
}

export interface Order {
  number: string;
  visitor: string;
  email?: string;
  lines: { name: string; quantity: number; sum: number }[];
  discount: number;
  delivery: number;
  donation: number;
  total: number;
  details: [label: string, value: string][];
}

export interface Mail {
  to: string;
  subject: string;
  text: string;
}

/** What one browser profile did. Amounts are in cents everywhere. */
export interface Visitor {
  id: string;
  defects: ReadonlySet<Defect>;
  /** Product to quantity. */
  cart: Map<string, number>;
  wishlist: Set<string>;
  voucher?: string;
  /** Shown once, on the next page. */
  notice?: string;
  /** A file input cannot be filled in again, so its file is remembered here until the order is placed. */
  cardPicture?: string;
  signUp?: { account: Account; code: string };
  outsideSignIn?: string;
  /** What a task has hidden for this visitor to find, by task. */
  secrets: Map<string, string>;
  /** Tasks that were done; opening one again hides something new. */
  done: Set<string>;
}

/** An account that is always there, so that signing in can be tried without signing up. */
export const DEMO_ACCOUNT = {
  name: 'Ada Moss',
  email: 'ada@brindlewick.example',
  password: 'slow-mornings-7',
};

export class SiteState {
  readonly visitors = new Map<string, Visitor>();
  readonly accounts = new Map<string, Account>();
  /** Session cookie to e-mail address. */
  readonly sessions = new Map<string, string>();
  readonly orders: Order[] = [];
  readonly mails: Mail[] = [];
  /** One-time codes with which the outside sign-in vouches for somebody. */
  readonly grants = new Map<string, { name: string; email: string }>();
  /** Cards that the payment frame accepted: token to card number. */
  readonly cards = new Map<string, string>();
  readonly shopOrigin: string;
  readonly outsideOrigin: string;
  private readonly defects: ReadonlySet<Defect>;

  constructor(port: number, defects: readonly Defect[]) {
    // Two names of one machine are two sites to a browser: neither sees the other's cookies.
    this.shopOrigin = `http://localhost:${port}`;
    this.outsideOrigin = `http://127.0.0.1:${port}`;
    this.defects = new Set(defects);
    this.reset();
  }

  visitor(id: string | undefined): Visitor {
    const known = id && this.visitors.get(id);
    if (known) return known;
    const visitor: Visitor = {
      id: randomUUID(),
      defects: this.defects,
      cart: new Map(),
      wishlist: new Set(),
      secrets: new Map(),
      done: new Set(),
    };
    this.visitors.set(visitor.id, visitor);
    return visitor;
  }

  forget(visitor: Visitor): void {
    this.visitors.delete(visitor.id);
    for (const [email, account] of this.accounts) {
      if (account.createdBy === visitor.id) this.accounts.delete(email);
    }
    const kept = this.orders.filter(order => order.visitor !== visitor.id);
    this.orders.splice(0, this.orders.length, ...kept);
  }

  reset(): void {
    for (const store of [this.visitors, this.accounts, this.sessions, this.grants, this.cards]) store.clear();
    this.orders.length = 0;
    this.mails.length = 0;
    this.accounts.set(DEMO_ACCOUNT.email, { ...DEMO_ACCOUNT });
  }
}
