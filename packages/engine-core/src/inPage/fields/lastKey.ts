// Apps put functions of their own on keys that mean something to the browser, such as F5, and then only theirs happens.
let last: KeyboardEvent | undefined;

addEventListener('keydown', event => (last = event), { capture: true });

/** When this document got its last key, and whether it has kept it from the browser. */
export const lastKey = (): { time: number; isTaken: boolean } | undefined =>
  last && { time: performance.timeOrigin + last.timeStamp, isTaken: last.defaultPrevented };
