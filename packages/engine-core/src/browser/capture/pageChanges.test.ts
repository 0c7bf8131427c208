import { expect, test } from 'vitest';
import type { OutlineNode } from './outline.ts';
import { findChanges } from './pageChanges.ts';

const item = (text: string, ref = text): OutlineNode => ({ role: 'listitem', text, ref });
const list = (...children: OutlineNode[]): OutlineNode => ({ role: 'list', children });
const text = (content: string): OutlineNode => ({ role: 'paragraph', text: content });
const row = (...cells: string[]): OutlineNode => ({
  role: 'row',
  children: [...cells.map(each => ({ role: 'cell', name: each })), { role: 'button', name: 'Delete' }],
});
const entry = (name: string, states: object): OutlineNode => ({
  role: 'listitem',
  children: [{ role: 'checkbox', ...states }, name],
});
const field = (value: string): OutlineNode => ({ role: 'textbox', name: 'City', text: value });
const box = (states: object): OutlineNode => ({ role: 'switch', name: 'Dark', ...states });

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
      { what: 'text', before: 'Lamp', after: 'Sofa' },
      { what: 'text', before: 'Desk', after: 'Rug' },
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
    'a tool takes the place of another',
    { role: 'generic', name: 'Align right' },
    { role: 'generic', name: 'Blur' },
    [
      { what: 'came', name: 'Blur' },
      { what: 'gone', name: 'Align right' },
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
  const found = findChanges([before], [after], true);
  expect(found).toEqual(changes.map(change => expect.objectContaining(change)));
  // Another document has other references, but its changes are the same.
  expect(findChanges([before], [after], false)).toEqual(found);
});

test('a grid uses one field for each of its cells in turn, and no caption is taken for what it holds', () => {
  const cell = (name: string, text: string): OutlineNode => ({ role: 'combobox', name, text, ref: 'e1' });
  expect(findChanges([cell('Payee', 'Shop')], [cell('Notes', 'Milk')], true)).toMatchObject([
    { what: 'text', before: 'Payee', after: 'Notes' },
    { what: 'value', name: 'Notes', before: 'Shop', after: 'Milk' },
  ]);
});

test('of a long list that comes, the rest is counted', () => {
  const rows = Array.from({ length: 50 }, (_, index) => row(`${index}`, 'Lamp'));
  const changes = findChanges([list()], [list(...rows)], true);
  expect(changes).toHaveLength(31);
  expect(changes.at(-1)).toMatchObject({ what: 'more', after: '20' });
});
