/*
 * Runs the typing actions of the service on small pages in a browser and compares two things: what
 * the page holds afterwards, and what the action's answer says about it. A test puts its markup
 * into a form through show(), calls act() with the returned reference or a label, and then reads
 * the page directly. One session and one page serve the whole run, so state carries over unless a
 * test shows new markup. The page variable is empty until the first action has passed through the
 * host. Markup reports back through its own traces: the title turns from 'waiting' to 'sent' when
 * the form is submitted, and data attributes on the body keep what the page's scripts have seen.
 */
import type { Page } from 'playwright-core';
import { beforeAll, describe, expect, test } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../../tests/stand/browserService.ts';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { ActionCall } from '../actions/action.ts';
import { typeCredential } from './typeCredential.ts';

const stand = openAgentBrowser();
const { service, openSession } = stand;
/**
 * The test on invented addresses relies on both settings: the first address is what an invented
 * one gives way to, and the known identity must go into the field unchanged.
 */
const { act } = openSession({
  userProvidedTestEmail: 'tester@inbox.test',
  loginCredentialIdentities: ['known@shop.test'],
});
/**
 * Undefined until a call has gone through the host below. It is set again with each dispatched
 * call, so it follows the session should that move to another page.
 */
let page: Page;

/**
 * Contains a character that encodeURIComponent escapes. So the test on repeated secrets also
 * covers a form of it that differs from the plain text.
 */
const SECRET = 'tr0ub4dor&3';
/** A host sees every call before the engine does, and types the secrets. */
const host = {
  secret: SECRET,
  // Undefined leaves the call to the engine itself. The secret is read from host and not from
  // this, because the method gets copied onto the service: tests change host.secret later, and the
  // copy on the service keeps the old value.
  dispatchPlatformAction(call: ActionCall) {
    page = call.session.page;
    if (call.action !== 'type_project_credential_at') return undefined;
    return typeCredential(call as ActionCall<'type_project_credential_at'>, host.secret);
  },
};

// Has to come before the first show(). The screenshot matters less than the call itself: it passes
// through the host, which takes the page from it. Without it, show() would fail on an undefined
// page.
beforeAll(async () => {
  Object.assign(service, host);
  await act('screenshot');
});

/** Shows a page with one field called "Field", and gives its reference. */
async function show(html: string): Promise<string> {
  // The handler prevents the submission, which would otherwise load another document and wipe the
  // result. The title keeps a trace of it instead, so a test can tell whether Enter has sent the
  // form.
  await page.setContent(`<form onsubmit="event.preventDefault(); document.title = 'sent'">${html}</form>`);
  // Runs after the markup is in place, so a title that its scripts set while loading is
  // overwritten. From here on, another title means that something happened during the action.
  await page.evaluate(() => {
    document.title = 'waiting';
  });
  // The snapshot comes last because the reference has to belong to the markup just shown. The
  // quotation marks are part of the text searched for, so a longer name that merely contains the
  // word does not match.
  return refOf(await act('snapshot'), '"Field"');
}

/**
 * Drops what is no digit, keeps ten digits and adds the punctuation once there are more than six:
 * '555123' stays as it is, '5551234' becomes '(555) 123-4', and '5551234567' becomes '(555)
 * 123-4567'. It runs on its own output again at the next key, which is why the digits are stripped
 * first. The backslashes are doubled because this is a template string.
 */
const MASK = `this.value = this.value.replace(/\\D/g, '').slice(0, 10).replace(/^(\\d{3})(\\d{3})(\\d+)$/, '($1) $2-$3')`;
/** Like frameworks that own the value: they remember it through a setter of their own, and put the old one back. */
const CONTROLLED = `<input aria-label="Field" value="old"><script>{
  const input = document.querySelector('input');
  const { get, set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
  let known = 'old', state = 'old';
  Object.defineProperty(input, 'value', { get, set(value) { known = value; set.call(this, value); }, configurable: true });
  for (const type of ['input', 'change']) input.addEventListener(type, () => {
    if (get.call(input) !== known) state = known = get.call(input);
    document.body.dataset.state = state;
  });
}</script>`;
/**
 * Four boxes of one character. The focus moves in a timeout, so a moment after the input event it
 * is still in the old box, where maxlength would swallow the next character. A writer that does
 * not wait for the move loses digits. The last box has no sibling, and the focus stays there.
 */
const BOXES = `<div>${['Field', 'b', 'c', 'd'].map(name => `<input aria-label="${name}" maxlength="1">`).join('')}</div>
<script>document.querySelectorAll('input').forEach(box => box.addEventListener('input',
  () => setTimeout(() => box.nextElementSibling?.focus())))</script>`;

/** Each part counts the digits that come, and hands on to the next when it is full. */
const PARTS = `<div role="group" aria-label="Field" onfocusin="event.target.isNew = true" onkeydown="
  event.preventDefault(); const part = event.target;
  if (!/^\\d$/.test(event.key)) return;
  const number = Number((part.isNew ? '' : part.textContent) + event.key);
  part.isNew = false; part.textContent = number > part.ariaValueMax ? event.key : number; part.ariaValueNow = part.textContent;
  if (part.textContent.length === part.ariaValueMax.length) part.nextElementSibling?.focus()">${[
    '12',
    '31',
    '9999',
  ]
    .map(max => `<b contenteditable role="spinbutton" aria-valuemax="${max}">––</b>`)
    .join('/')}</div>`;

/** Its text area waits far away until a key comes, moves over the cell then, and leaves it with Enter. */
const SHEET = `<textarea style="position:fixed;left:-9999px;top:0" onkeydown="if (event.key === 'Enter') this.value = ''; else this.style.left = 0"></textarea>
  <table onclick="document.querySelector('textarea').focus()"><tr>`;
/** Counts from 0 to 400 in steps of 0.5, and keeps its keys from the page. */
const slider = (
  direction: 1 | -1,
): string => `<div role="slider" tabindex="0" aria-label="Field" aria-valuenow="20"
  style="width:20px;height:20px;background:teal" onkeydown="
    const sizes = { ArrowRight: ${0.5 * direction}, ArrowLeft: ${-0.5 * direction}, PageUp: 20, PageDown: -20 };
    event.preventDefault();
    this.ariaValueNow = Math.min(Math.max(Number(this.ariaValueNow) + (sizes[event.key] ?? 0), 0), 400)"></div>`;
/**
 * The slider keeps its number in an ARIA property, which reads as a string, so it compares
 * directly with the typed text. From 20, the value 333.5 can be reached with fifteen times Page
 * Up, which gives 320, and 27 arrow steps of 0.5.
 */
const VALUE = 'document.querySelector("[role=slider]").ariaValueNow';
/** As code editors do, which pass over a closing bracket only where they have put it themselves. */
const CLOSES = `const closing = { '(': ')', '[': ']', '{': '}' }[event.key];
  if (closing) { event.preventDefault(); document.execCommand('insertText', false, event.key + closing); getSelection().modify('move', 'backward', 'character') }`;

/**
 * Pressing the mouse keeps the focus from the combobox and gives it to the first option instead,
 * so after a click the focused element is no longer the one that was aimed at. Choosing an option
 * hides the list and writes its text into the combobox, which is where the rows using this markup
 * read the result.
 */
const OPENING_LIST = `<div role="combobox" tabindex="0" aria-label="Field" aria-expanded="false" onmousedown="event.preventDefault(); list.hidden = false; list.firstChild.focus()">Draft</div>
      <ul role="listbox" id="list" hidden onclick="this.hidden = true; this.previousElementSibling.textContent = event.target.textContent"><li role="option" tabindex="-1">Draft</li><li role="option" tabindex="-1">Paid</li></ul>`;

/**
 * A row for the tables below, where `what` becomes the name of the test. The markup must contain
 * something called "Field", or show() finds no reference to return.
 */
interface Typing {
  what: string;
  html: string;
  text: string;
  /** What the field holds in the end; the text itself when left out. */
  holds?: string;
  /**
   * Compared as a subset, so further keys in the answer do no harm. Two keys are stricter: an
   * error or a valueMismatch that is not named here must be absent from the answer.
   */
  metadata?: EnvStateMetadata;
  /**
   * An expression evaluated in the page to get the result. It is needed where the text ends up
   * somewhere other than in the first input, for instance in an editor, in a frame or in what a
   * script has stored.
   */
  read?: string;
}

/**
 * Where text and result differ, the row also settles whether that counts as a mismatch. A mask
 * that makes '(555) 123-4567' of ten digits does not, nor does an ISO date that its parts show as
 * 3/15/2026. A lost dot does, as '12.50' turning into '1250' is another number. So does the day 25
 * typed first into a month: 25 is more than 12, and the part keeps the 5.
 */
const TYPED: Typing[] = [
  { what: 'replaces what a text field holds', html: '<input aria-label="Field" value="old">', text: 'Ada' },
  { what: 'leaves an emptied field empty', html: '<input aria-label="Field" value="old">', text: '' },
  { what: 'a number', html: '<input type="number" aria-label="Field" value="3">', text: '12.5' },
  {
    what: 'tells that not the page has dropped the comma of a number',
    html: '<input type="number" step="0.1" aria-label="Field">',
    text: '2,5',
    holds: '25',
    metadata: { valueMismatch: true, valueAfter: '25', note: expect.stringContaining('drops commas') },
  },
  {
    what: 'holds Shift as people do, in a grid that takes the code of a quotation mark for Page Down',
    html: `<input aria-label="Field" onkeydown="if (event.key.charCodeAt() === 34 && !event.shiftKey) event.preventDefault()">`,
    text: 'Ada "Junior"',
  },
  {
    what: 'a mask',
    html: `<input aria-label="Field" oninput="${MASK}">`,
    text: '5551234567',
    holds: '(555) 123-4567',
  },
  {
    what: 'tells that a field drops characters',
    html: `<input aria-label="Field" oninput="this.value = this.value.replace(/\\D/g, '')">`,
    text: '12.50',
    holds: '1250',
    metadata: { valueMismatch: true, valueAfter: '1250' },
  },
  {
    what: 'tells that a field cuts the text',
    html: '<input aria-label="Field" maxlength="3">',
    text: 'abcdef',
    holds: 'abc',
    metadata: { valueMismatch: true, valueAfter: 'abc' },
  },
  {
    what: 'says that a field is read-only',
    html: '<input aria-label="Field" value="old" readonly>',
    text: 'new',
    holds: 'old',
    metadata: { error: 'The field "Field" is read-only, so nothing was written.' },
  },
  {
    what: 'says that a list takes no text, which is no fault of it',
    html: '<input aria-label="Field" role="combobox" readonly>',
    text: 'Cedar',
    holds: '',
    metadata: { error: expect.stringContaining('Click the option') },
  },
  {
    what: 'chooses from a list that takes the focus when it opens',
    html: OPENING_LIST,
    text: 'Paid',
    read: 'document.querySelector("[role=combobox]").textContent',
  },
  {
    what: 'chooses once more from such a list, which has got the focus back',
    html: `${OPENING_LIST}<script>list.previousElementSibling.focus()</script>`,
    text: 'Paid',
    read: 'document.querySelector("[role=combobox]").textContent',
  },
  {
    what: 'into the search that a page has drawn over a list of several choices',
    html: `<select multiple aria-label="Field" style="position:absolute;clip:rect(0 0 0 0);width:1px;height:1px" onfocus="this.nextElementSibling.lastChild.focus()"><option>Bug</option></select><p style="margin:30px;width:max-content"><input type="search"></p>`,
    text: 'Bug',
  },
  { what: 'controlled by a framework', html: CONTROLLED, text: 'new', read: 'document.body.dataset.state' },
  {
    what: 'a code across boxes',
    html: BOXES,
    text: '1234',
    read: '[...document.querySelectorAll("input")].map(box => box.value).join("")',
  },
  { what: 'a date', html: '<input type="date" aria-label="Field">', text: '2026-02-15' },
  {
    what: 'a part of a date, without selecting the whole of it',
    html: `<p onkeydown="if (!/\\d/.test(event.key)) return; event.preventDefault();
      const part = getSelection().isCollapsed ? event.target : this.firstChild; part.textContent = (part.textContent + event.key).slice(-2)"><span
      contenteditable role="spinbutton" aria-label="Month">03</span>/<span contenteditable role="spinbutton" aria-label="Field">DD</span></p>`,
    text: '15',
    read: 'document.querySelector("p").textContent.replace("03/", "")',
  },
  {
    what: 'a whole date into its parts, whatever their order',
    html: PARTS,
    text: '2026-03-15',
    holds: '3/15/2026',
    read: 'document.querySelector("[role=group]").textContent',
  },
  {
    what: 'the first day of a stay into a field that also has the last one',
    html: `${PARTS.replace(/<\/div>$/, '')} – ${PARTS.slice(PARTS.indexOf('<b '))}`,
    text: '2026-03-15',
    holds: '3/15/2026 – ––/––/––',
    read: 'document.querySelector("[role=group]").textContent',
  },
  {
    what: 'a date of another country, and says what came of it',
    html: PARTS,
    text: '25.12.2026',
    holds: '5/12/2026',
    metadata: { valueMismatch: true, valueAfter: '5/12/2026', typedIntoField: 'Field' },
    read: 'document.querySelector("[role=group]").textContent',
  },
  {
    what: 'a search in which browsers shall suggest nothing, as no password',
    html: '<input autocomplete="new-password" aria-label="Field">',
    text: 'Bergen',
    metadata: { inputType: 'text' },
  },
  {
    what: 'a password that people can read by now',
    html: `<input type="password" autocomplete="new-password" aria-label="Field"><script>document.querySelector('input').type = 'text'</script>`,
    text: 'tulip',
    metadata: { inputType: 'password' },
  },
  {
    what: 'line breaks without sending',
    html: `<textarea aria-label="Field" onkeydown="if (event.key === 'Enter' && !event.shiftKey) this.form.requestSubmit()">old</textarea>`,
    text: 'one\ntwo',
  },
  {
    what: 'line breaks in a single line',
    html: '<input aria-label="Field">',
    text: 'one\ntwo',
    holds: 'one two',
  },
  {
    what: 'an editor with a link in its middle',
    html: '<div contenteditable role="textbox" aria-label="Field"><a href="/away" style="display:block;height:80px">old</a></div>',
    text: 'one\ntwo',
    read: 'document.querySelector("[contenteditable]").innerText',
  },
  {
    what: 'one cell of an editor, and leaves the rest of the letter',
    html: '<div contenteditable><h2>Party</h2><table><tr><td>Tea</td><td aria-label="Field">1.80</td></tr></table></div>',
    text: '1.90',
    holds: 'Party\nTea\t1.90',
    read: 'document.querySelector("[contenteditable]").innerText.trim()',
  },
  {
    what: 'a task of an editor, and leaves its box',
    html: '<div contenteditable><table><tr><td aria-label="Field"><input type="checkbox">old</td></tr></table></div>',
    text: 'fresh',
    read: 'document.querySelector("td:has(input)")?.innerText',
  },
  {
    what: 'a field that a click puts in place of a text',
    html: `<span role="textbox" aria-label="Field" onclick="setTimeout(() => { this.outerHTML = '<input>'; document.querySelector('input').focus(); }, 50)">Rename</span>`,
    text: 'new name',
  },
  {
    what: 'a field that is replaced at every key',
    html: `<p oninput="const { value } = event.target; this.innerHTML = '<input aria-label=Field>'; const next = this.firstChild; next.value = value; next.focus()"><input aria-label="Field"></p>`,
    text: 'steady',
  },
  {
    what: 'a cell of a table whose hidden text area catches the keys',
    html: `<textarea style="position:fixed;left:-99px;width:1px;height:1px" oninput="document.body.dataset.cell = this.value"></textarea>
      <table onclick="document.querySelector('textarea').focus()"><tr><td>old</td><td tabindex="-1" aria-label="Field" role="gridcell">old</td></tr></table>`,
    text: 'fresh',
    read: 'document.body.dataset.cell',
  },
  {
    what: 'a code editor that suggests words, and keeps one line in the text area that catches its keys',
    html: `<textarea aria-label="Field" aria-autocomplete="both" style="opacity:0" oninput="
      document.querySelector('pre').textContent += event.data; this.value = event.data"></textarea><pre></pre>`,
    text: 'let a',
    read: 'document.querySelector("pre").textContent',
  },
  {
    what: 'a date that goes part by part, unless the keys have chosen all of it',
    html: `<input aria-label="Field" value="DD.MM." onkeydown="if (event.ctrlKey) this.isWhole = true" onbeforeinput="if (!this.isWhole) event.preventDefault()">`,
    text: '24.12.',
  },
  {
    what: 'nothing into such a date, and none of its parts stays',
    html: `<input aria-label="Field" value="24.12." onkeydown="if (event.ctrlKey) this.isWhole = true"
      onbeforeinput="if (!this.isWhole) { event.preventDefault(); this.value = 'DD.12.' }">`,
    text: '',
  },
  {
    what: 'nothing into a cell that a click selects',
    html: `<div role="gridcell" tabindex="0" aria-label="Field" onkeydown="if (event.key === 'F2') {
      this.innerHTML = '<input value=old>'; this.firstChild.focus(); }">old</div>`,
    text: '',
    metadata: { note: expect.stringContaining('not entered yet') },
  },
  {
    what: 'nothing into an entry that Delete would remove',
    html: `<div role="gridcell" tabindex="0" aria-label="Field" onkeydown="if (event.key === 'Delete') this.remove()">Mail</div>`,
    text: '',
    holds: 'Mail',
    metadata: { error: expect.stringContaining('nothing was emptied') },
    read: 'document.querySelector("[role=gridcell]")?.textContent',
  },
  {
    what: 'a read-only field that opens another one',
    html: `<input readonly aria-label="Field" onclick="this.insertAdjacentHTML('afterend', '<dialog style=top:300px><input id=real></dialog>'); document.querySelector('dialog').showModal()">`,
    text: 'Oslo',
    read: 'document.querySelector("#real").value',
  },
  {
    what: 'a field of the toolbar that a drawing shows for its text',
    html: `<p style="height:40px"><input id="real" hidden></p><svg role="img" aria-label="Field" width="300" height="200"
      onclick="const { real } = document.forms[0]; real.hidden = false; real.focus()"><rect width="300" height="200" fill="gold"/></svg>`,
    text: 'Oslo',
    read: 'document.querySelector("#real").value',
  },
  {
    what: 'words that the field hands on, once each',
    html: `<input aria-label="Field" oninput="document.body.dataset.got = (document.body.dataset.got ?? '') + this.value; this.value = ''">`,
    text: 'ls',
    metadata: { valueMismatch: true, note: expect.stringContaining('empty again') },
    read: 'document.body.dataset.got',
  },
  {
    what: 'a text whose end came too fast for the page',
    html: `<input aria-label="Field" oninput="if (this.value.length === 3) { this.readOnly = true; setTimeout(() => { this.readOnly = false }, 20) }">`,
    text: 'steady',
  },
  {
    what: 'a number into a mask that puts the caret elsewhere, late after the click and after each key',
    html: `<input aria-label="Field" oninput="if (this.value.length === 6 && !this.isReady) this.isReady = !this.setSelectionRange(0, 0); else ${MASK}; setTimeout(() => this.setSelectionRange(99, 99), 10)">`,
    text: '5551234567',
    holds: '(555) 123-4567',
  },
  {
    what: 'a cell that opens a field at the first key',
    html: `<div role="gridcell" tabindex="0" aria-label="Field" onkeydown="if (event.target === this) setTimeout(() => {
      this.innerHTML = '<input>'; this.firstChild.value = event.key; this.firstChild.focus(); }, 10)">old</div>`,
    text: 'fresh',
  },
  {
    what: 'lines into the cell of a spreadsheet, and not into the next one',
    html: `${SHEET}<td tabindex="-1" aria-label="Field" role="gridcell">old</td></tr></table>`,
    text: 'one\ntwo',
    metadata: { note: expect.stringContaining('not entered yet') },
  },
  {
    what: 'a cell that a click selects and a double click opens',
    html: `<table><tr><td>Oslo</td><td aria-label="Field" ondblclick="this.innerHTML = '<input value=old>'; this.firstChild.focus()">old</td></tr></table>`,
    text: 'fresh',
    metadata: { note: expect.stringContaining('not entered yet') },
  },
  { what: 'the value of a slider that the page draws', html: slider(1), text: '333.5', read: VALUE },
  { what: 'the value of a slider that counts from the right', html: slider(-1), text: '3', read: VALUE },
  {
    what: 'no value that a slider does not reach',
    html: slider(1),
    text: '500',
    holds: '400',
    metadata: { valueMismatch: true, error: expect.stringContaining('stands at 400') },
    read: VALUE,
  },
  {
    what: 'brackets that a text area closes by itself',
    html: `<textarea aria-label="Field" onkeydown="${CLOSES}">old</textarea>`,
    text: '{"a": [1, (2]',
  },
  {
    what: 'brackets that an editor closes by itself',
    html: `<div contenteditable role="textbox" aria-label="Field" style="white-space:pre" onkeydown="${CLOSES}">old</div>`,
    text: 'f(x',
    read: 'document.querySelector("[contenteditable]").innerText',
  },
  {
    what: 'brackets into an editor that draws its text',
    html: `<pre onclick="this.nextElementSibling.focus()" role="textbox" aria-label="Field">old</pre><textarea style="opacity:0" onkeydown="${CLOSES}"
      onpaste="event.preventDefault(); this.previousElementSibling.textContent = event.clipboardData.getData('text/plain')"></textarea>`,
    text: 'f("x")',
    read: 'document.querySelector("pre").textContent',
  },
  {
    what: 'a field in a shadow tree in a frame',
    html: `<iframe srcdoc="<my-field></my-field><script>document.querySelector('my-field').attachShadow({ mode: 'open' }).innerHTML = '<label>Field <input></label>'</script>"></iframe>`,
    text: 'deep',
    read: 'frames[0].document.querySelector("my-field").shadowRoot.querySelector("input").value',
  },
];

describe('type_text_at', () => {
  // The text itself is the expected result unless the row says otherwise, and an absent metadata
  // means that neither an error nor a mismatch may be reported.
  test.each(TYPED)('$what', async ({ html, text, holds = text, metadata = {}, read }) => {
    const ref = await show(html);
    const typed = await act('type_text_at', { ref, text });
    // Read from the page and not from the answer, so a wrong claim in the answer cannot hide a
    // wrong value. The fallback takes the first input or text area in the document, which includes
    // a field that came into being during the action.
    const value = await page.evaluate(read ?? 'document.querySelector("input, textarea").value');
    expect(value).toBe(holds);
    expect(typed.metadata).toMatchObject(metadata);
    // toMatchObject passes over keys that a row does not name. Without these two checks a write
    // could succeed and still tell the agent that it had failed.
    if (!metadata.error) expect(typed.metadata?.error).toBeUndefined();
    if (!metadata.valueMismatch) expect(typed.metadata?.valueMismatch).toBeUndefined();
    // No row asks for Enter, so the form must not have been sent. This guards above all the text
    // with line breaks, whose text area submits on an Enter without Shift.
    expect(await page.title()).toBe('waiting');
  });
});

// The double click does open a field, but a read-only one. describeWrite() adds its note on an
// opened field independently of an error, so the answer would contradict itself if the write still
// counted as standing in an open field. Hence the check that there is no note.
test('what was not written stands in no field', async () => {
  const ref = await show(
    `<table><tr><td>Oslo</td><td aria-label="Field" ondblclick="this.innerHTML = '<input readonly>'; this.firstChild.focus()">old</td></tr></table>`,
  );
  const { metadata } = await act('type_text_at', { ref, text: 'fresh' });
  expect(metadata?.error).toContain('nothing was written');
  expect(metadata?.note).toBeUndefined();
});

describe('the text never goes into another field', () => {
  test('when frames have active elements, too', async () => {
    // The body itself is editable here. A document keeps an active element of its own even while
    // the focus is in another one, so asking a single document for it does not tell where the keys
    // go.
    const frame = (name: string) =>
      `<iframe srcdoc="<body contenteditable aria-label='${name}'>old</body>"></iframe>`;
    await show(`<input aria-label="Field" value="old">${frame('One')}${frame('Two')}`);
    const write = async (name: string) =>
      act('type_text_at', { ref: refOf(await act('snapshot'), `"${name}"`), text: name });
    // The order leads into a frame, out to the main document and into the second frame, so the
    // focus crosses a border with each write. The writes run one after the other, and each takes
    // its reference from a fresh snapshot.
    for (const name of ['One', 'Field', 'Two']) await write(name);
    const texts = page
      .frames()
      .slice(1)
      .map(each => each.locator('body').innerText());
    // The main frame comes first in page.frames() and is skipped, as its field is read separately.
    // Each field must hold its own name; a text that went astray would show up twice or be
    // missing.
    expect([await page.inputValue('input'), ...(await Promise.all(texts))]).toEqual(['Field', 'One', 'Two']);
  });

  // A frame with a chat that grabs the focus; WHEN is replaced by the code that decides the
  // moment. It listens for keys in the capture phase and adds them to its own title, so a key is
  // noticed even when it leaves no text in the chat. Code put in for WHEN must do without double
  // quotes, since it stands inside the srcdoc attribute.
  const THIEF = `<iframe srcdoc="<input aria-label='Chat'><script>
    const chat = document.querySelector('input');
    addEventListener('keydown', event => { document.title += event.key }, true);
    const take = () => { window.focus(); chat.focus() };
    WHEN
  </script>"></iframe>`;

  // The interval takes the focus back every 5 ms, so it is disputed from the start. The other
  // variant strikes once, at the first input event in the main document, when part of the text has
  // already been written. Both have to hold for secrets as well as for ordinary text.
  test.each([
    ['a secret', 'takes the focus again and again', 'setInterval(take, 5)'],
    ['a text', 'takes the focus again and again', 'setInterval(take, 5)'],
    ['a secret', 'takes it in the middle', `parent.addEventListener('input', take, { once: true })`],
    ['a text', 'takes it in the middle', `parent.addEventListener('input', take, { once: true })`],
    ['a long text', 'takes it in the middle', `parent.addEventListener('input', take, { once: true })`],
  ])('%s when a frame %s', async (what, _, when) => {
    // A password field, so that the same markup serves both actions: typing a credential into a
    // plain text field is refused, which would hide what this test looks for.
    const ref = await show(`<input type="password" aria-label="Field">${THIEF.replace('WHEN', when)}`);
    // The phrase has 17 characters, so the long text has 85. Much of it is still to come when the
    // first input event moves the focus.
    const text = 'Hauptstrasse 12, '.repeat(what === 'a long text' ? 5 : 1);
    const typed = await (what === 'a secret'
      ? act('type_project_credential_at', { credentialName: 'shop', ref })
      : act('type_text_at', { ref, text }));
    const [frame] = page.frames().slice(1);
    // An empty title shows that no key reached the frame, and an empty input that no text was
    // inserted there by other means. One check alone would miss the other way.
    expect([await frame!.title(), await frame!.inputValue('input')]).toEqual(['', '']);
    // Which of the two messages comes depends on when the loss of the focus is noticed, so either
    // will do.
    expect(typed.metadata?.error).toMatch(/took the focus away from "Field"|left the focus in "Chat"/);
  });

  test('when a chat of the page itself takes the focus', async () => {
    const ref = await show(
      `<p><input aria-label="Field" oninput="chat.focus()"></p><p><input id="chat"></p>`,
    );
    // The first input event already moves the focus to the chat. Whatever the writer still sent
    // without looking again, the rest of the text or the Enter, would go there.
    const typed = await act('type_text_at', { ref, text: 'Hauptstrasse 12', pressEnter: true });
    expect(typed.metadata?.error).toContain('took the focus away from "Field"');
    expect(await page.inputValue('#chat')).toBe('');
    expect(await page.title()).toBe('waiting');
  });

  test('when a click leaves the focus where it was', async () => {
    const ref = await show(`<p><input id="other" value="old"></p><p><input></p>
      <p role="textbox" aria-label="Field" tabindex="-1" onmousedown="event.preventDefault()">A title to edit</p>`);
    // Puts the focus into the wrong field beforehand. The aimed element refuses it by preventing
    // the mouse press, so an editable field has the focus after the click as well, just not the
    // one that was meant. Checking merely that something editable is focused would let the text in
    // here.
    await page.focus('#other');
    const typed = await act('type_text_at', { ref, text: 'new' });
    expect(typed.metadata?.error).toContain('which is another field');
    expect(await page.inputValue('#other')).toBe('old');
  });
});

/**
 * The first option has no value attribute, so its value is its text. The second has the value 'm'
 * and the text 'Medium', which shows whether a result speaks of one or the other. The disabled one
 * is still listed when the options are told.
 */
const SIZES = '<option>Small</option><option value="m">Medium</option><option disabled>Huge</option>';
/**
 * Rows for the action that sets the focused field at once instead of typing. Its answer tells the
 * value before and after, hence metadata is required here. The row with the framework needs care:
 * an assignment through the input's own setter would update what the script remembers first, its
 * listener would then see no difference, and the state would stay 'old'.
 */
const SET: (Typing & { metadata: EnvStateMetadata })[] = [
  {
    what: 'chooses an option, whatever its case',
    html: `<select aria-label="Field" onchange="document.body.dataset.state = this.value">${SIZES}</select>`,
    text: ' medium ',
    holds: 'm',
    metadata: { elementType: 'select', valueBefore: 'Small', valueAfter: 'Medium', typedIntoField: 'Field' },
    read: 'document.body.dataset.state',
  },
  {
    what: 'chooses several options',
    html: `<select aria-label="Field" multiple>${SIZES}</select>`,
    text: 'Small, Medium',
    metadata: { valueBefore: '', valueAfter: 'Small, Medium' },
    read: '[...document.querySelector("select").selectedOptions].map(each => each.text).join(", ")',
  },
  {
    what: 'lists the options when there is no such one',
    html: `<select aria-label="Field">${SIZES}</select>`,
    text: 'Tiny',
    holds: 'Small',
    metadata: { error: 'There is no option "Tiny".', availableOptions: ['Small', 'Medium', 'Huge'] },
    read: 'document.querySelector("select").value',
  },
  {
    what: 'sets a date behind the back of a framework',
    html: CONTROLLED.replace('<input', '<input type="date"').replace('value="old"', ''),
    text: '2026-02-15',
    metadata: { elementType: 'date', valueBefore: '', valueAfter: '2026-02-15' },
    read: 'document.body.dataset.state',
  },
  {
    what: 'keeps the old date when the new one has a wrong form',
    html: '<input type="date" aria-label="Field" value="2026-01-01">',
    text: '15.02.2026',
    holds: '2026-01-01',
    metadata: { error: 'A date field takes YYYY-MM-DD, and not "15.02.2026".', valueAfter: '2026-01-01' },
  },
  {
    what: 'keeps the time when only another day is named',
    html: '<input type="datetime-local" aria-label="Field" value="2026-01-01T14:30">',
    text: '2026-02-15',
    holds: '2026-02-15T14:30',
    metadata: { valueAfter: '2026-02-15T14:30' },
  },
  {
    what: 'tells that a range ends before the value',
    html: '<input type="range" max="10" aria-label="Field">',
    text: '50',
    holds: '10',
    metadata: { valueMismatch: true, valueAfter: '10' },
  },
  {
    what: 'sets a colour',
    html: '<input type="color" aria-label="Field">',
    text: '#FF8800',
    holds: '#ff8800',
    metadata: { valueAfter: '#ff8800' },
  },
  {
    what: 'makes a text final',
    html: '<input aria-label="Field" value="old" onchange="document.body.dataset.state = this.value">',
    text: 'new',
    metadata: { elementType: 'text', valueBefore: 'old', valueAfter: 'new' },
    read: 'document.body.dataset.state',
  },
];

describe('set_focused_input_value', () => {
  test.each(SET)('$what', async ({ html, text, holds = text, metadata, read }) => {
    await show(html);
    // The action takes no target but works on whatever has the focus, so the test has to place it.
    // The reference from show() is of no use here.
    await page.focus('[aria-label=Field]');
    const set = await act('set_focused_input_value', { value: text });
    // A select shows the text of its option to people and holds the value. So 'medium' has to end
    // up as 'm' in the page, while the answer says 'Medium'.
    expect(await page.evaluate(read ?? 'document.querySelector("input").value')).toBe(holds);
    expect(set.metadata).toMatchObject(metadata);
    if (!metadata.error) expect(set.metadata?.error).toBeUndefined();
    if (!metadata.valueMismatch) expect(set.metadata?.valueMismatch).toBeUndefined();
  });

  // The hidden text area passes its text on to the visible element and goes back to two spaces.
  // Its own value is therefore the same before and after, and reporting it would tell the agent
  // that nothing was written. The answer leaves both values out.
  test('tells no value where people see another text than the field holds', async () => {
    await show(`<pre></pre><textarea aria-label="Field" style="opacity:0"
      oninput="document.querySelector('pre').textContent += this.value.trim(); this.value = '  '">  </textarea>`);
    await page.focus('textarea');
    const { metadata } = await act('set_focused_input_value', { value: 'one' });
    expect(await page.innerText('pre')).toBe('one');
    expect([metadata?.valueBefore, metadata?.valueAfter]).toEqual([undefined, undefined]);
  });
});

test('a field under the shade of a dialog says so, whatever holds them both', async () => {
  const ref = await show('<input aria-label="Field" style="position:absolute">');
  // The layer is added after the reference was taken, so the field is known but covered. Both are
  // positioned without a z-index, and then the later one in the document is painted on top. Both
  // also stand in the same form, so the form as a common ancestor must not be taken for proof that
  // the field can be reached.
  await page.evaluate(() => {
    document.forms[0]!.insertAdjacentHTML(
      'beforeend',
      '<p style="position:fixed;inset:0;margin:0;background:#8888">Wait</p>',
    );
  });
  expect((await act('click_at', { ref })).metadata?.error).toContain('lies under p');
});

test('an invented address gives way to the testing address, a wrong or known one stays', async () => {
  const ref = await show('<input type="email" aria-label="Field">');
  // All writes go to the same field, and each replaces the one before. The default screen is one
  // where an account is created; the step text and the screen are what the last two cases vary.
  const write = async (text: string, stepText?: string, screen = 'Create an account') => {
    await act('type_text_at', { ref, text, stepText, screen });
    return page.inputValue('input');
  };
  // An invented address on a sign-up screen is replaced. The others stay as they were typed: a
  // text that is no address, an identity known to the session, an address that the step itself
  // names, and an address typed on a screen about something else.
  expect(await write('jane@example.com')).toBe('tester@inbox.test');
  expect(await write('not an address')).toBe('not an address');
  expect(await write('known@shop.test')).toBe('known@shop.test');
  expect(await write('bob@example.com', 'Enter bob@example.com')).toBe('bob@example.com');
  expect(await write('ann@example.com', undefined, 'Customers')).toBe('ann@example.com');
});

describe('secrets', () => {
  const PASSWORD = '<input type="password" aria-label="Field">';
  // Names no target unless a test adds one, so the engine has to find the password field by
  // itself. The arguments come after the default name and can override it.
  const typeSecret = (args: object = {}) =>
    act('type_project_credential_at', { credentialName: 'shop', ...args });

  test('go into the only password field, and come back in no answer', async () => {
    // The second password field is hidden and must not count, or the choice would not be clear.
    // Compare the last test of this group, where both are visible and the action declines to
    // choose.
    await show(`${PASSWORD}<input type="password" hidden><button>Sign in</button>`);
    const typed = await typeSecret({ pressEnter: true });
    expect(typed.metadata).toMatchObject({ inputType: 'password', typedIntoField: 'Field' });
    expect(typed.metadata).not.toHaveProperty('valueMismatch');
    // The picture is blanked because its encoded data says nothing to a text search. The rest of
    // the answer is searched as one string, so a leak in an unexpected key is found as well.
    expect(JSON.stringify({ ...typed, screenshot: '' })).not.toContain('tr0ub4dor');
    expect(await page.inputValue('input')).toBe(SECRET);
    expect(await page.title()).toBe('sent');
    // What "Show password" does, by changing the field or by putting another into its place.
    await page.evaluate(() => {
      // The clone is a different element of type text, so neither its type nor its identity gives
      // away that it holds a secret. What remains is to compare the value itself, as shownValue()
      // does. The text is written out below because a function evaluated in the page cannot see
      // the constants of the test.
      const shown = document.querySelector('input')!.cloneNode() as HTMLInputElement;
      shown.type = 'text';
      document.querySelector('input')!.replaceWith(shown);
      shown.value = 'tr0ub4dor&3';
      shown.focus();
    });
    // Setting another value makes the answer speak of the value before it, which is the secret at
    // this moment.
    const set = await act('set_focused_input_value', { value: 'other' });
    expect(JSON.stringify(set.metadata)).not.toContain('tr0ub4dor');
  });

  test('stay hidden where the page repeats them, and the words of the page do not', async () => {
    await show(PASSWORD);
    await typeSecret();
    // Repeats the secret in four places that reach an answer by different ways: the address, the
    // text of the page, the console and a dialog. JSON.stringify makes it a valid string literal
    // within the script.
    const repeats = (secret: string) => `{
      const secret = ${JSON.stringify(secret)};
      history.replaceState(null, '', '#' + encodeURIComponent(secret));
      document.body.append('Wrong: ' + secret);
      console.error('Refused', secret);
      alert(secret + ' is wrong');
    }`;
    await page.evaluate(repeats(SECRET));
    const { screenshot: _, ...texts } = await act('snapshot');
    // The replacement names the credential, so the agent learns what stood there without seeing
    // it. The same wording is expected in the snapshot, in the note on the dialog and in the
    // console message.
    const standIn = '(the app shows the project credential shop here, left out of this text)';
    expect(texts).toMatchObject({
      aiSnapshot: expect.stringContaining(`Wrong: ${standIn}`),
      metadata: {
        note: expect.stringContaining(`"${standIn} is wrong"`),
        events: { consoleErrors: [{ text: `Refused ${standIn}` }] },
      },
    });
    // Decoded before the search, because the address carries the secret in its escaped form, which
    // a search for the plain text would miss.
    expect(decodeURIComponent(JSON.stringify(texts))).not.toContain(SECRET);

    await show(`${PASSWORD}<a href="/change-password">Forgot your password?</a>`);
    // This secret is an ordinary word that the page uses itself. Hiding each occurrence would
    // break the link in the snapshot. The value is not put back afterwards, so tests that compare
    // with SECRET have to stand above this line.
    Object.assign(host, { secret: 'password' });
    await typeSecret({ credentialName: 'weak' });
    expect((await act('snapshot')).aiSnapshot).toContain('/change-password');
  });

  test('of digits go where a second factor asks for its code', async () => {
    Object.assign(host, { secret: '482913' });
    const typeInto = async (name: string) => {
      // The first input is the one under test, and its value is what comes back. The second is
      // there because show() looks for something called "Field".
      await show(`<input aria-label="${name}"><input aria-label="Field">`);
      await typeSecret({ label: name, credentialName: 'dana (2)' });
      return page.inputValue('input');
    };
    // Neither input is a password field. The label that asks for a 6-digit code makes the first
    // one acceptable for a secret of six digits, while a code for a discount does not, although
    // the word "code" stands in both.
    expect(await typeInto('Enter the 6-digit code')).toBe('482913');
    expect(await typeInto('Promo code')).toBe('');
  });

  test('go neither into a frame of another site nor where they would be shown', async () => {
    // The port of the local test site is used again under another host name, so that the frame can
    // load a sign-in page that belongs to a different site.
    const { port } = new URL(stand.site.url);
    const ref = await show('<input aria-label="Field"><iframe></iframe>');
    expect((await typeSecret({ ref })).metadata?.error).toContain('is no password field');
    const advertisement = page.frames()[1]!;
    await advertisement.goto(`http://ads.localhost:${port}/sign-in`);
    // The frame now has the only password field. It is refused both when the engine searches for a
    // field and when the reference names it outright, so pointing at it is no way round the rule.
    // The last line makes sure that the error did not come after the typing.
    expect((await typeSecret()).metadata?.error).toContain('only shows in a frame');
    const inFrame = refOf(await act('snapshot', { fullSnapshot: true }), 'textbox "Password"');
    expect((await typeSecret({ ref: inFrame })).metadata?.error).toContain('only shows in a frame');
    expect(await advertisement.inputValue('input[type=password]')).toBe('');
  });

  test('wait for a target when there are two password fields', async () => {
    await show(`${PASSWORD}<input type="password">`);
    expect((await typeSecret()).metadata?.error).toContain('No single password field is visible.');
  });
});

test('5,000 characters arrive fast, between keys that scripts notice', async () => {
  const ref = await show('<textarea aria-label="Field"></textarea>');
  // Remembers how long the text was at the latest keyup. Text that is inserted in bulk causes no
  // key events, so the length at the end is noticed only if a real key follows the last piece.
  await page.evaluate(() => {
    document.addEventListener('keyup', () => {
      document.body.dataset.noticed = String(document.querySelector('textarea')!.value.length);
    });
  });
  // 100 lines of 49 characters and the 99 breaks between them make 4,999 characters. The lines
  // start with their number, so a piece that was lost, doubled or swapped shows in the comparison.
  const text = Array.from({ length: 100 }, (_, line) => `${line} `.padEnd(49, 'x')).join('\n');
  // Key by key it would take half a minute.
  const begin = performance.now();
  await act('type_text_at', { ref, text });
  expect(performance.now() - begin).toBeLessThan(8000);
  expect(await page.inputValue('textarea')).toBe(text);
  expect(await page.getAttribute('body', 'data-noticed')).toBe(String(text.length));
});

describe('a drawn surface', () => {
  const CANVAS = `<canvas aria-label="Field" role="img" width="900" height="500"></canvas>`;
  // Draws the characters on the canvas and keeps them nowhere else, so the picture is the one
  // place where success can be seen. A key with Control changes the title: a drawn surface has no
  // text to select, and selecting everything there could seize the whole drawing.
  const DRAWS = `<script>{
    const pen = document.querySelector('canvas').getContext('2d');
    let text = '';
    pen.font = '30px sans-serif';
    addEventListener('keydown', event => {
      if (event.key.length === 1 && !event.ctrlKey) pen.fillText(text += event.key, 20, 200);
      if (event.ctrlKey) document.title = 'everything selected';
    });
  }</script>`;

  // Three ways for the keys to arrive: with nothing focused, with a transparent layer that catches
  // the click, and through a text area that people cannot see. The listener sits on the window and
  // hears the keys in each case.
  test.each([
    ['without the focus', ''],
    ['under a layer that takes the clicks', '<div style="position:fixed;inset:0"></div>'],
    ['through a hidden text area', '<textarea autofocus style="position:fixed;top:0;opacity:0"></textarea>'],
  ])('takes a text %s', async (_, field) => {
    await show(CANVAS + field + DRAWS);
    if (field.includes('textarea')) await page.focus('textarea');
    const typed = await act('type_text_at', { x: 300, y: 300, text: 'Note' });
    expect(typed.metadata?.error).toBeUndefined();
    expect(await page.title()).toBe('waiting');
  });

  // The same surface without its script. The keys change no pixel, and a picture that stays the
  // same is the sign that the text was lost.
  test('that stays the same has not taken it', async () => {
    await show(CANVAS);
    const typed = await act('type_text_at', { x: 300, y: 300, text: 'Note' });
    expect(typed.metadata?.error).toContain('went nowhere');
  });
});

test('a cell with mentions takes a text behind it, and in place of both', async () => {
  const ref = await show(
    '<div contenteditable><table><tr><td aria-label="Field"><b contenteditable="false">@Ada</b> and <b contenteditable="false">@Bo</b></td></tr></table></div>',
  );
  const text = () => page.innerText('td');
  // The cell ends with a mention that cannot be edited, so the caret has to get behind it. The
  // second write then has to remove the mentions as well, and it uses the same reference, so the
  // cell itself must survive the first.
  await act('type_text_at', { ref, text: '!', clearBeforeTyping: false });
  expect(await text()).toBe('@Ada and @Bo!');
  await act('type_text_at', { ref, text: 'All agree' });
  expect(await text()).toBe('All agree');
});

test('a code editor takes a text for one of its lines, for its end, or in place of all', async () => {
  // A model of an editor that keeps its lines outside the text area. A click picks the line,
  // Shift+Home selects it, and Control+A selects them all; an input then empties the first
  // selected line, removes the others and appends the text. Arrow Right after a selection goes to
  // the last line. Control+End leaves a visible mark in the line, so a writer that uses it to
  // reach the end fails the test.
  await show(`<section onclick="line = event.target.closest('div'); area.focus()">
    <textarea id="area" aria-label="Field" style="opacity:0"></textarea><div>let a</div><div>let b</div><div>let c</div></section><script>
    const lines = () => [...document.querySelectorAll('section div')];
    let line = lines()[0], chosen = [];
    area.onkeydown = ({ key, ctrlKey, shiftKey }) => {
      if (key === 'ArrowRight' && chosen.length > 0) line = lines().at(-1);
      if (ctrlKey && key === 'End') line.textContent += '5F'; // As terminals do, which look the same.
      if (ctrlKey || key.length > 1) chosen = ctrlKey && key === 'A' ? lines() : shiftKey && key === 'Home' ? [line] : [];
    };
    area.oninput = ({ data }) => {
      if (chosen.length > 0) [line] = chosen;
      for (const each of chosen) each === line ? each.textContent = '' : each.remove();
      chosen = [];
      line.textContent += data;
    };
  </script>`);
  const write = async (target: string, text: string, clearBeforeTyping = true) => {
    const ref = refOf(await act('snapshot'), target);
    await act('type_text_at', { ref, text, clearBeforeTyping });
    return page.evaluate(() => [...document.querySelectorAll('section div')].map(each => each.textContent));
  };
  // The three writes build on each other. Naming a line replaces that line alone. Naming the
  // editor without clearing appends to its last line, which makes 'let c end'. Naming it with
  // clearing leaves one line with the new text.
  expect(await write('let b', 'two')).toEqual(['let a', 'two', 'let c']);
  expect(await write('"Field"', ' end', false)).toEqual(['let a', 'two', 'let c end']);
  expect(await write('"Field"', 'new')).toEqual(['new']);
});

/**
 * A layer over the whole box that passes the focus on to an editable span. Enter moves the span's
 * text in front of it as a finished tag, followed by a semicolon, and empties the span. Finished
 * tags are therefore outside the element that gets the next text.
 */
const TAGS = `<p style="position:absolute;inset:0;margin:0" onclick="this.lastChild.focus()"><span contenteditable onkeydown="
  if (event.key === 'Enter') { event.preventDefault(); this.before(this.textContent + ';'); this.textContent = '' }"></span></p>`;

// In both layouts the name "Field" leads to an input that is not the one to type into: one lies
// far outside the window, the other is read-only and covered. The text belongs into the span that
// takes the focus at the click.
test.each([
  [
    'out of sight',
    `<label for="tags">Field</label>${TAGS}<input id="tags" style="position:absolute;left:-9999px">`,
  ],
  [
    'under it',
    `<div role="combobox" tabindex="0" aria-label="Field"><input readonly tabindex="-1"></div>${TAGS}`,
  ],
])('a box for tags with another input %s takes one after the other', async (_, box) => {
  await show(`<section style="position:relative;height:30px">${box}</section>`);
  // The second text must not clear away the first tag. Clearing concerns the span, which is empty
  // again after Enter.
  for (const text of ['red', 'green']) await act('type_text_at', { label: 'Field', text, pressEnter: true });
  expect(await page.innerText('p')).toBe('red;green;');
});

// The counterpart of the test above: here the other input is a field in its own right with a name
// of its own. Lying close by or having kept the focus must not make it the receiver of a text that
// was meant for "Field".
test.each([
  [
    'an input out of sight',
    `<p><input aria-label="Amount"></p><input aria-label="Field" style="position:absolute;left:-9999px">`,
  ],
  [
    'a list that touches it',
    `<p style="margin:0"><input aria-label="Amount"></p><div role="combobox" tabindex="0" aria-label="Field" style="margin-top:-1px">EUR</div>`,
  ],
  [
    'a list that leaves the focus there',
    `<input readonly><div role="combobox" tabindex="0" aria-label="Field" onmousedown="event.preventDefault()">EUR</div><input aria-label="Amount">`,
  ],
])('a field keeps its text when one is typed for %s', async (_, html) => {
  await show(html);
  // Fills the neighbour first, which also leaves the focus there. The next write would overwrite
  // the 12 if it went by the focus alone. What that write answers is not checked here.
  await act('type_text_at', { label: 'Amount', text: '12' });
  await act('type_text_at', { label: 'Field', text: 'USD' });
  expect(await page.inputValue('[aria-label=Amount]')).toBe('12');
});

test('a page that blocks its thread while one types gets an answer in time, and no rest of the text later', async () => {
  const ref = await show(
    `<input aria-label="Field" oninput="if (this.value === 'ab') for (const end = Date.now() + 7000; Date.now() < end;);">`,
  );
  // A rejected call is turned into a value, so it fails at the next line for its missing metadata.
  // The page blocks for seven seconds as soon as it holds 'ab'.
  const typed = await act('type_text_at', { ref, text: 'abcdef' }).catch(error => error);
  expect(typed.metadata?.error).toContain('stopped answering');
  // Leaves time for keys that were still on their way when the action gave up. They would be added
  // to the 'ab' now.
  await page.waitForTimeout(500);
  expect(await page.inputValue('input')).toBe('ab');
});

// Enter makes the page replace 'House' by its own suggestion. In the second case the input is gone
// as well, and the text that now stands in its place is what the answer has to tell, still under
// the name of the field that was typed into.
test.each([
  ['in the field', `this.value = 'Filmhouse'`],
  ['in a cell without one', `this.outerHTML = '<div>Filmhouse</div>'`],
])('tells that the page took its own suggestion %s', async (_, take) => {
  await show(`<input aria-label="Field" role="combobox" onkeydown="if (event.key === 'Enter') ${take}">`);
  const { metadata } = await act('type_text_at', { label: 'Field', text: 'House', pressEnter: true });
  expect(metadata).toMatchObject({ typedIntoField: 'Field', valueAfter: 'Filmhouse' });
});

// Both fields spoil a value with a hyphen, one at each input and the other once the focus leaves.
// The date with slashes contains none and passes untouched, so the same field gets a note for the
// first form and none for the second.
test.each([
  ['mixes up', 'oninput', '02/02/0030'],
  ['drops, once it is left,', 'onblur', ''],
])('a date field that %s all but its own form is not to blame', async (_, on, value) => {
  const ref = await show(
    `<label>Field <input placeholder="MM/DD/YYYY" ${on}="if (this.value.includes('-')) this.value = '${value}'"></label>`,
  );
  const write = async (text: string) => (await act('type_text_at', { ref, text })).metadata;
  expect((await write('2026-12-31'))?.note).toContain('only as the page writes them');
  expect((await write('12/31/2026'))?.note).toBeUndefined();
});

// The browser draws these suggestions outside the document, so a snapshot does not show them.
// 'ber' fits the first two options and not the third; the full stop in the expected text proves
// that the list ends there.
test('tells what the browser itself offers for a text', async () => {
  await show(
    `<input aria-label="Field" list="all"><datalist id="all"><option>Berlin<option>Bern<option>Rome</datalist>`,
  );
  const { metadata } = await act('type_text_at', { label: 'Field', text: 'ber' });
  expect(metadata?.note).toContain('"Berlin", "Bern".');
});

// After Enter a paragraph stands where the field was, and it even contains the typed text. Unlike
// a field that was replaced by its result, this one still exists further down and is empty.
test('a message in the place of its field, which has moved down, is not what the field holds', async () => {
  await show(`<input aria-label="Field" onkeydown="if (event.key === 'Enter') {
    this.insertAdjacentHTML('beforebegin', '<p style=margin:0>You: ' + this.value + '</p>'); this.value = '' }">`);
  const { metadata } = await act('type_text_at', { label: 'Field', text: 'Hello', pressEnter: true });
  expect(metadata?.valueAfter).toBeUndefined();
});

// An empty value makes the input vanish from its cell without leaving anything behind. The text
// nearest to that place is the 95 of the next cell, which must not be reported as the value.
test('what stands around an emptied cell is not what the field holds', async () => {
  const ref = await show(`<table><tr><td><input aria-label="Field" value="Mug"
    onkeydown="if (event.key === 'Enter') this.outerHTML = this.value"><td>95</table>`);
  const { metadata } = await act('type_text_at', { ref, text: '', pressEnter: true });
  expect([await page.innerText('tr'), metadata?.valueAfter]).toEqual(['\t95', undefined]);
});

// The list is recognised either by the state that the field declares or by a controlled list that
// has become visible. Enter chooses nothing in this markup, so the note has to come with and
// without it. Emptying the field closes the list, and the note goes too.
test.each([
  ['says so', `role="combobox" oninput="this.ariaExpanded = this.value !== ''"`],
  ['shows it', `aria-haspopup="listbox" aria-controls="offers" oninput="offers.hidden = this.value === ''"`],
])('tells that a text only searches a list that %s, and nothing is chosen from it yet', async (_, open) => {
  await show(`<input aria-label="Field" ${open}><ul role="listbox" id="offers" hidden></ul>`);
  for (const pressEnter of [false, true])
    expect((await act('type_text_at', { label: 'Field', text: 'Yes', pressEnter })).metadata?.note).toContain(
      'is open',
    );
  expect((await act('type_text_at', { label: 'Field', text: '' })).metadata?.note).toBeUndefined();
});

// The first key opens the search and moves the focus before its character is inserted, so the
// whole word lands there. Such a field would also fit the advice for one that has opened for a
// text, where a click elsewhere enters it. Here that would lose the text; in describeWrite() the
// note on choosing comes later and wins.
test('a text in the search that a list has opened for it is not entered by a click elsewhere', async () => {
  await show(`<div role="combobox" aria-label="Field" tabindex="0" onkeydown="search.hidden = false; search.focus()">Pick</div>
    <input id="search" hidden>`);
  const { metadata } = await act('type_text_at', { label: 'Field', text: 'Plum' });
  expect([await page.inputValue('#search'), metadata?.note]).toEqual([
    'Plum',
    expect.stringContaining('Click an option'),
  ]);
});

// The field declares its list as open until the end. Enter removes it, and a state read before
// that moment must not lead to advice about a list that no longer exists.
test('a search that goes once something is chosen offers no more', async () => {
  await show(`<p>Language</p><input aria-label="Field" role="combobox" aria-expanded="true"
    onkeydown="if (event.key === 'Enter') this.remove()">`);
  const { metadata } = await act('type_text_at', { label: 'Field', text: 'gre', pressEnter: true });
  expect(metadata?.note).toBeUndefined();
});

// The list stays open after a choice, so its state cannot tell whether one was made. The field's
// own text can: it grows from nothing to ' Ham', or from 'Olives' to 'Olives Ham'. Until Enter
// comes, the keys show up in the paragraph beside it and leave the field unchanged.
test.each([
  ['shows nothing yet', ''],
  ['shows another one', 'Olives'],
])('a list of several that %s tells whether one was chosen, although it stays open', async (_, chosen) => {
  await show(`<div role="combobox" aria-haspopup="listbox" aria-expanded="true" aria-label="Field" tabindex="0" style="height:20px"
    onkeydown="if (event.key === 'Enter') this.textContent += ' Ham'; else this.nextSibling.textContent += event.key">${chosen}</div><p></p>`);
  const type = async (pressEnter: boolean) =>
    (await act('type_text_at', { label: 'Field', text: 'Ham', pressEnter })).metadata?.note;
  expect(await type(false)).toContain('nothing is chosen from it yet');
  expect(await type(true)).toBeUndefined();
});

// In the first row the space within 'Mail me' already picks another entry. In the second, Enter
// completes 'Mail' to 'Mail me', which is accepted as what was meant. In the third it picks
// something unrelated. The paragraph collects the keys, so the page visibly reacts whether or not
// the list has changed.
test.each([
  ['Mail me', `event.key === ' ' ? 'Skip' : null`, /shows "Skip" now, not "Mail me"/],
  ['Mail', `event.key === 'Enter' ? 'Mail me' : null`, undefined],
  ['Mail', `event.key === 'Enter' ? 'Skip' : null`, /shows "Skip" now, not "Mail"/],
])('tells what a drawn list has made of the keys for "%s", by %s', async (text, chosen, error) => {
  await show(`<div role="combobox" aria-label="Field" tabindex="0" onkeydown="this.textContent = (${chosen}) ?? this.textContent">Choose…</div>
    <p></p><script>addEventListener('keydown', ({ key }) => { document.querySelector('p').textContent += key })</script>`);
  const { metadata } = await act('type_text_at', { label: 'Field', text, pressEnter: true });
  if (error) expect(metadata?.error).toMatch(error);
  else expect(metadata?.error).toBeUndefined();
});

// The page takes note of a value 200 ms after the input event, as searches do that wait for a
// pause. An Enter that follows the last character at once would find an older, shorter text in
// `read`.
test('Enter comes when the page has looked for the whole text', async () => {
  const ref =
    await show(`<input aria-label="Field" oninput="setTimeout(value => { read = value }, 200, this.value)"
    onkeydown="if (event.key === 'Enter') document.body.dataset.taken = read">`);
  await act('type_text_at', { ref, text: '12/24/2026', pressEnter: true });
  expect(await page.evaluate(() => document.body.dataset.taken)).toBe('12/24/2026');
});

// The field is 20 pixels wide, and its arrows take up all but the 5 pixels at the side where the
// text begins. A click in the middle, at about 10, would hit them in both directions: 10 is more
// than 5 and less than 15. The click has to go to the left edge for one direction and to the right
// edge for the other.
test.each(['ltr', 'rtl'])('typing into a small %s field does not press its arrows', async direction => {
  const isOnArrows = direction === 'ltr' ? 'event.offsetX > 5' : 'event.offsetX < 15';
  const arrows = `if (${isOnArrows}) document.title = 'stepped'`;
  const ref = await show(
    `<input aria-label="Field" value="0" dir="${direction}" style="width: 20px" onmousedown="${arrows}">`,
  );
  await act('type_text_at', { ref, text: '30' });
  expect([await page.inputValue('input'), await page.title()]).toEqual(['30', 'waiting']);
});
