/*
 * Checks that readOutline turns the text of a page outline into the nodes people would read there.
 * One test sends a tree through writeOutline and reads the result back, so writer and reader have
 * to agree on quoting, states and indentation. A table then feeds in outlines written by hand,
 * among them plain sentences, a hidden part and notes about cuts. The last test covers the memory
 * behind readOutline, which outlives a single call.
 */
import { expect, test } from 'vitest';
import { writeOutline } from '../browser/capture/outline.ts';
import { formatTransientDomAnnotation } from '../trace/transientAnnotations.ts';
import { type OutlineNode, readOutline } from './outline.ts';

/**
 * Leaves only what is set, so that toEqual can name it in full: an empty states array turns into
 * '' and goes, as does depth 0. The text goes too, being made of name and value.
 */
const read = (outline: string) =>
  readOutline(outline).map(node =>
    Object.fromEntries(
      Object.entries(node).filter(
        ([key, value]) => key !== 'text' && value !== '' && value !== 0 && `${value}`,
      ),
    ),
  );

test('reads what the browser writes', () => {
  const outline = writeOutline([
    {
      role: 'main',
      ref: 'e1',
      active: true,
      children: [
        { role: 'heading', name: 'Say "hi": now [new]', level: 2, ref: 'e2' },
        { role: 'link', name: 'Cart', ref: 'e3', cursor: 'pointer', url: '/cart?a="b"', text: '2 items' },
        { role: 'textbox', name: 'E-mail', placeholder: 'you@example.com', text: 'a@b.c', ref: 'e4' },
        { role: 'textbox', name: 'City', placeholder: '', text: 'Kiel' },
        { role: 'checkbox', name: 'News', checked: true, disabled: true, ref: 'e5' },
        { role: 'paragraph', text: 'Open: 9:30 [closed on "Sunday"]', ref: 'e6' },
        'Total: €12.50',
        { role: 'button', ref: 'e7' },
      ],
    },
  ]);
  // In the line of a row, what follows an empty one would seem to stand in it.
  expect(outline).toContain('  - textbox "City": Kiel');
  // No ref, cursor or active is left, since the reader drops these passing states, while level=2
  // stays.
  expect(read(outline.join('\n'))).toEqual([
    { role: 'main' },
    { role: 'heading', name: 'Say "hi": now [new]', states: ['level=2'], depth: 1 },
    { role: 'link', name: 'Cart', value: '2 items', url: '/cart?a="b"', depth: 1 },
    { role: 'textbox', name: 'E-mail', value: 'a@b.c', placeholder: 'you@example.com', depth: 1 },
    { role: 'textbox', name: 'City', value: 'Kiel', depth: 1 },
    { role: 'checkbox', name: 'News', states: ['checked', 'disabled'], depth: 1 },
    { role: 'paragraph', value: 'Open: 9:30 [closed on "Sunday"]', depth: 1 },
    { role: 'text', value: 'Total: €12.50', depth: 1 },
    { role: 'button', depth: 1 },
  ]);
});

// In the row with cents, "99" is first raised onto "€12", and only then does generic take over the
// value of its lone text: three lines become one node.
test.each<[string, Partial<OutlineNode>[]]>([
  [
    `- 'button "Size: \\"L\\", it''s new" [ref=e1]': "12: 30"`,
    [{ role: 'button', name: 'Size: "L", it\'s new', value: '12: 30' }],
  ],
  ['- paragraph: "Fast" and "cheap"', [{ text: '"Fast" and "cheap"' }]],
  ['- heading "Files in C:\\new" [level=1]', [{ text: 'Files in C:\\new' }]],
  ['Save button at 12, 40', [{ role: '', text: 'Save button at 12, 40' }]],
  ['- Buy milk, then eggs', [{ role: '', text: '- Buy milk, then eggs' }]],
  ['- generic:\n  - text: €12\n  - superscript: "99"', [{ role: 'generic', text: '€12⁹⁹' }]],
  [
    '- main:\n  - generic [looks=hidden] [ref=e4]:\n    - text: Saved\n  - button "Save" [ref=e5]',
    [{ role: 'main' }, { role: 'button', text: 'Save' }],
  ],
  ['- list:\n  - [3 unchanged]\n  - [removed: listitem e4]', [{ role: 'list', text: '' }]],
  [
    `- main: Cart\n[Between screenshots]\n${formatTransientDomAnnotation('Saved', '(role=status)')}\nnavigated to https://x.test/done`,
    [{ text: 'Cart' }, { role: 'transient', text: 'Saved' }],
  ],
])('%s', (outline, nodes) => {
  const found = readOutline(outline);
  expect(found).toHaveLength(nodes.length);
  expect(found).toMatchObject(nodes);
});

test('an outline is read once', () => {
  const outline = '- main: Cart';
  // toBe wants the very same array, not an equal one. The second call finds it by the text, so
  // callers share one result and must not change it.
  expect(readOutline(`${outline}`)).toBe(readOutline(outline));
});
