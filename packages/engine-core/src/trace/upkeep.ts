// Keeps a conversation fit to be sent again: no call without an answer, and only the newest pictures and pages.
import type { InlineDataPart, TraceEntry, TracePart } from '@zorvanta/shared-types';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { linesOnPage } from './earlierPage.ts';
import { namedIn } from './namedTexts.ts';
import { type IsNamed, type StructuralStripStats, structuralStripSnapshot } from './outlineStrip.ts';
import { type FoundOutline, outlinesIn } from './outlinesIn.ts';
import {
  interruptedResponse,
  isFunctionCallPart,
  isFunctionResponsePart,
  isInlineDataPart,
  isTextPart,
} from './parts.ts';
import { keepAsSent } from './shortResponse.ts';
import { prunePageSnapshotForTrace } from './snapshotPruning.ts';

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
 * others. When these show nothing new, the latest one stays where it is, and a note says that it still holds.
 */
export function stripOldScreenshots(trace: readonly TraceEntry[]): void {
  const newestAnswer = trace.findLastIndex(({ role }) => role === 'model');
  // Before the first answer, and after the last word of a turn, nobody has seen anything new.
  if (newestAnswer < 0 || newestAnswer === trace.length - 1) return;
  const earlier = trace.slice(0, newestAnswer);
  const recent = trace.slice(newestAnswer + 1);
  const latest = earlier.flatMap(({ parts }) => parts.filter(isScreenshot)).at(-1);
  const isSame = ({ inlineData: { data } }: InlineDataPart) => data === latest?.inlineData.data;
  if (latest && recent.flatMap(({ parts }) => parts.filter(isScreenshot)).every(isSame)) {
    for (const { parts } of recent) parts.splice(0, parts.length, ...parts.map(sayUnchanged));
    const start = earlier.findIndex(({ parts }) => parts.includes(latest));
    for (const { parts } of earlier.slice(0, start)) removeScreenshots(parts);
  } else {
    for (const { parts } of earlier) removeScreenshots(parts);
  }
}

/** A caption without a picture. */
const NOTHING = { mimeType: 'text/plain', data: '' };

const sayUnchanged = (part: TracePart): TracePart =>
  isScreenshot(part)
    ? {
        inlineData: NOTHING,
        _caption: `${part._caption?.replace(/:$/, ',') ?? 'Now'} the app looks as in the last picture.`,
      }
    : part;

function removeScreenshots(parts: TracePart[]): void {
  for (const part of parts) {
    const nested = isFunctionResponsePart(part) && part.functionResponse.parts;
    if (Array.isArray(nested)) removeScreenshots(nested);
  }
  const others = parts.filter(part => !isScreenshot(part) && !isNoteOnPicture(part));
  if (others.length < parts.length) parts.splice(0, parts.length, ...others);
}

/** It goes when the picture does. */
const isNoteOnPicture = (part: TracePart): boolean =>
  isInlineDataPart(part) && part.inlineData?.mimeType === NOTHING.mimeType && part.inlineData.data === '';

/** A picture that the user attached is no screenshot; the Explorer puts a hint in its place when it goes. */
const isScreenshot = (part: TracePart): part is InlineDataPart =>
  isInlineDataPart(part) &&
  !part._attachment &&
  part.inlineData?.mimeType === 'image/png' &&
  typeof part.inlineData.data === 'string';

// ---- Page outlines

/**
 * Agents are told what changed, which means nothing without the page that it changed. So the newest whole outline stays,
 * with all that came after it. When the agent has left a page, it is shortened once, to what stands nowhere else, and then
 * left alone: providers charge little for a conversation that begins like the one before.
 */
export function stripOldPageSnapshots(
  host: Pick<UpkeepHost, 'sessionId' | 'baseDeps'>,
  trace: readonly TraceEntry[],
  snapshotOnly = false,
): void {
  const strips: StructuralStripStats[] = [];
  const isNamed = namedIn(trace);
  const outlines = recentOutlines(trace);
  const newest = outlines.findIndex(({ isWhole, isEarlier }) => isWhole && !isEarlier);
  const isLeft = ({ entry, isEarlier }: FoundOutline, index: number) =>
    newest >= 0 && index > newest && !isEarlier && entry !== outlines[newest]?.entry;
  const others = outlines.filter((outline, index) => !isLeft(outline, index));
  for (const { part, snapshot, isEarlier, replace } of others) {
    if (!isEarlier) replace(reduceOnce(part, snapshot, isNamed, strips));
  }
  const earlier = others.filter(({ isEarlier }) => isEarlier);
  for (const { part } of earlier.slice(MOST_COMPARED)) if (isFunctionResponsePart(part)) keepAsSent(part);
  const left = outlines.filter(isLeft).toReversed();
  const compared = left.length > 0 ? others.slice(0, MOST_COMPARED) : [];
  const known = new Set(compared.flatMap(({ snapshot }) => linesOnPage(snapshot)));
  for (const { part, snapshot, isWhole, remember } of left) {
    // Without pictures, the model compares pages by their outlines. And the same message is news after each action.
    const isNews = snapshotOnly || (!isWhole && snapshot.length < NEWS_CHARS);
    const reduced = reduceOnce(part, snapshot, isNamed, strips);
    const short = prunePageSnapshotForTrace(reduced, 'prior', isNews ? undefined : known);
    remember(short);
    reducedBefore.delete(part);
    for (const line of linesOnPage(short)) known.add(line);
  }
  reportStrips(host, strips);
}

/** Newest first. All before one that stands as it was sent do so as well, or never will. */
function recentOutlines(trace: readonly TraceEntry[]): FoundOutline[] {
  const recent: FoundOutline[] = [];
  for (const outline of outlinesIn(trace)) {
    recent.push(outline);
    if (outline.isAsSent) break;
  }
  return recent;
}

/** One-page applications show whole pages as changes. */
const NEWS_CHARS = 500;

/** Whoever compares a page with all earlier ones reads more with every step, for lines that seldom stand there. */
const MOST_COMPARED = 10;

/**
 * All changes since the last whole outline stay in the conversation. One-page applications fill a form or a list anew
 * with thousands of characters, and a whole page after every other step would hide what changed.
 */
const BEARABLE_CHANGES_CHARS = 40_000;

/** Whether an agent should see the page whole again: it has no such outline left, or too many changes to go with it. */
export function needsWholeOutline(trace: readonly TraceEntry[]): boolean {
  let changes = 0;
  for (const { snapshot, isWhole, isEarlier } of outlinesIn(trace)) {
    if (isEarlier) return true;
    if (isWhole) return changes > Math.max(BEARABLE_CHANGES_CHARS, snapshot.length);
    changes += snapshot.length;
  }
  return true;
}

/** What each part was left with. An outline is worked on once, not twice in every iteration. */
const reducedBefore = new WeakMap<TracePart, string>();

function reduceOnce(
  part: TracePart,
  snapshot: string,
  isNamed: IsNamed,
  strips: StructuralStripStats[],
): string {
  if (reducedBefore.get(part) === snapshot) return snapshot;
  const { stripped, meta } = structuralStripSnapshot(snapshot, isNamed);
  if (meta.droppedNodeCount > 0 || meta.foldedRunCount > 0 || meta.capHit) strips.push(meta);
  const reduced = prunePageSnapshotForTrace(stripped, 'current');
  reducedBefore.set(part, reduced);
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
