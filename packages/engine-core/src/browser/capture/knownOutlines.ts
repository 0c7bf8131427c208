import type { Page } from 'playwright-core';
import type { EnvState } from '../../contracts/browserService.ts';
import { type OutlineNode, writeOutline } from './outline.ts';
import { writeChanges } from './outlineChanges.ts';

/** The outlines of two documents have nothing in common, even where their references are the same. */
export interface ShownDocument {
  page: Page;
  documentId: string | undefined;
}

/** The outlines that an agent has read, so that the next one need only tell what changed. */
export class KnownOutlines {
  private shown: ShownDocument | undefined;
  /** The agent has read one of these last. */
  private last: OutlineNode[][] = [];
  private isForAgent = true;

  get documentId(): string | undefined {
    return this.shown?.documentId;
  }

  /** The runtime looks for itself, and perhaps passes the next outline on to an agent that has seen none before. */
  expectRuntime(): void {
    this.isForAgent = false;
  }

  /** The agent goes by something that is not there, so it gets the whole outline next. */
  startAnew(): void {
    this.last = [];
  }

  describe(
    outline: OutlineNode[],
    shown: ShownDocument,
    full: boolean,
  ): Pick<EnvState, 'aiSnapshot' | 'snapshotKind'> {
    const isSame = this.shown?.page === shown.page && this.shown.documentId === shown.documentId;
    const { isForAgent } = this;
    const known = isSame ? this.last : [];
    this.shown = shown;
    this.last = isForAgent ? [outline] : [...known.slice(-1), outline];
    this.isForAgent = true;

    const changes = full || !isForAgent ? [] : known.map(each => writeChanges(each, outline).join('\n'));
    // When it depends on what the agent has read, only the whole outline is right.
    if (new Set(changes).size === 1)
      return changes[0] ? { aiSnapshot: changes[0], snapshotKind: 'incremental' } : {};
    const text = writeOutline(outline).join('\n');
    return text ? { aiSnapshot: text, snapshotKind: 'full' } : {};
  }
}
