import { coveredParts } from '../elements/curtain.ts';
import { collapse, isTextField, namesOf, textOf } from '../elements/names.ts';
import { childrenOf, isBeyondEdge } from '../elements/tree.ts';

const SILENT = 'script, style, template, noscript';
/** Called by something that is not the text inside them. */
const NAMED = 'img, input, textarea, select, [aria-label], [title]';

/**
 * What people can read on the whole page, open shadow trees included: as it was written, and as styles show it.
 * What was typed into a field is left out, because it would look like an answer of the page.
 */
export function readableText(): { written: string; shown: string } {
  let written = '';
  let shown = '';
  const covered = new Set(coveredParts());
  const read = (element: Element, isAroundCutOff: boolean): void => {
    const style = getComputedStyle(element);
    if (style.display === 'none' || element.matches(SILENT) || covered.has(element)) return;
    const isCut = isCutOff(element, style, isAroundCutOff);
    const isReadable = !isCut && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    const border = style.display.startsWith('inline') && element.localName !== 'br' ? '' : ' ';
    const caption = isReadable ? captionOf(element) : '';
    written += border + caption;
    shown += border + caption;
    for (const child of readableChildren(element, style)) {
      if (child instanceof Element) read(child, isCut);
      else if (child instanceof Text && isReadable) {
        written += child.data;
        shown += transform(child.data, style.textTransform);
      }
    }
    written += border;
    shown += border;
  };
  if (document.body) read(document.body, false);
  return { written: collapse(written), shown: collapse(shown) };
}

function readableChildren(element: Element, { contentVisibility }: CSSStyleDeclaration): Node[] {
  // What stands inside fields is no text of the page.
  if (contentVisibility === 'hidden' || element.matches('textarea, select')) return [];
  const isFolded = element instanceof HTMLDetailsElement && !element.open;
  return childrenOf(element).filter(
    child => !isFolded || (child instanceof HTMLElement && child.localName === 'summary'),
  );
}

/**
 * Folded parts have no height, and texts for screen readers are a single pixel or lie beside the page. What has a place
 * of its own is not cut off by the box around it.
 */
function isCutOff(
  element: Element,
  { position, overflow }: CSSStyleDeclaration,
  isAroundCutOff: boolean,
): boolean {
  const { width, height } = element.getBoundingClientRect();
  const hasOwnPlace = position === 'absolute' || position === 'fixed';
  if (hasOwnPlace && isBeyondEdge(element)) return true;
  // The window shows what a body without any height contains.
  const cuts = overflow !== 'visible' && element !== document.body && (width <= 1 || height <= 1);
  return cuts || (isAroundCutOff && !hasOwnPlace);
}

/** What an element shows or is called besides the text inside it. */
function captionOf(element: Element): string {
  const captions = element.matches(NAMED) ? namesOf(element).slice(0, 1) : [];
  if (element instanceof HTMLImageElement) captions.push(element.alt);
  if (element instanceof HTMLSelectElement) {
    captions.push(...[...element.selectedOptions].map(({ text }) => text));
  }
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    const isFixed = (element.readOnly || element.disabled) && element.type !== 'password';
    if (!isTextField(element)) captions.push(textOf(element));
    else if (element.value === '') captions.push(element.placeholder);
    else if (isFixed) captions.push(element.value);
  }
  return captions.map(caption => ` ${caption} `).join('');
}

function transform(text: string, how: string): string {
  if (how === 'uppercase') return text.toUpperCase();
  if (how === 'lowercase') return text.toLowerCase();
  if (how === 'capitalize') return text.replace(/(?<!\S)\S/g, letter => letter.toUpperCase());
  return text;
}
