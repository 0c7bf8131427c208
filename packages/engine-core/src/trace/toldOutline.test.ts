/*
 * Checks the text that `tellOutline` makes of an outline, with true for a whole page and false for
 * a list of changes. The cases turn on two questions: which elements keep their reference, and
 * which rows and cells are drawn together into one line.
 */
import { expect, test } from 'vitest';
import { tellOutline } from './toldOutline.ts';

const ORDERS = `- main [ref=e1]:
  - heading "Orders" [level=1] [ref=e2]
  - paragraph [ref=e3]: Two are open.
  - paragraph [editable] [ref=e19]: Note to all
  - generic [ref=e4] [cursor=pointer]: Newest first
  - table [ref=e5]:
    - rowgroup [ref=e6]:
      - row [ref=e7]:
        - cell "Anna" [ref=e8]
        - cell "Lamp" [ref=e9]
        - cell [ref=e10]:
          - button "Delete" [ref=e11] [cursor=pointer]
      - row [ref=e12]:
        - cell "Bo" [ref=e13]
        - cell "Lamp" [ref=e14]
        - cell [ref=e15]:
          - link [ref=e16] [cursor=pointer]:
            - /url: /bo
            - img [ref=e17]
  - link "More" [ref=e18] [cursor=pointer]:
    - /url: /more`;

test('each record has its line, and whatever its words do not name has its handle', () => {
  // "Anna" stands there once and needs no reference, while "Lamp" stands in both rows and keeps
  // it. The buttons, links and images in rows keep theirs as well. The row group disappears, and
  // its rows move up one level.
  expect(tellOutline(ORDERS, true)).toBe(`- main [ref=e1]:
  - heading "Orders" [level=1]
  - paragraph: Two are open.
  - paragraph [editable] [ref=e19]: Note to all
  - generic [ref=e4] [cursor=pointer]: Newest first
  - table [ref=e5]:
    - row [ref=e7]: "Anna" | "Lamp" [ref=e9] | button "Delete" [ref=e11]
    - row [ref=e12]: "Bo" | "Lamp" [ref=e14] | link [ref=e16] | /url: /bo | img [ref=e17]
  - link "More" [ref=e18] → /more`);
});

test('a text that stands there twice keeps its handle, as its words name two things', () => {
  const palette = ['function', 'debug', 'function'].map(
    (name, index) => `- generic [ref=e${index}]: ${name}`,
  );
  expect(tellOutline(palette.join('\n'), true)).toBe(
    '- generic [ref=e0]: function\n- generic: debug\n- generic [ref=e2]: function',
  );
});

test('notes on changes stay where they belong', () => {
  // A note inside a row joins that row's line; the one on the removed row belongs to the table and
  // keeps a line there.
  const rows = ['e1', 'e2'].map(
    ref => `        - row [ref=${ref}]:\n          - [2 unchanged]\n          - cell [ref=${ref}1]`,
  );
  const changes = `- generic:\n  - generic:\n    - table [ref=e9]:\n      - rowgroup:\n${rows.join('\n')}\n        - [removed: row e3]`;
  expect(tellOutline(changes, false)).toBe(`- table [ref=e9]:
  - row [ref=e1]: [2 unchanged] | cell [ref=e11]
  - row [ref=e2]: [2 unchanged] | cell [ref=e21]
  - [removed: row e3]`);
});

test('changes name by its handle whatever may be gone next', () => {
  // In a whole page such a paragraph would lose its reference, since its words are unique. Among
  // changes it stays.
  const changes = '- main [ref=e1]:\n  - [1 unchanged]\n  - paragraph [ref=e3]: Saved.';
  expect(tellOutline(changes, false)).toBe(changes);
});

test('a row of empty cells is told as one range', () => {
  // The first row has the numbers 10 to 14 without a gap. The second lacks 13, so its cells are
  // told one by one.
  const row = (...numbers: number[]) =>
    `- row [ref=f1e1]:\n  - cell "8" [ref=f1e2]\n${numbers.map(each => `  - cell [ref=f1e${each}]`).join('\n')}`;
  const told = [row(10, 11, 12, 13, 14), row(10, 11, 12, 14)].map(each => tellOutline(each, false));
  expect(told).toEqual([
    '- row [ref=f1e1]: "8" | 5 cells, [ref=f1e10] to [ref=f1e14]',
    '- row [ref=f1e1]: "8" | cell [ref=f1e10] | cell [ref=f1e11] | cell [ref=f1e12] | cell [ref=f1e14]',
  ]);
});

test('the empty hours of a week are one line', () => {
  // The range names the first and the last empty row, e00 and e80. The row with "Gym" ends it and
  // is told by itself.
  const hours = Array.from(
    { length: 9 },
    (_, hour) => `  - row [ref=e${hour}0]:\n    - cell [ref=e${hour}1]\n    - cell [ref=e${hour}2]`,
  );
  const week = `- table [ref=e100]:\n${hours.join('\n')}\n  - row [ref=e99]:\n    - cell "Gym"`;
  expect(tellOutline(week, true)).toBe(
    '- table [ref=e100]:\n  - 9 rows of empty cells, [ref=e00] to [ref=e80]\n  - row [ref=e99]: "Gym"',
  );
});
