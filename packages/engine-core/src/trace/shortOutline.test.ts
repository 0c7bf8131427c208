/*
 * Compares whole outlines before and after shortening, first a full page and then small cases for
 * one kind of repetition each.
 */
import { expect, test } from 'vitest';
import { shortOutline } from './shortOutline.ts';

test('a page is told once, with everything that can be used or read on it', () => {
  const outline = `- generic [ref=e1]:
  - generic [ref=e2]:
    - link "Cart 5" [ref=e3] [cursor=pointer]:
      - /url: /cart
      - text: Cart
      - generic [ref=e4]: 5
    - link "More" [ref=e5] [cursor=pointer]:
      - /url: "#"
    - button "Remove" [ref=e6] [cursor=pointer]:
      - img "icon" [ref=e9]
      - generic [ref=e7]: for good
  - generic [ref=e8] [cursor=pointer]:
    - paragraph [ref=e9]: Cart

[Between screenshots]
navigated to /`;
  // "Cart" and "5" go because the link's name says both, while "for good" adds to "Remove" and
  // stays.
  expect(shortOutline(outline)).toBe(`- generic [ref=e1]:
  - generic [ref=e2]:
    - link "Cart 5" [ref=e3]:
      - /url: /cart
    - link "More" [ref=e5]
    - button "Remove" [ref=e6]:
      - generic [ref=e7]: for good
  - generic [ref=e8] [cursor=pointer]:
    - paragraph [ref=e9]: Cart

[Between screenshots]
navigated to /`);
  const tools = (role: string) =>
    `- listitem "Bold" [pressed] [ref=e1]:\n  - ${role} "Bold" [pressed] [ref=e2]\n- listitem "Old" [selected]:\n  - ${role} "Old"`;
  // The first listitem matches its button in name and state and gives way to it; the second is
  // selected, which its button does not say.
  expect(shortOutline(tools('button'))).toBe(
    '- button "Bold" [pressed] [ref=e2]\n- listitem "Old" [selected]:\n  - button "Old"',
  );
  const form =
    '- generic [ref=e1] [cursor=pointer]: Size\n- spinbutton "Size" [ref=e2]: 20\n- text: Size\n- checkbox "Snap"\n- text: Snap';
  expect(shortOutline(form)).toBe('- spinbutton "Size" [ref=e2]: 20\n- checkbox "Snap"');
  const chain = '- generic [ref=e1]:\n  - generic [ref=e2]:\n    - main [ref=e3]:\n      - text: Hi';
  // Wrappers that hold a single node vanish, and what they held moves out to the margin.
  expect(shortOutline(chain)).toBe('- main [ref=e3]:\n  - text: Hi');
});
