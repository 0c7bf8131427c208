import type { AgentSessionEvents, TesterDeps } from '../contracts/runtime.ts';
import { within } from '../ground/abort.ts';
import type { TypedEmitter } from '../ground/emitter.ts';
import type { RunState } from './runState.ts';

export interface AdmissionHost extends Pick<TypedEmitter<AgentSessionEvents>, 'emit'> {
  readonly sessionId: string;
  readonly isRunning: boolean;
  readonly baseDeps: Pick<TesterDeps, 'authService' | 'llmAccessService'>;
  readonly runState: Pick<RunState, '_runFinished'>;
}

export interface Admittance {
  hasBegun: boolean;
  /** What the screens were told. Absent when the user has to sign in first, or has stopped the turn. */
  refusal?: string;
}

type Entrance = AgentSessionEvents['auth:required']['action'];
const ALREADY_RUNNING: Readonly<Record<Entrance, string>> = {
  send_message: 'Session is already running',
  start_run: 'Already running',
};

/** More than a turn needs to end after a stop, whatever hangs. */
const ENDING_PATIENCE_MS = 10_000;

/** Lets in one turn at a time: between the first question and the turn's beginning, a second one could slip by. */
export class Admission {
  /** The turn that is being admitted. */
  #entering: object | null = null;
  readonly #host: AdmissionHost;
  readonly #missingKey: string;

  constructor(host: AdmissionHost, missingKey = 'API key not configured — add one in Settings.') {
    this.#host = host;
    this.#missingKey = missingKey;
  }

  /** Calls `begin` as soon as nothing speaks against the turn. */
  async admit(entrance: Entrance, begin: () => void): Promise<Admittance> {
    const { sessionId, isRunning, baseDeps, runState } = this.#host;
    if (isRunning || this.#entering) return this.#refuse(ALREADY_RUNNING[entrance]);
    const entering = {};
    this.#entering = entering;
    try {
      // A turn that was stopped is still putting its things away, and would take those of the next one with them.
      if (runState._runFinished) await within(ENDING_PATIENCE_MS, runState._runFinished);
      const { authService, llmAccessService } = baseDeps;
      if (authService.isAuthRequired() && !(await authService.ensureAuthenticated())) {
        this.#host.emit('auth:required', { sessionId, action: entrance });
        return { hasBegun: false };
      }
      if (llmAccessService && !(await llmAccessService.hasApiKey())) {
        return this.#refuse(this.#missingKey);
      }
      if (this.#entering !== entering) return { hasBegun: false };
      begin();
      return { hasBegun: true };
    } finally {
      if (this.#entering === entering) this.#entering = null;
    }
  }

  /** A stop takes the turn back that is being admitted. */
  cancel(): void {
    this.#entering = null;
  }

  #refuse(refusal: string): Admittance {
    this.#host.emit('session:error', { sessionId: this.#host.sessionId, error: refusal });
    return { hasBegun: false, refusal };
  }
}
