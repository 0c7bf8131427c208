/*
 * Checks what findChanges tells between an earlier and a later outline of a page, and in which
 * order. The builders make small outlines by hand, setting the roles, names, texts and references
 * that steer the pairing, and the tables pass them in as before and after. Within the same
 * document things are paired by reference first, and what is left by words and by place. An
 * expected change may leave out fields, but the number of changes is exact.
 */
import { expect, test } from 'vitest';
import type { OutlineNode } from './outline.ts';
import { findChanges } from './pageChanges.ts';

/**
 * The reference defaults to the text, so "Lamp" in both outlines is the same element, while "Cart
 * 0" and "Cart 1" are two different ones. As a listitem it is also a whole of its own, told under
 * its own role.
 */
const item = (text: string, ref = text): OutlineNode => ({ role: 'listitem', text, ref });
/**
 * A list has neither name nor state here, so it is no thing itself: what is told are its children,
 * and an empty list yields nothing at all.
 */
const list = (...children: OutlineNode[]): OutlineNode => ({ role: 'list', children });
/**
 * Without a reference it can only be paired by its words or by the place where it stands,
 * whichever document it is in.
 */
const text = (content: string): OutlineNode => ({ role: 'paragraph', text: content });
/**
 * Its texts are joined when the row comes or goes as a whole, as in "1001 Lamp New Delete". The
 * button is equal in all rows, so with several rows in view it is no landmark for where a change
 * took place.
 */
const row = (...cells: string[]): OutlineNode => ({
  role: 'row',
  children: [...cells.map(each => ({ role: 'cell', name: each })), { role: 'button', name: 'Delete' }],
});
/**
 * The box has no name and the words stand beside it as a bare string. A change of its state
 * therefore takes its name from the texts of the entry: "Desk" for the second box.
 */
const entry = (name: string, states: object): OutlineNode => ({
  role: 'listitem',
  children: [{ role: 'checkbox', ...states }, name],
});
/**
 * For a textbox the text is its value and no part of its name. Going from "Ulm" to "" thus leaves
 * "textbox City" to be paired, and only the value differs.
 */
const field = (value: string): OutlineNode => ({ role: 'textbox', name: 'City', text: value });
/**
 * Only the states that findChanges lists count. "active" is not among them, so two boxes that
 * differ in it are equal and are dropped before any pairing.
 */
const box = (states: object): OutlineNode => ({ role: 'switch', name: 'Dark', ...states });

// The expected order is: what came, changes in things that were matched, what went, a new order,
// and last what had only been hidden. Texts that count something are matched with digits made 0
// and words cut to four letters: "2 items left" and "1 item left" both become "0 item left". Case
// still matters there, so "2 tasks" finds "1 task" and not "Task 2".
test.each<[string, OutlineNode, OutlineNode, object[]]>([
  [
    'a drawer slides in from beside the page',
    { role: 'generic', looks: 'hidden', children: [{ role: 'button', name: 'Save' }] },
    { role: 'generic', children: [{ role: 'button', name: 'Save' }] },
    [{ what: 'came', role: 'button', name: 'Save' }],
  ],
  [
    'an editor closes that has filled the window: what is new is told before the rest of the page',
    list(
      { role: 'list', looks: 'hidden', children: [item('Lamp'), item('Cart 0')] },
      { role: 'button', name: 'Save' },
    ),
    list(list(item('Lamp'), item('Cart 1')), { role: 'alert', text: 'Saved' }),
    [
      { what: 'came', role: 'listitem', name: 'Cart 1' },
      { what: 'came', role: 'alert', name: 'Saved' },
      { what: 'gone', role: 'button', name: 'Save' },
      { what: 'came', role: 'listitem', name: 'Lamp' },
    ],
  ],
  [
    'a list shows its next page, with some of the same in it',
    list(row('1001', 'Lamp', 'New'), row('1002', 'Desk', 'Paid')),
    list(row('1003', 'Desk', 'New'), row('1004', 'Lamp', 'Paid')),
    [
      { what: 'came', role: 'row', name: '1003 Desk New Delete' },
      { what: 'came', role: 'row', name: '1004 Lamp Paid Delete' },
      { what: 'gone', role: 'row', name: '1001 Lamp New Delete' },
      { what: 'gone', role: 'row', name: '1002 Desk Paid Delete' },
    ],
  ],
  ['the focus moves', box({}), box({ active: true }), []],
  [
    'a control without a name is found',
    list(),
    list({ role: 'generic', name: 'red flow port', ref: 'i12' }),
    [],
  ],
  ['a switch turns on', box({}), box({ checked: true }), [{ what: 'state', name: 'Dark', after: 'checked' }]],
  ['a switch turns off', box({ checked: true }), box({}), [{ what: 'state', after: 'not checked' }]],
  [
    'a box without a name is ticked in one of several rows',
    list(...['Lamp', 'Desk'].map(name => entry(name, {}))),
    list(entry('Lamp', {}), entry('Desk', { checked: true })),
    [{ what: 'state', role: 'checkbox', name: 'Desk', after: 'checked' }],
  ],
  [
    'entries with boxes without names make way for others',
    list(entry('Lamp', {}), entry('Desk', {})),
    list(entry('Sofa', {}), entry('Rug', {})),
    [
      { what: 'came', name: 'Sofa' },
      { what: 'came', name: 'Rug' },
      { what: 'gone', name: 'Lamp' },
      { what: 'gone', name: 'Desk' },
    ],
  ],
  ['a counter rises', text('Cart 0'), text('Cart 1'), [{ what: 'text', before: 'Cart 0', after: 'Cart 1' }]],
  [
    'a field is emptied',
    field('Ulm'),
    field(''),
    [{ what: 'value', name: 'City', before: 'Ulm', after: '' }],
  ],
  [
    'a form asks for the next thing, in the place of the last one',
    { role: 'textbox', name: 'First name', text: 'Anna' },
    { role: 'textbox', name: 'Email' },
    [
      { what: 'came', name: 'Email' },
      { what: 'gone', name: 'First name' },
    ],
  ],
  ['an entry is added', list(item('A')), list(item('A'), item('B')), [{ what: 'came', name: 'B' }]],
  [
    'one of several equal rows goes',
    list(row('Rent', '900'), row('Gym', '29'), row('Water', '30')),
    list(row('Rent', '900'), row('Water', '30')),
    [{ what: 'gone', role: 'row', name: 'Gym 29 Delete' }],
  ],
  [
    'a question makes way for a new entry',
    list(text('Confirm Delete'), { role: 'button', name: 'Yes' }),
    list(text('11/17/2026'), { role: 'button', name: 'Edit' }),
    [
      { what: 'came', name: '11/17/2026' },
      { what: 'came', name: 'Edit' },
      { what: 'gone', name: 'Confirm Delete' },
      { what: 'gone', name: 'Yes' },
    ],
  ],
  [
    'a card makes way for another one',
    list(text('Food'), text('400.00'), text('Fun'), text('100.00')),
    list(text('Food'), text('400.00'), text('Rent'), text('500.00')),
    [
      { what: 'came', name: 'Rent' },
      { what: 'came', name: '500.00' },
      { what: 'gone', name: 'Fun' },
      { what: 'gone', name: '100.00' },
    ],
  ],
  [
    'a guest is added, and all sums that stand together rise',
    list(text('Guests: 3'), text('Total: 30')),
    list(text('Guests: 4'), text('Total: 40')),
    [
      { what: 'text', before: 'Guests: 3', after: 'Guests: 4' },
      { what: 'text', before: 'Total: 30', after: 'Total: 40' },
    ],
  ],
  [
    'a task is done, and a button comes beside the number of those that are left',
    text('2 items left'),
    list(text('1 item left'), { role: 'button', name: 'Clear completed' }),
    [
      { what: 'came', name: 'Clear completed' },
      { what: 'text', before: '2 items left', after: '1 item left' },
    ],
  ],
  [
    'one of the entries goes that are called like what is counted',
    list(text('Task 1'), text('Task 2'), text('2 tasks')),
    list(text('Task 1'), text('1 task')),
    [
      { what: 'text', before: '2 tasks', after: '1 task' },
      { what: 'gone', name: 'Task 2' },
    ],
  ],
  [
    'money goes from one account to another, which then has thousands',
    list(text('Checking $500.00'), text('Savings $900.00')),
    list(text('Checking $400.00'), text('Savings $1,000.00')),
    [
      { what: 'text', before: 'Checking $500.00', after: 'Checking $400.00' },
      { what: 'text', before: 'Savings $900.00', after: 'Savings $1,000.00' },
    ],
  ],
  [
    'two cells of a row are edited',
    list(row('1001', 'Lamp', '400.00'), row('1002', 'Desk', '100.00')),
    list(row('1001', 'Sofa', '500.00'), row('1002', 'Desk', '100.00')),
    [
      { what: 'text', before: 'Lamp', after: 'Sofa' },
      { what: 'text', before: '400.00', after: '500.00' },
    ],
  ],
  [
    'a tool takes the place of another',
    { role: 'generic', name: 'Align right' },
    { role: 'generic', name: 'Blur' },
    [
      { what: 'came', name: 'Blur' },
      { what: 'gone', name: 'Align right' },
    ],
  ],
  [
    'a button says what it does next, and so does a tooltip beside it',
    list({ role: 'button', name: 'Switch to dark mode' }),
    list({ role: 'tooltip', text: 'Switch to light mode' }, { role: 'button', name: 'Switch to light mode' }),
    [
      { what: 'came', role: 'tooltip' },
      { what: 'text', before: 'Switch to dark mode', after: 'Switch to light mode' },
    ],
  ],
  [
    'a button takes the place of another',
    { role: 'button', name: 'Cut' },
    { role: 'button', name: 'New folder' },
    [
      { what: 'came', name: 'New folder' },
      { what: 'gone', name: 'Cut' },
    ],
  ],
  [
    'a caption comes where several numbers went',
    list(text('1'), text('2'), text('3')),
    list(text('Town')),
    [
      { what: 'came', name: 'Town' },
      { what: 'gone', name: '1' },
      { what: 'gone', name: '2' },
      { what: 'gone', name: '3' },
    ],
  ],
  [
    'a list is sorted',
    list(item('B'), item('A'), item('C')),
    list(item('A'), item('B'), item('C')),
    [{ what: 'order', name: 'A, B' }],
  ],
])('%s', (_, before, after, changes) => {
  // Things are remembered by the array they were read from. The new arrays made for each call mean
  // that both calls read the outlines afresh.
  const found = findChanges([before], [after], true);
  // Length and order must match exactly, so an empty expectation means that nothing may be told.
  // Fields that a case leaves out are not compared.
  expect(found).toEqual(changes.map(change => expect.objectContaining(change)));
  // Another document has other references, but its changes are the same.
  expect(findChanges([before], [after], false)).toEqual(found);
});

// The shared reference outweighs the unlike names. Without it, two fields whose names share no
// word are told as one that came and one that went, as with "First name" and "Email" above.
test('a grid uses one field for each of its cells in turn, and no caption is taken for what it holds', () => {
  // A field's key is its reference alone, here "e1". For other roles the text is added to the key,
  // and "Shop" and "Milk" would no longer meet.
  const cell = (name: string, text: string): OutlineNode => ({ role: 'combobox', name, text, ref: 'e1' });
  // The change of name is told before that of the value, and the value goes under the new name.
  expect(findChanges([cell('Payee', 'Shop')], [cell('Notes', 'Milk')], true)).toMatchObject([
    { what: 'text', before: 'Payee', after: 'Notes' },
    { what: 'value', name: 'Notes', before: 'Shop', after: 'Milk' },
  ]);
});

/** Pages that draw a list anew use its elements for other entries. */
const reused = (...texts: string[]) =>
  list(...texts.map((each, index) => ({ role: 'paragraph', text: each, ref: `e${index}` })));

// References follow the position, so after "Lamp" goes, "Desk" moves from e1 to e0 and its key no
// longer fits; its words pair it instead. In the second case "Food" is paired by words too, and
// 400.00 and 500.00 each stand alone right after it, which makes one the successor of the other.
// In the third, "Done" stays put and fixes the places of both numbers, before equal numbers can be
// paired across the two counters.
test.each<[string, string[], string[], object[]]>([
  [
    'the first entry goes, and the next one of the following page slides in',
    ['Lamp', 'Desk', 'Sofa'],
    ['Desk', 'Sofa', 'Rug'],
    [
      { what: 'came', name: 'Rug' },
      { what: 'gone', name: 'Lamp' },
    ],
  ],
  [
    'a sum is edited, and its entry now stands at the end',
    ['Food', '400.00', 'Fun', '100.00', 'Travel', '29.00'],
    ['Fun', '100.00', 'Travel', '29.00', 'Food', '500.00'],
    [{ what: 'text', before: '400.00', after: '500.00' }, { what: 'order' }],
  ],
  [
    'two counters swap what they show',
    ['Open', '3', 'Done', '2'],
    ['Open', '2', 'Done', '3'],
    [
      { what: 'text', before: '3', after: '2' },
      { what: 'text', before: '2', after: '3' },
    ],
  ],
])('in elements that stay, %s', (_, before, after, changes) => {
  // The pairing by element and the early match of bare numbers run only for the same document,
  // hence true.
  expect(findChanges([reused(...before)], [reused(...after)], true)).toEqual(
    changes.map(change => expect.objectContaining(change)),
  );
});

// Captions and cells are told apart by role: "paragraph Done" still occurs once in each outline
// although a cell says "Done" as well, so the caption can serve as a landmark.
test('counters swap what they show, though a table beside them has the same words', () => {
  // The counters have references e0 to e3, while the row has none and must be matched by its
  // words.
  const page = (open: string, done: string, status: string) => [
    reused('Open', open, 'Done', done),
    row('Fix login', status),
  ];
  const changes = findChanges(page('2', '1', 'Open'), page('1', '2', 'Done'), true);
  const told = changes.map(({ what, before, after }) => `${what}: ${before} > ${after}`);
  // Sorted, because the two counters are matched in different passes: 2 > 1 is found early and
  // told after the changes that are found last.
  expect(told.toSorted()).toEqual(['text: 1 > 2', 'text: 2 > 1', 'text: Open > Done']);
});

// Three things stand in each row, yet a row that comes whole is one change, so there are 50
// changes to cut down and not 150.
test('of a long list that comes, not all is listed, and that is told', () => {
  const rows = Array.from({ length: 50 }, (_, index) => row(`${index}`, 'Lamp'));
  const changes = findChanges([list()], [list(...rows)], true);
  // 30 rows and one closing entry that says there is more.
  expect(changes).toHaveLength(31);
  expect(changes.at(-1)).toMatchObject({ what: 'more' });
});
