import { expect, test } from 'vitest';
import type { OutlineElement, OutlineNode } from './outline.ts';
import { keepReferences } from './redrawn.ts';

const button = (ref: string, name = 'Delete'): OutlineElement => ({ role: 'button', name, ref });
const row = (number: number, name: string, more = {}): OutlineElement => ({
  role: 'row',
  ref: `e${number}`,
  ...more,
  children: [{ role: 'cell', name, ref: `e${number + 1}` }, button(`e${number + 2}`)],
});
const list = (...children: OutlineNode[]): OutlineNode[] => [{ role: 'list', ref: 'e1', children }];
const refsIn = (nodes: readonly OutlineNode[]): (string | undefined)[] =>
  nodes.flatMap(node => (typeof node === 'string' ? [] : [node.ref, ...refsIn(node.children ?? [])]));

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
