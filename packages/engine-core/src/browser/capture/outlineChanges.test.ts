/*
 * Compares small outlines through `writeChanges` and checks the exact lines that come out. A ref
 * tells that two nodes are the same one, and without a ref the role and the count within that role
 * do. Which notes appear depends on whether a list still has the same nodes: if so, only changed
 * nodes are told, and otherwise notes give the place of what came, went or stayed.
 */
import { expect, test } from 'vitest';
import type { OutlineElement, OutlineNode } from './outline.ts';
import { writeChanges } from './outlineChanges.ts';

const item = (ref: string, text: string, state = {}): OutlineNode => ({
  role: 'listitem',
  text,
  ref,
  ...state,
});
const page = (...children: OutlineNode[]): OutlineNode[] => [
  {
    role: 'main',
    ref: 'e1',
    children: [
      { role: 'heading', name: 'Tasks', ref: 'e2' },
      { role: 'list', ref: 'e3', children },
    ],
  },
];
/**
 * Many cases share these objects, which works because the comparison changes neither outline.
 */
const [one, two, three] = [item('e11', 'One'), item('e12', 'Two'), item('e13', 'Three')];

// Whether a list is told by notes or as a whole depends on how much has gone. In the search case
// five of six entries go, which is more than both the one left and the limit of three, so the rest
// is written out. With two gone of three, the notes stay.
test.each<[string, OutlineNode[], OutlineNode[], string[]]>([
  ['nothing', page(one, two), page(item('e11', 'One'), item('e12', 'Two')), []],
  [
    'nothing of a row that shows a hand under the pointer',
    [{ role: 'row', ref: 'e1', children: [one] }],
    [{ role: 'row', ref: 'e1', cursor: 'pointer', children: [one] }],
    [],
  ],
  [
    'nothing where only the box around it has gone',
    [{ role: 'row', ref: 'e1', children: [{ role: 'generic', name: 'Select', ref: 'e2', children: [one] }] }],
    [{ role: 'row', ref: 'e1', children: [one] }],
    [],
  ],
  [
    'a state and a text',
    page(one, two, three),
    page(one, item('e12', 'Two', { checked: true }), item('e13', '3')),
    ['    - listitem [checked] [ref=e12]: Two', '    - listitem [ref=e13]: 3'],
  ],
  [
    'a state that is over',
    page(item('e11', 'One', { disabled: true })),
    page(one),
    ['    - listitem [enabled] [ref=e11]: One'],
  ],
  [
    'a new element, with its place',
    page(one, three),
    page(one, two, three),
    ['    - [1 unchanged]', '    - listitem [ref=e12]: Two', '    - [1 unchanged]'],
  ],
  [
    'what is gone, without the text that is gone',
    page(one, two, three),
    page(one),
    ['    - [1 unchanged]', '    - [removed: listitem e12, listitem e13]'],
  ],
  [
    'what a search has left',
    page(...['a', 'b', 'c', 'd'].map(ref => item(ref, ref)), two, three),
    page(two),
    ['    - listitem [ref=e12]: Two'],
  ],
  [
    'another order, as a whole',
    page(one, two, three),
    page(three, one, two),
    ['    - listitem [ref=e13]: Three', '    - listitem [ref=e11]: One', '    - listitem [ref=e12]: Two'],
  ],
])('shows %s', (_, before, after, changes) => {
  // A change in the list is told below the lines that lead to it. The heading gets no note, since
  // nothing came or went beside it.
  const way = ['- main [ref=e1]:', '  - list [ref=e3]:'];
  expect(writeChanges(before, after)).toEqual(changes.length > 0 ? [...way, ...changes] : []);
});

test('things without a name that change places do not make the whole page news', () => {
  // Only the first has a ref. The other two are known as "iframe 1" and "note 1", so their swap
  // looks like a new order. They are then no longer matched and are told as new, while `main`
  // stays matched.
  const [app, frame, title]: OutlineNode[] = [
    { role: 'main', ref: 'e1' },
    { role: 'iframe' },
    { role: 'note' },
  ];
  expect(writeChanges([app!, frame!, title!], [app!, title!, frame!])).toEqual([
    '- [1 unchanged]',
    '- note',
    '- iframe',
  ]);
});

test('an amount that changed is told with what it is called', () => {
  const sums = (total: string, ...more: OutlineNode[]): OutlineNode[] => [
    { role: 'term', ref: 'e1', text: 'Shipping' },
    { role: 'definition', ref: 'e2', text: 'Free' },
    ...more,
    { role: 'term', ref: 'e3', text: 'Total' },
    { role: 'definition', ref: 'e4', text: total },
  ];
  const total = ['- term [ref=e3]: Total', '- definition [ref=e4]: €4.00'];
  // The nodes are the same here, so the two before the caption are passed over without a note.
  expect(writeChanges(sums('€5.00'), sums('€4.00'))).toEqual(total);
  const voucher: OutlineNode = { role: 'note', ref: 'e5', text: 'Voucher' };
  // One node more brings the notes in. Shipping and its amount count as two unchanged, but Total
  // does not, because it is told as the caption of the new amount.
  expect(writeChanges(sums('€5.00'), sums('€4.00', voucher))).toEqual([
    '- [2 unchanged]',
    '- note [ref=e5]: Voucher',
    ...total,
  ]);
});

test('of two amounts that changed, each is told with what it is called', () => {
  const sums = (...amounts: string[]): OutlineNode[] =>
    amounts.flatMap((text, index) => [
      { role: 'term', text: ['Shipping', 'Total'][index] },
      { role: 'definition', text },
    ]);
  // No note stands between the pairs: of the two nodes from one change to the next, the term is
  // told itself and nothing is left to count.
  expect(writeChanges(sums('€1', '€5'), sums('€2', '€6'))).toEqual([
    ...['- term: Shipping', '- definition: €2', '- term: Total', '- definition: €6'],
  ]);
});

test('lines that stayed between others are not taken for gone', () => {
  const code = (...lines: string[]): OutlineNode[] => lines.map(text => ({ role: 'generic', text }));
  // Told without the two lines between them, the brackets would read as if "a" and "b" had gone. A
  // single letter is no caption either, so "b" is counted and not repeated.
  expect(writeChanges(code('{', 'a', 'b', '}'), code('[', 'a', 'b', ']'))).toEqual([
    '- generic: [',
    '- [2 unchanged]',
    '- generic: ]',
  ]);
});

test('a look that ends is told unless the page itself says the same now', () => {
  const tab = (state: Partial<OutlineElement>): OutlineNode[] => [{ role: 'tab', name: 'Mine', ...state }];
  // "not selected" would contradict the state that the page now gives itself, so the look that
  // ended is dropped.
  expect(writeChanges(tab({ looks: 'selected' }), tab({ selected: true }))).toEqual([
    '- tab "Mine" [selected]',
  ]);
  expect(writeChanges(tab({ looks: 'cut-off' }), tab({}))).toEqual(['- tab "Mine" [shown]']);
});

test('a list that got the focus is told with what is chosen in it', () => {
  const options: OutlineNode[] = [
    { role: 'option', name: 'Oslo', selected: true },
    { role: 'option', name: 'Rome' },
  ];
  const list = (state = {}): OutlineNode[] => [
    { role: 'combobox', name: 'City', ...state, children: options },
  ];
  // Only `active` differs and no option has changed, so without the chosen one the line would end
  // in a colon with nothing below it.
  expect(writeChanges(list(), list({ active: true }))).toEqual([
    '- combobox "City" [active]:',
    '  - option "Oslo" [selected]',
    '  - [1 unchanged]',
  ]);
});

test('a dialog beside the application is no reason to tell all of it again', () => {
  const dialog: OutlineNode = { role: 'dialog', name: 'Sure?', ref: 'e20' };
  const withDialog: OutlineNode[] = [{ role: 'generic', children: [...page(one), dialog] }];
  // The new box has no counterpart, so it is compared with a copy of itself that holds the old
  // `main`. That leaves only the dialog and the lost entry to tell.
  expect(writeChanges(page(one, two), withDialog)).toEqual([
    '- generic:',
    '  - main [ref=e1]:',
    '    - list [ref=e3]:',
    '      - [1 unchanged]',
    '      - [removed: listitem e12]',
    '  - dialog "Sure?" [ref=e20]',
  ]);
  // The other way round, the old box is opened first, and `main` is matched directly by its ref.
  expect(writeChanges(withDialog, page(one))).toEqual(['- [1 unchanged]', '- [removed: dialog e20]']);
});

test('shows an element that went into another list there, and says so where it was', () => {
  const lists = (left: OutlineNode[], right: OutlineNode[]): OutlineNode[] => [
    { role: 'list', ref: 'a', children: left },
    { role: 'list', ref: 'b', children: right },
  ];
  // Each list is compared alone and would take e11 for removed. Its ref is looked up in the whole
  // present outline first, which turns the note into "moved away".
  expect(writeChanges(lists([one, two], [three]), lists([two], [three, one]))).toEqual([
    '- list [ref=a]:',
    '  - [moved away: listitem e11]',
    '  - [1 unchanged]',
    '- list [ref=b]:',
    '  - [1 unchanged]',
    '  - listitem [ref=e11]: One',
  ]);
});
