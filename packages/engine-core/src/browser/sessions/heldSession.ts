import type { BrowserContext, BrowserContextOptions } from 'playwright-core';
import type { SeededCredential } from '../../contracts/browserService.ts';
import type { LogLevel } from '../../contracts/sink.ts';
import type { ActionCall, ActionOutcome } from '../actions/action.ts';
import { untilAborted } from '../limits.ts';
import { Screencast } from '../screencast/screencast.ts';
import { type BrowserSession, logTo, type SessionHost } from './session.ts';
import type { SessionSettings } from './settings.ts';

/** A session as far as its browser context is concerned. */
export interface SessionOfContext {
  sessionId: string;
  settings: SessionSettings;
  projectId?: string;
  /** For a server that asks for a name and a password before it shows any page. */
  httpCredentials?: BrowserContextOptions['httpCredentials'];
}

/** What the service decides by itself, so that a host can decide otherwise. */
export interface ServiceHooks {
  /** `signInState` comes from a context that this one replaces. */
  openContext(
    session: SessionOfContext,
    signInState: BrowserContextOptions['storageState'],
  ): Promise<BrowserContext>;
  /** The context is closed, and the session is not going to open another one like it. */
  onSessionClosed(session: SessionOfContext): Promise<void>;
  dispatchPlatformAction(call: ActionCall): Promise<ActionOutcome> | undefined;
}

/** What the service keeps for one session id. The browser behind it may crash, or give way to another one. */
export class HeldSession {
  readonly id: string;
  readonly host: SessionHost;
  readonly hooks: ServiceHooks;
  readonly screencast: Screencast;
  credentials: SeededCredential[] = [];
  browser: BrowserSession | undefined;
  /** Until then the browser holds nothing that anybody would miss. */
  hasShownPage = false;
  idleTimer: NodeJS.Timeout | undefined;
  /** Settles when no browser context is on its way any more. */
  opening: Promise<unknown> = Promise.resolve();
  private isOver = false;
  private turn: AbortController | undefined;
  private lastTurn: Promise<void>;

  /** Nothing happens in the session until `free`: its predecessor of the same id may be closing. */
  constructor(id: string, host: SessionHost, hooks: ServiceHooks, free: Promise<void>) {
    this.id = id;
    this.host = host;
    this.hooks = hooks;
    this.lastTurn = free;
    this.screencast = new Screencast((msg, data) => this.log(msg, data, 'warn'));
  }

  log(msg: string, data?: Record<string, unknown>, level?: LogLevel): void {
    logTo(this.host, this.id, msg, data, level);
  }

  /**
   * Actions of one session follow one another. Aborting a turn ends the wait for it, and lets the next one begin. The
   * caller's own signal only ends the wait: the next one must not begin in the middle of what still happens.
   */
  inTurn<T>(work: (turn: AbortController) => Promise<T>, stop?: AbortSignal): Promise<T> {
    const turn = new AbortController();
    const whole = this.lastTurn.then(() => {
      if (this.isOver) throw new SessionClosedError(this.id);
      stop?.throwIfAborted();
      this.turn = turn;
      return untilAborted(turn.signal, work(turn));
    });
    const end = () => {};
    this.lastTurn = whole.then(end, end);
    return stop ? untilAborted(stop, whole) : whole;
  }

  /** The running action and those that wait for their turn end with an error. */
  end(): void {
    this.isOver = true;
    this.turn?.abort(new SessionClosedError(this.id));
  }
}

class SessionClosedError extends Error {
  override name = 'SessionClosedError';
  constructor(sessionId: string) {
    super(`The browser session ${sessionId} was closed before the action was done.`);
  }
}
