// One observer for all that changes in a document, shadow trees included. Whoever counts or reads changes listens here.

type ChangeListener = (records: MutationRecord[]) => void;
type ScrollListener = (scroller: Node, hasArrived: boolean) => void;

const WATCHED = {
  subtree: true,
  childList: true,
  attributes: true,
  attributeOldValue: true,
  characterData: true,
};
/** Attributes that the service itself sets on elements of the page. */
const OWN_ATTRIBUTES = 'data-zorvanta-';

const attachShadow = Element.prototype.attachShadow;
const listeners: ChangeListener[] = [];
const scrollListeners: ScrollListener[] = [];
const ownElements = new WeakSet<Node>();
const trees = new Set<WeakRef<ShadowRoot>>();

const observer = new MutationObserver(all => {
  const records = all.filter(isOfPage);
  if (records.length > 0) for (const listener of listeners) listener(records);
});

/** Calls the listener with everything that the page changes, never with the marks of the service. */
export function onDocumentChange(listener: ChangeListener): void {
  listeners.push(listener);
}

/** Calls the listener with whatever scrolls, at each step and once it has arrived. */
export function onScroll(listener: ScrollListener): void {
  scrollListeners.push(listener);
}

/** Of what scrolls in a shadow tree, nobody outside of it hears. */
function hearScrolling(tree: Document | ShadowRoot): void {
  const tell = ({ target, type }: Event) => {
    for (const listener of scrollListeners) listener(target as Node, type === 'scrollend');
  };
  for (const type of ['scroll', 'scrollend'])
    tree.addEventListener(type, tell, { capture: true, passive: true });
}

/** An element for a mark of the service, to be put into the body. Nobody hears of it or of what is in its tree. */
export function makeOwnElement(name: string): { element: HTMLElement; tree: ShadowRoot } {
  const element = document.createElement(name);
  ownElements.add(element);
  return { element, tree: attachShadow.call(element, { mode: 'closed' }) };
}

/** The shadow trees that scripts of the page have made, closed ones too. */
export function* shadowTrees(): Generator<ShadowRoot> {
  for (const reference of trees) {
    const tree = reference.deref();
    if (!tree) trees.delete(reference);
    else if (tree.isConnected) yield tree;
  }
}

function isOfPage({ type, target, attributeName, addedNodes, removedNodes }: MutationRecord): boolean {
  if (type === 'attributes') return !attributeName!.startsWith(OWN_ATTRIBUTES);
  if (type !== 'childList' || target !== document.body) return true;
  // They come and go one by one.
  return !ownElements.has((addedNodes[0] ?? removedNodes[0])!);
}

function watchTree(tree: ShadowRoot): void {
  trees.add(new WeakRef(tree));
  observer.observe(tree, WATCHED);
  hearScrolling(tree);
}

observer.observe(document, WATCHED);
hearScrolling(document);

// Nothing announces a new shadow tree, and it may come long after its element. A proxy still looks native to scripts.
Element.prototype.attachShadow = new Proxy(attachShadow, {
  apply(attach, host, args) {
    const tree = Reflect.apply(attach, host, args) as ShadowRoot;
    watchTree(tree);
    return tree;
  },
});

// Trees that stand in the document's own text are attached without a script.
document.addEventListener('DOMContentLoaded', () => watchWrittenTrees(document), { once: true });

function watchWrittenTrees(root: ParentNode): void {
  const known = new Set(shadowTrees());
  for (const { shadowRoot } of root.querySelectorAll('*')) {
    if (!shadowRoot || known.has(shadowRoot)) continue;
    watchTree(shadowRoot);
    watchWrittenTrees(shadowRoot);
  }
}
