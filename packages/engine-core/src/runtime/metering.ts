/*
 * Works out who pays for model calls and to which session and run they belong. `resolveKeySource`
 * settles the source of the key for both builders here, and each result is a snapshot of the host
 * at the moment of the call.
 */
import type { MeteringContext } from '../contracts/metering.ts';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { KeySource } from '../contracts/sink.ts';
import { resolveLlmProvider } from '../llm/usage.ts';
import type { RunState } from './runState.ts';

export interface MeteringHost {
  readonly sessionId: string;
  readonly baseDeps: Pick<BaseDeps, 'sink' | 'model' | 'keySource' | 'llmProvider'>;
  readonly runState: Pick<RunState, 'getCurrentRunId'>;
}

/**
 * A host may give a function instead of a fixed value. It is asked anew on each call, so the
 * answer can change during a session.
 */
export function resolveKeySource({ baseDeps }: Pick<MeteringHost, 'baseDeps'>): KeySource {
  const { keySource = 'managed' } = baseDeps;
  return typeof keySource === 'function' ? keySource() : keySource;
}

/** Who pays for the steps of an agent, and whom. */
export interface LlmSourceMeta {
  keySource: KeySource;
  llmProvider?: string;
}

export function llmSourceMeta(host: Pick<MeteringHost, 'baseDeps'>): LlmSourceMeta {
  const { llmProvider, model } = host.baseDeps;
  return { keySource: resolveKeySource(host), llmProvider: llmProvider ?? resolveLlmProvider(model) };
}

/** For side calls on the session's own model. */
export function sessionAuxMeter(host: MeteringHost): MeteringContext {
  return {
    sink: host.baseDeps.sink,
    sessionId: host.sessionId,
    runId: host.runState.getCurrentRunId(),
    keySource: resolveKeySource(host),
    llmProvider: host.baseDeps.llmProvider,
  };
}
