import type { CaptchaProvider } from '../../errors/blockErrors.ts';
import { takeComplaints } from './complaints.ts';
import { findAll, isInSight } from './find.ts';

interface Widget {
  provider: CaptchaProvider;
  /** The field that receives the proof; it lies inside the widget. */
  proof: string;
  /** The frame that asks people to pick pictures. It waits out of sight until it is needed. */
  puzzle?: string;
}

/** hCaptcha also fills the field of reCAPTCHA, so it comes first. */
const WIDGETS: Widget[] = [
  {
    provider: 'hCaptcha',
    proof: '[name=h-captcha-response]',
    puzzle: 'iframe[src*="hcaptcha"][src*="frame=challenge"]',
  },
  {
    provider: 'reCAPTCHA',
    proof: '[name=g-recaptcha-response]',
    puzzle: 'iframe[src*="/recaptcha/"][src*="/bframe"]',
  },
  { provider: 'Turnstile', proof: '[name=cf-turnstile-response]' },
];
/** Letters to copy from a picture. */
const OWN_FIELD = 'input[name*=captcha i]:not([type=hidden]), input[id*=captcha i]:not([type=hidden])';

const SMALLEST_BOX = { width: 100, height: 50 };

export interface Captcha {
  provider: CaptchaProvider;
  /** People see a box to tick or a field to fill, rather than a badge in the corner. */
  hasBox: boolean;
  isPuzzleOpen: boolean;
}

/** The captcha that has not let its visitor through yet. Widgets that stay in the background are none. */
export function findCaptcha(): Captcha | undefined {
  for (const { provider, proof, puzzle } of WIDGETS) {
    const proofs = findAll<HTMLInputElement>(proof);
    const isPuzzleOpen = puzzle !== undefined && findAll(puzzle).some(isInSight);
    const hasBox = proofs.some(hasVisibleBox);
    const isSolved = proofs.some(({ value }) => value !== '');
    if ((hasBox || isPuzzleOpen) && !isSolved) return { provider, hasBox, isPuzzleOpen };
    if (proofs.length > 0) return undefined;
  }
  const hasBox = findAll(OWN_FIELD).some(isInSight);
  return hasBox ? { provider: 'CAPTCHA', hasBox, isPuzzleOpen: false } : undefined;
}

function hasVisibleBox(proof: Element): boolean {
  const box = proof.parentElement;
  // A widget without a box may be tied to the button that sends the form.
  if (!box || box.closest('.grecaptcha-badge, button') || !isInSight(box)) return false;
  const { width, height } = box.getBoundingClientRect();
  return width >= SMALLEST_BOX.width && height >= SMALLEST_BOX.height;
}

/** The host may look at a page before its captcha is there, and then again only when a form has been sent. */
let knowsStandingTexts = false;

for (const type of ['pointerdown', 'keydown']) {
  const noteStandingTexts = ({ isTrusted }: Event) => {
    if (!isTrusted || knowsStandingTexts || !findCaptcha()) return;
    knowsStandingTexts = true;
    takeComplaints();
  };
  addEventListener(type, noteStandingTexts, { capture: true, passive: true });
}
