/** Events closer together than this are one: a change in several parts. */
const ONE_BEAT_MS = 8;
/** Timers are late on a busy machine, and the next beat then comes early. */
const JITTER_MS = 150;
const REMEMBERED_GAPS = 5;

/** What comes this long after an input may still be its effect. */
const LATE_EFFECT_MS = 1000;
const RECENT_MS = 2000;

/** What follows an input at once is its effect: in a slow rhythm anything else would be a rare coincidence. */
const AT_ONCE_MS = 30;
const SLOW_MS = 1000;

/**
 * How regularly something happens that nobody asked for: a clock ticks, a page asks its server again and again. It
 * tells such an event from the answer to an input.
 */
export class Rhythm {
  last = Number.NEGATIVE_INFINITY;
  /** The latest one before `last`. */
  private inputBefore = Number.NEGATIVE_INFINITY;
  private gaps: number[] = [];
  private wasRoutine = false;

  /** Takes note of an event, and says whether it would have come without the latest input as well. */
  isRoutine(time: number, lastInput: number): boolean {
    const gap = time - this.last;
    if (gap < ONE_BEAT_MS) return this.wasRoutine;
    const usual = this.usualGap();
    const isEarly = gap < usual / 2 - JITTER_MS;
    const isLate = gap > usual * 2 + JITTER_MS;
    const isAnswer = usual >= SLOW_MS && time - lastInput < AT_ONCE_MS;
    this.wasRoutine = !Number.isNaN(usual) && !isEarly && !isLate && !isAnswer;
    const isBeat = this.wasRoutine || time - lastInput > LATE_EFFECT_MS;
    // Effects that come late keep the distance of their inputs, and a clock does not.
    const isOfInputs = Math.abs(gap - (lastInput - this.inputBefore)) < JITTER_MS;
    if (isBeat && !isOfInputs && Number.isFinite(gap))
      this.gaps = [...this.gaps, gap].slice(-REMEMBERED_GAPS);
    if (isBeat || isLate) [this.last, this.inputBefore] = [time, lastInput];
    return this.wasRoutine;
  }

  /** Whether it has happened again and again, and did so shortly before that time. */
  wentOnUntil(time: number): boolean {
    return !Number.isNaN(this.usualGap()) && this.last <= time && this.last > time - RECENT_MS;
  }

  /** Not a number until there is a rhythm. Nothing compares with that. */
  private usualGap(): number {
    if (this.gaps.length < 2) return Number.NaN;
    return this.gaps.toSorted((a, b) => a - b)[this.gaps.length >> 1]!;
  }
}
