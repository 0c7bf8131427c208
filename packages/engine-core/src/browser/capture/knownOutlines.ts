import type { Page } from 'playwright-core';
import type { EnvState } from '../../contracts/browserService.ts';
import { isInteractiveClickTarget } from '../../evidence/loopBlockAttribution.ts';
import { withoutNumbers, wordsOnly } from '../../reading/words.ts';
import { otherPlaceOf, withoutMarks } from './meantPlace.ts';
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

/** What stands in them is no name, and neither is a mere number. */
const FIELDS = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton', 'slider']);

const nameOf = ({ role, name, text }: OutlineElement): string => name || (FIELDS.has(role) ? '' : text) || '';

const isControl = ({ cursor, role }: OutlineElement): boolean =>
  cursor !== undefined || isInteractiveClickTarget({ tag: '', role });

const isCalled = ({ role, name, text }: OutlineElement, wanted: string): boolean =>
  [name, FIELDS.has(role) ? '' : text].some(each => each && plain(each) === plain(wanted));

const inWords = (node: OutlineElement): string =>
  writeNode({ ...node, children: [] }, 0)[0]!
    .replace(/^- /, '')
    .replace(/:$/, '');

/** Those with a reference: nothing can be done with others. */
function nodesWhere(
  nodes: readonly OutlineNode[],
  test: (node: OutlineElement) => boolean,
  found: OutlineElement[] = [],
): OutlineElement[] {
  for (const node of nodes) {
    if (typeof node === 'string') continue;
    if (node.ref && test(node)) found.push(node);
    nodesWhere(childrenOf(node), test, found);
  }
  return found;
}

const showsAny = (nodes: readonly OutlineNode[], test: (node: OutlineElement) => boolean): boolean =>
  nodes.some(
    node =>
      typeof node !== 'string' && node.looks !== 'hidden' && (test(node) || showsAny(childrenOf(node), test)),
  );

const MOST_ALIKE = 5;
const FEW_CHARS = 2000;
const MOST_CHANGED = 0.8;

/** The outlines that an agent has read, so that the next one need only tell what changed. */
export class KnownOutlines {
  private shown: ShownDocument | undefined;
  /** The agent has read one of these last. */
  private last: OutlineNode[][] = [];
  private isForAgent = true;
  /** The page when it was last looked at, also where nobody was told. */
  private now: readonly OutlineNode[] = [];
  /** What the agent went by when it wrote the answer that is being carried out. */
  private read: readonly OutlineNode[] = [];
  /** What it has written or chosen with that answer until now. */
  private written: string[] = [];
  /** By tab: whoever comes back to one finds everything as it was called there. */
  private readonly tabs = new WeakMap<Page, NamedDocument>();
  private readonly pageNames = new PageNames();
  private readonly replaced = new Map<string, string>();
  /** Of every reference that this document has had. */
  private readonly roles = new Map<string, string>();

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

  /** What the driver calls it on this page. Nothing when it was read on another, or is gone. */
  ownReference(known: string, page: Page): string | undefined {
    const kept: KeptReferences = this.tabs.get(page)?.kept ?? new Map();
    // What the driver calls so is known by another name, and this one is of something that has gone.
    if (!kept.has(known) && [...kept.values()].includes(known)) return undefined;
    return this.pageNames.takeFrom(kept.get(known) ?? known, page);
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
      if (node) return inWords(node);
      ref = this.replaced.get(wanted);
    }
    return undefined;
  }

  /** The agent has read all that it was told so far. */
  beginAnswer(): void {
    this.read = this.last.at(-1) ?? [];
    this.written = [];
  }

  noteWritten(text: unknown): void {
    if (typeof text === 'string') this.written.push(...withoutMarks(text));
  }

  /** Whether the page, or earlier actions of the same answer, have made another thing of it than the agent means. */
  otherPlaceOf(known: string, refNow = known) {
    return otherPlaceOf(known, this.read, this.now, this.written, refNow);
  }

  /** What the page has drawn anew since the agent was told of it: the only thing that was called so, and still is. */
  successorOf(known: string): string | undefined {
    const told = this.last.at(-1) ?? [];
    const [thing] = nodesWhere(told, ({ ref }) => ref === known);
    if (!thing || !/\p{L}/u.test(nameOf(thing))) return undefined;
    const isLike = (node: OutlineElement) => node.role === thing.role && nameOf(node) === nameOf(thing);
    const [before, after] = [told, this.now].map(outline => nodesWhere(outline, isLike));
    return before!.length === 1 && after!.length === 1 ? after![0]!.ref : undefined;
  }

  /** Whether the page has taken away what the agent meant, though the agent has done nothing since it read of it. */
  hasTakenAway({ label, ref }: Record<string, unknown>): boolean {
    const isMeant = (node: OutlineElement) =>
      typeof label === 'string' ? isCalled(node, label) : node.ref !== undefined && node.ref === ref;
    return showsAny(this.read, isMeant) && !showsAny(this.now, isMeant);
  }

  hasKnown = (ref: string): boolean => this.roles.has(ref);

  /** The things of its kind that are there now, if they are few. Nothing for a reference that never was. */
  likeIt(known: string): string[] | undefined {
    const role = this.roles.get(known);
    if (!role) return undefined;
    const alike = this.nodesWhere(node => node.role === role);
    return alike.length > MOST_ALIKE ? [] : alike.map(inWords);
  }

  /** References of all controls that the last outline calls by this name, on the whole page or in one box. */
  refsOf(name: string, box?: string): string[] {
    return this.refsWhere(node => isControl(node) && isCalled(node, name), box);
  }

  refsOfFields(name: string, box?: string): string[] {
    return this.refsWhere(node => FIELDS.has(node.role) && isCalled(node, name), box);
  }

  /** Also of what is no control, such as the head of a column. */
  refsOfAny(name: string, box?: string): string[] {
    return this.refsWhere(node => isCalled(node, name), box);
  }

  /** Controls whose names differ from this one in nothing but numbers. */
  likeName(name: string): string[] {
    const key = withoutNumbers(wordsOnly(name));
    const alike = this.nodesWhere(
      node =>
        isControl(node) &&
        !isCalled(node, name) &&
        withoutNumbers(wordsOnly(node.name ?? node.text ?? '')) === key,
    );
    return key && alike.length <= MOST_ALIKE ? alike.map(inWords) : [];
  }

  /** To be called with each outline of the document that was shown last, whether or not the agent is told of it. */
  see(outline: readonly OutlineNode[]): void {
    this.now = outline;
    for (const { ref, role } of this.nodesWhere(() => true)) this.roles.set(ref!, role);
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

  private refsWhere(test: (node: OutlineElement) => boolean, box?: string): string[] {
    const places = box ? this.nodesWhere(({ ref }) => ref === box) : this.now;
    return nodesWhere(places, test).flatMap(({ ref }) => ref ?? []);
  }

  private nodesWhere = (test: (node: OutlineElement) => boolean): OutlineElement[] =>
    nodesWhere(this.now, test);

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
      this.replaced.clear();
      this.roles.clear();
    }
    this.see(outline);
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
