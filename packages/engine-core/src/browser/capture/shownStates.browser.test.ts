import { beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const { openSession, service } = openAgentBrowser();
const { act, sessionId } = openSession();

beforeAll(async () => {
  await act('navigate', { url: '/obstacles/toast' });
});

const menu = (entries: string, style = '') =>
  `<style>.menu { position: absolute; z-index: 5; background: white; color: black } ${style}</style><ul class="menu">${entries}</ul>`;

test.each<[what: string, html: string, lines: string[]]>([
  [
    'what attributes say, whatever the element is',
    `<div aria-disabled="true">Paste here</div><ul><li aria-selected="true">Blue</li><li aria-selected="false">Red</li></ul>
     <nav><a href="/" aria-current="page">Home</a></nav><div><span style="display:inline-block" aria-pressed="true">Bold</span> x</div>
     <table><tr><td aria-selected="true">B2</td><td>C2</td></tr></table>
     <label><input type="checkbox" checked style="display:none"><b>Dark</b></label>`,
    [
      '- generic [disabled]: Paste here',
      '- listitem [selected]: Blue',
      '- link "Home" [current=page]:',
      '- generic [pressed]: Bold',
      '- cell "B2" [selected]',
      '- generic [checked]: Dark',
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
    'no box to tick that is called selected and is not, nor a text that a field hides',
    `<style>.menu li { cursor: pointer } .menu li + li { cursor: default }</style>
     <p><input type="radio" class="is-selected"><input><input></p><ul class="menu"><li>Copy</li><li style="opacity:0">Undo</li></ul>`,
    [],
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
    'nothing where there is only one sign',
    `<ol style="display:flex"><li><a href="/">Shop</a></li><li><a href="/l">Lamps</a></li><li style="color:#aaa">Table lamp</li></ol>
     <ul><li style="opacity:.4;text-decoration:line-through">Buy milk</li><li>Buy bread</li></ul>
     <p><b class="disabled">Old</b><b>New</b></p><p><b class="active">One</b><b>Two</b></p>
     <p><b class="inactive" style="color:red">Three</b><b>Four</b></p>
     <p><b class="active:bold" style="color:red">Five</b><b class="disabled:pale" style="color:#aaa">Six</b><b>Seven</b>
       <b class="text-current" style="color:red">Eight</b></p>`,
    [],
  ],
])('tells %s', async (_, html, lines) => {
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  const { aiSnapshot = '' } = await act('snapshot');
  const marked = aiSnapshot
    .split('\n')
    .filter(line => /\[(?:disabled|selected|current|pressed|checked|looks|column)/.test(line));
  expect(marked.map(line => line.replace(/ \[(?:ref|cursor)=\w+\]/g, '').trim())).toEqual(lines);
});

test('a click on a greyed entry that does nothing says so', async () => {
  const html = menu(
    '<li onclick="this.remove()">Copy</li><li class="disabled">Undo</li>',
    '.disabled { color: #aaa }',
  );
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  expect((await act('click_at', { label: 'Undo' })).metadata?.note).toContain('li "Undo" is greyed out');
  expect((await act('click_at', { label: 'Copy' })).metadata?.note).toBeUndefined();
});

test('tells that a menu has gone beyond the edge of a smaller window', async () => {
  const html = `<style>@media (max-width: 600px) { nav { position: fixed; left: -300px; width: 200px } }</style><nav><a href="/a">Inbox</a> <a href="/b">Sent</a></nav><p>Mail</p>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  expect((await act('snapshot')).aiSnapshot).not.toContain('hidden');
  const { aiSnapshot } = await act('switch_layout', { width: 390, height: 844 });
  await act('switch_layout', { width: 1280, height: 720 });
  expect(aiSnapshot).toContain('[looks=hidden]');
});
