/*
 * Keeps the state of one turn at a time and turns it into the status events that others see.
 * `beginRun` resets everything that belongs to a turn and makes its abort signal; `beginStop` or
 * `stop` may then cut it short, and `endRun` closes it. How it ended is worked out in `endRun`
 * from the stop reason, the error flag and the last guard. `stop` waits on a promise that `endRun`
 * settles, so a turn that has begun must reach `endRun` even when it fails.
 */
import { newId } from '@zorvanta/shared-types';
import type { EndMechanism, SessionEndKind, TerminationReason } from '../contracts/guards.ts';
import type { AgentSessionEvents, StopReason } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { messageOf } from '../errors/errorText.ts';
import type { TypedEmitter } from '../ground/emitter.ts';
import type { Recording } from './recording.ts';

export interface RunStateHost extends Pick<TypedEmitter<AgentSessionEvents>, 'emit'> {
  readonly sessionId: string;
  readonly recording: Pick<Recording, 'signalActiveScreencastStopped'>;
  finalizeChatTurn(turnId: string, terminationReason: TerminationReason): Promise<void>;
  onEndRun(): void;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/** Whether a turn is in progress, who stopped it, and how it ended. */
export class RunState {
  _isRunning = false;
  _currentRunId: string | undefined;
  _abortController: AbortController | null = null;
  _stopReason: StopReason | undefined;
  _runErrored = false;
  _endMechanism: EndMechanism | undefined;
  /**
   * Not reset by `beginRun`: during a turn it still tells how the previous one ended.
   */
  _lastEndKind: SessionEndKind = 'completed';
  _runFinished: Promise<void> | null = null;
  _resolveRunFinished: (() => void) | null = null;
  readonly #host: RunStateHost;

  constructor(host: RunStateHost) {
    this.#host = host;
  }

  getCurrentRunId(): string | undefined {
    return this._currentRunId;
  }

  get runAbortSignal(): AbortSignal | undefined {
    return this._abortController?.signal;
  }

  beginRun(): void {
    // Whoever still waits for a turn that never ended would wait for ever.
    this.#settleRunFinished();
    this._isRunning = true;
    this._abortController = new AbortController();
    // Reset here and not in `endRun`, so the reason can still be read after the turn is over.
    this._stopReason = undefined;
    this._endMechanism = undefined;
    this._runErrored = false;
    this._currentRunId = newId('turn');
    this._runFinished = new Promise(resolve => {
      this._resolveRunFinished = resolve;
    });
    const { sessionId } = this.#host;
    this.#host.emit('session:status-changed', { sessionId, status: 'running' });
  }

  /** Ends the loop at its next check, while the caller goes on to slower work that `stop` has to follow. */
  beginStop(reason?: StopReason): void {
    // The first reason stays. A stop without a reason leaves the place open for a later one.
    this._stopReason ??= reason;
    this._isRunning = false;
    this._abortController?.abort();
  }

  async stop(reason?: StopReason): Promise<void> {
    const { sessionId } = this.#host;
    this.beginStop(reason);
    // Whoever stops a child waits for it only briefly, and must hear of the recording's end within that time.
    this.#host.recording.signalActiveScreencastStopped(sessionId);
    this.#host.emit('session:stopped', { sessionId });
    // Null when no turn is in progress, and then this returns at once. Code that `endRun` has to
    // wait for must not await `stop`, or neither would come to an end.
    await this._runFinished;
  }

  endRun(): void {
    const { sessionId } = this.#host;
    this._isRunning = false;
    const terminationReason = this.#terminationReason();
    const endKind = this.computeEndKind(terminationReason);
    this._lastEndKind = endKind;

    const runId = this._currentRunId;
    // Cleared before the hooks run, so they find no current turn; the id reaches the finalizing as
    // an argument. A second `endRun` finds no id and does not finalize again.
    this._currentRunId = undefined;
    // Not awaited: the idle status may be out before the finalizing is done.
    if (runId) void this.#finalizeChatTurn(runId, terminationReason);
    // Those who wait go on in a microtask, so after `onEndRun` and the idle event below, although
    // the promise is settled first.
    this.#settleRunFinished();
    try {
      this.#host.onEndRun();
    } catch (error) {
      // The screens would show a turn that never ends.
      this.#host.log('error', 'BaseRuntime', 'onEndRun failed', { error: messageOf(error) });
    }
    this.#host.emit('session:status-changed', { sessionId, status: 'idle', terminationReason, endKind });
  }

  markRunErrored(): void {
    this._runErrored = true;
  }

  getStopReason(): StopReason | undefined {
    return this._stopReason;
  }

  computeEndKind(reason: TerminationReason): SessionEndKind {
    // A guard such as `loop_block` replaces a plain `completed`, but does not hide an error or a
    // stop by the user.
    return reason === 'completed' ? (this._endMechanism ?? 'completed') : reason;
  }

  /** The last guard of a turn counts. */
  recordEndMechanism(mechanism: EndMechanism): void {
    this._endMechanism = mechanism;
  }

  getLastEndKind(): SessionEndKind {
    return this._lastEndKind;
  }

  #terminationReason(): TerminationReason {
    // Comes before the error check: a turn that fails because the user has stopped it is not
    // reported as an error.
    if (this._stopReason === 'user_stopped' || this._stopReason === 'user_followup') return 'user_stopped';
    return this._stopReason === 'error' || this._runErrored ? 'error' : 'completed';
  }

  async #finalizeChatTurn(runId: string, terminationReason: TerminationReason): Promise<void> {
    try {
      await this.#host.finalizeChatTurn(runId, terminationReason);
    } catch (error) {
      this.#host.log('warn', 'BaseRuntime', 'finalizeChatTurn failed', { error: messageOf(error) });
    }
  }

  #settleRunFinished(): void {
    this._resolveRunFinished?.();
    this._runFinished = null;
    this._resolveRunFinished = null;
  }
}
