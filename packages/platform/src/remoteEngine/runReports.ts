// What the web service learns of runs on an engine. Never a secret.
import {
  buildSessionMeta,
  forwardMessage,
  kindOf,
  type MessageAddedEvent,
  type SinkEvent,
} from '@zorvanta/engine-core';
import type { ChatSession, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { getTelemetrySink } from '../bridge/telemetry.ts';
import { llmAccessAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';

const HIDDEN = '[REDACTED]';
/** A shorter one is part of too many words. It is hidden where it stands alone. */
const SHORTEST_PART = 4;

/**
 * Works on a copy, because callers such as the batch runtime hand the same payload on afterwards
 * and need its real text.
 */
export function reportMessage(event: MessageAddedEvent, secrets: ReadonlySet<string>): void {
  const { message } = event;
  const { text, actionArgs, actionName = '' } = message;
  // Missing arguments become an empty object, so the name checks below need no guard; pictures at
  // the top level are dropped here.
  const { screenshots: _, ...args } = (withoutSecrets(actionArgs, secrets) ?? {}) as Record<string, unknown>;
  // What was typed there is a secret, whoever knows it.
  if (kindOf(actionName) === 'secret')
    for (const name of ['text', 'value']) if (name in args) args[name] = HIDDEN;
  const told = { ...message, text: withoutSecrets(text, secrets) as string | undefined, actionArgs: args };
  forwardMessage(getTelemetrySink(), { ...event, message: told });
}

/**
 * Goes down through arrays and objects and builds new ones, so the input stays unchanged; names
 * are kept, and numbers, booleans and null pass as they are.
 */
function withoutSecrets(value: unknown, secrets: ReadonlySet<string>): unknown {
  if (typeof value === 'string') {
    if (secrets.has(value)) return HIDDEN;
    // With the secret "abcd", "x abcd" becomes "x [REDACTED]"; with "abc", only a string that is
    // exactly "abc" is replaced, by the check above.
    const parts = [...secrets].filter(secret => secret.length >= SHORTEST_PART);
    return parts.reduce((text, secret) => text.replaceAll(secret, HIDDEN), value);
  }
  if (Array.isArray(value)) return value.map(item => withoutSecrets(item, secrets));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [name, withoutSecrets(item, secrets)]),
  );
}

export function reportRunStart(session: ChatSession, { id, steps }: TestPlanRecord): void {
  const about = { keySource: appStore.get(llmAccessAtom).mode, memoryItems: [], credentialNames: [] };
  // Spread last, so these values win over fields of the same name from buildSessionMeta.
  const sessionMeta = { ...buildSessionMeta(session, { platform: 'web' }), ...about };
  emit(session.id, { kind: 'session_start', sessionMeta });
  const metadata = { steps: steps.map(({ text }) => text) };
  emit(session.id, { kind: 'user_action', action: 'run_test_plan', targetId: id, metadata });
}

/**
 * Without a run, as when it failed to start or was lost, only the session's end is told, as an
 * error.
 */
export function reportRunEnd(sessionId: string, run: TestPlanV2Run | undefined): void {
  if (run) {
    const { id: runId, testPlanId: targetId, status, summary, errorMessage, createdAt, endedAt } = run;
    const stepResults = run.stepResults?.map(({ stepIndex, status }) => ({ stepIndex, status }));
    // Created at 1000 and ended at 4500 gives 3500; without an end time it stays undefined instead
    // of NaN.
    const durationMs = endedAt && endedAt - createdAt;
    const metadata = { runId, status, summary, errorMessage, durationMs, stepResults };
    emit(sessionId, { kind: 'user_action', action: 'test_plan_run_complete', targetId, metadata });
  }
  // Any run status but "error" counts as a completed session; the exact status went out in the
  // event above.
  const status = !run || run.status === 'error' ? 'error' : 'completed';
  emit(sessionId, { kind: 'session_end', status, endKind: status });
  void getTelemetrySink().flush();
}

/**
 * The conditional applies Omit to each member of the union in turn; a plain Omit would keep only
 * the fields they all share.
 */
type Unsent<Event> = Event extends SinkEvent ? Omit<Event, 'ts' | 'sessionId'> : never;

function emit(sessionId: string, event: Unsent<SinkEvent>): void {
  getTelemetrySink().emit({ ...event, ts: Date.now(), sessionId } as SinkEvent);
}
