// What is on a phone's screen, as a text for the model.
import type { ScreenElement, ScreenSize } from '../contracts/mobileService.ts';

/** Containers say nothing by themselves; a focused one shows where typing goes. */
export const ELEMENT_SKIP_TYPES: ReadonlySet<string> = new Set([
  'Other',
  'Group',
  'ScrollView',
  'Cell',
  'android.view.View',
  'android.view.ViewGroup',
  'android.widget.FrameLayout',
  'android.widget.LinearLayout',
  'android.widget.RelativeLayout',
]);
export const ELEMENT_TEXT_MAX_LENGTH = 40;

/** Throws when the listing is no JSON. Without anything to tell it is empty. */
export function readElements(listing: string): ScreenElement[] {
  const elements: unknown = JSON.parse(listing.replace(/^\s*Found these elements on screen:\s*/, ''));
  return Array.isArray(elements) ? elements.filter(element => element !== null) : [];
}

/** One line for each element, with its centre on the 0-1000 scale. Empty when there is nothing to tell. */
export function describeElements(elements: readonly ScreenElement[], screen: ScreenSize): string {
  const lines = elements.flatMap(element => describeElement(element, screen));
  return lines.length > 0 ? ['Elements on screen:', ...lines].join('\n') : '';
}

function describeElement(element: ScreenElement, screen: ScreenSize): string[] {
  const text = String(element.text || element.label || element.name || element.value || '').trim();
  const area = element.coordinates ?? element.rect;
  const type = element.type ?? 'Unknown';
  const isContainer = ELEMENT_SKIP_TYPES.has(type) && !element.focused && !element.clickable;
  if (!text || !area || isContainer) return [];

  const x = Math.round(((area.x + area.width / 2) / screen.width) * 1000);
  const y = Math.round(((area.y + area.height / 2) / screen.height) * 1000);
  const isOnScreen = x >= 0 && x <= 1000 && y >= 0 && y <= 1000;
  if (!isOnScreen) return [];

  const shownType = type.slice(type.lastIndexOf('.') + 1);
  const states = statesOf(element);
  return [
    `[${shownType}] "${shorten(text)}" (${x}, ${y})${states.length > 0 ? ` ${states.join(', ')}` : ''}`,
  ];
}

/** Where an app forbids pictures, nothing else tells. */
function statesOf(element: ScreenElement): string[] {
  const { text, label, name, value, checked } = element;
  const called = label || name;
  return [
    element.focused ? 'focused' : [],
    element.covered ? 'beneath the keyboard' : [],
    checked === undefined ? [] : checked ? 'ticked' : 'not ticked',
    element.selected ? 'selected' : [],
    element.enabled === false ? 'disabled' : [],
    text && called && called !== text ? `named "${shorten(called)}"` : [],
    !text && called && value && value !== called ? `holding "${shorten(value)}"` : [],
  ].flat();
}

function shorten(text: string): string {
  return text.length > ELEMENT_TEXT_MAX_LENGTH ? `${text.slice(0, ELEMENT_TEXT_MAX_LENGTH)}...` : text;
}
