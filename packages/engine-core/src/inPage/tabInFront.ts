/**
 * For the driver, every tab is in front. But people leave one and come back, and many pages then ask their server what has
 * changed meanwhile.
 */
export function bringToFront(isInFront: boolean): void {
  if (isInFront === (document.visibilityState === 'visible')) return;
  if (isInFront) {
    Reflect.deleteProperty(document, 'visibilityState');
    Reflect.deleteProperty(document, 'hidden');
  } else {
    Object.defineProperty(document, 'visibilityState', { configurable: true, get: () => 'hidden' });
    Object.defineProperty(document, 'hidden', { configurable: true, get: () => true });
    dispatchEvent(new Event('blur'));
  }
  document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  if (isInFront) dispatchEvent(new Event('focus'));
}
