/*
 * Checks that keepReferences carries references from an earlier outline into a later one, but only
 * where the thing is still the same. Small builders make the outlines, and refsIn flattens a
 * result depth first, parents before children, so that it can be compared as one line. The later
 * outline is changed in place, so the tests look at `after` itself and build a new copy where they
 * need an untouched one. Where one `kept` map serves several looks, each result is also the next
 * `before`.
 */
import { expect, test } from 'vitest';
import type { OutlineElement, OutlineNode } from './outline.ts';
import { keepReferences } from './redrawn.ts';

const button = (ref: string, name = 'Delete'): OutlineElement => ({ role: 'button', name, ref });
/**
 * Takes three references in a row: row(10, 'Ann') is e10, its cell e11 and its button e12. Numbers
 * that are ten apart therefore never collide.
 */
const row = (number: number, name: string, more = {}): OutlineElement => ({
  role: 'row',
  ref: `e${number}`,
  ...more,
  children: [{ role: 'cell', name, ref: `e${number + 1}` }, button(`e${number + 2}`)],
});
const file = (ref: string, name: string): OutlineElement => ({ role: 'generic', name, text: 'Dec 1', ref });
const list = (...children: OutlineNode[]): OutlineNode[] => [{ role: 'list', ref: 'e1', children }];
const refsIn = (nodes: readonly OutlineNode[]): (string | undefined)[] =>
  nodes.flatMap(node => (typeof node === 'string' ? [] : [node.ref, ...refsIn(node.children ?? [])]));

// Each case gives its title, the outline before, the one after, and the references expected in the
// latter. Where the seconds count on, 'Bo, 9 s' becomes 'Bo, 10 s': the row gets back e20 and its
// button e22, but the cell stays e51, since a single element whose number differs is not taken for
// the old one. Where only 'Order 5' turns into 'Order 7', one row is left on each side, too few
// for stillCounting, and e50 to e52 stay.
test.each<[string, OutlineNode[], OutlineNode[], string]>([
  [
    'all rows drawn anew, one of them chosen now',
    list(row(10, 'Ann'), row(20, 'Bo')),
    list(row(50, 'Ann'), row(60, 'Bo', { looks: 'selected' })),
    'e1 e10 e11 e12 e20 e21 e22',
  ],
  [
    'a new row among those drawn anew',
    list(row(10, 'Ann'), row(20, 'Bo')),
    list(row(50, 'Ann'), row(60, 'Cy'), row(70, 'Bo')),
    'e1 e10 e11 e12 e60 e61 e62 e20 e21 e22',
  ],
  [
    'another row in the place of one that went',
    list(row(10, 'Ann'), row(20, 'Bo')),
    list(row(50, 'Cy'), row(20, 'Bo')),
    'e1 e50 e51 e52 e20 e21 e22',
  ],
  [
    'rows that count their seconds, in another order',
    list(row(10, 'Ann, 5 s'), row(20, 'Bo, 9 s')),
    list(row(50, 'Bo, 10 s'), row(60, 'Ann, 6 s')),
    'e1 e20 e51 e22 e10 e61 e12',
  ],
  [
    'a whole table that counts its seconds',
    [{ role: 'table', ref: 'e2', children: list(row(10, 'Ann, 5 s'), row(20, 'Bo, 9 s')) }],
    [{ role: 'table', ref: 'e40', children: list(row(50, 'Ann, 6 s'), row(60, 'Bo, 10 s')) }],
    'e2 e1 e10 e51 e12 e20 e61 e22',
  ],
  [
    'a row whose number alone is another one',
    list(row(10, 'Order 5, Ann'), row(20, 'Order 6, Bo')),
    list(row(50, 'Order 7, Ann'), row(60, 'Order 6, Bo')),
    'e1 e50 e51 e52 e20 e21 e22',
  ],
  [
    'files in another order, with the same date below their names',
    list(file('e10', 'Contracts'), file('e20', 'Pictures')),
    list(file('e50', 'Pictures'), file('e60', 'Contracts')),
    'e1 e20 e10',
  ],
  [
    'a row that says something else, to the driver another one',
    list(row(10, 'Ann'), row(20, 'Bo')),
    list({ ...row(10, 'Anna'), ref: 'e50' }, row(20, 'Bo')),
    'e1 e10 e11 e12 e20 e21 e22',
  ],
  [
    'one of several equal buttons, which nobody can tell from the others',
    list('Ann', button('e10'), 'Bo', button('e20')),
    list('Ann', button('e50'), 'Bo', button('e60'), 'Cy', button('e70')),
    'e1 e50 e60 e70',
  ],
])('%s', (_, before, after, refs) => {
  keepReferences(before, after, new Map());
  expect(refsIn(after).join(' ')).toBe(refs);
});

// Eight names and the common 'Delete' are nine different texts, just enough for isMostly, which
// asks for eight. With fewer rows left, the box around them would count as another one.
test('a list of which a filter leaves a few keeps its reference and those of what is left, and so when all is back', () => {
  const names = 'Ann Bo Cy Di Ed Flo Gus Hal Ida Jo Kai Lu'.split(' ');
  const draw = (from: number, shown: readonly string[]): OutlineNode[] => [
    {
      role: 'main',
      ref: `e${from}`,
      children: shown.map((name, index) => row(from + 10 * (index + 1), name)),
    },
  ];
  const [all, some, again] = [draw(100, names), draw(500, names.slice(0, 8)), draw(900, names)];
  keepReferences(all, some, new Map());
  // One reference for the box and three for each of the eight rows make 25. The last four rows
  // come back with references of their own, so the second check stops there too.
  expect(refsIn(some)).toEqual(refsIn(all).slice(0, 25));
  keepReferences(some, again, new Map());
  expect(refsIn(again).slice(0, 25)).toEqual(refsIn(all).slice(0, 25));
});

// `kept` leads from the reference that the agent knows to the driver's own. At e20 it learns e10 →
// e20, and the next look is renamed by that alone. At e30 the old entry is dropped, as e20 is
// gone, and e10 → e30 is set. When the driver itself says e10 again, the entry has to go, or the
// name would stand for two things.
test('a thing keeps its first reference however often it is drawn, until the first one is back', () => {
  const kept = new Map<string, string>();
  const looks = ['e10', 'e20', 'e20', 'e30', 'e10'].map(ref => list(button(ref), 'Text'));
  const seen = looks.map((look, index) => {
    keepReferences(looks[index - 1] ?? [], look, kept);
    return [refsIn(look)[1], kept.get('e10')];
  });
  expect(seen).toEqual([
    ['e10', undefined],
    ['e10', 'e20'],
    ['e10', 'e20'],
    ['e10', 'e30'],
    ['e10', undefined],
  ]);
});

test('a page behind a dialog keeps its names and references, however often it is looked at', () => {
  const page = (from: number, { isHidden = false, more = [] as OutlineNode[] } = {}): OutlineNode[] => {
    // On a hidden page a name is told only as text, and that of an icon not at all. The heading,
    // with text but no name, is thus the only sign that the page has lost its names. The two icon
    // buttons say nothing and can only be matched by role and order.
    const named = (index: number, role: string, name: string, isIcon = false): OutlineElement => ({
      role,
      ref: `e${from + index}`,
      ...(!isHidden ? { name } : !isIcon && { text: name }),
    });
    const buttons = [named(1, 'button', 'Back', true), named(2, 'button', 'On', true)];
    const main = [named(3, 'heading', 'May'), ...buttons, { role: 'row', ref: 'e2', children: ['1'] }];
    return [{ role: 'generic', ref: 'e1', children: [{ role: 'main', ref: 'e9', children: main }, ...more] }];
  };
  const dialog: OutlineNode = { role: 'dialog', ref: 'e99', children: [button('e100', 'Close')] };
  const first = page(10);
  const looks = [
    first,
    page(20, { isHidden: true, more: [dialog] }),
    page(20, { isHidden: true, more: [dialog] }),
    page(30),
  ];
  const kept = new Map<string, string>();
  for (const [index, look] of looks.entries()) {
    keepReferences(looks[index - 1] ?? [], look, kept);
    const [{ children: [main] = [] }] = look as [OutlineElement];
    // Compares whole elements, not just references: the names must be back, and the text that
    // stood in for them gone.
    expect(main, `look ${index}`).toEqual((page(10)[0] as OutlineElement).children![0]);
  }
});

test('what nobody can reach below a menu keeps its references while other layers come and go', () => {
  const text = (ref: string, words: string): OutlineElement => ({ role: 'generic', text: words, ref });
  const page = (): OutlineElement => ({
    role: 'generic',
    ref: 'e1',
    children: [
      { role: 'generic', ref: 'e2', children: [text('e3', 'Ann'), text('e4', 'Bo')] },
      {
        role: 'generic',
        ref: 'e5',
        children: [text('e6', 'Red'), { role: 'combobox', name: 'Sort', ref: 'e7' }],
      },
    ],
  });
  // Takes references and names away at every depth but leaves the texts, so 'Ann', 'Bo' and 'Red'
  // remain while the combobox keeps nothing but its role.
  const cover = ({ ref: _, name: __, children, ...rest }: OutlineElement): OutlineElement => ({
    ...rest,
    ...(children && { children: (children as OutlineElement[]).map(cover) }),
  });
  const layer = (role: string, ref: string, ...children: OutlineElement[]) => ({ role, ref, children });
  const menu = layer('menu', 'e20', button('e21', 'Copy'));
  const dialog = layer('dialog', 'e30', button('e31', 'Close'));
  const layers = [
    [menu],
    [{ ...menu, children: [...menu.children, layer('menu', 'e22', button('e23', 'By mail'))] }],
    [dialog],
    [dialog, layer('alertdialog', 'e40', button('e41', 'Yes'))],
    [dialog],
  ];
  let before: OutlineNode[] = [page()];
  const kept = new Map<string, string>();
  for (const [index, over] of layers.entries()) {
    const covered = cover(page());
    // The new box has no reference either, and it holds the layer as well as the page, so it must
    // not be taken for the page.
    const after: OutlineNode[] = [{ role: 'generic', children: [covered, ...over] }];
    keepReferences(before, after, kept);
    expect(refsIn([covered]), `look ${index}`).toEqual(refsIn([page()]));
    before = after;
  }
});

test('what nobody can reach does not take over the name of a neighbour that has gone', () => {
  // Neither this nor the box of tasks has a reference, and both are generic, so their role alone
  // could suggest a pair.
  const link: OutlineElement = { role: 'generic', name: 'Link from Walls to Lamps' };
  const tasks = (): OutlineElement => ({
    role: 'generic',
    children: [file('e5', 'Walls'), file('e6', 'Lamps')],
  });
  const after = list(tasks());
  keepReferences(list(link, tasks()), after, new Map());
  expect(after).toEqual(list(tasks()));
});

test('the hidden list behind a drawn one does not take over what the drawn one showed before the choice', () => {
  // Being hidden and nameless, it is just what recall() would fill in. That it still stands under
  // its own e5 keeps it from being matched with e6, which has gone.
  const hidden = (): OutlineElement => ({ role: 'combobox', ref: 'e5', ariaHidden: true });
  const open = { role: 'combobox', ref: 'e6', name: 'Choose a kind', children: [button('e7', 'Lunch')] };
  const chosen = (): OutlineElement => ({ role: 'combobox', ref: 'e8', name: 'Lunch' });
  const after = list(hidden(), chosen());
  keepReferences(list(hidden(), open), after, new Map());
  expect(after).toEqual(list(hidden(), chosen()));
});

test('a list that was emptied shows no options, also where it no longer takes clicks', () => {
  const cities = { role: 'combobox', ref: 'e5', name: 'City', children: [{ role: 'option', name: 'Paris' }] };
  // Without a reference it counts as out of reach, but not as hidden from screen readers. So it
  // gets back e5, while recall(), which would also bring back the options, is not called.
  const emptied = { role: 'combobox', name: 'City', disabled: true };
  // A copy, because keepReferences writes the reference into the element and `emptied` is needed
  // unchanged for the comparison.
  const after = list({ ...emptied });
  keepReferences(list(cities), after, new Map());
  expect(after).toEqual(list({ ...emptied, ref: 'e5' }));
});
