/*
 * Puts small pages into a live browser and compares the states that a snapshot tells, such as
 * selected, disabled or hidden, with what a person would see there. The table of cases looks only
 * at the lines that carry a state, so an empty list means that nothing may be marked. The tests
 * after it change a page by scripts or actions and check the next answer. They share one session
 * and its page, so each puts in its own content first. What the session was told before can shape
 * a later answer, which is why some tests ask for a full snapshot.
 */
import { beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const { openSession, service } = openAgentBrowser();
/**
 * One session serves all tests, in the order in which they stand here. Page, window size and
 * scroll position carry over from one test to the next unless a test sets them itself.
 */
const { act, sessionId } = openSession();

// Loads a page once, only to have a document whose body the tests can replace. Replacing the
// body's content does not reset the document, so what hangs on that outlives a single test.
beforeAll(async () => {
  await act('navigate', { url: '/obstacles/toast' });
});

/**
 * Builds a list that floats above the page with colours of its own, so that greyed or chosen
 * entries can be told from the black on white of the others. The case's own rules come last in the
 * sheet and thus win over the menu's where both are equally specific.
 */
const menu = (entries: string, style = '') =>
  `<style>.menu { position: absolute; z-index: 5; background: white; color: black } ${style}</style><ul class="menu">${entries}</ul>`;

// Each case gives the end of the title, the HTML and the marked lines in outline order. Many hold
// a lookalike that must stay unmarked, so a change for one case can break another. In the calendar
// case cells are 50px wide: the bar at 102px, 96px wide, covers the third and fourth cell of the
// week that begins on 29, hence 31-1. The one that begins in the cell of day 6 is 140px wide and
// so ends in that of day 8. Gym stays within its day and gets no mark.
test.each<[what: string, html: string, lines: string[]]>([
  [
    'what attributes say, whatever the element is',
    `<div aria-disabled="true">Paste here</div><ul><li aria-selected="true">Blue</li><li aria-selected="false">Red</li></ul>
     <nav><a href="/" aria-current="page">Home</a></nav><div><span style="display:inline-block" aria-pressed="true">Bold</span> x</div>
     <table><tr><td aria-selected="true">B2</td><td>C2</td></tr></table>
     <label><input type="checkbox" checked style="display:none"><b>Dark</b></label>
     <p style="padding:3px"><input type="radio" id="big" checked style="display:none"><label for="big">Big</label></p>`,
    [
      '- generic [disabled]: Paste here',
      '- listitem [selected]: Blue',
      '- link "Home" [current=page]:',
      '- generic [pressed]: Bold',
      '- cell "B2" [selected]',
      '- generic [checked]: Dark',
      '- paragraph [checked]: Big',
    ],
  ],
  [
    'greyed entries of a menu',
    menu(
      '<li>Copy</li><li class="off"><span>Undo</span> <i>Ctrl+Z</i></li><li>Cut</li>',
      'li { cursor: pointer } .off { color: #aaa; cursor: default }',
    ),
    ['- listitem [looks=disabled]: Undo Ctrl+Z'],
  ],
  [
    'the real list below one that the page draws, and not that one',
    `<div role="group" style="position:relative;width:200px;height:30px"><select style="position:absolute;left:0;top:0;width:200px;height:30px;opacity:0;pointer-events:none">
      <option>Austria</option><option>Belgium</option></select><p style="margin:0">Austria</p></div>`,
    ['- combobox [looks=hidden]:', '- option "Austria" [selected]'],
  ],
  [
    'greyed entries of a menu without the pointing hand',
    menu('<li>Copy</li><li class="isDisabled">Undo</li><li>Cut</li>', '.isDisabled { color: #aaa }'),
    ['- listitem [looks=disabled]: Undo'],
  ],
  [
    'a greyed entry among others that are greyed too',
    menu(
      `<li>Insert</li>${'<li class="off">Undo</li>'.repeat(6)}<li class="off">Merge</li>`,
      'li { cursor: pointer } .off { color: #aaa; cursor: default }',
    ),
    [...Array(6).fill('- listitem [looks=disabled]: Undo'), '- listitem [looks=disabled]: Merge'],
  ],
  [
    'no chosen entry as greyed out because it is white on a colour, and only the others show the hand',
    menu(
      '<li class="on">is</li><li>contains</li><li>matches</li>',
      'li { cursor: pointer } .on { color: white; background: #1980d4; cursor: default }',
    ),
    [],
  ],
  [
    'no pale hint beside a button',
    menu(
      '<li class="hint">Press F1 for help</li><li class="button">Close</li><li class="button">Next</li>',
      '.button { cursor: pointer } .hint { color: #aaa }',
    ),
    [],
  ],
  [
    'no pale captions of fields',
    menu(
      '<li><i>URL</i><input></li><li>Copy</li><li>Cut</li>',
      'li { cursor: pointer } i { color: #aaa; cursor: default }',
    ),
    [],
  ],
  [
    'no caption that lies over the list which it names',
    `<div style="position:relative;color:black"><div style="position:absolute;z-index:1;color:#888">Kind</div>
       <div><div role="combobox" aria-label="Kind" style="padding-top:20px;cursor:pointer">Poems</div><input aria-hidden="true" value="poems"></div></div>`,
    [],
  ],
  [
    'greyed buttons that take no clicks',
    `<a class="b" style="opacity:.4;pointer-events:none">Undo</a><a class="b">Save</a>`,
    ['- generic [looks=disabled]: Undo'],
  ],
  [
    'the chosen entry of a menu, and not that under the pointer',
    menu(
      '<li class="not-selected">Name</li><li class="active">Size</li><li class="selected">Date</li><li>Kind</li>',
      '.active { background: gold } .selected { font-weight: bold } .not-selected { color: #333 }',
    ),
    ['- listitem [looks=selected]: Date'],
  ],
  [
    'which page of a menu is open as the menu says it, where all entries have the name of its style',
    `<style>.is-active { color: red }</style><ul><li><a class="css-1x-link-linkActive is-active" aria-current="page" href="/a">Posts</a></li>
     <li><a class="css-1x-link-linkActive" href="/b">Tags</a></li><li><a class="css-1x-link-linkActive" href="/c">Users</a></li></ul>`,
    ['- link "Posts" [current=page]:'],
  ],
  [
    'which filter is chosen, though a pager beside the filters tells its open page',
    `<style>.active { color: red }</style><div><div class="chip active">Open</div><div class="chip">Closed</div>
     <div class="pager"><a aria-current="page" href="/1">1</a></div></div>`,
    ['- generic [looks=selected]: Open', '- link "1" [current=page]:'],
  ],
  [
    'which chips are chosen where only a layer of colour tells, and no field that is in use',
    `<style>span, p { position: relative } i { position: absolute; inset: 0; background: blue; opacity: 0 } .selected i { opacity: 0.1 }</style>
     <div><span class="selected"><i></i>Mon</span> <span><i></i>Tue</span></div><p class="selected"><i></i>Car <input></p><p><i></i>Plate <input></p>`,
    ['- generic [looks=selected]: Mon'],
  ],
  [
    'no box to tick that is called selected and is not, nor a text that a field hides as greyed out',
    `<style>.menu li { cursor: pointer } .menu li + li { cursor: default }</style>
     <p><input type="radio" class="is-selected"><input><input></p><ul class="menu"><li>Copy</li><li style="opacity:0">Undo</li></ul>`,
    ['- listitem [looks=hidden]: Undo'],
  ],
  [
    'the chosen row and cell of a table that tells them by colours',
    `<style>.current { background: gold } .is-active { outline: 2px solid blue }</style>
     <table><tr><td>Ada</td><td>1</td></tr><tr class="current"><td class="is-active">Bo</td><td>2</td></tr></table>`,
    ['- row [looks=current]:', '- cell "Bo" [looks=selected]'],
  ],
  [
    'the cell of a sheet with a frame drawn over it',
    '<table><tr><td>Ada</td><td class="current">Lamp</td></tr><tr><td>Bo</td><td>Sofa</td></tr></table>',
    ['- cell "Lamp" [looks=current]'],
  ],
  [
    'the columns of cells that span several, or stand behind such',
    `<table><tr><td>Mon</td><td>Tue</td><td>Wed</td><td>Thu</td></tr>
     <tr><td rowspan="2">8</td><td colspan="2">Tour</td><td>Choir</td></tr><tr><td></td><td style="display:none">Run</td><td>Gym</td><td></td></tr>
     <tr><td colspan="4">Free</td></tr></table>`,
    ['- cell "Tour" [column=2-3]', '- cell "Choir" [column=4]', '- cell "Gym" [column=3]'],
  ],
  [
    'the days of what lies over the calendar of a month, or begins in one of its cells',
    `<style>div[role=row] { display: flex; position: relative } [role=cell] { width: 50px; height: 50px } p { position: absolute; margin: 0; top: 20px }</style>
     ${[29, 5, 12]
       .map(first => {
         const days = [0, 1, 2, 3, 4, 5, 6].map(day => ((first + day - 1) % 31) + 1);
         const fair = '<p style="width:140px"><i>Fair</i></p>';
         const cells = days.map(
           day =>
             `<div role="cell"><b>${day}</b>${day === 6 ? fair : ''}${day === 9 ? '<p>Gym</p>' : ''}</div>`,
         );
         return `<div role="row">${cells.join('')}${first === 29 ? '<p style="left:102px;width:96px">Trip</p>' : ''}</div>`;
       })
       .join('')}`,
    ['- paragraph [calendar-day=31-1]: Trip', '- paragraph [calendar-day=6-8]: Fair'],
  ],
  [
    'the rows that lie under a fixed bar for good, and not those that one scroll brings out',
    `<style>body { margin: 0 } li { height: 30px } header, footer { position: fixed; left: 0; right: 0; height: 70px; background: #eee } header { top: 0 } footer { bottom: 0 }</style>
     <header>Shop</header><ul style="margin: 0">${[...Array(40)].map((_, index) => `<li>Row ${index + 1}</li>`).join('')}</ul><footer>Total</footer>`,
    ['- listitem [looks=covered-by-bar]: Row 1', '- listitem [looks=covered-by-bar]: Row 2'],
  ],
  [
    'nothing that only holds the fixed bar, or scrolls up from under it',
    `<style>body { margin: 0 } header { position: fixed; top: 0; left: 0; right: 0; height: 60px; background: #eee } li { height: 30px }</style>
     <div style="position: fixed; inset: 0; overflow: auto; display: flex; flex-direction: column-reverse"><ul>${'<li>Hello</li>'.repeat(60)}</ul></div>
     <div style="height: 60px"><header>Chat</header></div>`,
    [],
  ],
  [
    'a drawer that waits beside the window',
    '<div style="position:fixed;left:100%;width:200px;height:200px"><p>Open</p><p>Save</p></div><p>Text</p>',
    ['- generic [looks=hidden]:'],
  ],
  [
    'a menu that waits beyond the edge',
    '<div style="position:absolute;left:-900px"><b>Open</b> <b>Save</b></div><p style="position:absolute;left:-900px;width:1px">Skip</p><p>Draw</p>',
    ['- generic [looks=hidden]: Open Save'],
  ],
  [
    'a closed dialog and a message that wait without colour, but no buttons that come out under the pointer',
    `<div style="opacity:0;pointer-events:none"><h2>Edit</h2><button>Save</button></div><p style="opacity:0">Saved</p><p><button>Send</button> <i style="opacity:0">Sent</i></p>
     <p>Bo <span style="opacity:0"><button>Delete</button></span></p><p>Photo <span style="opacity:0"><input type="file"></span></p>`,
    ['- generic [looks=hidden]:', '- paragraph [looks=hidden]: Saved', '- generic [looks=hidden]: Sent'],
  ],
  [
    'a menu that was moved out by all of its width',
    '<nav style="position:fixed;top:0;left:0;width:220px;height:100%;transform:translateX(-100%)"><a href="/a">Offers</a><a href="/b">Stores</a></nav><p>Bread</p>',
    ['- navigation [looks=hidden]:'],
  ],
  [
    'the slides beside the one that shows, but neither what people scroll to nor a popup that is placed elsewhere',
    `<style>.frame { width: 300px; overflow: hidden } .row { display: flex } .row > * { flex: 0 0 300px }</style>
     <div class="frame"><div class="row" style="transform:translateX(-300px)"><div>Lamp</div><div>Sofa</div><div>Desk</div></div></div>
     <div class="frame"><div class="row" style="overflow:auto"><div>Monday</div><div>Tuesday</div><div>Friday</div></div><div style="position:absolute;left:400px">Popup</div></div>`,
    ['- generic [looks=hidden]: Lamp', '- generic [looks=hidden]: Desk'],
  ],
  [
    'a folded section, but no popup that has its place beside it',
    `<div style="max-height:0;overflow:hidden"><p>30 days</p><a href="/f">Form</a></div>
     <div style="height:0;overflow:hidden"><p style="position:absolute">Popup</p></div><ul style="transform:scale(0)"><li>Copy</li><li>Cut</li></ul>`,
    ['- generic [looks=hidden]:', '- list [looks=hidden]:'],
  ],
  [
    'what a closed section cuts off below, be it paragraphs or the last lines of one',
    `<div style="height:60px;overflow:hidden"><p>Wool</p><p>Wash cold</p><p>Made in Bern</p></div>
     <p style="width:90px;height:40px;overflow:hidden">${'Soft and warm. '.repeat(9)}</p><p style="width:90px;height:40px;overflow:hidden">Soft</p>`,
    [
      '- paragraph [looks=hidden]: Wash cold',
      '- paragraph [looks=hidden]: Made in Bern',
      `- paragraph [looks=cut-off]: ${'Soft and warm. '.repeat(9).trim()}`,
    ],
  ],
  [
    'the entries above and below the one that a dial shows, but not the column that is frozen beside a table',
    `<div style="height:40px;overflow:hidden"><div style="transform:translateY(-40px)"><p style="margin:0;height:40px">May</p><p style="margin:0;height:40px">June</p><p style="margin:0;height:90px">July</p></div></div>
     <div style="height:40px;overflow:hidden"><p>Ann</p><p>Bo</p><p>Cy</p></div><div style="height:40px;overflow:auto"><p>1</p><p>2</p><p>3</p></div>`,
    ['- paragraph [looks=hidden]: May', '- paragraph [looks=hidden]: July'],
  ],
  [
    'all that a splash screen hides which never goes, and not the message above it',
    `<div id="splash" style="position:fixed;inset:0;z-index:5;background:#234"><i>Loading</i></div><main><h1>Shop</h1><p style="height:3000px">Lamps</p></main>
     <footer>Imprint</footer><p role="alert" style="position:fixed;z-index:9;left:0;top:0;width:90%;height:40px">Offline</p>`,
    ['- main [looks=hidden]:', '- contentinfo [looks=hidden]: Imprint'],
  ],
  [
    'nothing of a page that scrolls over a picture behind it',
    `<style>body { margin: 0 } #picture { position: fixed; inset: 0; background: #9cf; z-index: -1 } section { height: 100vh }</style><div id="picture"></div>
     <section><h1>Hotel</h1></section><section><h2>Rooms</h2></section><footer>Imprint</footer>`,
    [],
  ],
  [
    'nothing of a page that scrolls over its first screen',
    `<div style="position:fixed;inset:0;background:#9cf"><h1>Hotel</h1></div><main style="padding-top:100vh"><h2 style="position:relative">Rooms</h2></main>`,
    [],
  ],
  [
    'nothing below a shade, or below a first screen that scrolls away',
    `<div style="position:fixed;inset:0;z-index:5;background:rgba(0,0,0,.5)"><b>Edit</b></div><main><h1>Shop</h1></main>
     <section style="position:absolute;top:0;left:0;width:100%;height:100vh;background:#fff"><b>Hello</b></section><p style="height:3000px">Lamps</p>`,
    [],
  ],
  [
    'nothing of what opens over a page that fills the window',
    `<style>body { margin: 0 }</style><div style="min-height:100vh;background:#fff"><h1>Shop</h1></div>
     <div><p role="alert" style="position:fixed;left:0;top:0">Saved</p></div><section><div role="dialog" style="position:fixed;inset:100px;background:#eee">Edit</div></section>
     <div style="position:fixed;inset:16px;pointer-events:none"><p style="pointer-events:auto;margin:0 250px">Sent</p></div>`,
    [],
  ],
  [
    'nothing of a page whose parts are as large as the window',
    `<style>section { height: 100vh; background: #fff; display: flex }</style><main style="position:absolute;inset:0;overflow:auto">
     <section><b>Shop</b></section><section><b>Prices</b></section></main>`,
    [],
  ],
  [
    'nothing of a map that people drag',
    `<div style="width:600px;height:300px;overflow:hidden;position:relative;cursor:grab"><button>Bern</button><button style="position:absolute;left:900px">Rome</button></div>`,
    [],
  ],
  [
    'nothing of a page that is held still while a dialog is open',
    `<style>body { overflow: hidden }</style><p style="height:3000px">Top</p><p>End</p><div role="dialog" style="position:fixed;inset:99px">Cookies</div>`,
    [],
  ],
  [
    'the panel that lies below another one, but not the picture below a clear text',
    `<article style="position:relative;z-index:0;height:99px"><div style="position:absolute;inset:0;z-index:-1"><b>Log</b><p>Done</p></div><div style="position:absolute;inset:0;background:white"><button></button></div></article>
     <div style="position:relative;z-index:0;height:99px"><div style="position:absolute;inset:0;z-index:-1"><b>Sale</b><p>Lamps</p></div><p>Buy</p></div>`,
    ['- generic [looks=hidden]:'],
  ],
  [
    'what nobody sees in a frame',
    `<iframe srcdoc="<nav style='position:fixed;left:-300px;width:200px'><a href='/a'>Inbox</a> <a href='/b'>Sent</a></nav><p>Mail</p>"></iframe>
     <div style="height:0;overflow:hidden"><iframe srcdoc="<p>Chat</p>"></iframe></div>`,
    ['- navigation [looks=hidden]:', '- iframe [looks=hidden]:'],
  ],
  [
    'the slide and the cover that are faded, and not what they lie on',
    `<div style="position:relative;height:90px"><div style="position:absolute;inset:0"><b>Summer</b><p>Hats</p></div>
       <div style="position:absolute;inset:0;opacity:0"><b>Winter</b><p>Caps</p></div></div>
     <div style="position:relative"><div style="position:absolute;inset:0;opacity:0;pointer-events:none"><b>Wait</b><p>Loading</p></div><p>12 orders</p><p>3 new</p></div>
     <style>li::before { counter-increment: n; content: counter(n) ' of 2 ' }</style>
     <div style="opacity:0;pointer-events:none"><h2>Choose a colour</h2><ol><li>Dark blue</li><li>Light green</li></ol></div>
     <button style="position:relative"><i>Save 1</i><i style="position:absolute;inset:0;opacity:0">Save 2</i></button>`,
    [...Array(3).fill('- generic [looks=hidden]:'), '- generic [looks=hidden]: Save 2'],
  ],
  [
    'nothing that people reach by scrolling back from where a chat or an Arabic page begins',
    `<div style="height:90px;overflow:auto;display:flex;flex-direction:column-reverse">${'<div style="flex:none;height:300px"><b>Ann</b><p>Hello</p></div>'.repeat(3)}</div>
     <div dir="rtl" style="overflow:auto;display:flex">${'<div style="flex:none;width:900px"><b>Lamp</b><p>9</p></div>'.repeat(3)}</div>`,
    [],
  ],
  [
    'no button that shows an icon in place of its words',
    `<style>button { overflow: hidden; width: 32px; height: 32px; text-indent: -999em } span { display: inline-block; width: 0 } span::before { content: ''; position: absolute; width: 9px; height: 9px; border: solid }</style>
     <button aria-label="Next month"><span>Next month</span></button><button><span>Last month</span></button>`,
    [],
  ],
  [
    'nothing of a long page that comes out when somebody scrolls on',
    '<p style="height:600px">Lamps</p><section style="height:400px;opacity:0"><h2>Prices</h2><p>9</p></section>',
    [],
  ],
  [
    'nothing of the options of a list that only does without an effect',
    `<style>.c { color: #4b5563 } li { cursor: pointer }</style><div class="c" style="color:black"><h1>Rentals</h1></div>
     <div class="c ripple-disabled" style="position:absolute;z-index:9;background:white"><ul role="listbox"><li role="option"><span>Van</span></li><li role="option"><span>Estate</span></li></ul></div>`,
    [],
  ],
  [
    'nothing of a ticked box in a part that is folded up',
    '<details><summary>Extras</summary><label><input type="checkbox" checked> Late</label></details>',
    [],
  ],
  [
    'nothing of a box to tick that is not ticked, whatever the part around it is called',
    `<form><div class="input-city"><label>City <input></label></div>
     <div class="input-active" style="color:blue"><label>Active <input type="checkbox"></label></div></form>`,
    [],
  ],
  [
    'nothing of an application that is fixed to the window, whatever is around it',
    '<div style="overflow:hidden"><main><div style="position:fixed;inset:0"><h1>Orders</h1><p>12</p></div></main></div>',
    [],
  ],
  [
    'a chosen tag beside the other things of a toolbar',
    `<style>.checked { color: red }</style><div><div><button>New</button></div><div><button>Export</button></div><div><a href="/">Help</a></div><div><span class="checked">Mon</span></div><div><span>Tue</span></div></div>`,
    ['- generic [looks=selected]: Mon'],
  ],
  [
    'nothing where there is only one sign',
    `<ol style="display:flex"><li><a href="/">Shop</a></li><li><a href="/l">Lamps</a></li><li style="color:#aaa">Table lamp</li></ol>
     <ul><li style="opacity:.4;text-decoration:line-through">Buy milk</li><li>Buy bread</li></ul>
     <p><b class="disabled">Old</b><b>New</b></p><p><b class="active">One</b><b>Two</b></p>
     <p><b class="inactive" style="color:red">Three</b><b>Four</b></p>
     <p><b class="tab-after-selected" style="color:red">Four</b><b class="active:bold" style="color:red">Five</b><b class="disabled:pale" style="color:#aaa">Six</b><b>Seven</b>
       <b class="text-current" style="color:red">Eight</b></p>`,
    [],
  ],
])('tells %s', async (_, html, lines) => {
  // JSON.stringify turns the markup, with its quotes and line breaks, into a valid script literal.
  // Script elements that come in through innerHTML do not run, while inline handlers do, so tests
  // that need more behaviour add it by a script of their own.
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  const { aiSnapshot = '' } = await act('snapshot');
  // The pattern leaves out the closing bracket because some marks carry a value, as in
  // [current=page] or [column=2-3]. Marks that are not listed here, such as [editable], go
  // unnoticed by the cases above, so a new kind of state must be added before a case can expect
  // it.
  const marked = aiSnapshot
    .split('\n')
    .filter(line => /\[(?:disabled|selected|current|pressed|checked|looks|column|calendar-day)/.test(line));
  // References and cursor marks are cut out, as they are not what the cases are about: "- generic
  // [looks=hidden] [ref=e5]: Lamp" becomes "- generic [looks=hidden]: Lamp". Trimming drops the
  // indentation too, so the order of the lines is compared but not their nesting.
  expect(marked.map(line => line.replace(/ \[(?:ref|cursor)=\w+\]/g, '').trim())).toEqual(lines);
});

// Scrolling by a script changes neither an element nor an attribute, so the outline must follow
// the scroll position itself. Each slide is as wide as the frame: at 0 Lamp fills it, at 300 Sofa
// does.
test('tells which slide shows after a script has scrolled to the next', async () => {
  const slides = ['Lamp', 'Sofa', 'Desk'].map(name => `<div style="flex:0 0 300px">${name}</div>`).join('');
  // The button must follow the frame without a space between them, or previousSibling would be a
  // text node and the click would scroll nothing.
  const html = `<div style="width:300px;overflow:hidden;display:flex">${slides}</div><button onclick="this.previousSibling.scrollLeft += 300">Next</button>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // Finds the first generic whose reference follows at once. A slide out of sight has its looks
  // mark in between and does not match, so the word found is that of the slide that shows.
  const seen = ({ aiSnapshot = '' }) => /generic \[ref=\w+\]: (\w+)/.exec(aiSnapshot)?.[1];
  expect(seen(await act('snapshot'))).toBe('Lamp');
  // The whole outline is asked for, because an ordinary answer may tell only what has changed.
  expect(seen(await act('click_at', { label: 'Next', fullSnapshot: true }))).toBe('Sofa');
});

// The class names k1 and k2 say nothing, and only k1 has a style. That Done is chosen can be told
// only because it takes over the look that All had before the click.
test('tells which entry a click has chosen by the colours that another one had, and no field that is only in use', async () => {
  const button = (name: string, look: string) => `<button class="px-2 ${look}">${name}</button>`;
  const html = `<style>.k1 { background: black; color: white } .in-focus { color: blue }</style><nav>${button('All', 'k1')}${button('Open', 'k2')}${button('Done', 'k2')}</nav>
    <p class="in-focus"><input aria-label="Name"></p><p><input aria-label="City"></p>`;
  // The handler swaps the class names of two elements. For a button these are the one with k1 and
  // the one clicked, so Done gets "px-2 k1" and All gets "px-2 k2". For a field they are the
  // paragraph with in-focus and the paragraph around the field.
  await service.evaluate(
    sessionId,
    `document.body.innerHTML = ${JSON.stringify(html)};
     document.body.onclick = ({ target }) => {
       const [was, is] = target.localName === 'button' ? ['k1', 'k2'] : ['in-focus', ''];
       const old = document.querySelector('.' + was);
       const entry = is ? target : target.parentElement;
       [old.className, entry.className] = [entry.className, old.className];
     }`,
  );
  // Moves the blue of in-focus from the paragraph of Name to that of City. This is the same kind
  // of swap as between the buttons, but it only shows which field is in use and must not count as
  // a choice.
  await act('click_at', { label: 'City' });
  const { aiSnapshot = '' } = await act('click_at', { label: 'Done', fullSnapshot: true });
  // The lookahead stays within a line, since a dot does not match a line break. So a name is found
  // only if its own line has a looks mark after it, and neither All nor the two fields may have
  // one.
  expect(aiSnapshot.match(/"\w+"(?= .*looks=)/g)).toEqual(['"Done"']);
});

// Several sizes can be chosen at once, as each click switches the class of just one button. The
// marks must be right after every click, though the colour lags behind and the number of unchosen
// buttons to compare with shrinks to none.
test('tells what was just chosen before it has its colour, and once nothing unchosen is left beside it', async () => {
  const sizes = ['S', 'M', 'L'].map(name => `<button>${name}</button>`).join('');
  // The colour waits 0.9 seconds and then takes 0.1 to change. For most of a second after a click
  // the class is already new while the button still has its old colour.
  const html = `<style>button { transition: color .1s .9s } .selected { color: red }</style><p onclick="event.target.classList.toggle('selected')">${sizes}</p>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // Gives the names marked as selected in outline order, whatever the order of the clicks. With no
  // mark at all the match is null, which fails the comparison.
  const chosen = async (label: string) => {
    const { aiSnapshot = '' } = await act('click_at', { label, fullSnapshot: true });
    return aiSnapshot.match(/"\w"(?= .*looks=selected)/g);
  };
  expect(await chosen('S')).toEqual(['"S"']);
  expect(await chosen('M')).toEqual(['"S"', '"M"']);
  // Now all three are red, and no plain button is left from which they could differ. The marks
  // must hold all the same.
  expect(await chosen('L')).toEqual(['"S"', '"M"', '"L"']);
  // A second click takes the class from S again. Its red stays for the length of the delay, but S
  // must no longer be told as selected.
  expect(await chosen('S')).toEqual(['"M"', '"L"']);
});

// Setting aria-hidden takes the page out of what screen readers get, though everybody still sees
// it behind the dialog. An answer that took this for a change of the page would tell sixty entries
// as removed, or all of them once more when they come back.
test('a page that screen readers no longer hear behind a dialog is not told anew', async () => {
  // The handler reaches both parts by their ids, app and ask, which browsers offer as global
  // names. It hides the one from screen readers and opens the other in the same click.
  const html = `<main id="app"><div><p title="Orders"><i>12</i> <i>new</i></p><select><option>All</select><ul>${'<li title="Order"><i>Lamp</i> <b>9</b></li>'.repeat(60)}</ul><button onclick="app.ariaHidden = true; ask.hidden = false">Edit</button></div></main>
    <div id="ask" role="dialog" hidden>Name <input></div>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // The agent must have been told the whole page first, or the answer to the click would have
  // nothing to leave out.
  await act('snapshot', { fullSnapshot: true });
  // Brings the pointer to the button beforehand, so that the step from pointing elsewhere to
  // pointing here is not part of the click's answer.
  await act('hover_at', { label: 'Edit' });
  const { aiSnapshot } = await act('click_at', { label: 'Edit' });
  expect(aiSnapshot).toContain('- dialog');
  // The paragraph, the select box and the entries are all still in sight, so they may be told
  // neither anew nor as removed. Only the dialog is news.
  expect(aiSnapshot).not.toMatch(/paragraph|combobox|listitem|removed/);
});

/** The page moves its list, section or board by itself when somebody turns the wheel. */
const WHEELS: Record<string, string> = {
  'the list': `list.addEventListener('wheel', turn)`,
  'a box around it': `list.parentElement.onwheel = turn`,
  'a component of a framework': `list.__reactProps$1 = { onWheel: turn }; list.addEventListener('wheel', turn, { passive: true })`,
};

// The same list is tried with a listener on itself, with one on the box around it, and with a
// passive one whose handler stands in a property like those in which React keeps an element's
// props. Each time the list cuts off what is too much and has no scroll bar, so only the listener
// shows that the rest can be reached.
test.each(Object.keys(WHEELS))('what follows the wheel is within reach where %s listens to it', async who => {
  const names = ['Ann', 'Bo', 'Cy', 'Di'].map(name => `<p><button>${name}</button></p>`).join('');
  const html = `<main><div id="list" style="height:100px;overflow:hidden"><div>${names}</div></div></main>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // As long as nothing listens to the wheel, Di lies below the 100px of the list and is out of
  // reach. This shows that the mark goes because of the listener added next.
  expect((await act('snapshot')).aiSnapshot).toMatch(/"Di" \[looks=hidden/);
  const turn = `const turn = () => { list.firstChild.style.transform = 'translateY(-70px)' }`;
  // A new listener leaves no trace in the document, whereas the title is a change that can be seen
  // there. The braces keep the constant turn local to this script, so that the next case can
  // declare it again on the same page.
  await service.evaluate(sessionId, `{ ${turn}; ${WHEELS[who]}; list.title = 'Team' }`);
  // Nothing has moved yet. That the list listens to the wheel is enough to take the mark from Di.
  expect((await act('snapshot')).aiSnapshot).not.toContain('hidden');
  // The wheel shifts the content up by 70px, which brings Di in and pushes Ann out at the top. Ann
  // must not be called hidden now, as the list can still be turned.
  const { aiSnapshot = '', metadata } = await act('scroll_at', { label: 'Ann', direction: 'down' });
  expect(aiSnapshot).not.toContain('hidden');
  // The list moves by a transform, so its scroll position stays 0. The action must count as done
  // all the same and carry no note.
  expect(metadata).not.toHaveProperty('note');
});

// The body cuts off everything beyond the window, and the sections move only when the page's
// script answers the wheel. By their places alone, the sections outside the window would look
// unreachable.
test('a page that goes on section by section hides none of them', async () => {
  const body = `<style>body { margin: 0; overflow: hidden } section { height: 100vh }</style>
    <div id="all"><section>Home</section><section>Prices</section><section>Contact</section></div>
    <script>document.addEventListener('wheel', () => { all.style.transform = 'translateY(-100vh)' })</script>`;
  const { context } = service.browserOf(sessionId)!;
  // This page has to be loaded for real, since its script would not run if it came in through
  // innerHTML. The route must stand before the navigation, or the request would go to the server.
  await context.route('**/sections', route => route.fulfill({ contentType: 'text/html', body }));
  await act('navigate', { url: '/sections' });
  // The document itself does not scroll here, only the box within it is shifted by the height of a
  // window. That too is a scroll that worked, so no note is due.
  expect((await act('scroll_document', { direction: 'down' })).metadata).not.toHaveProperty('note');
  const { aiSnapshot } = await act('snapshot', { fullSnapshot: true });
  // Home now lies a full window above the edge, but it must still be told, and without a mark. The
  // session stays on this page from here on, and the tests below only replace its body.
  expect(aiSnapshot).toContain('Home');
  expect(aiSnapshot).not.toContain('hidden');
});

// The page keeps changing before the click has any effect. Whoever takes the first change after a
// click for its result would answer with a turned slide and miss the order.
test('slides that turn by themselves are no answer to a click', async () => {
  const slides = ['Lamp', 'Sofa', 'Desk'].map(name => `<div style="flex:0 0 300px">${name}</div>`).join('');
  const html = `<div style="width:300px;overflow:hidden;display:flex">${slides}</div><button>Buy</button><p>Cart</p>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // Taken while the slides still stand, so that the agent knows the page before it begins to move.
  await act('snapshot');
  // The slides turn every 400ms, to 300, to 600 and back to 0, as 900 % 900 is 0. The order is
  // confirmed only 1200ms after the click, so about two or three turns come before the text that
  // counts.
  const script = `document.querySelector('button').onclick = () => {
    setTimeout(() => { document.querySelector('p').textContent = 'Order placed' }, 1200) };
    setInterval(() => { const row = document.body.firstChild; row.scrollLeft = (row.scrollLeft + 300) % 900 }, 400)`;
  await service.evaluate(sessionId, script);
  expect((await act('click_at', { label: 'Buy', fullSnapshot: true })).aiSnapshot).toContain('Order placed');
});

// Undo has no handler and looks greyed out by its class and its colour together. The note has to
// name the entry, so that the agent learns why nothing happened.
test('a click on a greyed entry that does nothing says so', async () => {
  const html = menu(
    '<li onclick="this.remove()">Copy</li><li class="disabled">Undo</li>',
    '.disabled { color: #aaa }',
  );
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // Undo has to be clicked first: Copy removes itself, and then no plain entry would be left
  // beside which Undo looks pale.
  expect((await act('click_at', { label: 'Undo' })).metadata?.note).toContain('li "Undo" is greyed out');
  // This click does change the page, so there is nothing to explain.
  expect((await act('click_at', { label: 'Copy' })).metadata?.note).toBeUndefined();
});

// A slider made of a plain element has no text, and its position stands only in aria-valuenow. The
// second one lies in a shadow root, where a query on the document does not reach it.
test('tells where a drawn slider stands, also within a component', async () => {
  // Without a height the empty element would take up no room, and nobody could see it.
  const slider = (name: string, value: number) =>
    `<div role="slider" aria-label="${name}" aria-valuenow="${value}" tabindex="0" style="height:9px"></div>`;
  await service.evaluate(
    sessionId,
    `document.body.innerHTML = ${JSON.stringify(`${slider('Size', 50)}<p></p>`)};
     document.querySelector('p').attachShadow({ mode: 'open' }).innerHTML = ${JSON.stringify(slider('Stars', 4))}`,
  );
  const { aiSnapshot } = await act('snapshot');
  // With the m flag the dollar sign stands for the end of a line, so the value must be the whole
  // text of the slider, and 4 cannot pass for the start of a longer number.
  expect(aiSnapshot).toMatch(/slider "Size".*: 50$/m);
  expect(aiSnapshot).toMatch(/slider "Stars".*: 4$/m);
});

// Only the plain div needs the mark. The second editor already has the role of a text box, and
// editable cells, or a paragraph in one, are not to be told as editors. The HTML parser adds the
// missing row and the closing tags of the table.
test('an editor that the page does not call a text box is told as one, as a whole, and no cells', async () => {
  const html = `<p>Notes</p><div contenteditable><p>Buy <b>milk</b></p><p>Sell</p></div><div role="textbox" contenteditable>Ada</div><table><td contenteditable>5<td><p contenteditable>6</table>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  const { aiSnapshot = '' } = await act('snapshot');
  // Collects every line in which the word occurs, so one match too many fails as well. The mark
  // stands once, at the editor, and not at the paragraphs in it; the line ends with a colon
  // because these follow below.
  expect(aiSnapshot.match(/.*editable.*/g)).toEqual([
    expect.stringMatching(/- generic \[editable\] \[ref=\w+\]:$/),
  ]);
});

// The section is a child of the div, but it is drawn in a slot within a hidden paragraph of the
// div's shadow root. Its own ancestors in the document are all visible, so only the way through
// the slots tells that nobody sees it.
test('tells that nobody sees what a component keeps for when it opens', async () => {
  // Both components get open shadow roots, so that the script further down can reach into the
  // div's. The slot of the section is made a block and thereby has a box of its own, which a slot
  // otherwise lacks.
  await service.evaluate(
    sessionId,
    `document.body.innerHTML = '<h1>Order</h1><div><section>Delete it</section></div>';
     const fill = (name, html) => { document.querySelector(name).attachShadow({ mode: 'open' }).innerHTML = html };
     fill('section', '<slot style="display: block"></slot>');
     fill('div', '<p hidden><slot></slot></p>')`,
  );
  expect((await act('snapshot')).aiSnapshot).toContain('[looks=hidden]: Delete it');
  // Opens the component by one attribute inside its shadow root, while the section and its text
  // stay as they were.
  await service.evaluate(sessionId, `document.querySelector('div').shadowRoot.firstChild.hidden = false`);
  // The lookbehind refuses a text whose line has the hidden mark right before the colon, which is
  // just what the first snapshot had.
  expect((await act('snapshot')).aiSnapshot).toMatch(/(?<!hidden\]): Delete it/);
});

// Both lists hold Late before Early in the document, but draw Early on top: one because its column
// runs upwards, the other because an order of -1 comes before the usual 0.
test.each([
  ['a chat that is drawn from the bottom', 'flex-direction: column-reverse', ''],
  ['a list that a style sheet sorts', 'flex-direction: column', 'order: -1'],
])('tells the entries of %s in the order in which people see them', async (_, list, last) => {
  const html = `<ul style="display: flex; ${list}"><li>Late</li><li style="${last}">Early</li></ul>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // The s flag lets the dot run across line breaks, so this compares the order of two lines.
  expect((await act('snapshot')).aiSnapshot).toMatch(/Early.*Late/s);
  // As a block the list is no longer a flex container. Then neither the direction nor the order
  // has any effect, and the entries are drawn, and must be told, as they stand in the document.
  await service.evaluate(sessionId, `document.querySelector('ul').style = 'display: block'`);
  expect((await act('snapshot')).aiSnapshot).toMatch(/Late.*Early/s);
});

// Grids that sort by styles leave their elements where they are and only change top and left. The
// order in the document then says nothing about what people read.
test('tells the rows and columns of a table in their places when it moves them by styles alone', async () => {
  // The rows stand as 3, 1, 2 in the document, so the sorted order expected at the end cannot come
  // about by just following the elements.
  const rows = [3, 1, 2].map(
    n => `<div role="row"><b role="cell">Mug ${n}</b><b role="cell">${n} €</b></div>`,
  );
  const html = `<style>[role] { position: absolute; width: 90px; height: 20px } [role=row] { width: 200px }</style>
    <div role="table" style="width: 200px; height: 90px">${rows.join('')}</div>`;
  // This is the text of a function that runs in the page. It puts each row at its line number
  // times 25px, and each cell at the left edge given for its column.
  const place = `(line, left) => document.querySelectorAll('[role=row]').forEach((row, index) => {
    row.style.top = line[index] * 25 + 'px';
    [...row.children].forEach((cell, column) => { cell.style.left = left[column] + 'px'; });
  })`;
  await service.evaluate(
    sessionId,
    `document.body.innerHTML = ${JSON.stringify(html)}; (${place})([0, 1, 2], [0, 100])`,
  );
  expect((await act('snapshot')).aiSnapshot).toMatch(/Mug 3.*3 €.*Mug 1.*Mug 2/s);
  // Now Mug 3 goes to 50px, Mug 1 to 0 and Mug 2 to 25, which reads 1, 2, 3 from the top. The
  // names move to 100px and the prices to 0, so each price must be told before its name.
  await service.evaluate(sessionId, `(${place})([2, 0, 1], [100, 0])`);
  expect((await act('snapshot')).aiSnapshot).toMatch(/1 €.*Mug 1.*2 €.*Mug 2.*3 €.*Mug 3/s);
});

// Row 1 spans 0 to 30px and lies wholly under the bar of 40px. As the page cannot scroll further
// up than 0, no scrolling ever brings it out. Row 2 ends at 60px and shows in part.
test('tells what lies under a fixed bar wherever people have scrolled, until the bar goes', async () => {
  const rows = [...Array(40)].map((_, index) => `<li style="height: 30px">Row ${index + 1}</li>`).join('');
  const html = `<style>body, ul { margin: 0 } header { position: fixed; top: 0; left: 0; right: 0; height: 40px; background: #eee }</style>
    <header><button onclick="this.parentElement.remove()">Accept</button></header><ul>${rows}</ul>`;
  // An earlier test may have left the window scrolled, so the position is set outright.
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}; scrollTo(0, 0)`);
  expect((await act('snapshot')).aiSnapshot).toMatch(/\[looks=covered-by-bar\].*: Row 1$/m);
  // At 300px other rows pass under the bar, while Row 1 is far above the window. The mark must
  // still go to Row 1, as it depends on where the row can get to and not on where it is now.
  await service.evaluate(sessionId, 'scrollTo(0, 300)');
  expect((await act('snapshot')).aiSnapshot).toMatch(/\[looks=covered-by-bar\].*: Row 1$/m);
  // The bar is fixed and takes no room, so the rows do not move when it goes. Row 1 is told as
  // shown though nothing about the row itself has changed.
  expect((await act('click_at', { label: 'Accept' })).aiSnapshot).toMatch(/\[shown\].*: Row 1$/m);
});

// At a playback rate of 0 an animation counts as running, but its time stands still and it never
// finishes. A snapshot that waited for its end would never come.
test('tells states also while something on the page neither moves nor ends', async () => {
  await service.evaluate(
    sessionId,
    `document.body.innerHTML = '<ul><li>Red</li><li aria-selected="true">Blue</li></ul>';
    for (const row of document.querySelectorAll('li')) row.animate({ top: ['0px', '9px'] }, 900).playbackRate = 0`,
  );
  expect((await act('snapshot')).aiSnapshot).toMatch(/\[selected\].*: Blue/);
});

// People and agents need the order in which the rows will come to rest. Places measured during the
// slide would still give the old order, or a mixed one.
test('tells rows in their new order while they are still sliding there', async () => {
  const rows = ['Ann', 'Bo', 'Cy'].map((name, index) => `<li style="top: ${index * 30}px">${name}</li>`);
  const html = `<style>ul { position: relative } li { position: absolute; height: 30px; width: 90px; transition: top .9s }</style><ul>${rows.join('')}</ul>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  await act('snapshot');
  // Ann goes to 60px, Bo stays at 30 and Cy goes to 0. The move takes 0.9 seconds, so the snapshot
  // right after it meets the rows on their way.
  await service.evaluate(
    sessionId,
    `document.querySelectorAll('li').forEach((row, index) => { row.style.top = 60 - index * 30 + 'px' })`,
  );
  expect((await act('snapshot', { fullSnapshot: true })).aiSnapshot).toMatch(/Cy.*Bo.*Ann/s);
});

// Text from ::before is in no text node, so whether it shows must be judged by the element it
// belongs to. An element with display: contents has no box even when its text is in sight: the
// second paragraph hides such an element, and the third is one whose text shows. So a missing box
// alone decides nothing.
test('tells no text that styles add to what is not shown', async () => {
  const html = `<style>i::before { content: 'Wrong password' } b::before { content: 'Sent' }</style>
    <p style="display: none"><i></i></p><p hidden><i style="display: contents"></i></p><p style="display: contents"><b></b></p>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  const { aiSnapshot } = await act('snapshot');
  expect(aiSnapshot).toContain('Sent');
  expect(aiSnapshot).not.toContain('Wrong');
});

// The style applies only up to a width of 600px. The nav then stands at -300px and is 200px wide,
// so it ends 100px before the left edge.
test('tells that a menu has gone beyond the edge of a smaller window', async () => {
  const html = `<style>@media (max-width: 600px) { nav { position: fixed; left: -300px; width: 200px } }</style><nav><a href="/a">Inbox</a> <a href="/b">Sent</a></nav><p>Mail</p>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  // In the wide window the nav is an ordinary part of the page, so the mark seen later comes from
  // the change of size alone.
  expect((await act('snapshot')).aiSnapshot).not.toContain('hidden');
  const { aiSnapshot } = await act('switch_layout', { width: 390, height: 844 });
  // The size is set back before anything is expected, so that a failure below does not leave the
  // small window to the tests that follow.
  await act('switch_layout', { width: 1280, height: 720 });
  expect(aiSnapshot).toContain('[looks=hidden]');
});

// The message waits either without colour or below the window. It stands at the lower edge, so a
// shift by three times its own height takes it wholly out of sight.
test.each(['opacity: 0', 'transform: translateY(300%)'])(
  'tells a message that stands ready with %s and comes into sight for a second',
  async style => {
    // Without the class the message comes in within 0.2 seconds, and after one second the class
    // returns and takes it away. An answer drawn only from how the page ends up would miss it.
    const html = `<style>.ready { ${style}; transition: all .2s } div { position: fixed; bottom: 0; padding: 9px }</style>
      <button onclick="const { classList } = this.nextElementSibling; classList.remove('ready'); setTimeout(() => classList.add('ready'), 1000)">Add</button><div class="ready">Added</div>`;
    await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
    // The message must be known as hidden first, so that its coming into sight is a change.
    expect((await act('snapshot')).aiSnapshot).toContain('[looks=hidden]');
    const { aiSnapshot } = await act('click_at', { label: 'Add' });
    expect(aiSnapshot).toContain(': Added');
    // Even if the message is on its way out again when the answer is made, it has to be told as
    // something that was seen.
    expect(aiSnapshot).not.toContain('[looks=hidden]');
  },
);
