// Keeps a conversation fit to be sent again: no call without an answer, and only the newest pictures and pages.
import type {
  FunctionResponsePart,
  InlineDataPart,
  TextPart,
  TraceEntry,
  TracePart,
} from '@zorvanta/shared-types';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { resolvePositiveIntEnv } from '../env.ts';
import {
  interruptedResponse,
  isFunctionCallPart,
  isFunctionResponsePart,
  isInlineDataPart,
  isTextPart,
} from './parts.ts';
import {
  prunePageSnapshotForTrace,
  type SnapshotPosition,
  type StructuralStripStats,
  splitPageSnapshotTextSection,
  structuralStripSnapshot,
} from './snapshotPruning.ts';

export const MAX_INLINE_SCREENSHOTS_IN_TRACE = 2;
export const MAX_SNAPSHOTS_IN_TRACE = resolvePositiveIntEnv('ZV_MAX_SNAPSHOTS', 2);
/** Without pictures, the model compares pages by their outlines. */
export const MAX_SNAPSHOTS_IN_TRACE_SNAPSHOT_ONLY = 5;

export const PAGE_SNAPSHOT_OMITTED_NOTE =
  '[Page snapshot omitted from active LLM context; full snapshot remains persisted.]';

export interface UpkeepHost {
  readonly sessionId: string;
  readonly baseDeps: Pick<BaseDeps, 'sink'>;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/** Texts from anybody but the model and the tools, such as the task and notices. */
export const countUserMessages = (trace: readonly TraceEntry[]): number =>
  trace.filter(({ role, parts }) => role === 'user' && parts.some(isTextPart)).length;

// ---- Calls that were cut short

/** After a stop: the model shall not believe that it made the calls it was about to make. */
export function trimDanglingToolCalls(host: Pick<UpkeepHost, 'log'>, trace: TraceEntry[]): void {
  while (callsOf(trace.at(-1)).length > 0) {
    host.log('info', 'BaseRuntime', 'Trimming dangling tool call from trace after cancellation');
    trace.pop();
  }
}

/** Answers calls that nobody answered. Tells whether there were any. */
export function patchDanglingToolCalls(host: Pick<UpkeepHost, 'log'>, trace: TraceEntry[]): boolean {
  let patched = false;
  for (let index = 0; index < trace.length; index++) {
    const calls = callsOf(trace[index]);
    const next = trace[index + 1];
    if (calls.length === 0 || (next?.role === 'user' && next.parts.some(isFunctionResponsePart))) continue;
    const parts = calls.map(({ functionCall: { name, id } }) => ({
      functionResponse: { name, id, response: interruptedResponse() },
    }));
    trace.splice(index + 1, 0, { role: 'user', parts });
    host.log('info', 'BaseRuntime', `Patched ${calls.length} dangling tool call(s) at trace index ${index}`);
    patched = true;
  }
  return patched;
}

const callsOf = (entry: TraceEntry | undefined) =>
  entry?.role === 'model' ? entry.parts.filter(isFunctionCallPart) : [];

// ---- Pictures

/** Attached files and photos stay: only what is labelled as a screenshot is counted. */
export function stripOldScreenshots(trace: readonly TraceEntry[]): void {
  let found = 0;
  const isOld = (part: TracePart) => isScreenshot(part) && ++found > MAX_INLINE_SCREENSHOTS_IN_TRACE;
  const removeOld = (parts: TracePart[]) => {
    for (let index = parts.length - 1; index >= 0; index--) {
      const part = parts[index] as TracePart;
      if (isOld(part)) parts.splice(index, 1);
      else if (isFunctionResponsePart(part) && Array.isArray(part.functionResponse.parts)) {
        removeOld(part.functionResponse.parts);
      }
    }
  };
  for (let index = trace.length - 1; index >= 0; index--) removeOld((trace[index] as TraceEntry).parts);
}

/** A picture that the user attached is no screenshot; the Explorer puts a hint in its place when it goes. */
const isScreenshot = (part: TracePart): part is InlineDataPart =>
  isInlineDataPart(part) &&
  !part._attachment &&
  part.inlineData?.mimeType === 'image/png' &&
  typeof part.inlineData.data === 'string';

// ---- Page outlines

/** Keeps the newest page nearly whole and a few earlier ones in short; the rest goes. */
export function stripOldPageSnapshots(
  host: Pick<UpkeepHost, 'sessionId' | 'baseDeps'>,
  trace: readonly TraceEntry[],
  snapshotOnly = false,
): void {
  const limit = snapshotOnly ? MAX_SNAPSHOTS_IN_TRACE_SNAPSHOT_ONLY : MAX_SNAPSHOTS_IN_TRACE;
  const strips: StructuralStripStats[] = [];
  let found = 0;
  /** Nothing when there are enough newer ones. */
  const reduceNext: ReduceSnapshot = (part, snapshot) => {
    found++;
    if (found > limit) {
      reducedBefore.delete(part);
      return undefined;
    }
    return reduceOnce(part, snapshot, found === 1 ? 'current' : 'prior', strips);
  };
  for (let index = trace.length - 1; index >= 0; index--) {
    const { parts } = trace[index] as TraceEntry;
    for (let position = parts.length - 1; position >= 0; position--) {
      const part = parts[position] as TracePart;
      if (isFunctionResponsePart(part)) reduceInResponse(part, reduceNext);
      else if (isTextPart(part)) reduceInText(part, reduceNext);
    }
  }
  reportStrips(host, strips);
}

type ReduceSnapshot = (part: TracePart, snapshot: string) => string | undefined;

function reduceInResponse(part: FunctionResponsePart, reduce: ReduceSnapshot): void {
  const { pageSnapshot, aiSnapshot, ...rest } = part.functionResponse.response ?? {};
  const kept = typeof pageSnapshot === 'string' ? reduce(part, pageSnapshot) : pageSnapshot;
  if (kept === pageSnapshot && typeof aiSnapshot !== 'string') return;
  // A new record: the loop and its guards still read the one that the tool returned.
  part.functionResponse.response = kept === undefined ? rest : { ...rest, pageSnapshot: kept };
}

function reduceInText(part: TextPart, reduce: ReduceSnapshot): void {
  const section = splitPageSnapshotTextSection(part.text);
  if (!section || section.snapshot === PAGE_SNAPSHOT_OMITTED_NOTE) return;
  const kept = reduce(part, section.snapshot) ?? PAGE_SNAPSHOT_OMITTED_NOTE;
  if (kept !== section.snapshot) part.text = section.prefix + kept;
}

/** What each part was left with. An outline is worked on once for each position, not twice in every iteration. */
const reducedBefore = new WeakMap<TracePart, { snapshot: string; position: SnapshotPosition }>();

function reduceOnce(
  part: TracePart,
  snapshot: string,
  position: SnapshotPosition,
  strips: StructuralStripStats[],
): string {
  const before = reducedBefore.get(part);
  if (before?.position === position && before.snapshot === snapshot) return snapshot;
  const { stripped, meta } = structuralStripSnapshot(snapshot);
  const reduced = prunePageSnapshotForTrace(stripped, position);
  if (meta.droppedNodeCount > 0 || meta.foldedRunCount > 0 || meta.capHit) strips.push(meta);
  reducedBefore.set(part, { snapshot: reduced, position });
  return reduced;
}

function reportStrips(
  { sessionId, baseDeps }: Pick<UpkeepHost, 'sessionId' | 'baseDeps'>,
  strips: StructuralStripStats[],
): void {
  if (strips.length === 0) return;
  const sum = (count: (strip: StructuralStripStats) => number) =>
    strips.reduce((total, strip) => total + count(strip), 0);
  baseDeps.sink.emit({
    kind: 'pageSnapshot.structuralStrip',
    ts: Date.now(),
    sessionId,
    originalLen: sum(strip => strip.originalLen),
    finalLen: sum(strip => strip.finalLen),
    droppedNodeCount: sum(strip => strip.droppedNodeCount),
    foldedRunCount: sum(strip => strip.foldedRunCount),
    capHit: strips.some(strip => strip.capHit),
  });
}
