import { pause, within } from '@zorvanta/engine-core';
import type { SessionAccounts } from './accountLease.ts';
import { type EngineClient, logEngine } from './engineClient.ts';
import { type EngineFrame, type EngineLoss, EngineSocket } from './engineSocket.ts';
import { type SentMessage, storeMessage } from './storeMessage.ts';
import { TurnHistory } from './turnHistory.ts';
import { untilAnswered } from './untilAnswered.ts';

export interface SessionListener {
  /** Somebody waits for the end of a turn. */
  readonly isRunning: boolean;
  /** And the engine has taken it. Until then its past says nothing of it. */
  readonly isTaken: boolean;
  /** Each event once, in its order, and messages when they are stored. */
  hear(frame: EngineFrame): Promise<void>;
  /** The turn has ended, and the engine does not tell any more how. */
  hearNothingMore(): Promise<void>;
  /** Without a connection, silence says nothing about the engine. */
  onConnection(isThere: boolean): void;
  /** Nothing comes after this. */
  onLost(loss: EngineLoss): Promise<void>;
}

export interface ChatOfSession {
  sessionId: string;
  projectId: string;
}

const CONNECTION_PATIENCE_MS = 30_000;
const STOP_ATTEMPTS = 3;
const STOP_PATIENCE_MS = 5000;

/** Each plan of a batch has a chat of its own beside that of the batch. */
export const sessionOfPlan = (sessionId: string, planSeq: number): string => `${sessionId}__plan${planSeq}`;

/** The work that an engine does for one chat, as long as the engine remembers it. */
export class EngineSession {
  readonly id: string;
  readonly #client: EngineClient;
  readonly #chat: ChatOfSession;
  readonly #listener: SessionListener;
  readonly #socket: EngineSocket;
  readonly #history = new TurnHistory();
  readonly #caughtUp = Promise.withResolvers<void>();
  /** What arrives is dealt with in its order, although storing it takes time. */
  #dealing: Promise<unknown> = Promise.resolve();
  #isClosed = false;

  constructor(client: EngineClient, id: string, chat: ChatOfSession, listener: SessionListener) {
    this.id = id;
    this.#client = client;
    this.#chat = chat;
    this.#listener = listener;
    this.#socket = new EngineSocket(client, id, {
      get isAtWork() {
        return listener.isRunning;
      },
      onFrame: (frame, isReplayed) => this.#deal(() => this.#take(frame, isReplayed)),
      onCaughtUp: isCertain => this.#deal(() => this.#catchUp(isCertain)),
      onOpened: () => this.#deal(() => this.#history.startAnew()),
      onClosed: () => this.#deal(() => listener.onConnection(false)),
      onLost: loss => this.#deal(() => listener.onLost(loss)),
    });
    this.#socket.connect().catch(() => {});
  }

  get projectId(): string {
    return this.#chat.projectId;
  }

  /** Resolves when events can arrive. Fails, in words for the user, when the engine is out of reach. */
  async connect(): Promise<void> {
    const connected = this.#socket.connect().then(() => true);
    if (!(await within(CONNECTION_PATIENCE_MS, connected))) {
      throw new Error('Could not connect to the execution engine');
    }
  }

  /** Resolves when everything that the engine has done until now is told, or it never will be. */
  get caughtUp(): Promise<void> {
    return this.#caughtUp.promise;
  }

  send(method: string, path: string, body?: unknown, patienceMs?: number): Promise<Response> {
    return this.#client.send(method, `/${this.id}${path}`, body, patienceMs);
  }

  /** Whether the engine has taken them. */
  async addCredentials({ credentials, catalog }: SessionAccounts): Promise<boolean> {
    const names = credentials.map(({ name }) => name);
    const body = { credentials, credentialRoleCatalog: catalog };
    const { ok, status } = await this.send('POST', '/credentials', body);
    logEngine(this.#chat.sessionId, 'info', 'modeA.addCredentials_http.response', { names, status });
    return ok;
  }

  /** Whether the engine works no more. */
  async stopWork(): Promise<boolean> {
    for (let attempt = 1; attempt <= STOP_ATTEMPTS; attempt++) {
      const response = await this.send('POST', '/stop', undefined, STOP_PATIENCE_MS).catch(() => undefined);
      if (response?.ok || response?.status === 404) return true;
      if (attempt < STOP_ATTEMPTS) await pause(500 * attempt);
    }
    return false;
  }

  /** Resolves when the engine certainly works no more, however long it is out of reach. */
  rest(): Promise<void> {
    return untilAnswered(() => this.send('POST', '/stop', undefined, STOP_PATIENCE_MS));
  }

  /** Nobody listens any more. */
  close(): void {
    this.#isClosed = true;
    this.#socket.close();
    this.#caughtUp.resolve();
  }

  /** Resolves when nothing of it is left on the engine, however long that is out of reach. */
  delete(): Promise<void> {
    this.close();
    return untilAnswered(() => this.send('DELETE', ''));
  }

  #deal(work: () => unknown): void {
    const deal = () => (this.#isClosed ? undefined : work());
    this.#dealing = this.#dealing.then(deal).catch((error: unknown) => {
      logEngine(this.#chat.sessionId, 'error', 'ws_message_error', { error: String(error) });
    });
  }

  async #take({ type, payload }: EngineFrame, isReplayed: boolean): Promise<void> {
    const { sessionId: own, projectId } = this.#chat;
    const { planSeq } = payload;
    const sessionId = typeof planSeq === 'number' ? sessionOfPlan(own, planSeq) : own;
    const frame = { type, payload: { ...payload, sessionId } };
    let isNew = false;
    if (type === 'message:added' && payload.message) {
      const stored = await storeMessage(projectId, frame.payload as unknown as SentMessage);
      Object.assign(frame.payload, { message: stored.message });
      isNew = stored.isNew;
    }
    if (isReplayed) this.#history.noteTold(frame, isNew);
    else await this.#hear(frame);
  }

  async #catchUp(isCertain: boolean): Promise<void> {
    const { news, isAtWork } = this.#history.catchUp(this.#isAwaited);
    for (const frame of news) await this.#hear(frame);
    this.#listener.onConnection(true);
    if (isCertain && !isAtWork && this.#isAwaited) await this.#listener.hearNothingMore();
    this.#caughtUp.resolve();
  }

  async #hear(frame: EngineFrame): Promise<void> {
    this.#history.noteHeard(frame);
    await this.#listener.hear(frame);
  }

  get #isAwaited(): boolean {
    return this.#listener.isRunning && this.#listener.isTaken;
  }
}
