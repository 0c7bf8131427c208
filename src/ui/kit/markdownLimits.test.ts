/*
 * Holds the limits from both sides: texts whose marks, cells or sheer length go too far are
 * refused, while long but flat ones pass.
 */
import { expect, test } from 'vitest';
import { isTooHeavy } from './markdownLimits.ts';

// The wide table splits into 1,001 pieces a line, so its third short row brings the count to 4,004
// cells, over 4,000. The long table has 14,000 marks but only seven in a row, and passes.
test.each([
  { what: 'a row of asterisks', text: '*'.repeat(3000), refused: true },
  { what: 'bold in bold', text: `${'**a '.repeat(600)}${' b**'.repeat(600)}`, refused: true },
  { what: 'quotes in quotes', text: `${'> '.repeat(3000)}a`, refused: true },
  { what: 'lists in lists', text: `${'- '.repeat(3000)}a`, refused: true },
  {
    what: 'a table of 1,000 columns',
    text: `${'|a'.repeat(1000)}\n${'|-'.repeat(1000)}${'\n|'.repeat(900)}`,
    refused: true,
  },
  { what: 'a list of a million letters', text: '- word\n'.repeat(140_000), refused: true },
  { what: 'a rule of dashes', text: '-'.repeat(3000), refused: false },
  { what: 'a long table', text: '| **a** | [b](c) | d_e |\n'.repeat(2000), refused: false },
  { what: 'a long list', text: '- **Cart** is _empty_\n\n'.repeat(2000), refused: false },
])('$what: refused is $refused', ({ text, refused }) => {
  expect(isTooHeavy(text)).toBe(refused);
});
