/*
 * Collects facts without duplicates and reports startup milestones to both the sink and the host's
 * listeners. Nothing here empties the collections, so what counts as already seen lasts as long as
 * the instance.
 */
import type { RevealedFact } from '@zorvanta/shared-types';
import type { AgentSessionEvents, BaseDeps, StartupPhase } from '../contracts/runtime.ts';
import type { TypedEmitter } from '../ground/emitter.ts';

export interface TurnFactsHost extends Pick<TypedEmitter<AgentSessionEvents>, 'emit'> {
  readonly sessionId: string;
  readonly runtimeName: string;
  readonly baseDeps: Pick<BaseDeps, 'sink'>;
}

/** What the runtime itself saw of the app under test, and how fast a turn got going. */
export class TurnFacts {
  readonly runtimeRevealedFacts: RevealedFact[] = [];
  readonly runtimeRevealedFactKeys = new Set<string>();
  readonly startupMilestones = new Set<StartupPhase>();
  readonly #host: TurnFactsHost;

  constructor(host: TurnFactsHost) {
    this.#host = host;
  }

  /** Every later sight of the same fact adds nothing. */
  recordRuntimeRevealedFact(fact: RevealedFact): void {
    const { kind, provenance, source = '', data = {} } = fact;
    // Missing data and `{}` give the same key. The order of properties matters, though: `{a, b}`
    // and `{b, a}` count as two facts.
    const key = [kind, provenance, source, JSON.stringify(data)].join('|');
    if (this.runtimeRevealedFactKeys.has(key)) return;
    this.runtimeRevealedFactKeys.add(key);
    this.runtimeRevealedFacts.push(copyOf(fact));
  }

  getRuntimeRevealedFacts(): RevealedFact[] {
    return this.runtimeRevealedFacts.map(copyOf);
  }

  /** Once a turn, unless `once` is false. */
  recordStartupMilestone(phase: StartupPhase, details: object, { once = true } = {}): void {
    if (once && this.startupMilestones.has(phase)) return;
    // A report with `once: false` leaves no mark, so a later one with `once` still goes out.
    if (once) this.startupMilestones.add(phase);
    const { sessionId, runtimeName: source, baseDeps } = this.#host;
    const ts = Date.now();
    // The details are spread last, so one named `phase` or `ts` would replace the value set here.
    const data = { sessionId, ts, phase, source, ...details };
    baseDeps.sink.emit({ kind: 'log', ts, sessionId, level: 'info', source, msg: 'startup_milestone', data });
    this.#host.emit('benchmark:milestone', data);
  }
}

/**
 * Copies the fact and the first level of its data; objects nested deeper stay shared with the
 * caller.
 */
function copyOf(fact: RevealedFact): RevealedFact {
  return fact.data ? { ...fact, data: { ...fact.data } } : { ...fact };
}
