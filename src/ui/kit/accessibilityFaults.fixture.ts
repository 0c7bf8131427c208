import axe from 'axe-core';

/** What keeps people from using the page as it stands, one line each. */
export async function accessibilityFaults(): Promise<string[]> {
  // Half faded in, no text has enough contrast. A spinner never ends.
  const isEndless = (motion: Animation) => motion.effect?.getComputedTiming().endTime === Infinity;
  const fades = document.getAnimations().filter(motion => !isEndless(motion));
  await Promise.allSettled(fades.map(fade => fade.finished));
  const { violations } = await axe.run();
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}
