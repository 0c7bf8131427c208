// Where the outlines of pages stand in a conversation.
import type { FunctionResponsePart, TextPart, TraceEntry, TracePart } from '@zorvanta/shared-types';
import { EARLIER_PAGE_NOTE } from './earlierPage.ts';
import { isFunctionResponsePart, isTextPart } from './parts.ts';
import { AS_SENT } from './shortResponse.ts';
import { splitPageSnapshotTextSection } from './snapshotTexts.ts';

export const PAGE_SNAPSHOT_OMITTED_NOTE =
  '[Page snapshot omitted from active LLM context; full snapshot remains persisted.]';

export interface FoundOutline {
  entry: TraceEntry;
  part: TracePart;
  snapshot: string;
  /** Not only what changed. */
  isWhole: boolean;
  /** Of a page that the agent has left; it was shortened then. */
  isEarlier: boolean;
  /** Such a page, in the words in which models read it for good. */
  isAsSent?: boolean;
  replace(outline: string): void;
  /** Leaves this of it for good. */
  remember(lines: string): void;
}

/** Newest first. */
export function* outlinesIn(trace: readonly TraceEntry[]): Generator<FoundOutline> {
  for (const entry of trace.toReversed()) {
    for (const part of entry.parts.toReversed()) {
      const found = isFunctionResponsePart(part) ? inResponse(part) : isTextPart(part) && inText(part);
      if (found) yield { entry, part, ...found };
    }
  }
}

type OutlineInPart = Omit<FoundOutline, 'entry' | 'part'>;

function inResponse(part: FunctionResponsePart): OutlineInPart | undefined {
  const response = part.functionResponse.response ?? {};
  const { pageSnapshot, aiSnapshot } = response;
  if (typeof pageSnapshot !== 'string') return undefined;
  // Copied only where it changes: a long conversation is looked through several times in each iteration.
  const others = () => {
    const { pageSnapshot: _, aiSnapshot: __, ...rest } = response;
    return rest;
  };
  return {
    snapshot: pageSnapshot,
    isWhole: response.snapshotKind !== 'incremental',
    isEarlier: Boolean(response.isEarlierPage),
    isAsSent: response.isEarlierPage === AS_SENT,
    // A new record: the loop and its guards still read the one that the tool returned.
    replace(outline) {
      if (outline === pageSnapshot && typeof aiSnapshot !== 'string') return;
      part.functionResponse.response = { ...others(), pageSnapshot: outline };
    },
    remember(lines) {
      part.functionResponse.response = {
        ...others(),
        ...(lines && { pageSnapshot: lines }),
        isEarlierPage: true,
      };
    },
  };
}

function inText(part: TextPart): OutlineInPart | undefined {
  const section = splitPageSnapshotTextSection(part.text);
  if (!section || section.snapshot === PAGE_SNAPSHOT_OMITTED_NOTE) return undefined;
  const { prefix, snapshot } = section;
  return {
    snapshot,
    isWhole: true,
    isEarlier: snapshot.startsWith(EARLIER_PAGE_NOTE),
    replace(outline) {
      if (outline !== snapshot) part.text = prefix + outline;
    },
    remember(lines) {
      part.text = prefix + (lines ? `${EARLIER_PAGE_NOTE}\n${lines}` : PAGE_SNAPSHOT_OMITTED_NOTE);
    },
  };
}
