// Where the document has been since the last picture, and how far it was scrolled.
import { wallTime } from './messages.ts';

export interface Step {
  /** Only the part behind the "#" changed. */
  isHash: boolean;
  to: string;
  at: number;
}

const MOST_STEPS = 5;

let address = location.href;
let steps: Step[] = [];
/** Unknown until the first picture: a document may begin at the place where it was left. */
let place: { x: number; y: number } | undefined;

/** Frames come and go with their page. */
const isWholePage = window === top;

function noteStep(isHash: boolean): void {
  const to = isHash ? location.hash : location.href;
  steps = [...steps, { isHash, to, at: wallTime() }].slice(-MOST_STEPS);
}

if (isWholePage) {
  if (location.href !== 'about:blank') noteStep(false);
  // Somebody has come back to it, and it is as it was left.
  addEventListener('pageshow', ({ persisted }) => persisted && noteStep(false));
  navigation.addEventListener('currententrychange', () => {
    const before = address;
    address = location.href;
    if (address !== before) noteStep(withoutHash(address) === withoutHash(before));
  });
}

const withoutHash = (url: string): string => url.split('#', 1)[0]!;

export const unseenSteps = (): Step[] => steps;

export function takeSteps(): Step[] {
  const taken = steps;
  steps = [];
  return taken;
}

/** The way since the last call, in CSS pixels. */
export function takeScrolling(): { x: number; y: number } {
  const now = { x: isWholePage ? scrollX : 0, y: isWholePage ? scrollY : 0 };
  const before = place ?? now;
  place = now;
  return { x: Math.round(now.x - before.x), y: Math.round(now.y - before.y) };
}
