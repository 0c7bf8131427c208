// What agents call things by. The driver begins anew with every page of a session, and what an agent has read on one page
// must not mean something on another. So the names of all pages but the first begin with the number of their page.
import type { Page } from 'playwright-core';
import { childrenOf, type OutlineNode } from './outline.ts';

/** Also in the middle of a text: models copy what stands around a reference. */
const REFERENCE = /\b(p\d+)?((?:f\d+)?e\d+|i\d+)\b/;
const NAMELESS = /^(?:p\d+)?i(\d+)$/;

export const referenceIn = (text: string): string | undefined => REFERENCE.exec(text)?.[0];

/** The number of a control without a text, which the page's own tools have found. */
export const numberOfNameless = (ref: string): number | undefined => {
  const [, number] = NAMELESS.exec(ref) ?? [];
  return number === undefined ? undefined : Number(number);
};

export class PageNames {
  private readonly prefixes = new WeakMap<Page, string>();
  private pages = 0;

  /** Puts the page's name before all references in its outline. */
  addTo(outline: readonly OutlineNode[], page: Page): void {
    const prefix = this.prefixOf(page);
    const rename = (node: OutlineNode): void => {
      if (typeof node === 'string') return;
      if (node.ref) node.ref = prefix + node.ref;
      childrenOf(node).forEach(rename);
    };
    if (prefix) outline.forEach(rename);
  }

  /** The reference without it. Nothing when it is of another page. */
  takeFrom(ref: string, page: Page): string | undefined {
    const [, prefix = '', own] = REFERENCE.exec(ref) ?? [];
    return prefix === this.prefixes.get(page) ? own : undefined;
  }

  private prefixOf(page: Page): string {
    const known = this.prefixes.get(page);
    if (known !== undefined) return known;
    this.pages += 1;
    const prefix = this.pages === 1 ? '' : `p${this.pages}`;
    this.prefixes.set(page, prefix);
    return prefix;
  }
}
