/*
 * Renders the whole overview in a browser and lets axe-core look for accessibility violations,
 * both on the page as it first stands and after a click on each named button.
 */
import axe from 'axe-core';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Overview } from './Overview.tsx';

async function violations(): Promise<string[]> {
  // Menus stand outside the page's landmarks, beside the button that opened them.
  const { violations } = await axe.run({ rules: { region: { enabled: false } } });
  // One entry for each offending element, so that a failed comparison with the empty list names
  // the rule and the markup.
  return violations.flatMap(({ id, nodes }) => nodes.map(node => `${id}: ${node.html}`));
}

test.each([1440, 390])('every control suits screen readers and fits into %i pixels', async width => {
  await page.viewport(width, 900);
  await render(<Overview />);
  expect(await violations()).toEqual([]);
  // Content that sticks out sideways would make the scroll width larger than the window.
  expect(document.documentElement.scrollWidth).toBe(width);
});

test.each(['More', 'Menu at the pointer', 'Popover', 'Confirmation', 'Long dialog', 'Toasts'])(
  'what "%s" opens suits screen readers',
  async name => {
    const screen = await render(<Overview />);
    await screen.getByRole('button', { name, exact: true }).click();
    // Until it has faded in, its colours are too weak.
    const fading = document.getAnimations().filter(animation => animation instanceof CSSTransition);
    // `finished` rejects when a transition is cancelled, which must not fail the test.
    await Promise.all(fading.map(transition => transition.finished.catch(() => {})));
    expect(await violations()).toEqual([]);
  },
);
