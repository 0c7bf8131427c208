/*
 * Checks whether a reference from the outline an agent has read still means the same thing in the
 * outline of the page now. The builders mostly number references by place, so the same reference
 * can land on another entry. otherPlaceOf takes the reference, the outline read, the present one
 * and the words the agent has written. Undefined means that the reference still holds; a defined
 * result means that something else has come there.
 */
import { expect, test } from 'vitest';
import { otherPlaceOf } from './meantPlace.ts';
import type { OutlineNode } from './outline.ts';

/**
 * References count rows and cells from zero: r1c2 is the third cell of the second row in both
 * outlines, whatever it holds.
 */
const table = (...rows: string[][]): OutlineNode[] =>
  rows.map((cells, row) => ({
    role: 'row',
    ref: `r${row}`,
    children: cells.map((text, cell) => ({ role: 'cell', ref: `r${row}c${cell}`, text })),
  }));
/**
 * All buttons are called Edit, so only the text beside b0 tells whose button it is.
 */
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
  // The same change is judged twice. With the written words it is the agent's own doing and the
  // reference holds; without them the row or entry counts as another.
  for (const ref of refs) {
    expect(otherPlaceOf(ref, read, now, ['Rug', 'Sofa', '2'])).toBeUndefined();
    expect(otherPlaceOf(ref, read, now, [])).toBeDefined();
  }
});

test('a cell is not taken for that of another column which has come in its place', () => {
  // The 7 of r0c2 has moved on to r0c3, and the written word stands nowhere in the row, so it
  // explains nothing.
  const [read, now] = [table(['Lamp', '7', '7', '9']), table(['Lamp', '7', '9', '7'])];
  expect(otherPlaceOf('r0c2', read, now, ['Price'])).toBeDefined();
  // Both cells at r0c2 are empty, but the row has shrunk from four cells to three, so equal text
  // proves nothing.
  expect(
    otherPlaceOf('r0c2', table(['Lamp', '7', '', '']), table(['Lamp', '', '']), []),
    'empty',
  ).toBeDefined();
});

test('an entry that the app has put elsewhere under its new name is not taken for the one that was there', () => {
  // Rug is now Art and stands first. So b0 has gone from Desk to Art and b1 from Rug to Desk,
  // though Art is a word the agent wrote.
  const [read, now] = [list('Desk', 'Rug', 'Vase'), list('Art', 'Desk', 'Vase')];
  for (const ref of ['b0', 'b1']) expect(otherPlaceOf(ref, read, now, ['Art'])).toBeDefined();
});

test('an entry is not taken for a new one that the agent has put before it', () => {
  // With one name, b0 goes from Desk to New Desk while Desk itself moves down to b1. That the old
  // text is still there outweighs the written name.
  for (const names of [['Desk'], ['Desk', 'Rug']]) {
    const added = names.map(name => `New ${name}`);
    // It has clicked the entry by its name before.
    for (const written of [added, ['Desk', ...added]])
      expect(otherPlaceOf('b0', list(...names), list(...added, ...names), written)).toBeDefined();
  }
  // Here Desk is nowhere any more, so b0 is the same entry renamed to Sofa, and the empty one is
  // merely new.
  expect(
    otherPlaceOf('b0', list('Desk'), list('Sofa', ''), ['Sofa']),
    'a new empty one below',
  ).toBeUndefined();
});

test('of two entries that say the same, each is as good as the other, but not under another caption', () => {
  // Taking Bread away moves everything up by one: b1 belonged to Milk and now belongs to Eggs,
  // although Milk is still there twice.
  const [read, now] = [list('Bread', 'Milk', 'Eggs', 'Milk'), list('Milk', 'Eggs', 'Milk')];
  expect(otherPlaceOf('b1', read, [...list('Salt'), ...read.slice(1)], [])).toBeUndefined();
  expect(otherPlaceOf('b1', read, now, []), 'the row has become that of the eggs').toBeDefined();

  // The radios are all called Yes and sit in groups without a name; only the heading before the
  // group tells them apart.
  const ask = (...questions: string[]): OutlineNode[] =>
    questions.flatMap((text, place) => [
      { role: 'heading', name: text },
      { role: 'group', children: [{ role: 'radio', name: 'Yes', ref: `y${place}` }] },
    ]);
  // Which? comes in second, so y1 now answers it and Dog? has moved to y2, while y0 still follows
  // Car?.
  expect(otherPlaceOf('y1', ask('Car?', 'Dog?'), ask('Car?', 'Which?', 'Dog?'), [])).toBeDefined();
  expect(otherPlaceOf('y0', ask('Car?', 'Dog?'), ask('Car?', 'Which?', 'Dog?'), [])).toBeUndefined();
});

/**
 * The line number follows from the place and the group alone has a reference, so only the value of
 * the textbox tells one line from another.
 */
const form = (...values: string[]): OutlineNode[] =>
  values.map((text, place) => ({
    role: 'group',
    ref: `r${place}`,
    children: [
      `Line ${place + 1}`,
      { role: 'textbox', name: 'Product', text },
      { role: 'button', name: 'Remove' },
    ],
  }));

// In the first case r1 was 2, Order 8 and is now 2, Order 9. The number that stayed must not pass
// for proof that the row did. Nothing was written, so no change is the agent's own.
test.each([
  [
    'a numbered table',
    table(['1', 'Order 7'], ['2', 'Order 8'], ['3', 'Order 9']),
    table(['1', 'Order 8'], ['2', 'Order 9']),
  ],
  [
    'the next page of one',
    table(['1', 'Order 7'], ['2', 'Order 8']),
    table(['1', 'Order 9'], ['2', 'Order 10']),
  ],
  [
    'a later page, where numbers tell all apart',
    table(['11', 'Order 7'], ['12', 'Order 8'], ['13', 'Order 9']),
    table(['11', 'Order 8'], ['12', 'Order 9']),
  ],
  [
    'guests of the same rooms on another day',
    table(['101', 'Ada'], ['110', 'Bob'], ['203', 'Cy']),
    table(['101', 'Di'], ['110', 'Ed'], ['203', 'Fi']),
  ],
  ['nothing but numbers', table(['1', '107'], ['2', '108'], ['3', '109']), table(['1', '108'], ['2', '109'])],
  [
    'questions',
    table(['Question 1', 'Size?'], ['Question 2', 'Age?'], ['Question 3', 'City?']),
    table(['Question 1', 'Age?'], ['Question 2', 'City?']),
  ],
  ['lines of a form', form('Lamp', 'Desk', 'Rug'), form('Desk', 'Rug')],
])('what is numbered by its place is another entry when others have come there: %s', (_, read, now) => {
  expect(otherPlaceOf('r1', read, now, [])).toBeDefined();
});

/**
 * The reference is on Remove, which is called the same on every card; the mark and the offer
 * beside it may change.
 */
const offers = (...cards: [name: string, mark: string, offer?: string][]): OutlineNode[] =>
  cards.map(([name, mark, offer = ''], place) => ({
    role: 'listitem',
    children: [
      name,
      mark,
      { role: 'button', name: offer },
      { role: 'button', name: 'Remove', ref: `r${place}` },
    ],
  }));
/**
 * Here the reference is on the very button whose name changes, so the person's name has to
 * identify it.
 */
const follow = (...people: [offer: string, name: string][]): OutlineNode[] =>
  people.map(([offer, name], place) => ({
    role: 'listitem',
    children: [{ role: 'button', name: offer, ref: `r${place}` }, name],
  }));

// A changed value may equal what a neighbour had: Bob now shows the 6 s ago that Ada showed
// before. What stayed in the row, such as the name or order number, has to decide.
test.each([
  [
    'seconds, also as many as another one had',
    table(['Ada', '6 s ago'], ['Bob', '5 s ago']),
    table(['Ada', '7 s ago'], ['Bob', '6 s ago']),
  ],
  [
    'seconds before the name',
    table(['6 s ago', 'Ada'], ['4 s ago', 'Bob']),
    table(['7 s ago', 'Ada'], ['5 s ago', 'Bob']),
  ],
  [
    'seconds of orders of the same dish',
    table(['105', 'Soup', '5 s ago'], ['104', 'Soup', '9 s ago']),
    table(['105', 'Soup', '8 s ago'], ['104', 'Soup', '12 s ago']),
  ],
  [
    'a sum beside a number',
    table(['7712', 'CHF 10'], ['9120', 'CHF 13']),
    table(['7712', 'CHF 20'], ['9120', 'CHF 26']),
  ],
  ['seconds beside a number', table(['107', '9'], ['108', '5']), table(['107', '10'], ['108', '6'])],
  [
    'a mark that only one has',
    table(['Ada', 'Default'], ['Bob', '']),
    table(['Ada', ''], ['Bob', 'Default']),
  ],
  [
    'a mark that goes to another one, and with it what can be done',
    offers(['Visa 4242', 'Default'], ['Visa 1111', '', 'Choose'], ['Visa 3003', '', 'Choose']),
    offers(['Visa 4242', '', 'Choose'], ['Visa 1111', 'Default'], ['Visa 3003', '', 'Choose']),
  ],
  [
    'what only this one has offered, and now another one does as well',
    follow(['Follow', 'Ann'], ['Following', 'Bo']),
    follow(['Following', 'Ann'], ['Following', 'Bo']),
  ],
  [
    'a state',
    table(['Order 7', 'paid'], ['Order 8', 'open']),
    table(['Order 7', 'paid'], ['Order 8', 'paid']),
  ],
])('an entry stays the same when something about it changes: %s', (_, read, now) => {
  // Both are asked, as a value that passes from one row to the other could mislead in either
  // direction.
  for (const ref of ['r0', 'r1']) expect(otherPlaceOf(ref, read, now, [])).toBeUndefined();
});

test('a card stays the same when most of those beside it have gone to another column', () => {
  const board = (...columns: string[][]): OutlineNode[] =>
    columns.map(([name, ...cards]) => ({
      role: 'region',
      children: [
        { role: 'heading', name },
        ...cards.map(card => ({
          role: 'listitem',
          children: [card, { role: 'button', name: 'Move', ref: card }],
        })),
      ],
    }));
  // A card's text is its reference here, so Call keeps it while moving from fourth card to first.
  // Losing its three neighbours to Done must not make it another card.
  const [read, now] = [
    board(['Open', 'Ad', 'Bug', 'Fix', 'Call'], ['Done']),
    board(['Open', 'Call'], ['Done', 'Ad', 'Bug', 'Fix']),
  ];
  expect(otherPlaceOf('Call', read, now, [])).toBeUndefined();
});
