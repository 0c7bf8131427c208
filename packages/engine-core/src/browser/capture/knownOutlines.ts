import type { Page } from 'playwright-core';
import type { EnvState } from '../../contracts/browserService.ts';
import { isInteractiveClickTarget } from '../../evidence/loopBlockAttribution.ts';
import { childrenOf, type OutlineElement, type OutlineNode, writeNode, writeOutline } from './outline.ts';
import { writeChanges } from './outlineChanges.ts';
import { type KeptReferences, keepReferences } from './redrawn.ts';
import { PageNames } from './references.ts';

const plain = (text: string): string => text.replace(/\s+/g, ' ').trim().toLowerCase();

/** The outlines of two documents have nothing in common, even where their references are the same. */
export interface ShownDocument {
  page: Page;
  documentId: string | undefined;
}

interface NamedDocument {
  documentId: string;
  outline: readonly OutlineNode[];
  kept: KeptReferences;
}

export interface NamedThing {
  role: string;
  name: string;
  /** It has no name, only this text. */
  isText?: boolean;
}

/** What stands in them is no name, and neither is a mere number. */
const FIELDS = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton', 'slider']);
const LONGEST_LABEL = 80;

function thingOf({ role, name, text }: OutlineElement): NamedThing | undefined {
  if (name) return { role, name };
  const isLabel = text && text.length <= LONGEST_LABEL && /\p{L}/u.test(text) && !FIELDS.has(role);
  return isLabel ? { role, name: text, isText: true } : undefined;
}

const FEW_CHARS = 2000;
const MOST_CHANGED = 0.8;

/** The outlines that an agent has read, so that the next one need only tell what changed. */
export class KnownOutlines {
  private shown: ShownDocument | undefined;
  /** The agent has read one of these last. */
  private last: OutlineNode[][] = [];
  private isForAgent = true;
  /** What each reference has stood for, where nothing else was called so. */
  private readonly named = new Map<string, NamedThing>();
  /** By tab: whoever comes back to one finds everything as it was called there. */
  private readonly tabs = new WeakMap<Page, NamedDocument>();
  private readonly pageNames = new PageNames();
  private readonly replaced = new Map<string, string>();

  get documentId(): string | undefined {
    return this.shown?.documentId;
  }

  /** To be called with each outline before anybody reads it. */
  keepReferences(outline: OutlineNode[], { page, documentId }: ShownDocument): void {
    this.pageNames.addTo(outline, page);
    if (!documentId) return;
    const known = this.tabs.get(page);
    const isSame = known?.documentId === documentId;
    const kept: KeptReferences = isSame ? known.kept : new Map();
    keepReferences(isSame ? known.outline : [], outline, kept, this.replaced);
    this.tabs.set(page, { documentId, outline, kept });
  }

  /** What the driver calls it on this page. Nothing when it was read on another. */
  ownReference(known: string, page: Page): string | undefined {
    return this.pageNames.takeFrom(this.tabs.get(page)?.kept.get(known) ?? known, page);
  }

  /** It is on the page, but something lies over all that is around it. */
  isBehind = (known: string, page: Page): boolean => this.tabs.get(page)?.kept.get(known) === '';

  /** What stands now where this reference was, as the outline tells it. */
  insteadOf(known: string): string | undefined {
    const seen = new Set<string>();
    let ref = this.replaced.get(known);
    while (ref && !seen.has(ref)) {
      const wanted = ref;
      seen.add(wanted);
      const [node] = this.nodesWhere(each => each.ref === wanted);
      if (node)
        return writeNode({ ...node, children: [] }, 0)[0]!
          .replace(/^- /, '')
          .replace(/:$/, '');
      ref = this.replaced.get(wanted);
    }
    return undefined;
  }

  /** References of all controls that the last outline calls by this name. */
  refsOf(name: string): string[] {
    const wanted = plain(name);
    return this.refsWhere(
      node =>
        (node.cursor !== undefined || isInteractiveClickTarget({ tag: '', role: node.role })) &&
        [node.name, node.text].some(text => text && plain(text) === wanted),
    );
  }

  /** What a reference stood for that is gone by now. Nothing when several things had that name. */
  thingCalled(ref: string): NamedThing | undefined {
    return this.named.get(ref);
  }

  private remember(outline: readonly OutlineNode[]): void {
    const refs = new Map<string, string[]>();
    const note = (node: OutlineNode): void => {
      if (typeof node === 'string') return;
      const { ref } = node;
      const thing = ref && thingOf(node);
      if (thing) {
        const key = JSON.stringify(thing);
        refs.set(key, [...(refs.get(key) ?? []), ref]);
      }
      childrenOf(node).forEach(note);
    };
    outline.forEach(note);
    for (const [key, all] of refs) {
      for (const ref of all) this.named.delete(ref);
      if (all.length === 1) this.named.set(all[0]!, JSON.parse(key) as NamedThing);
    }
  }

  /** References of whatever holds this text in its own. */
  refsWith(part: string): string[] {
    const wanted = plain(part);
    const texts = ({ name, text, children = [] }: OutlineElement) => [
      name,
      text,
      ...children.filter(child => typeof child === 'string'),
    ];
    return this.refsWhere(node => texts(node).some(text => text && plain(text).includes(wanted)));
  }

  private refsWhere(test: (node: OutlineElement) => boolean): string[] {
    return this.nodesWhere(test).flatMap(({ ref }) => ref ?? []);
  }

  private nodesWhere(test: (node: OutlineElement) => boolean): OutlineElement[] {
    const search = (node: OutlineNode): OutlineElement[] => {
      if (typeof node === 'string') return [];
      return [...(node.ref && test(node) ? [node] : []), ...childrenOf(node).flatMap(search)];
    };
    return (this.last.at(-1) ?? []).flatMap(search);
  }

  /** What the page said when it was last looked at. */
  get lastText(): string {
    return writeOutline(this.last.at(-1) ?? []).join('\n');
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
    if (!isSame) {
      this.named.clear();
      this.replaced.clear();
    }
    this.remember(outline);
    this.shown = shown;
    this.last = isForAgent ? [outline] : [...known.slice(-1), outline];
    this.isForAgent = true;

    const changes = full || !isForAgent ? [] : known.map(each => writeChanges(each, outline).join('\n'));
    // When it depends on what the agent has read, only the whole outline is right.
    const isKnown = new Set(changes).size === 1;
    if (isKnown && !changes[0]) return {};
    const text = isKnown && changes[0]!.length < FEW_CHARS ? '' : writeOutline(outline).join('\n');
    // After so many changes, the whole page is little more to read, and what comes next can build on it.
    if (isKnown && changes[0]!.length < Math.max(FEW_CHARS, text.length * MOST_CHANGED))
      return { aiSnapshot: changes[0], snapshotKind: 'incremental' };
    return text ? { aiSnapshot: text, snapshotKind: 'full' } : {};
  }
}
