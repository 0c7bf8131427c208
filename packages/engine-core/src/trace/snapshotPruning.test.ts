/*
 * Pins down how page outlines are shortened, from single lines up to whole pages. Small hand-made
 * outlines go through the steps of `outlineStrip.ts` and through `prunePageSnapshotForTrace`, and
 * exact results are compared, so the wording of each note counts too. Several tests feed a result
 * back in, since a second pass must change nothing. The last tests cover the helpers that find an
 * outline in a text or take evidence and control labels from it. The expected sizes rest on the
 * default limit of 60,000 characters.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../../tests/processorTime.ts';
import {
  capSnapshotNodeText,
  foldSnapshotSiblingRuns,
  softBudgetDropSnapshot,
  structuralStripSnapshot,
} from './outlineStrip.ts';
import { prunePageSnapshotForTrace } from './snapshotPruning.ts';
import {
  extractVisibleControlsFromSnapshot,
  retainEvidencePageSnapshot,
  splitPageSnapshotTextSection,
} from './snapshotTexts.ts';

const repeat = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index));

test('a text is cut once, and its note counts what the page had', () => {
  const line = (length: number) => `- link "${'a'.repeat(length)}" [ref=e1]`;
  expect(capSnapshotNodeText(line(600), 600)).toEqual({ line: line(600), charsElided: 0 });
  const capped = capSnapshotNodeText(line(900), 600);
  expect(capped.line).toBe(`- link "${'a'.repeat(600)}…(+300 chars elided, [ref=e1])" [ref=e1]`);
  // The note makes the quoted text longer than 600 again, yet a second pass must take nothing
  // away. The forged note below is 18 characters of page text, so 918 - 600 = 318 are elided.
  expect(capSnapshotNodeText(capped.line, 600).charsElided).toBe(0);
  // A page that writes such a note itself does not get around the limit.
  expect(capSnapshotNodeText(`- link "${'a'.repeat(900)}…(+1 chars elided)"`, 600).charsElided).toBe(318);
});

test('a long run of like siblings is folded, and one that other lines interrupt is not', () => {
  const items = repeat(31, index => `  - listitem [ref=e${index}]`);
  const { lines, foldedRunCount } = foldSnapshotSiblingRuns(
    ['- list [ref=e99]:', ...items, '- text: End'],
    30,
  );
  // Of 31 items the first 19 and the last 10 stay. With the note for the two between them that
  // makes 30 lines, which is why folding the result again leaves it alone.
  expect(lines).toEqual([
    '- list [ref=e99]:',
    ...items.slice(0, 19),
    '  - [2 listitem items elided under [ref=e99]]',
    ...items.slice(21),
    '- text: End',
  ]);
  expect(foldedRunCount).toBe(1);
  expect(foldSnapshotSiblingRuns(lines, 30).lines).toEqual(lines);
  expect(foldSnapshotSiblingRuns(items.slice(2), 30).foldedRunCount).toBe(0);
  // The deeper line splits the 31 items into runs of 15 and 16, both under the limit of 30.
  const interrupted = items.toSpliced(15, 0, '    - text: Child');
  expect(foldSnapshotSiblingRuns(interrupted, 30).lines).toEqual(interrupted);
});

test('over the budget the deepest mere text goes first, and no control ever', () => {
  const snapshot = [
    '- generic:',
    '  - generic:',
    '    - button "Buy"',
    '  - generic:',
    '    - paragraph: deep',
    '- paragraph: shallow',
    '- paragraph: last',
  ].join('\n');
  // One character too many costs one line. The button is as deep as the dropped paragraph and
  // stays, and so does the box that the paragraph leaves empty.
  expect(softBudgetDropSnapshot(snapshot, snapshot.length - 1)).toEqual({
    result: snapshot.replace('    - paragraph: deep\n', ''),
    dropped: 1,
  });
  // A budget of 0 cannot be met: the button and the two boxes around it remain, and the other four
  // lines go, the emptied box among them.
  expect(softBudgetDropSnapshot(snapshot, 0)).toEqual({
    result: '- generic:\n  - generic:\n    - button "Buy"',
    dropped: 4,
  });
});

test('the newest page stays whole up to its limit, and beyond it keeps its controls', () => {
  // The lines around the filler add 44 characters, so the two pages have 59,044 and 61,044, one on
  // each side of the limit.
  const page = (chars: number) =>
    ['- main:', '  - button "Buy" [ref=e1]', `  - text: ${'x'.repeat(chars)}`].join('\n');
  expect(prunePageSnapshotForTrace(page(59_000), 'current')).toBe(page(59_000));
  expect(prunePageSnapshotForTrace(page(61_000), 'current')).toBe(
    `[pageSnapshot structural spotlight: kept 1 headings/interactive/ref lines and 1 containers; omitted 1 low-priority lines from ${page(61_000).length} chars]\n- main:\n  - button "Buy" [ref=e1]`,
  );
});

test('of an earlier page all values stay, without boxes and references', () => {
  const cart = `- generic [active] [ref=e1]:
  - main [ref=e2]:
    - [3 unchanged]
    - heading "Your cart" [level=1] [ref=e3]
    - list [ref=e4]:
      - listitem [ref=e5]:
        - generic [ref=e6]:
          - link "Mug" [ref=e7] [cursor=pointer]:
            - /url: /mug
          - generic [ref=e8]: €18.00 each
    - [removed: link e9]
  - contentinfo [ref=e10]:
    - text: Since 1999

[Between screenshots]
navigated to /cart`;
  // The heading keeps its level, while references, pointer marks, link addresses and notes on
  // changes go. The list item stays as a line of its own, so that the price is still seen to
  // belong to the mug.
  expect(prunePageSnapshotForTrace(cart, 'prior')).toBe(`- heading "Your cart" [level=1]
- listitem:
  - link "Mug":
  - generic: €18.00 each
- contentinfo:
  - text: Since 1999
[Between screenshots]
navigated to /cart`);

  // The links come to about 11,000 characters, well over the 6,000 that an earlier page may have.
  const links = repeat(400, index => `- link "Product number ${index}"`);
  const outline = prunePageSnapshotForTrace(links.join('\n'), 'prior').split('\n');
  expect(outline.join('\n').length).toBeLessThanOrEqual(6000);
  expect(outline.at(-1)).toMatch(/^\[pageSnapshot outline capped from \d+ to 6000 chars for LLM context\]$/);
  // Each kept line must equal one of the links, so a line cut in the middle would fail here.
  expect(links).toEqual(expect.arrayContaining(outline.slice(1, -1)));
});

test('a giant page of one million characters is cut down in a moment', () => {
  // Indents run from 0 to 39 over and over, which gives deep nesting as well as about 1.3 million
  // characters.
  const page = repeat(25_000, index => `${' '.repeat(index % 40)}- generic: some text of the page`).join(
    '\n',
  );
  const time = processorTime(() => {
    const { stripped, meta } = structuralStripSnapshot(page);
    expect(prunePageSnapshotForTrace(stripped, 'prior').length).toBeLessThanOrEqual(6000);
    expect(meta).toMatchObject({ capHit: true, originalLen: page.length, finalLen: stripped.length });
    expect(stripped.length).toBeLessThanOrEqual(120_000);
  });
  expect(time).toBeLessThan(2000);
});

// The marker counts after a line break or at the very start, and goes to the prefix. In the third
// text it stands in mid-line, so there is no section.
test.each([
  ['Task\nPage snapshot:\n- main', { prefix: 'Task\nPage snapshot:\n', snapshot: '- main' }],
  ['Page snapshot:\n- main', { prefix: 'Page snapshot:\n', snapshot: '- main' }],
  ['Read the Page snapshot:\n- main', undefined],
])('the outline inside of %j', (text, section) => {
  expect(splitPageSnapshotTextSection(text)).toEqual(section);
});

test('evidence keeps a passing message from far down the page', () => {
  // The message begins at character 8503, beyond the 8000 that are kept from the start, and comes
  // back without its indent.
  const toast = '⚡ transient: "Saved" (gone)';
  const page = `${'x'.repeat(8500)}\n  ${toast}\n${'x'.repeat(500)}`;
  expect(retainEvidencePageSnapshot(page, true)).toBe(
    `${'x'.repeat(8000)}\n[evidence snapshot capped; retained transient annotations from tail]\n${toast}`,
  );
  expect(retainEvidencePageSnapshot(page, false)).toBeUndefined();
});

test('controls are named by what the user sees, each once', () => {
  const snapshot = [
    '- heading "Shop" [ref=e1]',
    '- button "  Add   to cart" [ref=e2]',
    '- button "ADD TO CART" [ref=e3]',
    "- textbox [name='Your name'] [ref=e4]",
    '- link [ref=e5]: Terms',
    ...repeat(20, index => `- tab "Tab ${index}"`),
  ].join('\n');
  // The heading is no control, and the second button differs from the first only in case. The
  // textbox is named by its attribute; the link has neither quotes nor attribute, so its line
  // without the reference serves as label.
  const controls = extractVisibleControlsFromSnapshot(snapshot);
  expect(controls.slice(0, 4)).toEqual(['Add to cart', 'Your name', 'link : Terms', 'Tab 0']);
  // The default limit: three labels and then "Tab 0" to "Tab 8".
  expect(controls).toHaveLength(12);
});
