import { expect, test } from 'vitest';
import { processorTime } from '../../../../tests/processorTime.ts';

const HOSTILE = [' ', 'a', '7', '.', '"', "'", '`', '[', '(', '- ', '\\"'];
/** As in forms and tables of contents. With each further sign, some rules would take twice as long. */
const LEADERS = ['.', '_', '-', '1'].map(sign => `Total${sign.repeat(24)} 12\n`.repeat(5));
const LIMIT_MS = 100;

/** The first times compile the rule and may clear up after others, so one quick answer is enough. */
function quickestOf(times: number, run: () => unknown): number {
  const duration = processorTime(run);
  return duration < LIMIT_MS || times === 1 ? duration : Math.min(duration, quickestOf(times - 1, run));
}

/** Pages and models write anything, and the window stands still while a rule reads it. */
export function testHostileTexts(readers: Record<string, (text: string) => unknown>): void {
  test.each(Object.entries(readers))('%s answers the strangest texts at once', (_, read) => {
    const texts = HOSTILE.map(piece => piece.repeat(200_000 / piece.length));
    for (const text of [...texts, ...LEADERS]) {
      expect
        .soft(
          quickestOf(5, () => read(text)),
          text.slice(0, 9),
        )
        .toBeLessThan(LIMIT_MS);
    }
  });
}
