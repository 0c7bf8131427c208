// What the end of a run costs beside the judges: the values that its plan pins, looked for on every page it kept.
import { pinPresentInPage } from '../packages/engine-core/src/reading/citations.ts';
import { median, type Report } from './figure.ts';
import { outlineOf } from './outline.ts';

const OUTLINES = 100;
const ROUNDS = 5;

/** One that is on a single page, one on none, and one whose digits are on every page as parts of something else. */
const VALUES = Array.from({ length: 10 }, (_, place) => [
  `Product ${place}-298`,
  `€${place + 1},234.50`,
  `${place + 10}`,
]).flat();

export async function measure(report: Report): Promise<void> {
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    // Pages that were never read before, as after a run.
    const outlines = Array.from({ length: OUTLINES }, (_, page) => outlineOf(round * OUTLINES + page));
    const start = performance.now();
    const found = VALUES.flatMap(value => outlines.filter(outline => pinPresentInPage(outline, value)));
    const duration = performance.now() - start;
    if (round === 0 && found.length !== 10) throw new Error(`Found ${found.length} values instead of 10.`);
    return duration;
  });
  report({
    name: `${VALUES.length} values looked for in ${OUTLINES} outlines`,
    value: median(times),
    unit: 'ms',
    goal: 1000,
  });
}
