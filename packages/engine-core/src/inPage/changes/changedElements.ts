// To look at every element of a long page costs more than all else in an action, and hardly any has changed.
import { onDocumentChange } from '../domObserver.ts';
import { elementsIn } from '../elements/tree.ts';

/** With more at once, the whole page is as quick. */
const MOST_ROOTS = 200;
const STYLES = 'style, link, head, html, body';

/** The elements that may look otherwise than when they were last asked for. At first these are all. */
export class ChangedElements {
  private isAll = true;
  private readonly single = new Set<Element>();
  /** With everything in them. */
  private readonly whole = new Set<Element>();

  constructor() {
    onDocumentChange(records => {
      for (const record of records) if (!this.isAll) this.note(record);
    });
    // Until a style sheet has come, nothing looks as it will.
    addEventListener('load', ({ target }) => this.noteStyles(target), { capture: true });
    // In a window of another size, menus go beyond its edge without any change of the document.
    addEventListener('resize', () => {
      this.isAll = true;
    });
  }

  take(): Set<Element> {
    const changed = new Set(this.isAll ? elementsIn(document) : this.single);
    for (const root of this.whole) {
      changed.add(root);
      for (const element of elementsIn(root.shadowRoot ?? root)) changed.add(element);
    }
    this.isAll = false;
    this.single.clear();
    this.whole.clear();
    return changed;
  }

  private note({ type, target, addedNodes }: MutationRecord): void {
    const element = target instanceof Element ? target : target.parentElement;
    // Only styles of the page as a whole: many frameworks hang whatever they open on the body.
    const isPlain = type === 'childList' && target === document.body;
    if (element && !isPlain) this.noteStyles(element);
    if (element) (type === 'attributes' ? this.whole : this.single).add(element);
    for (const node of addedNodes) {
      if (!(node instanceof Element)) continue;
      this.whole.add(node);
      if (node.matches('style, link')) this.isAll = true;
    }
    this.isAll ||= this.single.size + this.whole.size > MOST_ROOTS;
  }

  private noteStyles(target: EventTarget | null): void {
    if (target instanceof Element && target.matches(STYLES)) this.isAll = true;
  }
}
