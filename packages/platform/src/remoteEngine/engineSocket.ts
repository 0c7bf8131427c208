// The way of an engine's events into the page. Connections drop and are made anew; the engine tells all of its session
// again each time.
import { clearEngineSessionToken, getEngineSessionToken } from '../signIn/engineSessionToken.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { type EngineClient, logEngine, sessionTokenIfSignedIn } from './engineClient.ts';

export interface EngineFrame {
  type: string;
  payload: Record<string, unknown>;
}

/** "gone": the engine does not know the session any more. "expired": it has ended it, because nobody used it. */
export type EngineLoss = 'gone' | 'expired' | 'unreachable' | 'silent';

export interface EngineListener {
  /** Somebody waits for what the engine does. */
  readonly isAtWork: boolean;
  /** Until the engine has caught up, frames may tell what was heard before. */
  onFrame(frame: EngineFrame, isReplayed: boolean): void;
  /** `isCertain`: the engine has said so itself. */
  onCaughtUp(isCertain: boolean): void;
  /** Everything is told anew from here on. */
  onOpened(isAgain: boolean): void;
  /** Nothing comes after this. */
  onLost(loss: EngineLoss): void;
}

const MAX_WS_RECONNECT_ATTEMPTS = 5;
const LONGEST_PAUSE_MS = 30_000;
/** A connection that lives for so long is a good one. */
const STABLE_MS = 3000;
/** For an engine that does not say when it has told everything. */
const REPLAY_SILENCE_MS = 3000;
const ENGINE_LOST_WATCHDOG_MS = 45_000;

const REFUSED_TOKEN = 4001;
const UNKNOWN_SESSION = 4004;
const IDLE_EXPIRY = 'Session expired due to inactivity';

const isPicture = ({ type }: EngineFrame): boolean => type === 'screencast:frame';

export class EngineSocket {
  readonly #client: EngineClient;
  readonly #engineSessionId: string;
  readonly #listener: EngineListener;
  #socket: WebSocket | undefined;
  /** Whoever opens a socket sees by it whether somebody else has opened one meanwhile. */
  #openings = 0;
  #opened = Promise.withResolvers<void>();
  #isOpen = false;
  #attempts = 0;
  #hasRenewedToken = false;
  #isReplaying = true;
  #isClosed = false;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #stable: ReturnType<typeof setTimeout> | undefined;
  #silence: ReturnType<typeof setTimeout> | undefined;
  #watchdog: ReturnType<typeof setTimeout> | undefined;

  constructor(client: EngineClient, engineSessionId: string, listener: EngineListener) {
    this.#client = client;
    this.#engineSessionId = engineSessionId;
    this.#listener = listener;
    // Not everybody who opens it waits for it.
    this.#opened.promise.catch(() => {});
  }

  /** Resolves when events can arrive. What is asked of the engine before that would go on unseen. */
  connect(): Promise<void> {
    if (this.#retry || !this.#socket) void this.#open();
    return this.#opened.promise;
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    for (const timer of [this.#retry, this.#stable, this.#silence, this.#watchdog]) clearTimeout(timer);
    this.#socket?.close();
    this.#opened.reject(new Error('The connection to the execution engine was closed'));
  }

  async #open(isTokenRefused = false): Promise<void> {
    const opening = ++this.#openings;
    clearTimeout(this.#retry);
    this.#retry = undefined;
    const token = isTokenRefused
      ? await getEngineSessionToken(true).catch(() => undefined)
      : await sessionTokenIfSignedIn();
    if (this.#isClosed || opening !== this.#openings) return;
    if (isTokenRefused && !token) {
      this.#lose('gone');
      return;
    }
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
    this.#listener.onOpened(this.#attempts > 0);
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
    const { type, payload } = frame;
    if (type === 'session:status-changed' && payload.status === 'running') this.#callOffWatchdog();
    if (this.#isReplaying && !isPicture(frame)) this.#waitForSilence();
    this.#listener.onFrame(frame, this.#isReplaying);
  }

  #waitForSilence(): void {
    clearTimeout(this.#silence);
    this.#silence = setTimeout(() => this.#catchUp(false), REPLAY_SILENCE_MS);
  }

  #catchUp(isCertain: boolean): void {
    clearTimeout(this.#silence);
    if (isCertain) this.#callOffWatchdog();
    if (!this.#isReplaying) return;
    this.#isReplaying = false;
    this.#listener.onCaughtUp(isCertain);
  }

  #reopen({ code, reason, wasClean }: CloseEvent): void {
    clearTimeout(this.#stable);
    clearTimeout(this.#silence);
    // Whoever waits for the first opening goes on waiting.
    if (this.#isOpen) this.#opened = Promise.withResolvers();
    this.#opened.promise.catch(() => {});
    this.#isOpen = false;
    const mayRenew = code === REFUSED_TOKEN && !this.#hasRenewedToken && appStore.get(currentUserAtom);
    const isTerminal = code === UNKNOWN_SESSION || (code === REFUSED_TOKEN && !mayRenew);
    this.#log(isTerminal ? 'error' : 'warn', isTerminal ? 'ws_closed_terminal' : 'ws_closed', {
      code,
      wasClean,
      ...(reason && { reason }),
    });
    if (isTerminal) this.#lose('gone');
    else if (mayRenew) {
      this.#hasRenewedToken = true;
      clearEngineSessionToken();
      void this.#open(true);
    } else this.#tryAgainLater();
  }

  #tryAgainLater(): void {
    const giveUp = () => this.#listener.isAtWork && this.#lose('silent');
    if (this.#listener.isAtWork) this.#watchdog ??= setTimeout(giveUp, ENGINE_LOST_WATCHDOG_MS);
    if (this.#attempts >= MAX_WS_RECONNECT_ATTEMPTS) {
      this.#lose('unreachable');
      return;
    }
    const pause = Math.min(1000 * 2 ** this.#attempts++, LONGEST_PAUSE_MS);
    this.#retry = setTimeout(() => void this.#open(), pause);
  }

  #callOffWatchdog(): void {
    clearTimeout(this.#watchdog);
    this.#watchdog = undefined;
  }

  #lose(loss: EngineLoss): void {
    this.close();
    this.#listener.onLost(loss);
  }

  #log(level: 'info' | 'warn' | 'error', msg: string, data: Record<string, unknown> = {}): void {
    logEngine('', level, msg, { engineSessionId: this.#engineSessionId, ...data });
  }
}
