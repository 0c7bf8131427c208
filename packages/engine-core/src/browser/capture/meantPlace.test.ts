import { expect, test } from 'vitest';
import { otherPlaceOf } from './meantPlace.ts';
import type { OutlineNode } from './outline.ts';

const table = (...rows: string[][]): OutlineNode[] =>
  rows.map((cells, row) => ({
    role: 'row',
    ref: `r${row}`,
    children: cells.map((text, cell) => ({ role: 'cell', ref: `r${row}c${cell}`, text })),
  }));
const list = (...names: string[]): OutlineNode[] =>
  names.map((text, place) => ({
    role: 'listitem',
    ref: `i${place}`,
    children: [{ role: 'button', name: 'Edit', ref: `b${place}` }, text],
  }));

test.each([
  {
    what: 'the next cell of a new row, though the sheet has added another one below',
    read: table(['1', 'Lamp', '12'], ['2', '', '']),
    now: table(['1', 'Lamp', '12'], ['2', 'Sofa', ''], ['3', '', '']),
    refs: ['r1', 'r1c2'],
  },
  {
    what: 'the next cell of a row, after another row',
    read: table(['1', 'Lamp', '12'], ['2', '', '']),
    now: table(['1', 'Rug', '12'], ['2', 'Sofa', '']),
    refs: ['r1', 'r1c2'],
  },
  {
    what: 'the next cell of a row, after its number was written into another row',
    read: table(['1', 'Lamp', '12'], ['2', '', '']),
    now: table(['1', 'Lamp', '2'], ['2', 'Sofa', '']),
    refs: ['r1', 'r1c2'],
  },
  {
    what: 'an entry with a new name',
    read: list('Desk', 'Rug'),
    now: list('Sofa', 'Rug'),
    refs: ['i0', 'b0'],
  },
])('what the agent has written leaves its references as they are: $what', ({ read, now, refs }) => {
  for (const ref of refs) {
    expect(otherPlaceOf(ref, read, now, ['Rug', 'Sofa', '2'])).toBeUndefined();
    expect(otherPlaceOf(ref, read, now, [])).toBeDefined();
  }
});

test('a cell is not taken for that of another column which has come in its place', () => {
  const [read, now] = [table(['Lamp', '7', '7', '9']), table(['Lamp', '7', '9', '7'])];
  expect(otherPlaceOf('r0c2', read, now, ['Price'])).toBeDefined();
});

test('an entry that the app has put elsewhere under its new name is not taken for the one that was there', () => {
  const [read, now] = [list('Desk', 'Rug', 'Vase'), list('Art', 'Desk', 'Vase')];
  for (const ref of ['b0', 'b1']) expect(otherPlaceOf(ref, read, now, ['Art'])).toBeDefined();
});

test('an entry is not taken for a new one that the agent has put before it', () => {
  for (const names of [['Desk'], ['Desk', 'Rug']]) {
    const added = names.map(name => `New ${name}`);
    // It has clicked the entry by its name before.
    for (const written of [added, ['Desk', ...added]])
      expect(otherPlaceOf('b0', list(...names), list(...added, ...names), written)).toBeDefined();
  }
  expect(
    otherPlaceOf('b0', list('Desk'), list('Sofa', ''), ['Sofa']),
    'a new empty one below',
  ).toBeUndefined();
});

test('of two entries that say the same, each is as good as the other, but not under another caption', () => {
  const [read, now] = [list('Bread', 'Milk', 'Eggs', 'Milk'), list('Milk', 'Eggs', 'Milk')];
  expect(otherPlaceOf('b1', read, [...list('Salt'), ...read.slice(1)], [])).toBeUndefined();
  expect(otherPlaceOf('b1', read, now, []), 'the row has become that of the eggs').toBeDefined();

  const ask = (...questions: string[]): OutlineNode[] =>
    questions.flatMap((text, place) => [
      { role: 'heading', name: text },
      { role: 'group', children: [{ role: 'radio', name: 'Yes', ref: `y${place}` }] },
    ]);
  expect(otherPlaceOf('y1', ask('Car?', 'Dog?'), ask('Car?', 'Which?', 'Dog?'), [])).toBeDefined();
  expect(otherPlaceOf('y0', ask('Car?', 'Dog?'), ask('Car?', 'Which?', 'Dog?'), [])).toBeUndefined();
});
