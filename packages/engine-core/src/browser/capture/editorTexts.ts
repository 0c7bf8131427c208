import type { Page } from 'playwright-core';
import { childrenOf, type OutlineElement, type OutlineNode } from './outline.ts';

/** Nobody looks at more editors at once. */
const MOST_EDITORS = 20;
const ANSWER_LIMIT_MS = 1000;

/**
 * The driver reads text boxes by their value, which editable elements do not have. Their text would be missing, and a
 * full editor would pass for an empty one.
 */
export async function addEditorTexts(page: Page, nodes: readonly OutlineNode[]): Promise<void> {
  const empty = textBoxesIn(nodes).filter(({ text, ref }) => !text && ref);
  await Promise.all(
    empty.slice(0, MOST_EDITORS).map(async node => {
      const text = await readText(page, node.ref!);
      if (text) node.text = text;
    }),
  );
}

const textBoxesIn = (nodes: readonly OutlineNode[]): OutlineElement[] =>
  nodes.flatMap(node => {
    if (typeof node === 'string') return [];
    // Designers of forms call a whole question so, with the fields for its words in it.
    return [...(node.role === 'textbox' ? [node] : []), ...textBoxesIn(childrenOf(node))];
  });

/** Only text that stands right in the editor is missing. What its paragraphs say, the outline tells. */
async function readText(page: Page, ref: string): Promise<string> {
  const text = page.locator(`aria-ref=${ref}`).evaluate(
    editor => {
      const own = [...editor.childNodes].some(node => node.nodeType === 3 && node.nodeValue?.trim());
      // biome-ignore lint/performance/useDomNodeTextContent: lines must not run into each other
      return own && !editor.matches('textarea') ? (editor as HTMLElement).innerText : '';
    },
    undefined,
    { timeout: ANSWER_LIMIT_MS },
  );
  return (await text.catch(() => '')).replace(/\s+/g, ' ').trim();
}
