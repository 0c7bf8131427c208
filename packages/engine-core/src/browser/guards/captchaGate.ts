import type { BlockSigns } from '../../inPage/guardTools.ts';
import type { PageEvent } from './recentEvents.ts';

/** Tells a captcha that keeps a form back from one that merely stands there. */
export class CaptchaGate {
  /** The last look found one. */
  isInSight = false;
  private hasSubmitted = false;
  private refusals = 0;

  /** Why the captcha cannot be passed. A first refusal only earns advice: one tick may be all that it wants. */
  judge(
    { captcha, complaints: all }: BlockSigns,
    events: ReadonlySet<PageEvent>,
  ): { evidence?: string; advice?: string } {
    if (!captcha) {
      this.forget();
      return {};
    }
    this.isInSight = true;
    this.hasSubmitted ||= events.has('submission');
    const complaints = all.filter(({ isNew }) => isNew);
    const complaint = complaints.find(({ about }) => about === 'captcha');
    // With other faults in it, the form may have been sent to see it refused.
    const isRefused = this.hasSubmitted && complaint && complaints.every(({ about }) => about === 'captcha');
    if (isRefused) this.refusals += 1;

    // Without a box to tick, only a form on its way brings up the puzzle.
    const needsPuzzle = captcha.isPuzzleOpen && (this.refusals > 0 || (!captcha.hasBox && this.hasSubmitted));
    if (needsPuzzle) return { evidence: 'It asks for a puzzle.' };
    if (!isRefused) return {};
    if (this.refusals > 1) return { evidence: complaint.text };
    return {
      advice: `The form did not go through because of its ${captcha.provider}. Tick its box if it has one, and try once more. Do not solve puzzles: a test cannot pass them.`,
    };
  }

  forget(): void {
    this.isInSight = false;
    this.hasSubmitted = false;
    this.refusals = 0;
  }
}
