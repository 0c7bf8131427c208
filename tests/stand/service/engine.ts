// An engine on which agents work for pages in ordinary browsers. It plays recorded turns and runs, and tells all of a session
// anew to everybody who connects.
import { type ChatMessage, newId, type TestPlanRecord } from '@zorvanta/shared-types';
import type { Accounts, Member } from './accounts.ts';
import { playBatch, playRun, playTurn } from './engineWork.ts';
import type { Records } from './records.ts';
import { Misuse, Refusal, type Routes } from './routes.ts';

/** A page on its end of a socket. */
export interface EngineListener {
  /**
   * Gets one frame as JSON text, both in the replay on connecting and while the work goes on.
   */
  tell(text: string): void;
  /**
   * Gets 4001 or 4004 from `connect` and 4004 from `forgetAll`.
   */
  close(code: number): void;
  /** As a network does that is gone. */
  cut(): void;
  /**
   * Takes a callback that the listener has to call once its socket has ended. Without that call,
   * `tell` would go on writing to a dead page.
   */
  onGone(forget: () => void): void;
}

type Frame = { type: string } & Record<string, unknown>;

/**
 * One session: its log of frames, the pages that listen, and the work in progress. `StandEngine`
 * keeps it by `id`, and the functions of `engineWork.ts` drive it through `tell` and `add`.
 */
export class EngineWork {
  readonly id = newId('engine');
  readonly member: Member;
  /** What the page has told of the chat. */
  readonly request: Record<string, unknown>;
  /**
   * The whole history in the order told. `connect` replays it from the start, so nothing may be
   * taken out or reordered.
   */
  readonly frames: Frame[] = [];
  readonly listeners = new Set<EngineListener>();
  stopping: AbortController | undefined;
  ended: Promise<void> = Promise.resolve();
  readonly #engine: StandEngine;
  #time = 0;

  constructor(engine: StandEngine, member: Member, request: Record<string, unknown>) {
    this.#engine = engine;
    this.member = member;
    this.request = request;
  }

  /**
   * Logs the frame before it is sent and before `afterEvent` is awaited, so a page that connects
   * during that wait finds it in its replay. Since callers await this, a slow `afterEvent` holds
   * up the whole turn or run.
   */
  async tell(type: string, payload: object = {}): Promise<void> {
    const frame = { type, ...payload };
    this.frames.push(frame);
    for (const listener of this.listeners) listener.tell(JSON.stringify(frame));
    await this.#engine.afterEvent(this);
    // An engine that has broken down does not even tidy up.
    if (!this.#engine.sessions.has(this.id)) await new Promise(() => {});
  }

  /**
   * Fields of `message` win over the generated id, session and time, while `others` end up beside
   * the message in the frame, not inside it. Times rise strictly: two messages within millisecond
   * 1000 get 1000 and 1001.
   */
  async add(message: Pick<ChatMessage, 'role'> & Partial<ChatMessage>, others: object = {}): Promise<void> {
    // Chats are in the order of these.
    this.#time = Math.max(Date.now(), this.#time + 1);
    const own = { id: newId('msg'), sessionId: this.id, timestamp: this.#time };
    await this.tell('message:added', { message: { ...own, ...message }, ...others });
  }

  /** Answers at once and goes on working. */
  begin(work: (stopped: AbortSignal) => Promise<void>): object {
    // The controller is in place before the first frame is told, so `stop` and the `running`
    // answer are right from the very start. The function below runs up to its first wait before
    // `begin` returns, which puts the `running` status in the log by then.
    const stopping = new AbortController();
    this.stopping = stopping;
    this.ended = (async () => {
      await this.tell('session:status-changed', { status: 'running' });
      await work(stopping.signal);
      // Read after the work has returned, because stopped work returns normally instead of
      // throwing.
      const reason = stopping.signal.aborted ? 'user_stopped' : 'completed';
      // Cleared before the idle status is told, so whoever asks on hearing that status learns that
      // nothing runs. The comparison keeps this work from clearing the controller of a later one.
      if (this.stopping === stopping) this.stopping = undefined;
      await this.tell('session:status-changed', {
        status: 'idle',
        terminationReason: reason,
        endKind: reason,
      });
    })();
    return {};
  }

  /**
   * Does nothing when idle. Otherwise it resolves after the work has wound down and told its idle
   * status, so a caller that awaits it can begin new work without mixing the two.
   */
  async stop(): Promise<void> {
    if (!this.stopping) return;
    this.stopping.abort();
    await this.tell('session:stopped');
    await this.ended;
  }

  /**
   * The session lives on and keeps logging, so a page that connects again gets what it missed.
   */
  cut(): void {
    for (const listener of this.listeners) listener.cut();
    this.listeners.clear();
  }
}

/**
 * Split at the spaces into the field list of the session route. A `?` stays part of its name and
 * marks a field that may be absent.
 */
const CHAT_FIELDS =
  'projectId userId userToken model screenWidth screenHeight initialUrl? routingContext? autoApprove? persistBrowserProfile? parallelChildren? resultFirstDiscovery? memoryItems issues credentials credentialRoleCatalog messages? engineSessionKind sessionId sessionKind? sessionTitle?';

/**
 * Holds all sessions and answers for them in two ways: `routes` start and steer work, `connect`
 * lets a page listen to it. A session counts as alive as long as it is in `sessions`.
 */
export class StandEngine {
  readonly sessions = new Map<string, EngineWork>();
  /** So long each step takes. */
  stepMs = 30;
  /** What happens between two events: the engine waits for it. */
  afterEvent: (work: EngineWork) => void | Promise<void> = () => {};
  readonly #accounts: Accounts;
  readonly #records: Records;

  constructor(accounts: Accounts, records: Records) {
    this.#accounts = accounts;
    this.#records = records;
  }

  /**
   * Reads the member out of the token itself: `engine-4-u-anna` gives `u-anna`, hyphens included.
   * A missing or malformed token, or an unknown id, gives undefined.
   */
  memberOf(sessionToken: string | null | undefined): Member | undefined {
    const id = /^engine-\d+-(.+)$/.exec(sessionToken ?? '')?.[1];
    return this.#accounts.members.find(member => member.id === id);
  }

  connect(address: URL, protocol: string | undefined, listener: EngineListener): void {
    const work = this.sessions.get(address.searchParams.get('session') ?? '');
    const member = this.memberOf(protocol?.replace('zorvanta.jwt.', ''));
    if (!work || !member || work.member !== member) {
      // 4001 means that the token names no member. 4004 covers both an unknown session and one of
      // somebody else.
      listener.close(member ? 4004 : 4001);
      return;
    }
    // Replaying and joining happen without any wait between them, so no frame can be lost or come
    // twice.
    for (const frame of work.frames) listener.tell(JSON.stringify(frame));
    listener.tell(JSON.stringify({ type: 'session:replay-complete' }));
    work.listeners.add(listener);
    listener.onGone(() => work.listeners.delete(listener));
  }

  /** The engine starts anew, and remembers nothing. */
  forgetAll(): void {
    // Copied first, as clearing the map would leave nothing to close. The map is emptied before
    // the sockets close, so a page that connects again at once gets 4004, and work still under way
    // halts at its next `tell`.
    const all = [...this.sessions.values()];
    this.sessions.clear();
    for (const { listeners } of all) for (const listener of listeners) listener.close(4004);
  }

  /** By the child agents of all chats. */
  readonly videos: { childId: string; videoUrl: string }[] = [];

  /**
   * Built before the constructor body runs, so accounts and records may be used inside the answers
   * but not while this table is being made.
   */
  readonly routes: Routes = {
    'GET /api/chat-videos/:session': { answer: () => ({ videos: this.videos }) },
    'POST /api/engine/chat-title': {
      isOpen: true,
      fields: ['text'],
      // The last word of the text makes the title: "Test the cart" becomes "About: cart".
      answer: ({ body: { text } }) => ({ title: `About: ${text.split(' ').at(-1)}` }),
    },
    'POST /api/engine/session': {
      isForEngine: true,
      fields: CHAT_FIELDS.split(' '),
      answer: ({ member, body }) => {
        // The body carries an access token of its own, which must belong to the member who calls.
        // An ended one is refused with 401 by `memberOf`.
        if (this.#accounts.memberOf(body.userToken) !== member) throw new Misuse('the tokens differ');
        const work = new EngineWork(this, member, body);
        this.sessions.set(work.id, work);
        return { sessionId: work.id };
      },
    },
    'GET /api/engine/session/:id': this.#asking(undefined, ({ member, stopping }) => ({
      userId: member.id,
      running: stopping !== undefined,
    })),
    'DELETE /api/engine/session/:id': this.#asking(undefined, async work => {
      // Stopping has to come first: once the session is out of the map, `tell` never resolves, and
      // this wait would not end.
      await work.stop();
      this.sessions.delete(work.id);
      return {};
    }),
    'POST /api/engine/session/:id/stop': this.#asking(undefined, async work => {
      // Answers without waiting for the work to wind down. The page learns of the end from the
      // frames.
      void work.stop();
      return {};
    }),
    'PATCH /api/engine/session/:id/config': this.#asking('*', (work, body) =>
      Object.assign(work.request, body),
    ),
    'POST /api/engine/session/:id/credentials': this.#asking(
      'credentials credentialRoleCatalog?',
      () => ({}),
    ),
    'POST /api/engine/session/:id/user-provided-test-email': this.#asking('email', () => ({})),
    'POST /api/engine/session/:id/message': this.#asking('text attachments? entryId?', async (work, body) => {
      // A message during a turn interrupts it. The old turn is awaited to its idle status before
      // the new one begins, so their frames do not mix.
      if (work.stopping) await work.tell('session:interrupt-requested', { reason: 'user-followup' });
      await work.stop();
      return work.begin(stopped => playTurn(work, body, this.stepMs, stopped));
    }),
    'POST /api/engine/session/:id/bootstrap': this.#asking('', work =>
      work.begin(stopped => playTurn(work, { text: 'checkout' }, this.stepMs, stopped)),
    ),
    'POST /api/engine/session/:id/runner-message': this.#asking('text testPlan attachments?', (work, body) =>
      work.begin(async () => {
        // A fixed exchange without recorded events or pauses.
        await work.add({ role: 'user', text: body.text });
        await work.add({ role: 'model', text: 'The cart kept **2 items** after the reload.' });
      }),
    ),
    'POST /api/engine/session/:id/run': this.#asking(
      'testPlan runId initialMemory? credentialRoleOverrides?',
      (work, { testPlan, runId }: { testPlan: TestPlanRecord; runId: string }) => {
        // Run records are stored in the name of the session's member, under the same checks as
        // records that a page puts.
        const store = (run: object) =>
          this.#records.put(work.member, 'test-plan-runs', run as { id: string });
        // Called before `begin`, because it stores the run at once: if the project is taken, the
        // request is refused and no running status is ever told.
        const run = playRun(work, testPlan, { runId, stepMs: this.stepMs, store });
        return work.begin(run);
      },
    ),
    'POST /api/engine/session/:id/batch-run': this.#asking(
      'plans mode batchRunId planSessions concurrency? initialMemory?',
      (work, batch) => {
        const store = (kind: 'test-plan-runs' | 'batch-runs', record: object) =>
          this.#records.put(work.member, kind, record as { id: string });
        return work.begin(stopped => playBatch(work, batch, { stepMs: this.stepMs, store, stopped }));
      },
    ),
  };

  // biome-ignore lint/suspicious/noExplicitAny: it has the fields that were named.
  #asking(fields: string | undefined, answer: (work: EngineWork, body: any) => unknown): Routes[string] {
    // Wraps an answer so that it gets the session instead of its id. Undefined fields leave out
    // the `fields` entry, an empty string gives an empty list, and "text testPlan" gives two
    // names; the filter drops the empty name that splitting an empty string yields.
    return {
      isForEngine: true,
      ...(fields !== undefined && { fields: fields.split(' ').filter(Boolean) }),
      answer: ({ member, places: [id = ''], body }) => {
        const work = this.sessions.get(id);
        // A session of another member is answered like an unknown one.
        if (!work || work.member !== member) throw new Refusal(404, { error: 'There is no such session' });
        return answer(work, body);
      },
    };
  }
}
