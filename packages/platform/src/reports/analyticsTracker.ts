// What people do with the product, for those who make it. Never their words.
import { newId } from '@zorvanta/shared-types';
import { isWebPage } from '../bridge/webClient.ts';

export interface ProductActivity {
  name: string;
  properties?: Record<string, unknown>;
  sessionId?: string;
  distinctId?: string;
  occurredAt?: Date;
}

export interface ProductTracker {
  /** Returns at once and never fails. */
  trackEvent(activity: ProductActivity): void;
  /** From now on it is this user, and what nobody known did before was theirs as well. */
  identify(userId: string): void;
  /** Nobody is signed in: what follows is no user's. */
  reset(): void;
}

interface TrackerOptions {
  /** Which build of the application this is. */
  client: string;
  endpoint: string;
}

type StoredEvent = { id: string } & Record<string, unknown>;

const DISTINCT_ID = 'zorvanta.distinct_id';
const QUEUE = 'zorvanta.events_queue';
const FIRST_TOUCH = 'zorvanta.first_touch_sent';
export const ANALYTICS_QUEUE_LIMIT = 500;

const newVisitor = (): string => newId('visitor');
const isVisitor = (distinctId: string): boolean => distinctId.startsWith('visitor_');

const PATIENCE_MS = 30_000;
/** Browsers refuse more in a request that may outlive its page. */
const LONGEST_LASTING_BODY = 60_000;

const ATTRIBUTION = ['utm_source', 'utm_medium', 'utm_campaign', 'utm_content', 'utm_term'];
const CLICK_IDS = ['gclid', 'fbclid', 'ref'];

const NOBODY: ProductTracker = { trackEvent() {}, identify() {}, reset() {} };

/** Where the browser's owner does not want to be tracked, nothing is stored and nothing sent. */
export function createTracker(options: TrackerOptions): ProductTracker {
  const { doNotTrack, globalPrivacyControl } = navigator as { doNotTrack?: string | null } & {
    globalPrivacyControl?: boolean;
  };
  return doNotTrack === '1' || globalPrivacyControl ? NOBODY : new AnalyticsTracker(options);
}

class AnalyticsTracker implements ProductTracker {
  readonly #options: TrackerOptions;
  #distinctId: string;

  constructor(options: TrackerOptions) {
    this.#options = options;
    this.#distinctId = read(DISTINCT_ID) ?? this.#become(newVisitor());
    void this.#sendQueue();
    window.addEventListener('online', () => void this.#sendQueue());
    if (read(FIRST_TOUCH)) return;
    write(FIRST_TOUCH, '1');
    this.trackEvent({ name: 'first_touch', properties: firstTouch() });
  }

  trackEvent({
    name,
    properties = {},
    sessionId,
    distinctId,
    occurredAt = new Date(),
  }: ProductActivity): void {
    const event: StoredEvent = {
      id: newId('event'),
      name,
      distinctId: distinctId ?? this.#distinctId,
      client: this.#options.client,
      sessionId,
      occurredAt: occurredAt.toISOString(),
      properties,
    };
    this.#post('', event).catch(() => changeQueue(queue => [...queue, event]));
  }

  identify(userId: string): void {
    const before = this.#distinctId;
    if (before === userId) return;
    this.#become(userId);
    // Whoever was signed in before is another person.
    if (!isVisitor(before)) return;
    this.#post('/identify', { anon_id: before, user_id: userId }).catch(() => {});
  }

  reset(): void {
    if (!isVisitor(this.#distinctId)) this.#become(newVisitor());
  }

  #become(distinctId: string): string {
    this.#distinctId = distinctId;
    write(DISTINCT_ID, distinctId);
    return distinctId;
  }

  async #sendQueue(): Promise<void> {
    const queue = readQueue();
    if (queue.length === 0) return;
    const response = await this.#post('', queue).catch(() => undefined);
    if (!response?.ok) return;
    // What could not be sent in the meantime has come after them.
    const sent = new Set(queue.map(({ id }) => id));
    changeQueue(now => now.filter(({ id }) => !sent.has(id)));
  }

  /** Fails only when nobody has received it. */
  async #post(path: string, content: unknown): Promise<Response> {
    const body = JSON.stringify(content);
    const response = await fetch(this.#options.endpoint + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body,
      keepalive: body.length < LONGEST_LASTING_BODY,
      // A browser has few connections for each address, and others need them.
      signal: AbortSignal.timeout(PATIENCE_MS),
      // In a browser the web service knows its visitors already.
      credentials: location.origin === new URL(this.#options.endpoint).origin ? 'include' : 'omit',
    });
    if (isWebPage(response)) throw new Error('Somebody else has answered');
    return response;
  }
}

function firstTouch(): Record<string, unknown> {
  const query = new URLSearchParams(location.search);
  const campaign = [...ATTRIBUTION, ...CLICK_IDS].flatMap(name => {
    const value = query.get(name);
    return value ? [[name, value]] : [];
  });
  return {
    ...Object.fromEntries(campaign),
    landing_url: location.pathname + location.search,
    referrer: document.referrer || null,
  };
}

function readQueue(): StoredEvent[] {
  try {
    const queue: unknown = JSON.parse(read(QUEUE) ?? '[]');
    return Array.isArray(queue) ? queue : [];
  } catch {
    return [];
  }
}

function changeQueue(change: (queue: StoredEvent[]) => StoredEvent[]): void {
  const queue = change(readQueue()).slice(-ANALYTICS_QUEUE_LIMIT);
  if (queue.length > 0) write(QUEUE, JSON.stringify(queue));
  else localStorage.removeItem(QUEUE);
}

function read(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** A full storage costs an event, never the work that it tells of. */
function write(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // As said.
  }
}
