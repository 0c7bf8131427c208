/*
 * Builds page outlines as text, passes them through `tellPages` and compares the numbered pages
 * that come back, by their exact lines where the wording counts. The long lists exceed the 16,000
 * characters that a page may take, so they show what survives the cut. The short ones show when a
 * page is told by its differences from another and when in full. Numbers begin with 1 in the order
 * in which pages are first met, a view's `before` ahead of its `own`, so `pages[0]` is page 1.
 */
import { expect, test } from 'vitest';
import { tellPages } from './toldPages.ts';

/**
 * A folded row such as `- row: "INV-1000" | "Open"` has 26 characters, so 3000 of them come to
 * 78,000, and most must be left out.
 */
const ROWS = 3000;

/** A long list of invoices, one of them paid. */
const invoices = (paid?: number, more = ''): string =>
  [
    '- main:',
    '  - table:',
    '    - row:\n      - columnheader "Number"\n      - columnheader "Status"',
    ...Array.from({ length: ROWS }, (_, index) => {
      // Without `paid` no index matches and all rows are open; 2900 makes INV-3900 the paid one.
      const status = index === paid ? 'Paid' : 'Open';
      return `    - row:\n      - cell "INV-${1000 + index}" [ref=e${index}]\n      - cell "${status}"`;
    }),
    '  - generic:\n    - text: Page 1 of 1',
    more,
  ].join('\n');

const tell = (before: string, after: string, about = 'The invoice INV-3900 is paid') =>
  tellPages([{ about, before: { outline: before }, own: [{ outline: after }] }]);

test('of a long page a judge reads the record that the check speaks of, and what has changed in it', async () => {
  const { pages, views } = await tell(invoices(), invoices(2900));
  // Page 2 judges the check and is told in its own words, so `toldOn` leads to no further page.
  expect(views).toEqual([{ before: 1, own: [2], toldOn: [2] }]);
  // One row has gone and one has come in the same table. As these counts are equal, the change
  // counts as a replacement, and no neighbour is named to say where the row was.
  expect(pages[0]!.split('\n').map(line => line.trim())).toEqual([
    'The same as page 2, except for',
    'what stands only here:',
    '- main:',
    '- table:',
    '- row: "INV-3900" | "Open"',
    'what stands only on page 2:',
    '- main:',
    '- table:',
    '- row: "INV-3900" | "Paid"',
  ]);
  expect(pages[1]).toContain('- row: columnheader "Number" | columnheader "Status"');
  expect(pages[1]).toContain('- row: "INV-3900" | "Paid"');
  expect(pages[1]!.length).toBeLessThan(25_000);
});

test('of a long list a judge reads also what a filter should have hidden', async () => {
  const own = [{ outline: invoices(100) }];
  // The check names neither "Paid" nor a number, yet the one row that refutes it must not be cut.
  const { pages } = await tellPages([{ about: 'Only open invoices are listed', own }]);
  expect(pages[0]).toContain('- row: "INV-1100" | "Paid"');
});

test('of a long list a judge reads all that the check speaks of, wherever it stands', async () => {
  const entries = Array.from({ length: 1000 }, (_, index) => {
    // Indexes 19, 39 and so on up to 999 are refunds, 50 in all, spread over the whole list. All
    // entries together take about 55,000 characters, the refunds less than 3000.
    const kind = index % 20 === 19 ? 'Refund' : 'Payment';
    return `  - listitem: ${kind} ${index} by card, with a receipt by mail`;
  });
  const own = [{ outline: ['- list:', ...entries].join('\n') }];
  const { pages } = await tellPages([{ about: 'Every refund is listed', own }]);
  expect(pages[0]!.match(/Refund/g)).toHaveLength(50);
});

test('of two long pages that both judge a check, the later one begins with what has changed since', async () => {
  const [before, after] = [{ outline: invoices() }, { outline: invoices(1200), epoch: 1 }];
  const about = 'All other invoices are still open';
  // The first view makes page 1 a whole one. Were it only there to be compared, it would be told
  // by its differences, and page 2 would not begin with what has changed.
  const { pages } = await tellPages([
    { about, own: [before] },
    { about, before, own: [after] },
  ]);
  expect(
    pages[1]!
      .split('\n')
      .slice(0, 9)
      .map(line => line.trim()),
  ).toEqual([
    'All that has changed since page 1:',
    'what has gone:',
    '- main:',
    '- table:',
    '- row: "INV-2200" | "Open"',
    'what has come:',
    '- main:',
    '- table:',
    '- row: "INV-2200" | "Paid"',
  ]);
});

const TASKS = '- list:\n  - listitem: Taxes\n  - listitem: Visa\n  - listitem: Dentist';

// Another order leaves nothing gone or come, but the lines that stayed are not in the same
// sequence, so no comparison is made. For the other kind, 4 lines have gone and 2 have come; 6 is
// more than half of the 4 lines, so the page is told in full.
test.each([
  ['that has not changed', TASKS, 'The same as page 2'],
  ['in another order', '- list:\n  - listitem: Visa\n  - listitem: Taxes\n  - listitem: Dentist', TASKS],
  ['of another kind', '- heading "Welcome"\n- button "Sign in"', TASKS],
])('the page before one %s', async (_about, after, told) => {
  // Its address sets it apart.
  const own = [{ url: 'https://tasks.test/after', outline: after }];
  const { pages } = await tellPages([{ about: '', before: { outline: TASKS }, own }]);
  expect(pages[0]).toBe(told);
});

test('of an entry that is gone a judge reads where it was', async () => {
  const { pages } = await tell(TASKS, TASKS.replace('  - listitem: Visa\n', ''));
  // One row has gone and none has come, so the list is uneven and the entry before it is named.
  // The list itself is repeated, because each line is told with all that it stands in.
  expect(pages[0]).toBe(
    'The same as page 2, except for\nwhat stands only here:\n- list:\n  [comes after listitem: Taxes]\n  - listitem: Visa',
  );
});

test('pages of which only the pictures differ are not told to be the same', async () => {
  const tellPainted = async (outline: string) => {
    // The index serves as the epoch. Within one epoch the same text would make a single page, and
    // the later picture would replace the earlier.
    const [before, after] = ['red', 'green'].map((picture, epoch) => ({ outline, picture, epoch }));
    return (await tellPages([{ about: '', before, own: [after!] }])).pages[0];
  };
  expect(await tellPainted(TASKS)).toBe('Shown by picture 1\nThe same text as on page 2');
  // A page without lines is told as unread before any comparison, or two empty ones would pass for
  // the same text.
  expect(await tellPainted('')).toBe('Shown by picture 1\nNo text of it could be read');
});

test('what follows a record does not become a part of it', async () => {
  // The box around the button is dropped and the button moves up to its level, beside the entry
  // and not into it.
  const outline = '- main:\n  - listitem:\n    - text: Buy milk\n  - generic:\n    - button "Add"';
  const { pages } = await tellPages([{ about: '', own: [{ outline }] }]);
  expect(pages).toEqual(['- main:\n  - listitem: Buy milk\n  - button "Add"']);
});

test('a table of plain boxes has its records on lines of their own as well', async () => {
  const payment = (to: string, amount: string) =>
    `    - generic [ref=e1]:\n      - generic [ref=e2]:\n        - generic [ref=e3]: ${to}\n      - generic "${amount}" [ref=e4]`;
  // No role says that these are rows. The three boxes of one shape become groups, while the last
  // box, which is shaped otherwise, only gives up its text.
  const rows = [payment('Ada', '5.00'), payment('Bo', '7.00'), payment('Cy', '9.00')];
  const outline = ['- main:', '  - generic [ref=e9]:', ...rows, '  - generic:\n    - text: Page 1'].join(
    '\n',
  );
  const { pages } = await tellPages([{ about: '', own: [{ outline }] }]);
  expect(pages[0]!.split('\n').map(line => line.trim())).toEqual([
    '- main:',
    '- group: Ada | generic "5.00"',
    '- group: Bo | generic "7.00"',
    '- group: Cy | generic "9.00"',
    '- text: Page 1',
  ]);
});

test('a list stays a list in one of three boxes that look like rows', async () => {
  const task = (name: string, state = '') =>
    `        - listitem:\n          - generic:\n            - checkbox${state}: ✔\n            - generic: ${name}`;
  // The three inner boxes stand side by side like records, but the middle one holds a list. Folded
  // into one line, its tasks could no longer be told apart, nor which of them is checked.
  const outline = [
    '- generic:\n  - generic:\n    - heading "todos"\n    - textbox "What next?"',
    `  - generic:\n    - checkbox "All"\n    - list:\n${task('Milk')}\n${task('Taxes', ' [checked]')}`,
    '  - generic:\n    - strong: 2\n    - text: items left',
  ].join('\n');
  const { pages } = await tellPages([{ about: '', own: [{ outline }] }]);
  expect(pages[0]).toContain('- listitem: checkbox [checked]: ✔ | Taxes');
});

test('how the browser came to a page makes no other page of it, and a message that came and went stays', async () => {
  const moved = '\n\n[Between screenshots]\nnavigated to https://tasks.test/';
  const message = '⚡ transient: "Saved" (role=status, appeared T+0.1s, lasted 900ms)';
  // Without the lines about moves the first two are the same page. The message is no such line, so
  // the third stays a page of its own.
  const own = [`${TASKS}${moved}`, TASKS, `${TASKS}${moved}\n${message}`].map(outline => ({ outline }));
  const { pages } = await tellPages([{ about: '', own }]);
  expect(pages).toEqual([expect.not.stringContaining('tasks.test'), `${TASKS}\n${message}`]);
});

test('of the pages that an agent has seen on its way, each is told once', async () => {
  const seen = (path: string, outline: string) => ({ url: `https://tasks.test/${path}`, outline });
  // The second of these is also `before`, so it is met first and becomes page 1. A page is
  // compared with the last one seen at its own address; against the cart, both lists would differ
  // too much and be told in full twice.
  const own = [seen('', `${TASKS}\n- status: Saved`), seen('', TASKS), seen('cart', '- heading "Cart"')];
  const { pages } = await tellPages([{ about: '', before: own[1], own }]);
  expect(pages.filter(page => page.includes('Dentist'))).toHaveLength(1);
  expect(pages[1]).toContain('The same as page 1, except for');
});

test('a page that is seen again after another is the last one, and says when a script has changed it', async () => {
  const [list, cart] = [{ outline: TASKS }, { outline: '- heading "Cart"' }];
  const { pages, views } = await tellPages([{ about: '', own: [list, cart, list] }]);
  // The list is page 1 and the cart page 2, seen as 1, 2, 1. Only the last sight of each counts,
  // which gives 2, 1, so the list still judges.
  expect(views[0]!.own.map(number => pages[number - 1])).toEqual([cart.outline, TASKS]);
  const changed = await tellPages([{ about: '', own: [{ ...list, isChangedByAgent: true }] }]);
  expect(changed.pages[0]).toContain('it proves nothing');
});
