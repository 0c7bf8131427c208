// Outlines inside other texts, and texts taken from outlines.
import { REFERENCE } from './outlineLines.ts';
import { getTransientDomAnnotationLines } from './transientAnnotations.ts';

export const VERIFICATION_WAIT_EVIDENCE_SNAPSHOT_LIMIT = 8000;

/** In the order in which they are looked for. */
export const PAGE_SNAPSHOT_TEXT_MARKERS = ['\nPage snapshot:\n', 'Page snapshot:\n'] as const;

/** The outline that a turn's first message ends with; the marker belongs to the prefix. */
export function splitPageSnapshotTextSection(text: string): { prefix: string; snapshot: string } | undefined {
  const [inside, atStart] = PAGE_SNAPSHOT_TEXT_MARKERS;
  const found = text.indexOf(inside);
  if (found < 0 && !text.startsWith(atStart)) return undefined;
  const end = found < 0 ? atStart.length : found + inside.length;
  return { prefix: text.slice(0, end), snapshot: text.slice(end) };
}

/** What an action keeps of the page as evidence: the beginning, and every passing message further down. */
export function retainEvidencePageSnapshot(
  rawPageSnapshot: string | undefined,
  shouldRetain: boolean,
): string | undefined {
  if (!rawPageSnapshot || !shouldRetain) return undefined;
  if (rawPageSnapshot.length <= VERIFICATION_WAIT_EVIDENCE_SNAPSHOT_LIMIT) return rawPageSnapshot;
  const head = rawPageSnapshot.slice(0, VERIFICATION_WAIT_EVIDENCE_SNAPSHOT_LIMIT);
  const tail = getTransientDomAnnotationLines(rawPageSnapshot).filter(line => !head.includes(line));
  if (tail.length === 0) return head;
  return [head, '[evidence snapshot capped; retained transient annotations from tail]', ...tail].join('\n');
}

const CONTROL = /\b(?:button|link|menuitem|tab|checkbox|combobox|radio|searchbox|switch|textbox)\b/i;
const LABEL_ATTRIBUTE = /\b(?:name|label)=(["'])(.{1,120}?)\1/i;
const MAX_LABEL_CHARS = 120;

/** The labels of the first controls, each once. */
export function extractVisibleControlsFromSnapshot(snapshot: string | undefined, limit = 12): string[] {
  const labels = new Map<string, string>();
  for (const line of snapshot?.split('\n') ?? []) {
    if (labels.size >= limit) break;
    if (!CONTROL.test(line)) continue;
    const label = compactControlLabel(controlLabel(line.trim()));
    const key = label.toLowerCase();
    if (label && !labels.has(key)) labels.set(key, label);
  }
  return [...labels.values()];
}

function controlLabel(line: string): string {
  // Every second piece stood between quotation marks; the last piece has no closing one.
  const quoted = line.split('"').slice(0, -1);
  const label = quoted.find((piece, index) => index % 2 === 1 && isLabel(piece.trimStart()));
  if (label) return label;
  return (
    LABEL_ATTRIBUTE.exec(line)?.[2] ?? line.replace(/^-\s*/, '').replaceAll(new RegExp(REFERENCE, 'g'), '')
  );
}

const isLabel = (text: string): boolean => text.length > 0 && text.length <= MAX_LABEL_CHARS;

export const compactControlLabel = (label: string): string =>
  label.replace(/\s+/g, ' ').trim().slice(0, 80).trimEnd();
