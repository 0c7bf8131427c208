// What the chat sees of a child: its start, its steps and its end, all under the chat's own session id.
import { type ChatMessage, type ChildInfo, newId } from '@zorvanta/shared-types';
import type { ChildState } from '../../../contracts/coordinator.ts';
import type { AgentSessionEvents } from '../../../contracts/runtime.ts';
import { messageOf } from '../../../errors/errorText.ts';
import type { TypedEmitter } from '../../../ground/emitter.ts';
import { addMessage } from '../../../ground/postMessage.ts';
import { verdictOf } from '../../chat/runsInWords.ts';
import type { LeadAgent } from '../../lead.ts';
import type { EnteredChild, Sender } from '../order.ts';
import { hasTested } from './testedAreas.ts';

export const senderOf = ({ id, label, type }: ChildInfo, iteration = 1): Sender => ({
  childAgent: { id, label, type },
  traceId: `coord-iter-${iteration}`,
});

// ---- Its start and its end

export function announceStart(
  runtime: LeadAgent,
  { child: { type, label, background }, sender }: EnteredChild,
  order: Record<string, unknown>,
): Promise<void> {
  const text = `Spawning ${type}${background ? ' (background)' : ''}: ${label}`;
  return addLine(runtime, text, 'spawn_agent', { ...sender, ...order, background });
}

const MAX_SUMMARY_CHARS = 200;

/** Every kind of end is announced: the chat shows a child as working until then. */
export function announceEnd(
  runtime: LeadAgent,
  { child, sender }: EnteredChild,
  { isStarted = true } = {},
): Promise<void> {
  const { type, background, status, result, run, error, startTime, endTime = Date.now() } = child;
  const durationMs = endTime - startTime;
  return addLine(runtime, describeEnd(child, durationMs, isStarted), 'child_completed', {
    ...sender,
    duration_ms: durationMs,
    status: run?.status ?? (isDone(child) ? status : 'blocked'),
    summary: run ? run.summary : result?.summary,
    ...(type === 'explorer' && { issues_found: result?.issues.length ?? 0 }),
    ...(error !== undefined && { error }),
    ...(background && { background }),
    ...(!isStarted && { started: false }),
  });
}

/** A turn may come to its end without any work, and nobody may see a tick at that. */
const isDone = (child: ChildState): boolean =>
  child.status !== 'completed' || child.intent?.area.isDiscovery === true || hasTested(child);

function describeEnd(
  { id, type, background, status, result, run, error }: ChildState,
  durationMs: number,
  isStarted: boolean,
): string {
  const agent = type === 'runner' ? 'Runner' : 'Explorer';
  const seconds = `${Math.round(durationMs / 1000)}s`;
  if (error !== undefined) {
    const word = isStarted ? status : 'interrupted before start';
    return `${agent} ${id} ${word} ${background ? `(background, ${seconds})` : `after ${seconds}`}: ${error}`;
  }
  const summary = (run ?? result)?.summary?.slice(0, MAX_SUMMARY_CHARS);
  const warned = run && verdictOf(run) === 'warned' ? ' with warnings' : '';
  const outcome = run ? `${run.status}${warned} — ${summary || 'no summary'}` : summary;
  return `${agent} completed (${background ? 'background, ' : ''}${seconds}): ${outcome}`;
}

/** A line that cannot be stored is still shown, and the child's work goes on. */
export async function addLine(
  runtime: LeadAgent,
  text: string,
  actionName: string,
  actionArgs: Record<string, unknown>,
  id = newId('msg'),
): Promise<void> {
  const { sessionId } = runtime;
  const line = { id, sessionId, role: 'system' as const, timestamp: Date.now() };
  const message: ChatMessage = { ...line, text, actionName, actionArgs };
  try {
    await addMessage(runtime, message);
  } catch (error) {
    warnUnstored(runtime, message, error);
    runtime.emit('message:added', { sessionId, message });
  }
}

const warnUnstored = (runtime: LeadAgent, { id, actionName }: ChatMessage, error: unknown): void =>
  runtime.log('warn', 'CoordinatorRuntime', 'A message about a child could not be stored', {
    messageId: id,
    actionName,
    error: messageOf(error),
  });

// ---- What it does in between

const SHOWN = [
  'action:progress',
  'benchmark:milestone',
  'screencast:frame',
  'screencast:started',
  'screencast:stopped',
  'run:started',
  'run:completed',
] as const satisfies (keyof AgentSessionEvents)[];

/** Until the returned function is called: what a child does after its end concerns nobody. */
export function forwardEvents(
  runtime: LeadAgent,
  child: Pick<TypedEmitter<AgentSessionEvents>, 'on'>,
  sender: Sender,
): () => void {
  const { sessionId } = runtime;
  const forward = <Name extends (typeof SHOWN)[number]>(name: Name) =>
    child.on(name, event => void runtime.emit(name, { ...event, sessionId, ...sender }));
  const stops = SHOWN.map(name => forward(name));
  stops.push(
    child.on('message:added', event => {
      // Its task, which the announcement of its start shows.
      if (event.message.role === 'user') return;
      const message: ChatMessage = { ...event.message, sessionId, ...sender };
      const { screenshotBase64 } = event;
      // The child does not wait for the store.
      runtime
        .persistMessage(message, screenshotBase64 ? { screenshotBase64 } : undefined)
        .catch(error => warnUnstored(runtime, message, error));
      runtime.emit('message:added', { ...event, message, sessionId, ...sender });
    }),
  );
  return () => {
    for (const stop of stops) stop();
  };
}
