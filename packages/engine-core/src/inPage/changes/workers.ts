// Some applications do their work in a worker. The document then holds still until the answer comes, and changes only
// after it.
import { effectWatch, lastInput } from './effectWatch.ts';
import { Rhythm } from './rhythm.ts';
import { after, now, whenIdle } from './time.ts';

/** Nobody is kept waiting for an answer longer than this. */
const ANSWER_LIMIT_MS = 2000;
/** But one with a number is sure to get its answer. The host ends the wait before, and says so. */
const SURE_ANSWER_LIMIT_MS = 7000;
/** What the page gets at least to show an answer. */
const SHOWING_MS = 30;
/** Whoever asks again sooner after an answer goes on with the same. */
const SHORT_PAUSE_MS = 100;
const MOST_KINDS = 200;

interface Question {
  kind: string;
  askedAt: number;
  /** Its answer will bear the same number, whatever the worker says meanwhile. */
  isNumbered: boolean;
}

/** Questions of one kind without a pause between them. */
interface Row {
  lastId: unknown;
  lastAskedAt: number;
  /** Infinite until the last one has its answer. */
  answeredAt: number;
  /** When the second one was asked. */
  wentOnAt: number;
}

class Talk {
  /** By their number, or by their kind where they have none. */
  private readonly questions = new Map<unknown, Question>();
  private readonly rhythms = new Map<string, Rhythm>();
  private readonly rows = new Map<string, Row>();
  /** The worker takes them and says nothing, or only when it has news. */
  private readonly lasting = new Set<string>();
  /** Kinds of questions that have had an answer. A late one is then no habit. */
  private readonly answered = new Set<string>();
  private showing = 0;

  ask(message: unknown): void {
    const { id, kind } = headOf(message);
    const isNumbered = id !== undefined;
    const comesAnyway = isNumbered ? this.isEndless(kind, id) : this.isRoutine(kind);
    if (comesAnyway || this.lasting.has(kind)) return;
    const key = id ?? kind;
    if (!this.questions.has(key)) this.questions.set(key, { kind, askedAt: now(), isNumbered });
  }

  /**
   * Whether the page was asking this without a pause when the input came. Any other question is soon answered, and many
   * applications ask for all their data by one name, a dozen times in a row: that is no rhythm.
   */
  private isEndless(kind: string, lastId: unknown): boolean {
    const row = this.rows.get(kind);
    const time = now();
    // One that has been open for longer is a subscription, and the page is not asking.
    const goesOn =
      row && time - row.lastAskedAt < SURE_ANSWER_LIMIT_MS && time - row.answeredAt < SHORT_PAUSE_MS;
    const wentOnAt = goesOn ? Math.min(row.wentOnAt, time) : Number.POSITIVE_INFINITY;
    remember(this.rows, kind, { lastId, lastAskedAt: time, answeredAt: Number.POSITIVE_INFINITY, wentOnAt });
    return wentOnAt < effectWatch.start;
  }

  private isRoutine(kind: string): boolean {
    const rhythm = this.rhythms.get(kind) ?? new Rhythm();
    remember(this.rhythms, kind, rhythm);
    return rhythm.isRoutine(now(), lastInput);
  }

  answer(message: unknown): void {
    const { id } = headOf(message);
    for (const row of this.rows.values()) if (row.lastId === id) row.answeredAt = now();
    const answered = [...this.questions].filter(([key, { isNumbered }]) => !isNumbered || key === id);
    for (const [key, { kind, isNumbered }] of answered) {
      this.questions.delete(key);
      if (!isNumbered) this.lasting.delete(kind);
      else if (!this.lasting.has(kind)) this.answered.add(kind);
    }
    if (answered.length > 0) void this.show();
  }

  get isGoingOn(): boolean {
    // In the order of asking: where an earlier question had no answer, nobody waits for the next.
    const awaited = [...this.questions.values()].filter(question => {
      const { kind, askedAt, isNumbered } = question;
      const isLate = now() - askedAt > (isNumbered ? SURE_ANSWER_LIMIT_MS : ANSWER_LIMIT_MS);
      if (isLate && !this.answered.has(kind)) this.lasting.add(kind);
      return !isLate && !this.lasting.has(kind) && (!isNumbered || askedAt >= effectWatch.start);
    });
    return this.showing > 0 || awaited.length > 0;
  }

  private async show(): Promise<void> {
    this.showing += 1;
    await after(SHOWING_MS);
    await whenIdle();
    this.showing -= 1;
  }
}

function remember<Known>(kinds: Map<string, Known>, kind: string, known: Known): void {
  kinds.set(kind, known);
  if (kinds.size > MOST_KINDS) kinds.delete(kinds.keys().next().value!);
}

/** Most applications number what they ask, so that they can tell the answers apart. */
function headOf(message: unknown): { id?: unknown; kind: string } {
  if (typeof message !== 'object' || message === null) return { kind: '' };
  const { id, name, method, type, path } = message as Record<string, unknown>;
  const isNumber = typeof id === 'number' || typeof id === 'string';
  return { id: isNumber ? id : undefined, kind: [name, method, type, path].join() };
}

type Speaker = Worker | MessagePort;
const talks = new Map<Speaker, Talk>();

function talkWith(worker: Speaker): Talk {
  const known = talks.get(worker);
  if (known) return known;
  const talk = new Talk();
  talks.set(worker, talk);
  worker.addEventListener('message', event => talk.answer((event as MessageEvent).data));
  return talk;
}

Worker.prototype.postMessage = new Proxy(Worker.prototype.postMessage, {
  apply(post, worker: Worker, args) {
    talkWith(worker).ask(args[0]);
    return Reflect.apply(post, worker, args);
  },
});
Worker.prototype.terminate = new Proxy(Worker.prototype.terminate, {
  apply(terminate, worker: Worker, nothing) {
    talks.delete(worker);
    const script = scripts.get(worker);
    if (script) silentScripts.push(script);
    return Reflect.apply(terminate, worker, nothing);
  },
});

// Pages also use such ports for themselves, as a faster timer.
MessagePort.prototype.postMessage = new Proxy(MessagePort.prototype.postMessage, {
  apply(post, port: MessagePort, args) {
    talks.get(port)?.ask(args[0]);
    return Reflect.apply(post, port, args);
  },
});

let silentScripts: string[] = [];
const scripts = new WeakMap<Worker, string>();
const addressOf = (script: string | URL): string => new URL(script, document.baseURI).href;

globalThis.Worker = new Proxy(Worker, {
  construct(create, args: ConstructorParameters<typeof Worker>, target) {
    const worker = Reflect.construct(create, args, target) as Worker;
    scripts.set(worker, addressOf(args[0]));
    return worker;
  },
});

globalThis.SharedWorker = new Proxy(SharedWorker, {
  construct(create, args: ConstructorParameters<typeof SharedWorker>, target) {
    const shared = Reflect.construct(create, args, target) as SharedWorker;
    silentScripts.push(addressOf(args[0]));
    talkWith(shared.port);
    return shared;
  },
});

/** Scripts of shared and ended workers since the last question. The browser never says that they have arrived. */
export function takeSilentScripts(): string[] {
  const taken = silentScripts;
  silentScripts = [];
  return taken;
}

export const awaitsWorker = (): boolean => [...talks.values()].some(({ isGoingOn }) => isGoingOn);
