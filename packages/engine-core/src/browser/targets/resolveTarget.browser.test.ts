/*
 * Checks in a real browser which element a label, a reference or coordinates lead to, and what the
 * agent is told when they lead nowhere. Most tests put a small page into the shared session,
 * perhaps read its outline through `act`, and then call `resolveTarget` by way of `find`, which
 * turns the result into a string to compare. Others send whole actions through `act` and look at
 * the error, the outline or the page afterwards. References come from an outline, so the snapshot
 * has to be taken before the page is changed. The session is the same for all tests, so each sets
 * up its own page first.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../../tests/stand/browserService.ts';
import type { EnvState } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { resolveTarget } from './resolveTarget.ts';

const { service, openSession } = openAgentBrowser();
const { sessionId, act } = openSession();
let session: BrowserSession;

beforeAll(async () => {
  await act('screenshot');
  // The session is fetched after a first action has gone through. From then on the tests can
  // change its page directly, past the actions of the agent.
  session = service.browserOf(sessionId)!;
});
// One test below switches a setting by an environment variable. Without this, the tests after it
// would run with that setting too.
afterEach(() => vi.unstubAllEnvs());

/**
 * The body has no margin, so that places count from the very corner of the window. Tests that
 * click at fixed coordinates or compare them in a message depend on this.
 */
const show = (html: string) => session.page.setContent(`<!doctype html><body style="margin:0">${html}`);

/** The id of what was found, else the text that says why nothing was. */
async function find(args: Record<string, unknown>, purpose: 'click' | 'typing' = 'click'): Promise<string> {
  // Just one kind of result is turned into the answer: an element gives its id, a point its JSON,
  // and a failure its note or else its error. An element without an id gives an empty string, so a
  // wrong pick does not pass for the expected one.
  const { element, point, unresolved } = await resolveTarget({ session, action: 'click_at', args }, purpose);
  if (element) return element.evaluate(each => (each as Element).id);
  return point ? JSON.stringify(point) : (unresolved!.note ?? unresolved!.error ?? '');
}

/**
 * Both links have the same name and the same address, so either click leads to the same place. The
 * table below expects the first one, and a later test expects a refusal when joining is off.
 */
const TWINS = `<header><a id="top" href="http://shop.test/contact">Contact</a></header><p>Hello</p><footer><a id="bottom" href="http://shop.test/contact">Contact</a></footer>`;

// Each row holds a page in which several elements could be meant, and the id of the one that has
// to win. The rivals mostly carry no id. Many rows set one rule against another: "Sign in" must
// pass over "Sign in with a key", which comes first in the page but only contains the label, while
// "log out" may reach "Log out (Ada)" because nothing there has that name as a whole. A change to
// the order of the rules should therefore be tried against the whole table.
test.each<[what: string, html: string, label: string, id: string]>([
  [
    'the whole name before a part of one',
    '<button>Sign in with a key</button><button id="x">Sign in</button>',
    'Sign in',
    'x',
  ],
  ['as written before other letters', '<button>save</button><button id="x">Save</button>', 'Save', 'x'],
  [
    'the accessible name before the text',
    '<button aria-label="Close the book">Close</button><button id="x" aria-label="Close">×</button>',
    'Close',
    'x',
  ],
  [
    'loosely, with the marks of a form',
    '<label for="x">E-mail  address: *</label><input id="x">',
    'e-mail address',
    'x',
  ],
  ['a part of a name', '<a href="#c">Catalog</a><button id="x">Log out (Ada)</button>', 'log out', 'x'],
  ['a picture by its text', '<a href="#a" id="x"><img alt="Basket"></a>', 'Basket', 'x'],
  [
    'a button, and not the arrow at its side',
    '<p><button aria-label="Colour" style="width:40px" id="x">A</button><button aria-label="Colour" style="width:16px;padding:0">v</button></p>',
    'Colour',
    'x',
  ],
  [
    'a box by the words that stand beside it without a label',
    '<p style="cursor:pointer">Cities</p><div><input type="checkbox" id="x"><span>Cities</span></div>',
    'Cities',
    'x',
  ],
  [
    'a letter by its subject, and not the box that selects it',
    '<div style="cursor:pointer"><input type="checkbox"><span id="x">Lunch</span></div>',
    'Lunch',
    'x',
  ],
  [
    'the entry that people see, and not that of a second list for screen readers',
    '<div role="listbox" style="height:0;width:0;overflow:hidden"><div role="option">Office</div></div><ul><li>Home</li><li id="x" style="cursor:pointer">Office</li></ul>',
    'Office',
    'x',
  ],
  [
    'a list in which nothing is chosen yet, before the heading of a column',
    '<b id="name">Status</b><div role="combobox" tabindex="0" aria-labelledby="name" id="x" style="width:90px"><span>&#8203;</span></div><button aria-label="Sort by status">Status</button>',
    'Status',
    'x',
  ],
  ['a submit button by its caption', '<input type="submit" id="x" value="Send it">', 'Send it', 'x'],
  ['the text of several boxes', '<button id="x"><div>Blue</div><div>mug</div></button>', 'Blue mug', 'x'],
  [
    'a plain element with the pointing hand',
    '<h2>Teapots</h2><div id="x" style="cursor:pointer">Teapots</div>',
    'Teapots',
    'x',
  ],
  [
    'such an element with a found word marked in it',
    '<ul style="cursor:pointer"><li>Lon<b>don</b></li><li id="x">New <b>Lon</b>don</li></ul>',
    'New London',
    'x',
  ],
  [
    'such an element by its name',
    '<div id="x" style="cursor:pointer" aria-label="Blue mug"><i>Mug</i><i>5 ms</i></div>',
    'Blue mug',
    'x',
  ],
  [
    'what shows',
    '<button hidden>Go</button><nav style="position:absolute;left:-300px;width:200px"><button>Go</button></nav><button id="x">Go</button>',
    'Go',
    'x',
  ],
  [
    'in the dialog, not behind it',
    '<button>Delete</button><dialog id="d"><button id="x">Delete</button></dialog><script>d.showModal()</script>',
    'Delete',
    'x',
  ],
  [
    'in the open menu, not under it',
    `<button aria-label="Archive" style="position:absolute">A</button>
     <div role="menu" style="position:absolute;background:#fff;width:200px;height:99px"><div role="menuitem" id="x">Archive</div></div>`,
    'Archive',
    'x',
  ],
  [
    'by its own name before the hints of others',
    '<button aria-label="Actions for Ada" title="More actions">…</button><button id="x" aria-label="More actions">…</button>',
    'More actions',
    'x',
  ],
  ['one of two links to one place', TWINS, 'Contact', 'top'],
  ['a name before its counter', '<a href="/cart" id="x">Cart 2</a><button>Add to cart</button>', 'Cart', 'x'],
  [
    'a number that is part of the name',
    '<button>Page 1</button><button id="x">Page 2</button>',
    'Page 2',
    'x',
  ],
  [
    'the button, not the link to this very page',
    '<a href="about:blank">Sign in</a><button id="x">Sign in</button>',
    'Sign in',
    'x',
  ],
  [
    'the inner of two nested controls',
    '<div role="button" aria-label="Menu"><button id="x" aria-label="Menu">=</button></div>',
    'Menu',
    'x',
  ],
  [
    'a control by the name of something in it',
    '<button><span id="x" title="Next month" style="display:block;width:9px;height:9px"></span></button>',
    'Next month',
    'x',
  ],
  [
    'the card whose title says just this',
    '<button>Recent Net Worth Change</button><button><h2 id="x">Net Worth</h2>Jul - Dec</button>',
    'Net Worth',
    'x',
  ],
  [
    'a plain text that no control is called by',
    '<ul><li><span id="x">Leisure</span> <span>0.00</span></li></ul><button>Delete Leisure</button>',
    'Leisure',
    'x',
  ],
  ['a control rather than a heading', '<h1>Contact</h1><a href="#c" id="x">Contact us</a>', 'Contact', 'x'],
  ['what can be used', '<button disabled>Send</button><button id="x">Send</button>', 'Send', 'x'],
  [
    'a field rather than its caption',
    '<label for="x">Note</label><div contenteditable id="x" aria-label="Note">5</div>',
    'Note',
    'x',
  ],
  [
    'the button of the form that is being filled in',
    '<button>Save</button><form><input><button>Save</button></form><form><input id="f"><button id="x">Save</button></form><script>f.focus()</script>',
    'Save',
    'x',
  ],
  ['in a frame', `<iframe srcdoc="<button id=x>Inside</button>"></iframe>`, 'Inside', 'x'],
])('a label finds %s', async (_, html, label, id) => {
  await show(html);
  // A refusal fails here as well, and then its text shows up in place of the id, which tells why
  // nothing was found.
  expect(await find({ label })).toBe(id);
});

// These rows look for something to type into, so buttons and captions of the same name must lose
// to a field. A field often has no name of its own here, and has to be found by what stands
// before, above, behind or inside it. In the row for "to", the first field stands before that word
// and the second after it, and the second is expected. In the table with headings, "Stock" is the
// third column, so the field in the third cell is meant.
test.each<[what: string, html: string, label: string, id: string]>([
  [
    'what stands in it, where nothing is called so',
    '<input type="password" value="42"><input aria-label="Sum" value="420"><input aria-label="Amount" value="42" id="x">',
    '42',
    'x',
  ],
  [
    'text, where a list has been scrolled past it',
    `<div style="height:60px;overflow:auto"><div contenteditable id="x">499.5</div><p style="height:900px"></p></div>
     <script>document.querySelector('div').scrollTop = 500</script>`,
    '499.5',
    'x',
  ],
  [
    'the name of the box around it',
    '<div title="Search all"><input id="x"><button title="Go"></button></div><input>',
    'Search all',
    'x',
  ],
  ['the text of a cell', '<p>Ada</p><table><tr><td>Adam</td><td id="x">Ada</td></tr></table>', 'Ada', 'x'],
  ['placeholder', '<button>Search</button><input id="x" placeholder="Search">', 'Search', 'x'],
  [
    'label, not by the text in it',
    '<textarea aria-label="Other">Note</textarea><textarea id="x" aria-label="Note">Other</textarea>',
    'Note',
    'x',
  ],
  [
    'the text beside it',
    '<div><div>Contract #</div><input></div><div><div>Booking #</div><input id="x"></div>',
    'Booking #',
    'x',
  ],
  [
    'the text before it, and not by its unit',
    '<div><div>Discount</div><div><span>%</span><input placeholder="0.00" id="x"></div></div>',
    'Discount',
    'x',
  ],
  [
    'the text before it, and not by an example in it',
    '<div><div>URL</div><input placeholder="http://" id="x"></div><div><div>Text</div><input></div>',
    'URL',
    'x',
  ],
  [
    'words behind it, with more behind these',
    '<div style="display:flex"><input id="x"><span>Items per page</span><i>New</i></div>',
    'Items per page',
    'x',
  ],
  [
    'first button, where several stand behind it',
    '<div style="display:flex"><p><input id="x"></p><button>Search</button><button>Reset</button></div>',
    'Search',
    'x',
  ],
  [
    'the title of the dialog, which hides its other fields',
    '<input><dialog open><h2>Message</h2><input hidden><textarea id="x"></textarea><button>Send</button></dialog>',
    'Message',
    'x',
  ],
  [
    'what stands in a part of an editor',
    '<div contenteditable><p>Dear Ada,</p><p id="x">See <b>you</b></p></div>',
    'See you',
    'x',
  ],
  [
    'what stands in a part of an editor that draws the marks of its lists itself',
    '<div contenteditable><p>Dear Ada,</p><p id="x">See you</p><li><i contenteditable="false">1.</i>Tea</li></div>',
    'See you',
    'x',
  ],
  [
    'what it holds, and not by what the one above it holds',
    '<section><div contenteditable id="x">Dear Ada,</div><div contenteditable>See you</div></section>',
    'Dear Ada,',
    'x',
  ],
  [
    'the cell before it',
    '<table><tr><td>From</td><td><input></td></tr><tr><td>To</td><td><input id="x"></td></tr></table>',
    'To',
    'x',
  ],
  [
    'caption above the buttons of the editor',
    `<section><label>Notes</label><div><div>${'<i title="Bold">B</i><u>Insert</u>'.repeat(5)}</div><div contenteditable id="x"><p>Tea</p></div></div></section>`,
    'Notes',
    'x',
  ],
  [
    'caption beside the buttons of the editor',
    `<section><label>Notes</label><div>${'<i title="Bold">B</i><u>Insert</u>'.repeat(5)}</div><div><div contenteditable id="x"><p>Tea</p></div></div></section>`,
    'Notes',
    'x',
  ],
  [
    'caption, when its list is open, says how long it is, and shows what is chosen',
    `<section><b>Product</b><div><i role="log">2 results</i><input id="x" role="combobox"><b style="position:relative;right:90px">Cup</b><div style="position:absolute"><p role="listbox">Tea Cup</p><input></div></div></section>`,
    'Product',
    'x',
  ],
  [
    'caption below something long',
    `<section><h2>Contact</h2><p>${'<i>We</i> <b>answer</b> '.repeat(5)}</p><b>Message</b><textarea id="x"></textarea></section>`,
    'Message',
    'x',
  ],
  [
    'label, when it is a list',
    '<label>Country <select id="x"><option>Norway</option></select></label>',
    'Country',
    'x',
  ],
  [
    'label, before a list of the same name',
    '<select aria-label="City"><option>Oslo</option></select><input id="x" aria-label="City">',
    'City',
    'x',
  ],
  [
    'name, when it is an editor that draws its own text',
    '<div role="textbox" tabindex="0" id="x" aria-label="Editor content"></div>',
    'Editor content',
    'x',
  ],
  [
    'words, where several stand in a line',
    '<form>From <input> to <input id="x"> <button>Go</button></form>',
    'to',
    'x',
  ],
  [
    'words, where a unit to choose stands beside it',
    '<div><p>Width</p><div><input><select><option>px</select></div></div><div><p>Height</p><div><input id="x"><select><option>px</select></div></div>',
    'Height',
    'x',
  ],
  [
    'term in a list of terms',
    '<dl><dt>Zip</dt><dd><input></dd><dt>Town</dt><dd><input id="x"></dd></dl>',
    'Town',
    'x',
  ],
  [
    'heading, in a table of fields',
    '<table><tr><th>Item<th>Price<th>Stock<tr><td>Chair<td><input><td><input id="x"></table>',
    'Stock',
    'x',
  ],
  [
    'caption, in a row of captions above it',
    `<div style="display:grid;grid-template-columns:200px 200px"><b>First name</b><b>Last name</b><p><input></p><p><input id="x"></p></div>`,
    'Last name',
    'x',
  ],
  [
    'own text, where another field stands beside its table',
    '<table><tr><td>Jazz<td id="x">20</table><div><textarea></textarea></div>',
    '20',
    'x',
  ],
])('a field is found by its %s', async (_, html, label, id) => {
  await show(html);
  // The purpose is what sets this table apart from the one above: with a click in mind, a label
  // such as "Search" could rightly mean the button.
  expect(await find({ label }, 'typing')).toBe(id);
});

// The list is tried without and with a checkbox in each entry, since a checkbox is an input too
// but takes no text.
test.each(['', '<input type="checkbox">'])(
  'what is written for one entry of a list goes into no other that stands open: %s',
  async box => {
    // Only the entry in the middle is open for editing. Tea stands before it and Rice after it, so
    // a search for the nearest field in either direction would end in the text of Milk.
    await show(`<ul><li>${box}Tea</li><li>${box}<textarea>Milk</textarea></li><li>${box}Rice</li></ul>`);
    // A refusal is the right result here. Text meant for Tea that landed in the open field would
    // overwrite another entry.
    for (const label of ['Tea', 'Rice']) expect(await find({ label }, 'typing')).toMatch(/^No text field/);
  },
);

test('what is written for one cell of a row goes into no other that stands open', async () => {
  await show(
    '<table><tr><th>Name<th>Kind<th>Price</tr><tr><td><input id="open"><td id="x">Light<td>12</tr></table>',
  );
  // The cell itself is returned, although it is no field yet, and not the open field in the same
  // row.
  expect(await find({ label: 'Light' }, 'typing')).toBe('x');
  // The heading of the column does lead to the open field, because that stands in the first
  // column, under "Name".
  expect(await find({ label: 'Name' }, 'typing')).toBe('open');
});

test('several controls of one name are listed with what tells them apart, unless the model has said which', async () => {
  // Each paragraph is 72 pixels high, a tenth of the window of 720. On the scale from 0 to 1000
  // the second button therefore lies 100 below the first, which is why the message is expected to
  // say y 1 and a digit for one, and y 11 and a digit for the other.
  await show(
    `${['a', 'b'].map(id => `<p style="margin:0;height:72px">Mug ${id} <button id="${id}">Delete</button></p>`).join('')}`,
  );
  const outline = await act('snapshot');
  const label = 'Delete';
  // The message has to give the agent all it needs for its next try: the reference, the place and
  // the words beside each control.
  expect(await find({ label })).toMatch(
    /^"Delete" fits 2 controls.*button "Delete" \[ref=e\d+\] at x \d+, y 1\d, beside "Mug a"; button "Delete" \[ref=e\d+\] at x \d+, y 11\d, beside "Mug b"\./,
  );
  expect(await find({ label, ref: refOf(outline, 'button "Delete"') })).toBe('a');
  // The reference may also name something around the control. The paragraph holds just one of the
  // two buttons, and that settles it.
  expect(await find({ label, ref: refOf(outline, 'paragraph') }), 'by the row around it').toBe('a');
  // The box is measured in pixels, while the arguments run from 0 to 1000 over a window of 1280 by
  // 720. Five pixels are added so that the point lies inside the button and not on its edge.
  const box = (await session.page.locator('#b').boundingBox())!;
  expect(await find({ label, x: ((box.x + 5) / 1280) * 1000, y: ((box.y + 5) / 720) * 1000 })).toBe('b');
});

test('an entry is meant by what it says, and no field that holds the same', async () => {
  // The field holds the word as its value and comes first in the page. The entry has an hour
  // before the word, so its whole text is not the label, and still its heading is meant.
  await show('<input value="Lunch"><div role="button" tabindex="0"><i>11:00</i><h4 id="x">Lunch</h4></div>');
  await act('screenshot');
  expect(await find({ label: 'Lunch' })).toBe('x');
});

test('a control is not taken from another row than the one that is named with it', async () => {
  await show(
    '<p>Mug <button>Edit</button> <button>Sell</button></p><div>Pot <button id="x">Delete</button></div>',
  );
  const outline = await act('snapshot');
  // The paragraph about the mug has no such button, and the one for the pot is the only one on the
  // page. Taking it would delete the wrong thing, so the call has to refuse.
  expect(await find({ label: 'Delete', ref: refOf(outline, 'paragraph') })).toMatch(
    /^"Delete" is not in e\d+/,
  );
  // The reference of a button does not confine the search as that of a row does. The label wins,
  // even though the button it names stands outside the paragraph.
  expect(await find({ label: 'Delete', ref: refOf(outline, 'button "Sell"') })).toBe('x');
});

test('a sign that a list shows only in the row under the pointer is not taken from there for another row', async () => {
  // The sign comes from a style and is not in the text of the page. Only the entry for milk has a
  // button at all, as in a list that draws it just for the row under the pointer.
  await show(`<style>button::after { content: '×' }</style><ul><li><input type="checkbox">Milk <button id="x"></button></li>
    <li><input type="checkbox"><label>Bread</label></li></ul>`);
  const outline = await act('snapshot');
  // The two entries have no names to look them up by, so their references are taken in the order
  // in which the outline lists them.
  const [milk, bread] = [...outline.aiSnapshot!.matchAll(/listitem \[ref=(\w+)\]/g)].map(([, ref]) => ref);
  // The whole message is compared, so that it is certain to name the row that was asked for, and
  // to say that nothing was done.
  expect(await find({ label: '×', ref: bread })).toBe(`"×" is not in ${bread}, so nothing was done.`);
  expect(await find({ label: '×', ref: milk })).toBe('x');
});

// Every page here has a rival outside the row that is named, often a better fit by the label
// alone. In the second case a field is called "Value" outright, and yet the one beside that word
// in the row is expected. In the last, the label can only come from the class of the icon, as the
// button has neither text nor a title.
test.each<[what: string, html: string, label: string, purpose: 'click' | 'typing']>([
  [
    'a plain cell, though a bar in the chart says the same',
    '<table><tr><td id="x">Design</td><td>4 days</td></tr></table><div style="cursor:pointer">Design</div>',
    'Design',
    'click',
  ],
  [
    'a field beside its words, though another one is called so',
    '<table><tr><td>Value <input id="x"></td><td>Rule 2</td></tr></table><input aria-label="Value">',
    'Value',
    'typing',
  ],
  [
    'a picture without a text, which only the outline names',
    `<style>i { display: inline-block; width: 16px; height: 16px }</style>${['x', 'y']
      .map(id => `<table><tr><td>Mug <button id="${id}"><i class="fa fa-trash"></i></button></table>`)
      .join('')}`,
    'trash',
    'click',
  ],
])('what is named with its row is taken from there: %s', async (_what, html, label, purpose) => {
  await show(html);
  // The snapshot is taken once the page stands, and the row is looked up in it. Both the row and
  // the label go into the call, as the row alone would not say which part of it is meant.
  expect(await find({ label, ref: refOf(await act('snapshot'), 'row [') }, purpose)).toBe('x');
});

test('a part of a name in a row that is named with it is not enough where another control is called so', async () => {
  await show(`<table><tr><td>Post 1 <button id="draft">Save as draft</button></td><td>new</td></tr></table>
    <footer><button id="x">Save</button></footer>`);
  const ref = refOf(await act('snapshot'), 'row [');
  // "Save" is only the beginning of "Save as draft", while the footer has a button called exactly
  // that. The agent may have mixed up the two, so neither is taken.
  expect(await find({ label: 'Save', ref })).toContain('is not in');
  // No other control is called "draft", so here the same button is found by a part of its name.
  expect(await find({ label: 'draft', ref })).toBe('draft');
});

test('a control of the row that is named with it comes before a menu that has opened, and the form that has the focus', async () => {
  await show(`<section><p>Mug <button id="x" style="margin-left:300px">Delete</button></p></section><form><input autofocus><button>Delete</button></form>
    <ul hidden style="${PANEL}"><li><button>Delete</button></li><li><button>Copy</button></li></ul>`);
  // The reference is read while the menu is still hidden and before the field has the focus. It
  // has to hold through both changes.
  const ref = refOf(await act('snapshot'), 'paragraph');
  // By label alone, the form with the focus would have a claim to the click, as a row in the first
  // table shows. The named paragraph has to outweigh that.
  await session.page.evaluate(() => document.querySelector('input')!.focus());
  expect(await find({ label: 'Delete', ref })).toBe('x');
  const open = `document.querySelector('ul').hidden = false`;
  // The menu opens in answer to a right click and not by a call from the test, so it comes up
  // during an action of the agent. It opens only once, as the listener removes itself.
  await session.page.evaluate(`addEventListener('contextmenu', () => { ${open} }, { once: true })`);
  // The point is on the scale from 0 to 1000, which makes about 26 by 22 pixels in this window.
  // The menu opens right there, in the upper left corner.
  await act('right_click_at', { x: 20, y: 30 });
  expect(await find({ label: 'Delete', ref })).toBe('x');
});

test('of two links to one place, the one that is meant is taken', async () => {
  const LIST =
    '<ul><li><a href="http://shop.test/a">Ann</a></li><li><a href="http://shop.test/b">Bo</a></li></ul>';
  // The same list stands in the navigation and in the main part. Only the second link to Bo gets
  // the id, so picking its twin in the navigation would give an empty string.
  await show(
    `<nav>${LIST}</nav><main>${LIST.replace('<a href="http://shop.test/b"', '<a id="x" href="http://shop.test/b"')}</main>`,
  );
  // Cutting the outline at the main part leaves only the lines after it. A reference looked up in
  // the rest cannot belong to the navigation, which comes earlier.
  const [, main = ''] = (await act('snapshot')).aiSnapshot!.split('- main');
  expect(await find({ label: 'Bo', ref: refOf({ aiSnapshot: main } as EnvState, 'list') })).toBe('x');
  // Links to one place may be joined into one, but the reference of a link still has to lead to
  // that very link and not to its twin.
  expect(await find({ label: 'Bo', ref: refOf({ aiSnapshot: main } as EnvState, 'link "Bo"') })).toBe('x');
});

/**
 * An opaque layer in the upper left corner, drawn above the page. It has to stand above the table
 * that follows, since that table is put together while the module loads. The test further up uses
 * it only once it runs.
 */
const PANEL = 'position:absolute;z-index:2;background:#fff;left:0;top:0;width:200px';

// Something comes up over each of these pages, and the label fits both a part of it and a part of
// the page below, except in the last row. Entries of a menu win, also when they are plain text. A
// hint or a caption does not, as it only says again what the control under it is called. What the
// layer does not have is still looked for in the page.
test.each<[what: string, html: string, label: string, id: string]>([
  [
    'a plain entry of the menu, not the button of its name',
    `<p>notes.txt</p><ul hidden style="${PANEL}"><li><label id="x">View</label></li><li><label>Copy</label></li></ul>
     <footer style="margin-top:300px"><button title="View">F3</button></footer>`,
    'View',
    'x',
  ],
  [
    'an entry of the menu that hangs in a flat layer, not the button of its name',
    `<p>notes.txt</p><div hidden style="position:absolute;z-index:2;left:0;top:0;width:100%">
     <ul style="position:absolute;margin:0;background:#fff;width:200px"><li><span id="x">View</span></li><li><span>Copy</span></li></ul></div>
     <footer style="margin-top:300px"><button>View</button></footer>`,
    'View',
    'x',
  ],
  [
    'the button, not the hint that has come up over it',
    `<button id="x" style="margin-top:90px">Copy</button><p>notes.txt</p><div hidden style="${PANEL}">Copy</div>`,
    'Copy',
    'x',
  ],
  [
    'a list to choose from, not the caption that lies over it',
    `<p>notes.txt</p><div hidden style="position:relative"><div id="caption" style="${PANEL};width:40px"><span>Kind</span></div>
     <div id="x" role="combobox" aria-labelledby="caption" tabindex="0" style="padding:20px">News</div></div>`,
    'Kind',
    'x',
  ],
  [
    'a field, not its caption that has moved onto the frame',
    `<p>notes.txt</p><label hidden for="x" style="${PANEL};width:40px">Due</label><input id="x" style="margin:0;position:absolute;left:0;top:9px">`,
    'Due',
    'x',
  ],
  [
    'what only the page has',
    `<p>notes.txt</p><ul hidden style="${PANEL}"><li>View</li><li>Copy</li></ul><button id="x" style="margin-top:300px">Help</button>`,
    'Help',
    'x',
  ],
])('with something open on top, a label finds %s', async (_, html, label, id) => {
  await show(html);
  // Whatever a page marks as hidden is shown by the right click. The pages can thus differ in what
  // opens, while the steps of the test stay the same.
  const open = `for (const each of document.querySelectorAll('[hidden]')) each.hidden = false`;
  await session.page.evaluate(`addEventListener('contextmenu', () => { ${open} }, { once: true })`);
  // The layer has to come up through an action, because the test is about what has opened since.
  // Shown from the start, it would be just a part of the page.
  await act('right_click_at', { x: 20, y: 30 });
  expect(await find({ label })).toBe(id);
});

test('the parts of a drawing that has come into an empty place are no menu', async () => {
  const layer = 'position:absolute;z-index:1;left:0;top:100px;width:300px;height:90px';
  // The button reaches the layer by its id, which browsers offer as a global name. The layer
  // starts 100 pixels down, below the link, so it covers no rival of the label. One of its parts
  // has the pointing hand and the word "Lamp", which makes it look much like a menu.
  await show(`<a id="x" href="/a">Lamp</a><p><button onclick="drawing.hidden = false">Draw</button></p><div id="drawing" hidden style="${layer}">
    <div style="${layer};top:0"></div><div style="${layer};top:0;cursor:pointer"><span>Lamp</span><span>Sofa</span></div></div>`);
  await act('click_at', { label: 'Draw' });
  expect(await find({ label: 'Lamp' })).toBe('x');
});

test('an entry of a context menu is meant also where the menu covers nothing', async () => {
  await act('navigate', { url: '/obstacles/guest-book' });
  // The function runs in the page and cannot see the constants of this module, so the style is
  // handed over as an argument.
  await session.page.evaluate(style => {
    document.body.innerHTML = `<button style="margin-top:90px">Rename</button><ul hidden style="${style}"><div><li><b>+</b><i>Copy</i></li></div><div><li><svg></svg><i id="x">Rename</i></li></div></ul>`;
    const menu = document.querySelector('ul')!;
    // The menu comes 50 milliseconds after the event, so it is not there yet when the right click
    // has just been handled.
    document.addEventListener('contextmenu', () => setTimeout(() => menu.removeAttribute('hidden'), 50));
  }, PANEL);
  // The click falls in the middle of the window, at 640 by 360 pixels, while the menu opens in the
  // corner. Neither its place under the pointer nor a control that it covers there can give it
  // away.
  await act('right_click_at', { x: 500, y: 500 });
  expect(await find({ label: 'Rename' })).toBe('x');
});

// Three common ways to keep a native list in the page without showing it: shrunk to a pixel,
// clipped to nothing, or fully transparent. In each, the element still counts as displayed, so a
// check for that alone would not rule it out.
test.each(['width:1px;height:1px;padding:0;border:0', 'clip:rect(0,0,0,0)', 'opacity:0'])(
  'an option of a list that the page hides behind its own, by "%s", is never meant',
  async style => {
    await show(
      `<select multiple style="position:absolute;top:99px;${style}"><option>first name</option></select>
     <ul><li id="x" role="treeitem" style="cursor:pointer">first name</li></ul>`,
    );
    expect(await find({ label: 'first name' })).toBe('x');
  },
);

test('links to one place count as two when joining them is switched off', async () => {
  // The value 0 turns the joining off. The same page gives the first link in the table at the top,
  // so the difference comes from this setting alone.
  vi.stubEnv('ZORVANTA_LABEL_CLICK_TWIN_COLLAPSE', '0');
  await show(TWINS);
  expect(await find({ label: 'Contact' })).toContain('fits 2 controls');
});

test('a field is found by the name that the outline gives it, with what the styles have added', async () => {
  // The label says only "Name" in the page, and the styles add the star and the rest. The button
  // has the full words as its own text, so by text alone it would be the better fit.
  await show(`<style>label::before { content: '*' } label::after { content: ' (required)' }</style>
    <label for="x">Name</label><input id="x"><button>*Name (required)</button>`);
  // This makes sure that the outline does call the field so. The agent can only use a name that it
  // has been shown.
  expect(await act('snapshot')).toMatchObject({
    aiSnapshot: expect.stringContaining('textbox "*Name (required)"'),
  });
  expect(await find({ label: '*Name (required)' }, 'typing')).toBe('x');
});

test('what is not there is said clearly', async () => {
  await show('<button>Go</button>');
  const ref = refOf(await act('snapshot'), 'button "Go"');
  await show('<button>Stay</button>');
  // The message names what now stands in the place of the old button, so that the agent can go on
  // without asking for the page again.
  expect(await find({ ref })).toMatch(
    new RegExp(`^Ref ${ref} is gone, so nothing was done. In its place is button "Stay"`),
  );
  await act('screenshot');
  // This reference was not read from any outline here. The answer then carries the references of
  // the page, among them that of the button which is there now.
  const { aiSnapshot } = await act('click_at', { ref: 'f7e3' });
  expect(aiSnapshot, 'all refs of the page').toContain('button "Stay"');
  // With a label given as well, the message speaks of the label and no longer of the reference.
  expect(await find({ label: 'Go', ref })).toBe(
    'No control named "Go" is on the page. Use another name, a ref or coordinates.',
  );
  await show('<button>Delete (3)</button>');
  await act('screenshot');
  // A counter in a name may have moved on since the agent read it. The call does not click on
  // "Delete (3)" for "Delete (2)", but it does tell what was there last.
  expect(await find({ label: 'Delete (2)' })).toMatch(/It last had button "Delete \(3\)" \[ref=\w+\]\./);
  // No coordinates, only one of them, one above the range, one that is no number, and one written
  // as text. All have to fail in the same way, and the text "5" must not be quietly turned into a
  // number.
  for (const args of [{}, { x: 5 }, { x: 1001, y: 5 }, { x: Number.NaN, y: 5 }, { x: '5', y: 5 }]) {
    await expect(find(args)).rejects.toThrow(
      'Invalid coordinates for click_at: x and y must be numbers from 0 to 1000.',
    );
  }
  // The right edge is brought back to the last pixel, 1279, as 1280 would lie outside the window.
  // The height is a plain share: 500 of 1000 makes 360 of 720.
  expect(await find({ x: 1000, y: 500 })).toBe('{"x":1279,"y":360}');
});

test('a control that was drawn anew is taken by its old reference, unless another is called like it', async () => {
  const draw = (...ids: string[]) =>
    show(`<p>${ids.map(id => `<button id="${id}">Save</button>`).join('')}</p>`);
  await draw('old');
  const ref = refOf(await act('snapshot'), 'button "Save"');
  // Only the inside of the paragraph is replaced. The button is a new element each time, while the
  // page around it stays.
  const redraw = (html: string) =>
    session.page.evaluate(code => {
      document.querySelector('p')!.innerHTML = code;
    }, html);
  // "Saved" is there to show that a similar name does no harm. Just one button is called exactly
  // "Save", so the old reference can pass on to it.
  await redraw('<button id="new">Save</button><button>Saved</button>');
  expect(await find({ ref })).toBe('new');
  // Now two buttons have the name, and nothing tells which of them took the place of the old one.
  // Guessing could press the wrong one, so the reference counts as gone.
  await redraw('<button>Save</button><button>Save</button>');
  expect(await find({ ref })).toContain('is gone');

  // One of several had the reference, and nobody knows which one is left.
  await draw('one', 'two');
  const ofTwo = refOf(await act('snapshot'), 'button "Save"');
  await redraw('<button id="left">Save</button>');
  expect(await find({ ref: ofTwo })).toContain('is gone');
});

/** What libraries do to a page while a dialog lies over it. */
const BEHIND = {
  'hidden from screen readers': 'main.ariaHidden = on',
  'out of reach for the pointer': `main.ariaHidden = on; document.body.style.pointerEvents = on ? 'none' : ''`,
};

test.each(Object.entries(BEHIND))('a dialog over a page that is %s costs no reference', async (_, hide) => {
  // The rows all have a button of the same name. Their references can be told apart only by the
  // row, so losing track of them while the dialog is open would show.
  const rows = Array.from({ length: 9 }, (_, row) => `<li>Order ${row} <button>Edit</button></li>`).join('');
  await show(`<main id="main"><ul>${rows}</ul><button aria-label="Search"><svg width="9" height="9"></svg></button></main>
    <div role="dialog" hidden style="position:fixed;inset:0;background:#fff;pointer-events:auto"><button>Close</button></div>`);
  const before = await act('snapshot', { intent: 'Read the page' });
  // The flag is written into the code as true or null. Null takes the attribute away again, and
  // the page is then as it was before the dialog. The snippets of the table rely on the name `on`,
  // which is declared here.
  const turn = (on: boolean) =>
    session.page.evaluate(
      `{ const on = ${on || null}; document.querySelector('[role=dialog]').hidden = !on; ${hide} }`,
    );
  await turn(true);
  const opened = await act('hover_at', { label: 'Close' });
  expect(opened.aiSnapshot).toContain('dialog');
  // While the dialog is open, the outline leaves out what lies behind it. The references to those
  // rows have to outlive an outline in which they are missing.
  expect(opened.aiSnapshot).not.toContain('Order 3');
  const ref = refOf(before, 'button "Edit"');
  // The button is still known, and the error says that something lies over it. Calling it gone
  // would make the agent look for it elsewhere.
  expect((await act('click_at', { ref })).metadata?.error).toMatch(/lies (?:under|behind)/);
  await turn(false);
  // The rows are back, and still the outline does not write them out again. The reference read
  // before the dialog has to do, and the next step shows that it does.
  expect((await act('screenshot', { intent: 'Look again' })).aiSnapshot).not.toContain('Order 3');
  expect((await act('click_at', { ref })).metadata?.clickTarget?.text).toBe('Edit');
  // This button has no text, only a name and a drawing, so it has to be recognised without any
  // words in it.
  expect((await act('click_at', { ref: refOf(before, '"Search"') })).metadata?.error).toBeUndefined();
});

test('a button that is disabled after its last page is told as that, and nothing seems to lie over the page', async () => {
  // With this style the pointer goes through a disabled button to whatever is beneath. A check of
  // what lies at that point would blame the page around it, which is why the true reason has to be
  // told.
  await show(`<style>:disabled { pointer-events: none }</style>
    <p>Orders 1 to 9</p><button onclick="this.disabled = true">Next</button>`);
  const ref = refOf(await act('snapshot'), 'button "Next"');
  // The first click works and disables the button, as on the last page of a list. The second one
  // then meets it in that state.
  await act('click_at', { ref });
  expect((await act('click_at', { ref })).metadata?.error).toContain('is disabled');
});

test('a control keeps its reference when it says the same in other words, and else what came in its place is named', async () => {
  await show(`<p>Draft</p><button id="save" onclick="this.textContent = 'Saved'">Save</button>
    <button id="play" onclick="this.textContent = 'Pause'; this.className = 'on'">Play</button>`);
  const seen = await act('snapshot');
  // Both buttons remain the same elements and only change their words when clicked. "Saved" still
  // says the same as "Save", while "Pause" means the opposite of "Play", so only the first
  // reference may live on.
  const [save, play] = [refOf(seen, 'button "Save"'), refOf(seen, 'button "Play"')];
  await act('click_at', { ref: save });
  expect(await find({ ref: save })).toBe('save');
  await act('click_at', { ref: play });
  const error = await find({ ref: play });
  // A click on "Play" that landed on "Pause" would undo what the agent wanted. The message names
  // the new button with a reference of its own, so that it can be chosen on purpose.
  expect(error).toMatch(/is gone, so nothing was done\. In its place is button "Pause".*\[ref=\w+\]/);
});

test('who goes by a reference that has gone is told what is like it, and not the whole page again', async () => {
  // Two hundred headings make the outline long, so that sending it again would be a clear waste.
  const rest = '<h2>Notes</h2>'.repeat(200);
  await show(`<ul><li><input type="search"></li></ul><button>Next</button>${rest}<p></p><script>{
    const [list, button, place] = document.querySelectorAll('ul, button, p');
    button.onclick = () => { list.remove(); place.innerHTML = '<b>All</b><input type="search">' };
  }</script>`);
  const ref = refOf(await act('snapshot'), 'searchbox');
  // The click removes the list with the search field and puts a new field elsewhere, so the old
  // reference has nothing left in its place.
  await act('click_at', { label: 'Next' });
  const { metadata, aiSnapshot = '' } = await act('type_text_at', { ref, text: 'tea' });
  expect(metadata?.error).toMatch(/is gone, so nothing was done\. .*searchbox \[ref=\w+\]/);
  // The error already holds the reference of the new field. An outline on top of that would only
  // repeat the page.
  expect(aiSnapshot).toBe('');
});

test('an entry is clicked by its old reference in a menu that is drawn anew whenever the pointer moves on', async () => {
  await show(`<ul></ul><output></output><script>{
    const [menu, output] = document.querySelectorAll('ul, output');
    let active = 0;
    const draw = () => { menu.innerHTML = ['Copy', 'Cut', 'Paste'].map((name, index) => '<li class="' + (index === active) + '">' + name).join('') };
    menu.onmouseover = ({ target }) => {
      const index = [...menu.children].indexOf(target);
      if (index >= 0 && index !== active) { active = index; draw(); }
    };
    menu.onclick = ({ target }) => { output.textContent = 'Chosen: ' + target.textContent };
    draw();
  }</script>`);
  // The menu replaces all its entries as soon as the pointer comes onto one that is not active.
  // Moving to "Cut" thus removes the very element that was found for the click, and the entry has
  // to be found again under the pointer.
  const outline = await act('snapshot');
  const [cut, paste] = ['Cut', 'Paste'].map(name => refOf(outline, `: ${name}`));
  // After the first round "Cut" is the active entry, so going on to "Paste" makes the menu draw
  // itself anew once more.
  for (const [ref, name] of [
    [cut, 'Cut'],
    [paste, 'Paste'],
  ])
    expect((await act('click_at', { ref })).aiSnapshot).toContain(`Chosen: ${name}`);
});

test('a control that the app still has to draw is waited for', async () => {
  await show(
    `<p>Loading…</p><script>setTimeout(() => { document.body.innerHTML = '<button id="late">Go</button>'; }, 700)</script>`,
  );
  // The button comes 700 milliseconds after the page. A search that looked only once would answer
  // that there is no such control.
  expect(await find({ label: 'Go' })).toBe('late');
});

test('with a dialog open, typing goes into its own field or nowhere', async () => {
  await show(
    `<label>Phone <input id="behind"></label><label>Fax <input></label><p style="height:300px"></p>
     <div style="position:fixed;inset:0;background:#0008"><div role="dialog" style="margin:90px"><div><b>Phone</b><input id="own"></div></div></div>`,
  );
  // Both fields go by "Phone". The one behind has a proper label, the stronger link, while the one
  // in the dialog only stands beside the word, and it still has to win.
  expect(await find({ label: 'Phone' }, 'typing')).toBe('own');
  // "Fax" exists only behind the dialog. A person could not reach it either, so nothing is typed
  // and the error says what is in the way.
  const { metadata } = await act('type_text_at', { label: 'Fax', text: '5' });
  expect(metadata?.error).toMatch(/lies under .*, so nothing was done/);
});

test.each([
  ['hide.remove()', 'label'],
  ['hide.remove()', 'ref'],
  ['hide.hidden = true', 'label'],
  ['hide.hidden = true', 'ref'],
])('who comes too late for a message is told how to be in time: %s, by %s', async (hide, by) => {
  await show('<p id="hide">Deleted <button>Undo</button></p><button>Go</button>');
  const ref = refOf(await act('snapshot', { fullSnapshot: true }), 'button "Undo"');
  // The message goes away after the reference was read, once by being removed and once by being
  // hidden. The advice has to be the same for both.
  await service.evaluate(sessionId, hide);
  const meant = by === 'ref' ? { ref } : { label: 'Undo' };
  const click = async (goesOn: boolean) => (await act('click_at', { ...meant, goesOn })).metadata?.error;
  expect(await click(false)).toMatch(/use it in the same answer as what brings it/);
  // When the answer goes on, the advice to use one answer would be pointless. The pattern looks
  // only at the end of the message, so there still has to be an error, just without that last
  // sentence.
  expect(await click(true)).toMatch(/(?<!what brings it\.)$/);
});

test('in a drawer that nobody has opened, there is nothing to type into', async () => {
  await show(
    `<button>Filter</button><form style="position:fixed;top:0;left:100%;width:300px;height:200px"><input placeholder="Name"></form>`,
  );
  const seen = await act('snapshot', { fullSnapshot: true });
  // The form begins at the right edge of the window, so no part of it can be seen. The full
  // outline still lists it and marks it as hidden, and that is where the reference comes from.
  expect(seen.aiSnapshot).toContain('[looks=hidden]');
  const { metadata } = await act('type_text_at', { ref: refOf(seen, 'textbox "Name"'), text: 'Ada' });
  expect(metadata?.error).toMatch(/no visible part of its own, so nothing was done/);
});

test('in a dialog whose fields have the ids of those behind it, a label means the field that it stands beside', async () => {
  // The same two fields are put in twice, so every id occurs twice. A label that is followed by
  // its id leads to the first element with it, the field behind the dialog.
  const form = ['Name', 'Code']
    .map(name => `<label for="${name}">${name}</label><input id="${name}">`)
    .join('');
  await show(
    `${form}<p style="height:300px"></p><div style="position:fixed;inset:0;background:#0008"><div role="dialog" style="margin:90px">${form}</div></div>`,
  );
  await act('type_text_at', { label: 'Name', text: 'Winter' });
  await act('type_text_at', { label: 'Code', text: 'w' });
  const values = await session.page.evaluate(() =>
    [...document.querySelectorAll('input')].map(({ value }) => value),
  );
  // The values come in the order of the page. The first two belong to the fields behind and have
  // to stay empty, the last two to the dialog.
  expect(values).toEqual(['', '', 'Winter', 'w']);
});

test('a control in a frame is reached wherever the page is scrolled to', async () => {
  // The button adds its name to a field of the outer page, so a click shows there only if it has
  // really arrived in the frame. The height pushes the button down inside the frame, which is
  // itself made tall enough to show it.
  const frame = (name: string, height: number) =>
    `<iframe style="width:300px;height:${height + 90}px" srcdoc="<p style='height:${height}px'></p><button onclick='parent.done.value += this.textContent'>${name}</button>"></iframe>`;
  const gap = '<p style="height:1500px"></p>';
  await show(`<output id="done"></output>${gap}${frame('Pay', 0)}${gap}${frame('Accept', 2000)}${gap}`);
  // The lower button goes first, so the page has to scroll down for one and back up for the other.
  // "Accept" also stands 2000 pixels down in its frame, far more than the window shows at once.
  for (const label of ['Accept', 'Pay']) await act('click_at', { label });
  expect(await session.page.locator('#done').textContent()).toBe('AcceptPay');
});

test('in a list that counts its seconds, a reference means what the agent has read or nothing', async () => {
  await show(`<ul>${'<li><b></b><i></i><button>Accept</button></li>'.repeat(3)}</ul>`);
  // The names are kept on the window, where the next drawing picks them up. The test can thus
  // change who stands in which row without touching the elements.
  const orders = (names: string[]) => session.page.evaluate(names => Object.assign(window, { names }), names);
  await orders(['Ada', 'Ben', 'Cleo']);
  await session.page.evaluate(() => {
    let seconds = 0;
    const draw = () => {
      seconds += 1;
      for (const [place, row] of [...document.querySelectorAll('li')].entries()) {
        const name = (window as unknown as { names: string[] }).names[place]!;
        row.children[0]!.textContent = name;
        row.children[1]!.textContent = ` waits ${seconds} s`;
        // The handler is set anew with every drawing and names whoever is in the row at that time.
        // The title of the page therefore tells for whom a click was counted.
        (row.children[2] as HTMLElement).onclick = () => {
          document.title = name;
        };
      }
    };
    draw();
    // The timer ends itself once the list is gone, so it does not go on into the page of another
    // test.
    const timer = setInterval(() => (document.querySelector('li') ? draw() : clearInterval(timer)), 300);
  });
  await pause(1500);
  const { aiSnapshot = '' } = await act('snapshot', { fullSnapshot: true });
  // The pattern goes from "Ben" to the nearest button after it, over the line breaks, and so takes
  // the one from his row.
  const ref = /Ben.*?"Accept" \[ref=(\w+)/s.exec(aiSnapshot)?.[1];
  // This leaves time for at least one more drawing. The seconds beside Ben have moved on by then,
  // and that alone must not cost the reference.
  await pause(700);
  await act('click_at', { ref });
  expect(await session.page.title()).toBe('Ben');
  // Everybody moves down one row. The second button is still the same element, but it now stands
  // beside Ada and would accept her order.
  await orders(['New', 'Ada', 'Ben']);
  await pause(700);
  const { metadata } = await act('click_at', { ref });
  // The error tells both what the button stood beside when it was read and what it stands beside
  // now.
  expect(metadata?.error).toMatch(/was beside "Ben .* is beside "Ada .*nothing was done/);
  // The title would say Ada if the click had gone through after all.
  expect(await session.page.title()).toBe('Ben');
});
