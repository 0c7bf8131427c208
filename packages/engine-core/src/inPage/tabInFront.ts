/** Behind a small window a page loses the focus, but people go on seeing it. */
type TabPlace = 'front' | 'behind' | 'hidden';

let place: TabPlace = 'front';

/**
 * For the driver, every tab is in front. But people leave one and come back, and many pages then ask their server what has
 * changed meanwhile.
 */
export function showTab(next: TabPlace): void {
  const before = place;
  if (next === before) return;
  place = next;
  if (next === 'hidden') {
    Object.defineProperty(document, 'visibilityState', { configurable: true, get: () => 'hidden' });
    Object.defineProperty(document, 'hidden', { configurable: true, get: () => true });
  } else {
    Reflect.deleteProperty(document, 'visibilityState');
    Reflect.deleteProperty(document, 'hidden');
  }
  if (before === 'front') dispatchEvent(new Event('blur'));
  if (next === 'hidden' || before === 'hidden')
    document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  if (next === 'front') dispatchEvent(new Event('focus'));
}
