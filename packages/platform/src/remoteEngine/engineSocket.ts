// The way of an engine's events into the page. Connections drop and are made anew, however long that takes: the engine goes on
// with its work meanwhile, and tells all of its session again each time.
import { clearEngineSessionToken } from '../signIn/engineSessionToken.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { type EngineClient, logEngine, sessionTokenIfSignedIn } from './engineClient.ts';

export interface EngineFrame {
  type: string;
  payload: Record<string, unknown>;
}

/** "gone": the engine does not know the session any more. "expired": it has ended it, because nobody used it. */
export type EngineLoss = 'gone' | 'expired';

export interface EngineListener {
  /** Somebody waits for what the engine does. */
  readonly isAtWork: boolean;
  /** Until the engine has caught up, frames may tell what was heard before. */
  onFrame(frame: EngineFrame, isReplayed: boolean): void;
  /** `isCertain`: the engine has said so itself. */
  onCaughtUp(isCertain: boolean): void;
  /** Everything is told anew from here on. */
  onOpened(): void;
  /** Until it opens again, silence says nothing about the engine. */
  onClosed(): void;
  /** Nothing comes after this. */
  onLost(loss: EngineLoss): void;
}

const LONGEST_PAUSE_MS = 30_000;
/** A connection that lives for so long is a good one. */
const STABLE_MS = 3000;
/** For an engine that does not say when it has told everything. */
const REPLAY_SILENCE_MS = 3000;
/** After so long without a word in the middle of its work, the connection may be dead without knowing it. */
const QUIET_MS = 60_000;
const QUIET_CHECK_MS = 15_000;

const REFUSED_TOKEN = 4001;
const UNKNOWN_SESSION = 4004;
const IDLE_EXPIRY = 'Session expired due to inactivity';

const isPicture = ({ type }: EngineFrame): boolean => type === 'screencast:frame';

export class EngineSocket {
  readonly #client: EngineClient;
  readonly #engineSessionId: string;
  readonly #listener: EngineListener;
  readonly #closing = new AbortController();
  #socket: WebSocket | undefined;
  /** Whoever opens a socket sees by it whether somebody else has opened one meanwhile. */
  #openings = 0;
  #opened = Promise.withResolvers<void>();
  #isOpen = false;
  #attempts = 0;
  #hasRenewedToken = false;
  #isReplaying = true;
  #heardAt = Date.now();
  #quietLimit = QUIET_MS;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #stable: ReturnType<typeof setTimeout> | undefined;
  #silence: ReturnType<typeof setTimeout> | undefined;
  readonly #check = setInterval(() => this.#doubtSilence(), QUIET_CHECK_MS);

  constructor(client: EngineClient, engineSessionId: string, listener: EngineListener) {
    this.#client = client;
    this.#engineSessionId = engineSessionId;
    this.#listener = listener;
    // Not everybody who opens it waits for it.
    this.#opened.promise.catch(() => {});
    const { signal } = this.#closing;
    // What was open before the network went away may be dead as well.
    window.addEventListener('online', () => void this.#open(), { signal });
    const hurry = () => {
      if (this.#retry) void this.#open();
    };
    document.addEventListener('visibilitychange', hurry, { signal });
  }

  /** Resolves when events can arrive. What is asked of the engine before that would go on unseen. */
  connect(): Promise<void> {
    if (this.#retry || !this.#socket) void this.#open();
    return this.#opened.promise;
  }

  close(): void {
    if (this.#isClosed) return;
    this.#closing.abort();
    for (const timer of [this.#retry, this.#stable, this.#silence]) clearTimeout(timer);
    clearInterval(this.#check);
    this.#socket?.close();
    this.#opened.reject(new Error('The connection to the execution engine was closed'));
  }

  get #isClosed(): boolean {
    return this.#closing.signal.aborted;
  }

  async #open(): Promise<void> {
    const opening = ++this.#openings;
    clearTimeout(this.#retry);
    this.#retry = undefined;
    const token = await sessionTokenIfSignedIn();
    if (this.#isClosed || opening !== this.#openings) return;
    // The engine would refuse, only because the web service is away.
    if (!token && appStore.get(currentUserAtom)) return this.#openLater();
    const socket = this.#client.openSocket(this.#engineSessionId, token);
    this.#socket?.close();
    this.#socket = socket;
    this.#isReplaying = true;
    // One that was replaced may still have something to say.
    const listen = <Type extends keyof WebSocketEventMap>(
      type: Type,
      hear: (event: WebSocketEventMap[Type]) => void,
    ) => socket.addEventListener(type, event => socket === this.#socket && !this.#isClosed && hear(event));
    listen('open', () => this.#begin());
    listen('message', ({ data }) => this.#hear(data));
    listen('close', event => this.#reopen(event));
  }

  #begin(): void {
    this.#waitForSilence();
    clearTimeout(this.#stable);
    this.#stable = setTimeout(() => {
      this.#attempts = 0;
      this.#hasRenewedToken = false;
    }, STABLE_MS);
    this.#log('info', this.#attempts > 0 ? 'ws_reconnected' : 'ws_connected');
    this.#heardAt = Date.now();
    this.#listener.onOpened();
    this.#isOpen = true;
    this.#opened.resolve();
  }

  #hear(data: string): void {
    let frame: EngineFrame;
    try {
      const { type, ...payload } = JSON.parse(data);
      frame = { type, payload };
    } catch (error) {
      this.#log('error', 'ws_message_error', { error: String(error) });
      return;
    }
    if (frame.type === 'session:replay-complete') this.#catchUp(true);
    else if (frame.type === 'session:error' && frame.payload.error === IDLE_EXPIRY) this.#lose('expired');
    else this.#tell(frame);
  }

  #tell(frame: EngineFrame): void {
    if (this.#isReplaying && !isPicture(frame)) this.#waitForSilence();
    if (!this.#isReplaying) {
      this.#heardAt = Date.now();
      this.#quietLimit = QUIET_MS;
    }
    this.#listener.onFrame(frame, this.#isReplaying);
  }

  #doubtSilence(): void {
    if (!this.#isOpen || !this.#listener.isAtWork || Date.now() - this.#heardAt < this.#quietLimit) return;
    // An engine that only thinks for long need not tell everything every minute.
    this.#quietLimit *= 2;
    void this.#open();
  }

  #waitForSilence(): void {
    clearTimeout(this.#silence);
    this.#silence = setTimeout(() => this.#catchUp(false), REPLAY_SILENCE_MS);
  }

  #catchUp(isCertain: boolean): void {
    clearTimeout(this.#silence);
    if (!this.#isReplaying) return;
    this.#isReplaying = false;
    this.#listener.onCaughtUp(isCertain);
  }

  #reopen({ code, reason, wasClean }: CloseEvent): void {
    clearTimeout(this.#stable);
    clearTimeout(this.#silence);
    this.#log('warn', 'ws_closed', { code, wasClean, ...(reason && { reason }) });
    const isRefused = code === REFUSED_TOKEN;
    const mayRenew = isRefused && !this.#hasRenewedToken && appStore.get(currentUserAtom);
    if (code === UNKNOWN_SESSION || (isRefused && !mayRenew)) {
      this.#lose('gone');
      return;
    }
    this.#noteClosed();
    if (mayRenew) {
      this.#hasRenewedToken = true;
      clearEngineSessionToken();
      void this.#open();
    } else this.#openLater();
  }

  #noteClosed(): void {
    // Whoever waits for the first opening goes on waiting.
    if (!this.#isOpen) return;
    this.#opened = Promise.withResolvers();
    this.#opened.promise.catch(() => {});
    this.#isOpen = false;
    this.#listener.onClosed();
  }

  #openLater(): void {
    const pause = Math.min(1000 * 2 ** this.#attempts++, LONGEST_PAUSE_MS);
    this.#retry = setTimeout(() => void this.#open(), pause);
  }

  #lose(loss: EngineLoss): void {
    this.close();
    this.#listener.onLost(loss);
  }

  #log(level: 'info' | 'warn' | 'error', msg: string, data: Record<string, unknown> = {}): void {
    logEngine('', level, msg, { engineSessionId: this.#engineSessionId, ...data });
  }
}
