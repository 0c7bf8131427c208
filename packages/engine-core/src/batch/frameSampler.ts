// Nothing here calls it: a host that writes videos frame by frame can.

export interface FrameSamplerOptions<Frame> {
  framesPerSecond: number;
  writeFrame(frame: Frame): void;
}

export interface FrameSampler<Frame> {
  /** `timestamp` in milliseconds. */
  addFrame(frame: Frame, timestamp?: number): void;
  /** Ends the stream. */
  flush(): void;
}

/**
 * A browser sends a picture whenever something has changed, and a video wants them at a constant rate: each place in the
 * stream shows what the browser showed when its time began.
 */
export function createTimestampedFrameSampler<Frame>({
  framesPerSecond,
  writeFrame,
}: FrameSamplerOptions<Frame>): FrameSampler<Frame> {
  const slotMs = 1000 / Math.max(1, framesPerSecond);
  let last: { frame: Frame; at: number } | undefined;
  let nextSlot = 0;
  let isFlushed = false;

  /** Time never runs backwards, and a frame without a time of its own takes the next slot. */
  const timeOf = (timestamp?: number): number => {
    const isValid = Number.isFinite(timestamp) && timestamp! >= 0;
    if (!last) return isValid ? timestamp! : 0;
    return isValid ? Math.max(timestamp!, last.at) : last.at + slotMs;
  };

  return {
    addFrame(frame, timestamp) {
      if (isFlushed) return;
      const at = timeOf(timestamp);
      if (!last) {
        writeFrame(frame);
        nextSlot = at + slotMs;
      } else {
        for (; nextSlot <= at; nextSlot += slotMs) writeFrame(last.frame);
      }
      last = { frame, at };
    },
    flush() {
      if (!isFlushed && last && nextSlot <= last.at + slotMs / 2) writeFrame(last.frame);
      isFlushed = true;
    },
  };
}
