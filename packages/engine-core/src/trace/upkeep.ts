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

/**
 * Attached files and photos stay. Of the screenshots only those of the newest answer's actions do: the model has seen the
 * others. When there is none among them, the latest one goes along to the end, where it still shows the app.
 */
export function stripOldScreenshots(trace: readonly TraceEntry[]): void {
  const newestAnswer = trace.findLastIndex(({ role }) => role === 'model');
  // Before the first answer, and after the last word of a turn, nobody has seen anything new.
  if (newestAnswer < 0 || newestAnswer === trace.length - 1) return;
  const isNew = trace.slice(newestAnswer + 1).some(({ parts }) => screenshotsIn(parts).length > 0);
  const old = trace.slice(0, newestAnswer).flatMap(({ parts }) => removeScreenshots(parts));
  const latest = old.at(-1);
  if (latest && !isNew) trace.at(-1)?.parts.push({ ...latest, _caption: 'The latest picture of the app:' });
}

function screenshotsIn(parts: readonly TracePart[]): InlineDataPart[] {
  return parts.flatMap(part => {
    if (isScreenshot(part)) return [part];
    const nested = isFunctionResponsePart(part) && part.functionResponse.parts;
    return Array.isArray(nested) ? screenshotsIn(nested) : [];
  });
}

function removeScreenshots(parts: TracePart[]): InlineDataPart[] {
  const found = screenshotsIn(parts);
  if (found.length === 0) return found;
  for (const part of parts) {
    const nested = isFunctionResponsePart(part) && part.functionResponse.parts;
    if (Array.isArray(nested)) removeScreenshots(nested);
  }
  parts.splice(0, parts.length, ...parts.filter(part => !isScreenshot(part)));
  return found;
}

/** A picture that the user attached is no screenshot; the Explorer puts a hint in its place when it goes. */
const isScreenshot = (part: TracePart): part is InlineDataPart =>
  isInlineDataPart(part) &&
  !part._attachment &&
  part.inlineData?.mimeType === 'image/png' &&
  typeof part.inlineData.data === 'string';

// ---- Page outlines

/**
 * Agents are told what changed, which means nothing without the page that it changed. So the newest whole outline stays,
 * with all that came after it, and so does every outline of the newest answer. A few earlier pages stay in short.
 */
export function stripOldPageSnapshots(
  host: Pick<UpkeepHost, 'sessionId' | 'baseDeps'>,
  trace: readonly TraceEntry[],
  snapshotOnly = false,
): void {
  const limit = snapshotOnly ? MAX_SNAPSHOTS_IN_TRACE_SNAPSHOT_ONLY : MAX_SNAPSHOTS_IN_TRACE;
  const strips: StructuralStripStats[] = [];
  let newestEntry: TraceEntry | undefined;
  let newerPages = 0;
  for (const { entry, part, snapshot, isWhole, replace } of outlinesIn(trace)) {
    newestEntry ??= entry;
    if (newerPages < limit || entry === newestEntry) {
      const position = newerPages === 0 || entry === newestEntry ? 'current' : 'prior';
      replace(reduceOnce(part, snapshot, position, strips));
    } else {
      reducedBefore.delete(part);
      replace(undefined);
    }
    if (isWhole) newerPages++;
  }
  reportStrips(host, strips);
}

/**
 * All changes since the last whole outline stay in the conversation. One-page applications fill a form or a list anew
 * with thousands of characters, and a whole page after every other step would hide what changed.
 */
const BEARABLE_CHANGES_CHARS = 40_000;

/** Whether an agent should see the page whole again: it has no such outline left, or too many changes to go with it. */
export function needsWholeOutline(trace: readonly TraceEntry[]): boolean {
  let changes = 0;
  for (const { snapshot, isWhole } of outlinesIn(trace)) {
    if (isWhole) return changes > Math.max(BEARABLE_CHANGES_CHARS, snapshot.length);
    changes += snapshot.length;
  }
  return true;
}

interface FoundOutline {
  entry: TraceEntry;
  part: TracePart;
  snapshot: string;
  /** Not only what changed. */
  isWhole: boolean;
  replace(kept: string | undefined): void;
}

/** Newest first. */
function* outlinesIn(trace: readonly TraceEntry[]): Generator<FoundOutline> {
  for (const entry of trace.toReversed()) {
    for (const part of entry.parts.toReversed()) {
      const found = isFunctionResponsePart(part) ? inResponse(part) : isTextPart(part) && inText(part);
      if (found) yield { entry, part, ...found };
    }
  }
}

type OutlineInPart = Omit<FoundOutline, 'entry' | 'part'>;

function inResponse(part: FunctionResponsePart): OutlineInPart | undefined {
  const { pageSnapshot, aiSnapshot, ...rest } = part.functionResponse.response ?? {};
  if (typeof pageSnapshot !== 'string') return undefined;
  return {
    snapshot: pageSnapshot,
    isWhole: rest.snapshotKind !== 'incremental',
    replace(kept) {
      if (kept === pageSnapshot && typeof aiSnapshot !== 'string') return;
      // A new record: the loop and its guards still read the one that the tool returned.
      part.functionResponse.response = kept === undefined ? rest : { ...rest, pageSnapshot: kept };
    },
  };
}

function inText(part: TextPart): OutlineInPart | undefined {
  const section = splitPageSnapshotTextSection(part.text);
  if (!section || section.snapshot === PAGE_SNAPSHOT_OMITTED_NOTE) return undefined;
  return {
    snapshot: section.snapshot,
    isWhole: true,
    replace(kept = PAGE_SNAPSHOT_OMITTED_NOTE) {
      if (kept !== section.snapshot) part.text = section.prefix + kept;
    },
  };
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
