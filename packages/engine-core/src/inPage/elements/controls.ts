// Which part of a page a click is for: the button around an icon, the box behind its caption.
import { isInteractiveClickTarget } from '../../evidence/loopBlockAttribution.ts';
import { isCaption } from './names.ts';
import { closest } from './tree.ts';

/** Boxes and switches that a page draws itself often hold an input that only sends their value. */
export const isControl = (element: Element): boolean =>
  !element.matches('input[type=hidden]') &&
  isInteractiveClickTarget({ tag: element.localName, role: element.getAttribute('role') ?? '' });

/** The control that reacts to a click on this element, or null. A caption stands for its field. */
export function controlAround(element: Element): Element | null {
  const found = closest(element, each => isControl(each) || captioned(each) !== null);
  return found && (captioned(found) ?? found);
}

/** The field that a caption stands for. */
export const captioned = (element: Element): Element | null =>
  element instanceof HTMLLabelElement && isCaption(element) ? element.control : null;

export function frameworkHandlerOf(
  element: Element,
  name: 'onClick' | 'onWheel' = 'onClick',
): 'react' | 'vue' | null {
  type Framed = Record<PropertyKey, Partial<Record<typeof name, unknown>> | undefined>;
  const own = element as unknown as Framed;
  const reactProps = Object.keys(element).find(key => /^__react(Props|EventHandlers)\$/.test(key));
  if (reactProps && own[reactProps]?.[name]) return 'react';
  const symbol = Object.getOwnPropertySymbols(element).find(({ description }) => description === '_vei');
  return own[symbol ?? '_vei']?.[name] ? 'vue' : null;
}

export const hasInlineHandler = (element: Element): boolean =>
  element.hasAttribute('onclick') || typeof (element as HTMLElement).onclick === 'function';

export const showsHand = (element: Element): boolean => getComputedStyle(element).cursor === 'pointer';

/**
 * An element that its page made clickable by hand. Handlers without the pointing hand do not count: pages also put
 * them on whole sections, to notice clicks beside something.
 */
export const isCustomControl = (element: Element): boolean =>
  (hasInlineHandler(element) || frameworkHandlerOf(element) !== null) && showsHand(element);

export const customControlAround = (element: Element): Element | null =>
  showsHand(element) ? closest(element, isCustomControl) : null;

/** Their effects show in no document that scripts can read: painted, played, or in a closed tree. */
export function isOpaque(element: Element): boolean {
  const isClosed = element.localName.includes('-') && !element.shadowRoot && !element.hasChildNodes();
  return isClosed || element.matches('canvas, video, audio, embed, object, iframe, frame');
}

/** The address that a click on this element opens. */
export function linkAround(element: Element): string | undefined {
  const link = closest(
    element,
    each => ['a', 'area'].includes(each.localName) && linkAddress(each) !== undefined,
  );
  return link ? linkAddress(link) : undefined;
}

function linkAddress(link: Element): string | undefined {
  if (link instanceof HTMLAnchorElement) return link.href || undefined;
  const address = link.getAttribute('href') ?? link.getAttribute('xlink:href');
  return address && URL.canParse(address, document.baseURI)
    ? new URL(address, document.baseURI).href
    : undefined;
}
