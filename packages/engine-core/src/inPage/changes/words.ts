// Applications tell people of a failed request in words. Before that they may draw a spinner or an icon.
import { onDocumentChange } from '../domObserver.ts';
import { shownText } from './silentState.ts';
import { nextFrame, now } from './time.ts';

const WORD = /\p{L}/u;
const UNSHOWN = 'script, style, template, noscript, head';

let lastWords = Number.NEGATIVE_INFINITY;

onDocumentChange(changes => {
  if (changes.some(bringsWords)) lastWords = now();
});

function bringsWords({ type, target, addedNodes }: MutationRecord): boolean {
  const around = target instanceof Element ? target : target.parentElement;
  if (type === 'attributes' || around?.closest(UNSHOWN)) return false;
  const nodes = type === 'characterData' ? [target] : [...addedNodes];
  return nodes.some(
    node => !(node instanceof Element && node.matches(UNSHOWN)) && WORD.test(node.textContent ?? ''),
  );
}

/** Waits until words have come that were not there so many milliseconds ago. Answers whether they have. */
export async function awaitWords(ago: number, limit: number): Promise<boolean> {
  const start = now();
  const { length } = shownText();
  // Some messages are there from the beginning, and only their styles change.
  const haveCome = () => lastWords >= start - ago || shownText().length > length;
  while (!haveCome()) {
    if (now() - start >= limit) return false;
    await nextFrame();
  }
  return true;
}
