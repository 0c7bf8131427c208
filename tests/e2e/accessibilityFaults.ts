import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';

const axeScript = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** What keeps people from using the page as it stands, one line each. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  // As an expression of the debugger: the page's own rules refuse foreign scripts.
  await page.evaluate(axeScript);
  return page.evaluate(async () => {
    // Half faded in, no text has enough contrast. A spinner never ends.
    const isEndless = (motion: Animation) => motion.effect?.getComputedTiming().endTime === Infinity;
    const fades = document.getAnimations().filter(motion => !isEndless(motion));
    await Promise.allSettled(fades.map(fade => fade.finished));
    const { violations } = await Reflect.get(window, 'axe').run();
    return violations.map(
      (fault: { id: string; nodes: { html: string }[] }) => `${fault.id}: ${fault.nodes[0]?.html}`,
    );
  });
}
