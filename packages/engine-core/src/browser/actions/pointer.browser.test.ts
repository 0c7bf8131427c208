/*
 * Drives the pointer actions of the agent browser against small pages and checks two things: what
 * the page received and what the answer tells the agent. A test puts up its own markup with show
 * or opens one of the obstacle pages with open, then names a target by label, by ref or by point.
 * The effect is read from the record of clicks, the title, an output or the document itself. The
 * tests share one session and one page, and each new page replaces the one before, so they have to
 * run one at a time and must not count on what an earlier test has left behind.
 */
import type { Page } from 'playwright-core';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../../tests/stand/browserService.ts';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';

const stand = openAgentBrowser();
const { service, openSession } = stand;
/**
 * The id is needed beside act for two things: to look up the browser behind the session, and for
 * the one call below that goes to the service directly with a config of its own.
 */
const { sessionId, act } = openSession();
let page: Page;

// The screenshot is taken for its side effect. It makes sure that an action has run in the session
// before browserOf is asked, which the non-null assertion relies on.
beforeAll(async () => {
  await act('screenshot');
  page = service.browserOf(sessionId)!.page;
});

/** Shows a page that remembers which elements with an id were clicked, without a change of the document. */
async function show(html: string): Promise<void> {
  // The listeners sit on the window in the capture phase, so a click is recorded even where the
  // page stops it further in, and before handlers of the page run. composedPath starts at the
  // innermost element, so the nearest one with an id counts, also inside an open shadow tree.
  // Clicks are stored as the bare id, the others with their type in front, such as "dblclick a".
  // As hits is a global of the page, the markup of a case can push words of its own, such as "too
  // fast".
  const body = `<!doctype html><body style="margin:0">${html}<script>
    var hits = [];
    for (const type of ['click', 'dblclick', 'contextmenu']) addEventListener(type, event => {
      const id = event.composedPath().find(each => each.id)?.id;
      if (id) hits.push(type === 'click' ? id : type + ' ' + id);
    }, true);
  </script>`;
  // The route answers a single request and is then used up, so each call serves its own body at
  // the same address. A page with a real address, unlike markup that is set on a blank one, also
  // lets a relative request such as fetch('/slow') resolve.
  await page.route('**/fixture', route => route.fulfill({ contentType: 'text/html; charset=utf-8', body }), {
    times: 1,
  });
  // goto waits for the load event, so the inline scripts have run and the listeners are in place
  // before a test acts.
  await page.goto(`${stand.site.url}/fixture`);
}
/**
 * The string is evaluated in the page, where hits is the array that show has set up. An empty
 * answer means that no click on an element with an id was recorded. A double click on "a" reads
 * "a,a,dblclick a".
 */
const hits = () => page.evaluate('hits.join()');

/**
 * A page with one target and what a click on it should lead to. The target is given by label or by
 * line, and line wins where both are set.
 */
interface Case {
  what: string;
  html: string;
  /** The name of the target, or its line in the outline. */
  label?: string | number;
  /**
   * Part of a line in the outline, such as 'checkbox "Pick"'. The test looks up its ref in a fresh
   * snapshot and clicks by that instead of by name, which suits targets that have no name or share
   * it with others.
   */
  line?: string;
  /** A control to click before. */
  first?: string;
  /**
   * The whole record in its order, including the click on first, so that a second element that was
   * hit as well fails the case. "label,terms" comes from one press: the browser passes a click on
   * a label on to the input that the label is for.
   */
  hits: string;
  /**
   * Only the keys given here are compared. Others in the answer are ignored.
   */
  metadata?: EnvStateMetadata;
}

/**
 * Returns a complete style attribute: at('left:0;top:0') becomes
 * style="position:absolute;left:0;top:0". An element that uses it cannot have another style
 * attribute, since the parser keeps the first of two and drops the second.
 */
const at = (style: string) => `style="position:absolute;${style}"`;

/**
 * Targets whose plain middle is covered, moving, not ready or taken by another control. In the
 * case that slides in, Go starts 900px to the right and rests at the left edge after 0.4 seconds,
 * while another button stands at 895px: a click where Go was first seen would hit the wrong one.
 * Cases built with map repeat one construction with a small difference, such as an unseen box
 * exactly in its frame and one 20px to the left of it. A name or a ref says which element is
 * meant, and hits says which element may really receive the click.
 */
const REACHED: Case[] = [
  {
    what: 'a button far down in a list, under a bar at the top',
    html: `<nav style="position:fixed;top:0;width:100%;height:300px;background:#ccc" id="bar">Bar</nav>
      <div style="height:2000px"></div><div style="height:200px;overflow:auto"><p style="height:900px">List</p><button id="go">Go</button><p style="height:900px"></p></div><div style="height:2000px"></div>`,
    label: 'Go',
    hits: 'go',
  },
  {
    what: 'a button that reads what its field stores a moment after losing the focus',
    html: `<input autofocus onblur="setTimeout(() => { isStored = true; }, 60)"><button id="go" onclick="if (!window.isStored) hits.push('too fast')">Go</button>`,
    label: 'Go',
    hits: 'go',
  },
  {
    what: 'a card that its board takes hold of after a tenth of a second',
    html: `<div id="card" onpointerdown="hold = setTimeout(() => hits.push('held'), 100)" onpointerup="clearTimeout(hold)">Call printer</div>`,
    label: 'Call printer',
    hits: 'card',
  },
  {
    what: 'a day of a calendar that listens for the release once the press has been drawn',
    html: `<div onmousedown="requestAnimationFrame(() => setTimeout(() => addEventListener('mouseup', () => hits.push('new event'), { once: true })))">18</div>`,
    label: '18',
    hits: 'new event',
  },
  {
    what: 'a day beside the hour of the same number',
    html: `<div id="day">10</div><button id="hour">10:00</button>`,
    label: '10',
    hits: 'day',
  },
  {
    what: 'a drawn box that sends its value by a hidden input',
    html: `<div role="checkbox" aria-label="Agree" id="drawn" ${at('left:0;top:0;width:18px;height:18px')}><input type="hidden" name="agree" value="false"></div>`,
    label: 'Agree',
    hits: 'drawn',
  },
  {
    what: 'a shrunken box by the one that is drawn beside it',
    html: `<p><input type="checkbox" aria-label="Pick" style="position:absolute;width:1px;height:1px;margin:-1px;overflow:hidden;clip:rect(0,0,0,0)"><a id="drawn" ${at('left:0;top:0;width:18px;height:18px')}></a></p>`,
    line: 'checkbox "Pick"',
    hits: 'drawn',
  },
  ...[0, -20].map(left => ({
    what: `an unseen box by the one that is drawn around it, ${-left}px beside it`,
    html: `<p ${at('left:90px;top:0;margin:0;width:20px;height:20px;background:green')}><input type="checkbox" aria-label="Pick" ${at(`left:${left}px;margin:0;opacity:0`)}><ins id="drawn" ${at('inset:0;opacity:0')}></ins></p>`,
    line: 'checkbox "Pick"',
    hits: 'drawn',
  })),
  {
    what: 'an unseen box that its caption without words draws in a slightly larger frame',
    html: `<style>label::before { content: ''; position: absolute; left: 0; width: 16px; height: 16px; background: green }</style>
      <div ${at('left:9px;top:9px;width:24px;height:24px')}><input type="checkbox" aria-label="Pick" id="box" ${at('z-index:-1;left:0;margin:0;opacity:0')}><label for="box"></label></div>`,
    line: 'checkbox "Pick"',
    hits: 'box',
  },
  {
    what: 'a box that shows in its cell under the pointer alone',
    html: `<table><td style="padding:0 22px 0 0"><input type="checkbox" aria-label="Pick" id="box" style="opacity:0"></table>`,
    line: 'checkbox "Pick"',
    hits: 'box',
  },
  {
    what: 'a tag whose wide wrapper the outline names in its place',
    html: `<div id="row" style="cursor:pointer"><div><span id="tag">Red</span></div></div>`,
    line: 'Red',
    hits: 'tag',
  },
  {
    what: 'a list that takes the presses for the field in it, which nobody sees',
    html: `<div role="combobox"><p id="frame" style="position:relative;height:60px;margin:0"><i>Large</i><input role="combobox" aria-label="Size"
      ${at('left:0;top:20px;height:20px;opacity:0;pointer-events:none')}></p></div>`,
    label: 'Size',
    hits: 'frame',
  },
  {
    what: 'a list that is named by its caption and what is chosen, not the mere caption',
    html: `<label id="caption">Currency</label><div role="combobox" aria-haspopup="listbox" aria-labelledby="caption list" id="list">EUR</div>`,
    label: 'Currency',
    hits: 'list',
  },
  {
    what: 'the heading of a column, not the list that filters it',
    html: `<button aria-haspopup="listbox" aria-label="Status All" id="list">All</button><table><th id="heading" onclick="" style="cursor:pointer">Status</table>`,
    label: 'Status',
    hits: 'heading',
  },
  {
    what: 'a button that slides in',
    html: `<style>@keyframes in { from { transform: translateX(900px) } }</style><button id="go" style="animation:in .4s">Go</button><button id="other" ${at('left:895px;top:0')}>No</button>`,
    label: 'Go',
    hits: 'go',
  },
  {
    what: 'a button that a script moves without end',
    html: `<button id="go" ${at('top:90px;width:200px')}>Go</button><script>{ let x = 0; setInterval(() => { x = (x + 2) % 900; document.querySelector('#go').style.left = x + 'px' }, 16) }</script>`,
    label: 'Go',
    hits: 'go',
  },
  {
    what: 'a button under a curtain that lifts',
    html: `<button id="go">Go</button><div id="curtain" ${at('inset:0')}></div><script>setTimeout(() => curtain.remove(), 300)</script>`,
    label: 'Go',
    hits: 'go',
  },
  {
    what: 'the box behind a styled label, not the link in the label',
    html: `<input type="checkbox" id="terms" ${at('width:0;height:0;opacity:0')}><label for="terms" id="label">I accept <a id="link" href="#terms">all the terms</a> of it</label>`,
    label: 'I accept all the terms of it',
    hits: 'label,terms',
    metadata: { effectObserved: true, clickTarget: expect.objectContaining({ tag: 'input' }) },
  },
  {
    what: 'a row, not the button in its middle',
    html: `<ul><li id="row" style="width:300px;text-align:center">Order 7 <button id="delete" style="width:100px">Delete</button> open</li></ul>`,
    line: 'listitem',
    hits: 'row',
  },
  {
    what: 'the button that is all there is in an item',
    html: `<ul><li role="menuitem" aria-label="Settings" id="item" style="padding:20px"><a id="link" href="#s">Settings</a></li></ul>`,
    label: 'Settings',
    hits: 'link',
  },
  ...[
    ['in its corner', 'width:160px;height:120px', '', 'position:absolute;top:4px;right:4px'],
    ['beside it', 'width:60px;height:24px', 'this.title = "open"', 'float:right'],
  ].map(([where, size, react, place]) => ({
    what: `a picture, not the button ${where} that deletes it`,
    html: `<div role="button" aria-label="Beach" id="picture" style="position:relative;cursor:pointer;background:teal;${size}"
      ${react && `onclick='${react}'`}><button aria-label="Delete" id="delete" style="${place}">×</button></div>`,
    label: 'Beach',
    hits: 'picture',
  })),
  {
    what: 'a card with a picture, not the button below it that has the only words',
    html: `<div id="card" onclick="" style="cursor:pointer;width:160px"><img alt="Beach" style="display:block;height:120px"><button id="delete">Delete</button></div>`,
    line: 'cursor=pointer',
    hits: 'card',
  },
  {
    what: 'a card with a picture, not the link to its author below it',
    html: `<div id="card" onclick="" style="cursor:pointer;width:160px"><img alt="Beach" style="display:block;height:120px"><a href="#ann" id="author">Ann Lee</a></div>`,
    line: 'cursor=pointer',
    hits: 'card',
  },
  {
    what: 'the link below the icon of a tile',
    html: `<ul><li id="tile" style="cursor:pointer;width:80px"><i style="display:block;height:60px;background:teal"></i><a href="#home" id="home">Home</a></li></ul>`,
    line: 'listitem',
    hits: 'home',
  },
  {
    what: 'a day of a calendar, not what is planned on it',
    html: `<table style="cursor:pointer"><tr><td id="day" onclick="" style="height:100px;vertical-align:top"><button id="call">Call</button></table>`,
    line: 'cell',
    hits: 'day',
  },
  ...['<b>Europe</b>', 'Europe'].map(name => ({
    what: `the entry ${name} of a tree, not one of those below it`,
    html: `<ul role="tree"><li role="treeitem" aria-expanded="true" id="europe"><i>▸</i>${name}<ul role="group">${['France', 'Italy', 'Spain'].map(each => `<li role="treeitem" id="${each}" style="height:500px">${each}</li>`).join('')}</ul></li></ul><script>scrollTo(0, 9999)</script>`,
    line: 'Europe',
    hits: 'europe',
  })),
  {
    what: 'an entry of a tree that is scrolled out of its box, not one below it',
    html: `<ul role="tree" id="tree" style="margin-top:150px;height:90px;overflow:auto"><li role="treeitem" id="europe">Europe<ul role="group">${['France', 'Italy', 'Spain'].map(each => `<li role="treeitem" id="${each}" style="height:60px">${each}</li>`).join('')}</ul></li></ul><script>tree.scrollTop = 60</script>`,
    line: 'Europe',
    hits: 'europe',
  },
  ...[
    ['', 'onclick=""', ''],
    [' of Vue', '', `for (const each of [card, archive]) each[Symbol('_vei')] = { onClick() {} }`],
    [' of a script', '', `for (const each of [card, archive]) each.addEventListener('click', () => {})`],
  ].map(([of, inline, script]) => ({
    what: `a card${of} by its name, not what can be clicked in its middle`,
    html: `<style>div { cursor: pointer; text-align: center }</style><div id="card" ${inline}><b>Board A</b><p></p><div id="archive" ${inline}>Archive</div><p>2 tasks</p></div><script>${script}</script>`,
    line: 'cursor=pointer',
    hits: 'card',
  })),
  {
    what: 'a card by a name that only comes out under the pointer',
    html: `<style>div { cursor: pointer } b { opacity: 0 } #card:hover b { opacity: 1 }</style><div id="card" onclick=""><b>Beach</b><div id="like" onclick="">Like</div><p></p></div>`,
    line: 'cursor=pointer',
    hits: 'card',
  },
  {
    what: 'a card, not the link with which it begins',
    html: `<style>div { cursor: pointer }</style><div id="card" onclick=""><a href="#ann" id="author">Ann Lee</a><p>The garden blooms</p><div id="like" onclick="">Like</div></div>`,
    line: 'cursor=pointer',
    hits: 'card',
  },
  ...[
    ['a menu folded to its icons', 'margin-left:60px'],
    ['a picture with words for screen readers', 'position:absolute;left:-9999px'],
  ].map(([what, style]) => ({
    what: `${what}, though nobody sees its words`,
    html: `<ul style="width:48px;overflow:hidden;padding:0;cursor:pointer"><li id="home" onclick="" style="height:40px;white-space:nowrap"><i>◆</i><b style="${style}">Home</b><ul hidden><li>News</li></ul></li></ul>`,
    line: 'listitem',
    hits: 'home',
  })),
  {
    what: 'an entry, not the button that removes it and has its only words',
    html: `<ul><li id="photo"><i>◆</i> <button id="remove">Remove</button><ul><li id="fault">Too large</li></ul></li></ul>`,
    line: 'listitem',
    hits: 'photo',
  },
  {
    what: 'a person by the picture, not the button that has the only words',
    html: `<ul><li id="ann" style="display:flex;justify-content:center"><img alt="Ann" width="40" height="40"><button id="unfollow" style="width:200px">Unfollow</button></li></ul>`,
    line: 'listitem',
    hits: 'ann',
  },
  {
    what: 'a picture without a name, not the link below it that deletes it',
    html: `<ul><li id="photo"><img alt="Sea" width="90" height="60" style="display:block"><a href="#" id="delete">Delete</a></li></ul>`,
    line: 'listitem',
    hits: 'photo',
  },
  {
    what: 'a picture in the background of its box, not the cross that deletes it',
    html: `<style>div { cursor: pointer }</style><div id="picture" title="Sea" onclick="" style="background:teal;height:90px;width:90px;text-align:center;line-height:90px"><span id="delete" onclick="">×</span></div>`,
    line: 'Sea',
    hits: 'picture',
  },
  {
    what: 'a picture under a caption and a button that only come out under the pointer',
    html: `<style>#over { opacity: 0; text-align: center } #card:hover #over { opacity: 1 }</style><div id="card" style="position:relative;width:200px;height:100px">
      <img alt="Sea" width="200" height="100" style="display:block"><div id="over" ${at('inset:0')}><p>By Ann</p><button id="zoom">Zoom</button></div></div>`,
    line: 'img "Sea"',
    hits: 'over',
  },
  {
    what: 'a task, not the link beside its box that deletes it',
    html: `<ul><li id="task" style="width:500px"><label><input type="checkbox" id="box"> Milk</label> <a href="#" id="delete">Delete</a></li></ul>`,
    line: 'listitem',
    hits: 'task',
  },
  {
    what: 'an entry by its own words, which follow others that remove it',
    html: `<ul><li id="bill"><span id="remove" onclick="" style="cursor:pointer">Remove</span> Bill<ul><li>Tea</li></ul></li></ul>`,
    line: 'listitem',
    hits: 'bill',
  },
  {
    what: 'the name of an entry, not the arrow that folds it',
    html: `<style>span { cursor: pointer }</style><ul role="tree"><li role="treeitem"><span id="fold" onclick="">▸</span> <span id="name" onclick="">Drafts</span></li></ul>`,
    line: 'treeitem',
    hits: 'name',
  },
  {
    what: 'a row that its cells fill, each of which reacts as well',
    html: `<style>td { cursor: pointer; padding: 0 }</style><table cellspacing="0"><tr id="row" onclick="" style="cursor:pointer"><td id="mug" onclick="">Mug</td><td onclick="">€9</td></tr></table>`,
    line: 'row ',
    hits: 'mug',
  },
  {
    what: 'the button that fills an entry of its own name',
    html: `<ul><li title="Next page" id="entry" onclick="" style="cursor:pointer;width:32px"><button id="next" style="width:100%;border:0">›</button></li></ul>`,
    label: 'Next page',
    hits: 'next',
  },
  {
    what: 'the button by which a section of a menu is called',
    html: `<ul><li><button id="guides">Guides</button><ul><li><a href="#first" id="first">First steps</a></li></ul></li></ul>`,
    line: 'listitem',
    hits: 'guides',
  },
  {
    what: 'the box in a cell that keeps clicks from its row',
    html: `<table style="cursor:pointer"><tr><td id="cell" onclick="event.stopPropagation()" style="width:300px"><input type="checkbox" id="box"><td>Mug</table>`,
    line: 'cell',
    hits: 'box',
  },
  {
    what: 'the box in a cell by the picture that is drawn over it',
    html: `<table><td style="width:300px"><p style="position:relative"><input type="checkbox" id="box"><svg width="18" height="18" ${at('left:0;top:0;pointer-events:none')}></svg></p><td>Mug</table>`,
    line: 'cell',
    hits: 'box',
  },
  {
    what: 'the box in a cell that is drawn by styles alone',
    html: `<table id="row" style="width:600px"><td><button role="checkbox" id="box" style="padding:0;width:16px;height:16px"></button><td>Order 7</table>`,
    line: 'cell [',
    hits: 'box',
  },
  {
    what: 'the link in an entry, not its box that styles draw',
    html: `<ul><li><button role="checkbox" id="box" style="width:16px;height:16px"></button><a href="#mug" id="mug">Mug</a></li></ul>`,
    line: 'listitem',
    hits: 'mug',
  },
  {
    what: 'the clear link over the picture of a card',
    html: `<ul><li style="position:relative;width:160px"><img alt="Beach" style="display:block;height:120px;width:160px"><a href="#beach" id="beach" ${at('inset:0')}></a><button id="delete" ${at('right:0;top:0')}>Delete</button></li></ul>`,
    line: 'listitem',
    hits: 'beach',
  },
  {
    what: 'the words in a button that alone listen',
    html: `<button style="padding:9px 40px"><span id="save" onclick="" style="cursor:pointer">Save</span></button>`,
    label: 'Save',
    hits: 'save',
  },
  {
    what: 'a tab in its entry, not the icon of a font that closes it',
    html: `<style>i::before { content: '×' }</style><ul><li id="entry"><button role="tab" id="tab">Orders</button><button id="close"><i></i></button></li></ul>`,
    line: 'listitem',
    hits: 'tab',
  },
  {
    what: 'the link in an entry that only closes its menu',
    html: `<ul style="cursor:pointer"><li id="entry" onclick=""><a href="#orders" id="orders">Orders</a></li></ul>`,
    line: 'listitem',
    hits: 'orders',
  },
  {
    what: 'a curved line',
    html: `<svg width="300" height="300"><path id="arc" role="button" aria-label="Arc" d="M20 150 A130 130 0 0 1 280 150" fill="none" stroke="red" stroke-width="4"/></svg>`,
    label: 'Arc',
    hits: 'arc',
  },
  {
    what: 'a card by its picture, which a link covers with a decoration',
    html: `<style>#link::after { content: ''; position: absolute; inset: 0 }</style><div style="position:relative;width:300px"><p>Only €12</p><a id="link" href="#a">Teapot</a></div>`,
    line: 'Only €12',
    hits: 'link',
    metadata: { clickTarget: expect.objectContaining({ tag: 'a', accessibleName: 'Teapot' }) },
  },
  {
    what: 'an entry of a dialog that stands in a label',
    html: `<label id="dialog">Transform <span id="x" style="cursor:pointer">compare...</span>
      ${'<button>Clear</button><input>'.repeat(2)}</label>`,
    label: 'compare...',
    hits: 'x,dialog',
    metadata: { clickTarget: expect.objectContaining({ tag: 'span', accessibleName: 'compare...' }) },
  },
  {
    what: 'an icon that becomes another under the pointer',
    html: `<div ${at('left:700px;top:500px')} onmouseover="if (event.target.id === 'off') setTimeout(() => {
      this.innerHTML = '<i id=on style=\\'cursor:pointer;display:block;width:20px;height:20px;background:gold\\'></i>' })"><i id="off" style="cursor:pointer;display:block;width:20px;height:20px;background:gray"></i></div>`,
    line: 'cursor=pointer',
    hits: 'on',
  },
  {
    what: 'a button that its page replaces by a copy under the pointer',
    html: `<div ${at('left:700px;top:500px')}><button onmouseover="this.outerHTML = '<button id=copy>Go</button>'">Go</button></div>`,
    label: 'Go',
    hits: 'copy',
  },
  {
    what: 'a button under a menu that the pointer holds open',
    html: `<style>#menu { display: none; position: absolute; width: 300px; height: 200px; background: #fff } nav:hover #menu { display: block }</style>
      <nav style="width:300px"><a href="#m" id="top">Menu</a><div id="menu"><a href="#a">A</a></div></nav><button id="go">Go</button>`,
    first: 'Menu',
    label: 'Go',
    hits: 'top,go',
  },
  {
    what: 'a button that comes out when the pointer is over its row',
    html: `<style>span { position: relative; left: -9999px } li:hover span { left: 0 }</style>
      <ul><li>Order 7 <span><button id="delete">Delete</button></span></li></ul><p id="other">Other</p>`,
    label: 'Delete',
    hits: 'delete',
  },
  {
    what: 'a list whose chosen value lies over its field',
    html: `<div id="list" style="position:relative;width:200px;height:32px"><input role="combobox" aria-label="Size" style="width:100%;height:30px;opacity:0"><span ${at('inset:0')}>Large</span></div>`,
    line: 'combobox "Size"',
    hits: 'list',
  },
  {
    what: 'the hint of a list that lies under its field',
    html: `<div id="list" style="position:relative;z-index:0;width:200px;height:32px"><input id="field" role="combobox" style="width:100%;height:20px;background:none"><span ${at('inset:0;z-index:-1')}>Status</span></div>`,
    label: 'Status',
    hits: 'field',
  },
  {
    what: 'an entry whose name follows a lot of white space in its template',
    html: `<x-entry role="menuitem" id="fruits">Fruits</x-entry><script>
      fruits.attachShadow({ mode: 'open' }).innerHTML = '<b>' + '<i>\\n</i>'.repeat(900) + '</b><slot></slot>'</script>`,
    label: 'Fruits',
    hits: 'fruits',
    metadata: { clickTarget: expect.objectContaining({ accessibleName: 'Fruits' }) },
  },
  {
    what: 'a day by its number',
    html: `<table><tr><td><a href="#d" id="day">15</a></td></tr></table>`,
    label: 15,
    hits: 'day',
  },
  {
    what: 'an option of a list that always shows',
    html: `<select multiple aria-label="Colours"><option id="red">Red</option><option id="blue">Blue</option></select>`,
    label: 'Blue',
    hits: 'blue',
    metadata: { effectObserved: true },
  },
  {
    what: 'a link without a box of its own',
    html: `<a href="#a" id="link"><span style="float:left">Read on</span></a>`,
    label: 'Read on',
    hits: 'link',
  },
  {
    what: 'a link that runs over the end of a line',
    html: `<p style="width:200px">Here is a line with <a id="link" href="#a">some text that wraps</a> and goes on.</p>`,
    label: 'some text that wraps',
    hits: 'link',
  },
  {
    what: 'a box of a drawing by its caption',
    html: `<svg><g><rect id="node" width="120" height="30" fill="#cde"/><g><text x="20" y="20" style="pointer-events:none">timestamp</text></g></g></svg>`,
    label: 'timestamp',
    hits: 'node',
  },
  {
    what: 'an icon that lets clicks through to its button',
    html: `<button id="save" aria-label="Save"><span style="pointer-events:none"><b>#</b></span></button>`,
    label: 'Save',
    hits: 'save',
    metadata: { clickTarget: expect.objectContaining({ tag: 'button', accessibleName: 'Save' }) },
  },
];

// Each case is a test of its own, with what as the end of its title. The steps are the same for
// all: show the page, prepare it if needed, click the target once, then compare the record and the
// answer.
test.each(REACHED)(
  'a click reaches $what',
  async ({ html, first, label, line, hits: expected, metadata }) => {
    await show(html);
    // This has to come before the snapshot, because the click can change the page and with it the
    // outline that the ref is taken from.
    if (first) await act('click_at', { label: first });
    // A ref is bound to the outline it was read in, so the snapshot is taken right before the
    // click. Cases with a label need none and leave the search for the name to the action itself.
    const target: Record<string, unknown> = line ? { ref: refOf(await act('snapshot'), line) } : { label };
    const answer = await act('click_at', target);
    // Both are compared in one step so that a failure shows them side by side: which elements were
    // hit, and the error that may explain why none was.
    expect([await hits(), answer.metadata?.error]).toEqual([expected, undefined]);
    // Nothing that these pages do shows.
    expect([undefined, 'Nothing on the page has reacted to this click.']).toContain(answer.metadata?.note);
    // A case without expectations compares with an empty object. That accepts whatever the
    // metadata holds, but still fails if the answer has none.
    expect(answer.metadata).toMatchObject(metadata ?? {});
  },
);

// Neither button changes the document. Pay merely starts a request, so this pins down that a
// request counts as a reaction and keeps the note away, while a click that sets off nothing at all
// gets it.
test('a click on a dead button says so, and one that only sends something does not', async () => {
  await show(`<button>Dead</button><button onclick="fetch('/slow')">Pay</button>`);
  expect((await act('click_at', { label: 'Dead' })).metadata?.note).toContain(
    'Nothing on the page has reacted',
  );
  expect((await act('click_at', { label: 'Pay' })).metadata?.note).toBeUndefined();
});

test('what a field takes back when somebody leaves it is no effect of the click', async () => {
  await show(`<style>b { display: inline-block; transition: transform .2s } .on b { transform: translateY(-9px) }</style>
    <h1>Sign up</h1><form onsubmit="return false"><p onfocusin="this.className = 'on'" onfocusout="this.className = ''"><b>Name</b> <input aria-label="Name"></p>
    <button type="button">Dead</button><button type="button" onclick="document.querySelector('input').className = 'wrong'">Check</button></form>`);
  // Typing comes first in each round so that the focus is in the field and the caption is up when
  // the press takes both away. Without it, the second and third press would have nothing to give
  // back and would prove nothing.
  const press = async (label: string) => {
    await act('type_text_at', { label: 'Name', text: `for ${label}` });
    return (await act('click_at', { label })).metadata?.note;
  };
  // The only thing that moves after this press is the caption on its way back.
  expect(await press('Dead')).toContain('Nothing on the page has reacted');
  // The handler changes the class of the field that has just lost the focus, so changes to that
  // field cannot be ignored wholesale.
  expect(await press('Check')).toBeUndefined();
  // Many fields only tell what is wrong with them when somebody presses beside them.
  expect(await press('Sign up')).toBeUndefined();
});

/** On a scale of 0 to 1000, as models count. The window is 1280 by 720. */
const point = (x: number, y: number) => ({ x: (x / 1280) * 1000, y: (y / 720) * 1000 });

/**
 * Pages on which no click may be made for the name Go. The third entry is a fragment of the
 * answer, which should name what lies in the way: by its title or label if it has one, otherwise
 * by what is in it, as in "div with textarea". In the last case the button replaces itself as soon
 * as the pointer arrives. The quotes are taken out of its inner style because that markup already
 * stands inside a quoted attribute, and the style works without them as it contains no spaces.
 */
const REFUSED: [what: string, html: string, answer: string][] = [
  [
    'a covered button',
    `<button id="go">Go</button><div role="dialog" aria-label="Cookies" id="cookies" ${at('inset:0;background:#fff')}><button id="ok">Fine</button></div>`,
    'button "Go" lies under dialog "Cookies"',
  ],
  [
    'a button under a box without a name',
    `<button id="go">Go</button><div ${at('inset:0;background:#fff')}><textarea></textarea></div>`,
    'button "Go" lies under div with textarea',
  ],
  [
    'a button under a field in the same frame',
    `<p style="position:relative;height:36px"><button id="go">Go</button><input title="Query" ${at('left:0;width:100%;height:30px')}></p>`,
    'button "Go" lies under input "Query"',
  ],
  [
    'a picture under the slide whose turn it is',
    `<img alt="Go" id="go" ${at('left:0;width:200px;height:90px')}><img alt="Sea" id="sea" ${at('left:0;width:200px;height:90px')}>`,
    'lies under img',
  ],
  [
    'a button beside a dialog',
    `<button id="go">Go</button><div title="Error" ${at('inset:0')}><p style="margin:300px">No such file</p></div>`,
    'button "Go" lies under div "Error"',
  ],
  [
    'a button under the empty end of a menu',
    `<button id="go">Go</button><div title="File" ${at('inset:0')}><i ${at('left:-99px')}>Open</i></div>`,
    'button "Go" lies under an invisible part of div "File"',
  ],
  [
    'the last row of a page that leaves no room for its bar',
    `<p style="height:2000px">Orders</p><button id="go">Go</button><footer title="Total" style="position:fixed;left:0;right:0;bottom:0;height:90px;background:#fff"></footer>`,
    'button "Go" lies under footer "Total", however far people scroll',
  ],
  [
    'a button in the shade of a guided tour',
    `<style>#spot::before { content: ''; position: absolute; inset: -999px; border: 999px solid #0006 }</style>
     <button id="go">Go</button><div title="Tour" ${at('inset:0;overflow:hidden')}><i id="spot" ${at('left:50%;top:50%')}></i></div>`,
    'button "Go" lies under div "Tour"',
  ],
  [
    'a button that turns into another one under the pointer',
    `<button id="go" ${at('left:700px;top:500px')} onmouseover="this.outerHTML = '<button id=delete ${at('left:700px;top:500px').replaceAll('"', '')}>Delete</button>'">Go</button>`,
    'No control named "Go"',
  ],
];

// The first parameter only fills the title. The target is called Go in each of these pages, so the
// label can be fixed here.
test.each(REFUSED)('a click does not hit something else instead of %s', async (_, html, answer) => {
  await show(html);
  const { metadata } = await act('click_at', { label: 'Go' });
  // Some of these outcomes come back as an error and others as a note. Either will do, as long as
  // the reason is in it, and an error is looked at first.
  expect(metadata?.error ?? metadata?.note).toContain(answer);
  // A click target in the answer would tell the agent that something had been clicked.
  expect(metadata?.clickTarget).toBeUndefined();
  // Several of the elements in the way have ids as well, so an empty record also shows that the
  // click was not passed to the cover.
  expect(await hits()).toBe('');
});

// Both entries close the menu, as their clicks bubble up to the list, which hides itself. Rename
// also turns "Saved" into "Renamed". The closing alone must therefore not pass for an effect of
// Print, and must not bring up the note where something else has changed.
test('tells of an entry that its click has only closed the menu', async () => {
  await show(`<button onclick="menu.hidden = !menu.hidden">File</button><p>Saved</p><ul role="menu" id="menu" hidden onclick="this.hidden = true">
    <li role="menuitem">Print</li><li role="menuitem" onclick="document.querySelector('p').textContent = 'Renamed'">Rename</li></ul>`);
  // File toggles the menu. It opens it in both rounds because the entry chosen in the round before
  // has closed it again.
  const choose = async (label: string) => {
    await act('click_at', { label: 'File' });
    return (await act('click_at', { label })).metadata?.note;
  };
  expect(await choose('Print')).toContain('The menu has closed');
  expect(await choose('Rename')).toBeUndefined();
});

/**
 * React keeps the props of an element under a key that begins with __reactProps$ and ends in a
 * random part. One such key with an onClick makes the element look like a control of React without
 * loading the library.
 */
const REACT = `<script>document.querySelector('#custom').__reactProps$x1 = { onClick() {} }</script>`;
/**
 * A listener added by a script leaves no trace in the markup. This one does nothing, so the
 * element is a control that listens and is dead all the same.
 */
const LISTENS = `<script>document.querySelector('#custom').addEventListener('click', () => {})</script>`;
/**
 * The part of the answer that dead clicks at a point have in common. The note is matched by a
 * fragment, so the rest of its words may change without breaking the cases that spread this in.
 */
const DEAD = {
  effectObserved: false,
  noObservedEffect: true,
  note: expect.stringContaining('no page change was observed'),
};

/**
 * Clicks at a bare point give no name to check against, so the answer has to describe what was
 * hit. The points are pixels of the window. In the case beside a button, the padding puts Go at
 * 50px from the left, so the click at 42 misses it by 8px, and the note should name the button.
 * Two descriptions are told apart: clickedElement is the innermost element, such as a span, and
 * clickTarget the control around it. The keys in not must be missing, which a partial match cannot
 * express.
 */
const POINTS: (Omit<Case, 'label' | 'line'> & { at: [number, number]; not?: string[] })[] = [
  {
    what: 'on nothing that reacts',
    html: `<p id="text" style="margin:0;height:300px">Just text</p>`,
    at: [300, 100],
    hits: 'text',
    metadata: {
      ...DEAD,
      clickTarget: expect.objectContaining({ tag: 'p', text: 'Just text', disabled: false }),
    },
  },
  {
    what: 'just beside a button',
    html: `<div id="field" style="height:300px;padding:50px"><button id="go" onclick="this.dataset.on = 1">Go</button></div>`,
    at: [42, 60],
    hits: 'field',
    metadata: {
      effectObserved: false,
      clickedElement: { tag: 'div', text: 'Go', role: '' },
      clickTarget: expect.objectContaining({ tag: 'div' }),
      note: expect.stringContaining('Right beside it is button "Go"'),
    },
    not: ['noObservedEffect'],
  },
  {
    what: 'on a dead control of a framework, with a button beside it',
    html: `<div id="custom" style="padding:50px;cursor:pointer"><span>Open</span> <button id="go">Go</button></div>${REACT}`,
    at: [55, 60],
    hits: 'custom',
    metadata: {
      clickedElement: { tag: 'span', text: 'Open', role: '' },
      clickTarget: expect.objectContaining({
        tag: 'div',
        affordance: {
          inlineHandler: false,
          frameworkHandler: 'react',
          directListener: false,
          cursorPointer: true,
        },
      }),
    },
  },
  {
    what: 'on a dead control with a listener of its own',
    html: `<div id="custom" style="padding:50px">Open</div>${LISTENS}`,
    at: [20, 20],
    hits: 'custom',
    metadata: {
      ...DEAD,
      clickTarget: expect.objectContaining({ affordance: expect.objectContaining({ directListener: true }) }),
    },
  },
  {
    what: 'on a drawing, whose effects only show in the picture',
    html: `<canvas id="drawing" width="400" height="400"></canvas>`,
    at: [20, 20],
    hits: 'drawing',
    not: ['effectObserved', 'noObservedEffect', 'note'],
  },
  {
    what: 'into an empty field',
    html: `<div contenteditable id="field" style="height:200px"><p>Text</p></div>`,
    at: [20, 30],
    hits: 'field',
    metadata: { effectObserved: true },
    not: ['noObservedEffect', 'note'],
  },
  {
    what: 'on a native list',
    html: `<select id="colour"><option>Red</option><option selected>Dark   blue</option></select>`,
    at: [20, 10],
    hits: '',
    metadata: { elementType: 'select', valueBefore: 'Dark blue', availableOptions: ['Red', 'Dark blue'] },
    not: ['clickedElement'],
  },
];

// The same page, click and comparison for each point. No snapshot is taken, since a point needs no
// ref.
test.each(POINTS)(
  'a click at a point $what',
  async ({ html, at: [x, y], hits: expected, metadata, not = [] }) => {
    await show(html);
    const answer = await act('click_at', point(x, y));
    // For the native list the record is expected to be empty although the select has an id: the
    // answer describes its options, and the page gets no click.
    expect(await hits()).toBe(expected);
    expect(answer.metadata).toMatchObject(metadata ?? {});
    // Keeps those keys of the answer that the case forbids and expects none to be left. The
    // missing list defaults to an empty one, so cases without it pass here.
    expect(Object.keys(answer.metadata!).filter(key => not.includes(key))).toEqual([]);
  },
);

/**
 * The button has no disabled attribute of its own and is dead through the fieldset around it.
 * Three kinds of required input stand before it: an empty address, two radio buttons that share a
 * name and so make up one demand, and a password that is already filled in.
 */
const FORM = `<form onsubmit="return false"><label>E-mail * <input type="email" name="mail" required></label>
  <label><input type="radio" name="size" required> S</label><label><input type="radio" name="size" required> M</label>
  <input type="password" name="secret" required value="hunter2"><fieldset disabled><button id="send">Send</button></fieldset></form>`;

// The amount is filled in with 0 but breaks its minimum of 1, so it counts as unmet just like the
// empty mail field. With novalidate the browser lets the form go regardless: both fields are still
// listed, but nothing says that the form is held back.
test.each([
  ['', { isHeldBack: true }],
  ['novalidate', {}],
])('a click that sends an unfinished <form %s> tells whether the browser refuses to', async (more, told) => {
  await show(
    `<form ${more} onsubmit="return false"><input name="mail" required><input type="number" name="amount" value="0" min="1">
     <button>Send</button></form>`,
  );
  const { metadata } = await act('click_at', { label: 'Send' });
  const unmetRequiredFields = [
    expect.objectContaining({ name: 'mail' }),
    expect.objectContaining({ name: 'amount', reason: 'Value must be greater than or equal to 1.' }),
  ];
  // The comparison is exact on purpose. With novalidate, told is empty, and an isHeldBack in the
  // answer would fail the test, which a partial match would let through.
  expect(metadata?.clickTarget?.form).toEqual({ unmetRequiredFields, ...told });
});

// The press takes the focus from the field, whose blur handler removes it before the click
// arrives. By then nothing required is left in the form, so a list of unmet fields drawn up before
// the press would be out of date and must not be reported.
test('a form counts as sent when the press has closed what was not filled in', async () => {
  await show(
    `<form onsubmit="return false"><button>Send</button><input name="time" required onblur="this.remove()"></form>`,
  );
  // The focus has to be in the field first. Otherwise the press would cause no blur, and the
  // required field would stay in the form.
  await page.focus('input');
  expect((await act('click_at', { label: 'Send' })).metadata?.clickTarget?.form).toBeUndefined();
});

// On the first press the field loses the focus as the button goes down, and a paragraph 90px high
// appears above Send. The button moves from under the pointer before the release, so press and
// release meet different elements and Send gets no click. On the second press the paragraph is
// already there, nothing moves, and the click arrives.
test('a click is lost when the button moves away as its field loses the focus, and the agent learns why', async () => {
  // A missing note becomes an empty text, so that the checks for the word "lost" work in both
  // directions.
  const press = async () => (await act('click_at', { label: 'Send' })).metadata?.note ?? '';
  await show(`<input autofocus onblur="why.hidden = false"><p id="why" hidden style="height:90px">No address</p>
    <button id="go">Send</button>`);
  expect(await press()).toContain('lost');
  // The note alone is not enough: the record proves that the click really did not reach the
  // button.
  expect(await hits()).toBe('');
  expect(await press()).not.toContain('lost');
  expect(await hits()).toBe('go');
  // Lists open as the button goes down, and keep the rest of the page from being clicked.
  await show(`<button onpointerdown="document.body.inert = true; this.after('Open')">Send</button>`);
  // Here the body becomes inert while the button is down, so the click goes missing for another
  // reason. The word "Open" that appears shows that the press has worked, and the answer must not
  // call it lost.
  expect(await press()).not.toContain('lost');
});

// The form is reported together with the disabled state, because the unmet fields are the likely
// reason why the button is dead. The two radio buttons yield one entry, under the label of the
// first.
test('a click on a dead button tells why it is dead', async () => {
  await show(FORM);
  const { metadata } = await act('click_at', { label: 'Send' });
  expect(metadata?.clickTarget).toMatchObject({
    disabled: true,
    nativeDisabled: true,
    ariaDisabled: false,
    disabledReason: 'native-disabled',
    form: {
      unmetRequiredFields: [
        { label: 'E-mail *', name: 'mail', type: 'email' },
        { label: 'S', name: 'size', type: 'radio' },
      ],
    },
  });
  // The password is required but filled in, so it is not listed. The whole answer is searched as
  // text, since the value must not turn up under some other key either.
  expect(JSON.stringify(metadata)).not.toContain('hunter2');
});

// Takes back the environment variables that a test has stubbed. Without this, the last mode of the
// table below would stay set for the tests that follow, which expect the default answers.
afterEach(() => vi.unstubAllEnvs());

// Mode "0" leaves effectObserved out of the answer, which a case states by not giving it. The
// empty mode and "1" report it, and "1" also adds the advice about a click without a page change.
// Even then the switch gets no such advice, and neither does a button that has worked.
test.each([
  { mode: '0', target: 'Dead' },
  { mode: '', target: 'Dead', effectObserved: false },
  { mode: '1', target: 'Dead', effectObserved: false, advises: true },
  // Clicking such a control again would undo the click.
  { mode: '1', target: 'Switch', effectObserved: false },
  { mode: '1', target: 'Live', effectObserved: true },
])(
  'with the effect signal "$mode", a click on "$target" says what it should',
  async ({ mode, target, effectObserved, advises }) => {
    // The browser has been running since beforeAll, so the cases can only differ if the variable
    // is read at the time of a click and not once at the start.
    vi.stubEnv('ZORVANTA_CLICK_EFFECT_SIGNAL', mode);
    await show(
      `<button>Dead</button><div role="switch">Switch</div><button onclick="this.title = 1">Live</button>`,
    );
    const { metadata } = await act('click_at', { label: target });
    expect(metadata?.effectObserved).toBe(effectObserved);
    // An answer may have no note, and most cases do not set advises. Both gaps are turned into
    // false, so the comparison is between two plain booleans.
    expect(metadata?.note?.includes('no page change') ?? false).toBe(advises ?? false);
  },
);

/**
 * The obstacle pages write what they have noticed into an output inside main. Should there be
 * several, the first is read.
 */
const output = () => page.locator('main output').first().innerText();
/**
 * Passes on the answer of the navigation. Tests keep it as opened, because its outline already
 * holds the refs that refOf needs, which saves a snapshot.
 */
const open = (url: string) => act('navigate', { url: `/obstacles/${url}` });

// Covers two ways into frames: a ref from the outline of the page, and a bare point that lies in a
// frame within a frame. The fields are filled by Playwright directly, so only the clicks are under
// test.
test('clicks work in frames, also from elsewhere and inside one another', async () => {
  const opened = await open('frames');
  await page.frameLocator('[title=Card]').getByLabel('Card number').fill('1234 5678 1234 5678');
  await act('click_at', { ref: refOf(opened, 'button "Save card"') });
  // Polled rather than read once, because the word may reach the output a moment after the click
  // has been answered.
  await expect.poll(output).toBe('saved');
  const inner = page.frameLocator('[title="Guest book"]').frameLocator('iframe');
  await inner.getByLabel('Your name').fill('Ada');
  // boundingBox counts from the corner of the main window even for an element two frames deep. The
  // point 9px inside the button can therefore be given to click_at without adding up the offsets
  // of the frames.
  const box = (await inner.getByRole('button').boundingBox())!;
  const { metadata } = await act('click_at', point(box.x + 9, box.y + 9));
  expect(metadata).toMatchObject({ effectObserved: true, clickTarget: { tag: 'button', text: 'Sign' } });
  // The entry in the innermost document proves that the click arrived there, and not just at the
  // frame element around it.
  expect(await inner.getByRole('listitem').innerText()).toBe('Ada was here');
});

// Elements in open shadow trees are clicked by their names. For the closed one, the test knows
// only the host element and clicks 10px inside its box, so the point has to find its own way to
// what is drawn there.
test('clicks work in shadow trees, and at a point also in closed ones', async () => {
  await open('shadow');
  await act('click_at', { label: '4 stars' });
  expect(await output()).toBe('4 stars');
  const { metadata } = await act('click_at', { label: 'At night, too' });
  // The target is reported as the input itself, with the caption as its name, and not as the
  // element that hosts the shadow tree.
  expect(metadata?.clickTarget).toMatchObject({ tag: 'input', accessibleName: 'At night, too' });
  expect(await output()).toBe('also at night');
  const closed = (await page.locator('closed-counter').boundingBox())!;
  await act('click_at', point(closed.x + 10, closed.y + 10));
  expect(await output()).toBe('1 more');
});

// Three pages that listen in different ways, so one kind of drag has to serve them all. Each
// result is read from the page itself, since a drag without an error may still have moved nothing.
test('drag and drop moves cards by drag events, a disc by pointer events, and draws on a canvas', async () => {
  const opened = await open('dragging');
  const ref = refOf(opened, 'Oil the boards');
  expect(
    (await act('drag_and_drop', { ref, destinationRef: refOf(opened, 'list "Done"') })).metadata?.error,
  ).toBeUndefined();
  expect(await page.getByRole('list', { name: 'Done' }).innerText()).toBe('Oil the boards');
  const track = (await page.locator('.track').boundingBox())!;
  // Half way along the track, and 4px below its upper edge. The page then has to report 50, so a
  // drop that ends a little short shows in the number.
  const end = point(track.x + track.width / 2, track.y + 4);
  await act('drag_and_drop', {
    ref: refOf(opened, 'button "Disc"'),
    destinationX: end.x,
    destinationY: end.y,
  });
  expect(await output()).toBe('50');

  await open('board');
  await act('click_at', { label: 'Box' });
  // The two corners are 100px apart across and 60px down. The page stores a box with a width of
  // 100, which only comes out if the points survive the way to the model's scale and back.
  const [from, to] = [point(300, 200), point(400, 260)];
  await act('drag_and_drop', { ...from, destinationX: to.x, destinationY: to.y });
  // The shapes are read from the data of the page, because what is painted on a canvas leaves no
  // elements to look at. Kind and width are joined to "box,100" in the page.
  expect(await page.evaluate('board.shapes.map(({ kind, width }) => [kind, width].join())')).toEqual([
    'box,100',
  ]);
});

/** As list libraries do it: entries change places when the middle of one is passed. */
const SORTABLE = `<ul style="width:300px">${['Ada', 'Bo', 'Cy'].map(name => `<li style="height:40px;position:relative">${name}</li>`).join('')}</ul><p id="dead">Fixed</p><script>{
  let held, start;
  addEventListener('pointerdown', event => { held = event.target.closest('li'); start = event.clientY });
  addEventListener('pointermove', event => {
    if (held) held.style.cssText += ';pointer-events:auto;z-index:2;top:' + (event.clientY - start) + 'px';
  });
  addEventListener('pointerup', event => {
    const after = [...document.querySelectorAll('li')].filter(each => {
      const { top, height } = each.getBoundingClientRect();
      return each !== held && top + height / 2 < event.clientY;
    }).at(-1);
    if (held && after) after.after(held); else if (held) held.parentNode.prepend(held);
    if (held) held.style.top = 0;
    held = undefined;
  });
}</script>`;

// The list compares the release with the middle of each other entry, and strictly. Ada dragged
// down to Bo has to be let go below the middle of Bo, or nothing counts as passed and Ada goes
// back to the front. Cy dragged up to Bo has to end above that middle, where no entry is passed
// and Cy comes first. Letting go exactly on the middle would fail on the way down.
test('an entry of a list takes the place of the one that it is dragged onto', async () => {
  await show(SORTABLE);
  const names = () => page.locator('ul').innerText();
  // The outline is read anew for each drag, since the one before has changed the order of the
  // entries.
  const drag = async (label: string, destinationLabel: string) => {
    const opened = await act('snapshot');
    const target = { ref: refOf(opened, label), destinationRef: refOf(opened, destinationLabel) };
    return (await act('drag_and_drop', target)).metadata?.note;
  };
  expect(await drag('Ada', 'Bo')).toBeUndefined();
  expect(await names()).toBe('Bo\nAda\nCy');
  expect(await drag('Cy', 'Bo')).toBeUndefined();
  expect(await names()).toBe('Cy\nBo\nAda');
  // The paragraph is in no list entry, so closest finds nothing to hold and the page ignores the
  // whole drag. The answer must say so instead of reporting a success.
  expect(await drag('Fixed', 'Bo')).toContain('Nothing has moved');
});

// The opposite demand to the sorted list: a line is 24px high and only its middle third takes the
// file in. A release less than 8px from the top counts as before it, and more than 16px as after
// it. An end point moved past the middle for the sake of sorting must therefore stay within these
// 8px.
test('a file goes into the folder of a tree that it is dragged onto, and not beside it', async () => {
  await show(`<p style="line-height:24px;margin:0">Letter</p><p style="line-height:24px;margin:0">Mail</p><script>
    onmouseup = ({ target, clientY }) => {
      const part = (clientY - target.getBoundingClientRect().top) / 24;
      target.append(part < 1 / 3 ? ' before it' : part > 2 / 3 ? ' after it' : ' took it');
    };
  </script>`);
  await act('drag_and_drop', { label: 'Letter', destinationLabel: 'Mail' });
  // The first drop has added words to the second line, so it goes by a new name now. This drag
  // leads upwards, which checks the middle third from the other side as well.
  await act('drag_and_drop', { label: 'Mail took it', destinationLabel: 'Letter' });
  expect(await page.innerText('body')).toMatch(/Letter took it\s+Mail took it/);
});

// The entry Music also contains the entries below it, so the middle of its box falls on one of
// them. Only a release on its own line has Music as the target. The title takes the first text
// inside the target, which for Music is its name without those of Jazz, Pop and Rock.
test('a file goes into an open folder, and not into one of those in it', async () => {
  const entries = ['Jazz', 'Pop', 'Rock'].map(name => `<li>${name}</li>`).join('');
  await show(`<ul style="user-select:none"><li>Letter</li><li>Music<ul>${entries}</ul></li></ul><script>
    onmouseup = ({ target }) => { document.title = target.firstChild.data };
  </script>`);
  await act('drag_and_drop', { label: 'Letter', destinationLabel: 'Music' });
  expect(await page.title()).toBe('Music');
});

// While the button is down and the pointer is within 250px of the right edge, the board scrolls by
// 12px about every 16ms. In a window of 1280px that zone begins at 1030. Column 5 spans 1000 to
// 1200, so its middle at 1100 lies inside it, and the column slides away to the left under a
// pointer that waits there. The place to let go has to be found again after the board has moved.
test('a card reaches the column that was meant, though the board scrolls on while it is held near the edge', async () => {
  // The columns neither grow nor shrink. Nine of them take 1800px, which is more than the window,
  // so the board has something to scroll.
  const columns = Array.from({ length: 9 }, (_, index) => `<p style="flex:0 0 200px">Column ${index}</p>`);
  await show(`<div id="board" style="display:flex;overflow-x:auto">${columns.join('')}</div><output></output><script>
    let x = 0, timer;
    onmousemove = ({ clientX }) => { x = clientX };
    onmousedown = () => { timer = setInterval(() => { if (x > innerWidth - 250) board.scrollLeft += 12 }, 16) };
    onmouseup = ({ target }) => { clearInterval(timer); document.querySelector('output').append(target.textContent) };
  </script>`);
  await act('drag_and_drop', { label: 'Column 0', destinationLabel: 'Column 5' });
  // The page writes down the text of the element under the release, so a column that has slid
  // under the pointer instead would be named here.
  expect(await page.innerText('output')).toBe('Column 5');
});

// Each entry is 700px high and the window 720px, so Ada and Cy do not fit into it together and the
// page has to scroll in the middle of the drag. clientY counts from the window, so scrolling alone
// is no movement to this page: the pointer itself must get more than 4px away from where it was
// pressed.
test('an entry reaches another that lies further down than the window shows', async () => {
  await show(`<ul>${['Ada', 'Bo', 'Cy'].map(name => `<li style="height:700px;user-select:none">${name}</li>`).join('')}</ul><output></output><script>
    let held, start;
    onmousedown = ({ target, clientY }) => { held = target; start = clientY };
    onmousemove = ({ clientY }) => { if (held && Math.abs(clientY - start) > 4) held.title = 'moved' };
    onmouseup = ({ target }) => {
      if (held.title) document.querySelector('output').append(held.innerText + ' to ' + target.innerText + ', ');
      held = undefined;
    };
  </script>`);
  await act('drag_and_drop', { label: 'Ada', destinationLabel: 'Cy' });
  // The second drag leads upwards to the neighbour, and starts from wherever the first has left
  // the page scrolled.
  await act('drag_and_drop', { label: 'Cy', destinationLabel: 'Bo' });
  // Two drops in their order. The text ends in a comma because innerText leaves out the space
  // behind it.
  expect(await page.innerText('output')).toBe('Ada to Cy, Cy to Bo,');
});

// While the pointer is low in the list, a spacer at its end grows by 8px about every 16ms and the
// list scrolls along, so Ed keeps sliding up. Following Ed would lead the pointer out of the zone
// that starts at 150px, whereupon the spacer collapses and everything jumps back. Without the
// spacer, five entries of 60px in a box of 200px leave Ed between 140 and 200px, with its middle
// at 170. The pointer has to stay down there.
test('what hangs over the end of a list and makes it longer does not lead away from the last entry', async () => {
  const names = ['Ada', 'Bo', 'Cy', 'Di', 'Ed'];
  await show(`<ul id="list" style="position:relative;height:200px;overflow:auto;margin:0">${names.map(name => `<li style="height:60px">${name}</li>`).join('')}</ul><output></output><script>
    let timer, space;
    onmousedown = () => {
      space = list.appendChild(document.createElement('div'));
      timer = setInterval(() => {
        if (!list.matches(':hover') || y < 150) return space.style.height = 0;
        space.style.height = space.offsetHeight + 8 + 'px';
        list.scrollTop += 8;
      }, 16);
    };
    let y = 0;
    onmousemove = ({ clientY }) => { y = clientY };
    onmouseup = () => { clearInterval(timer); document.querySelector('output').append(y > 150 ? 'last' : 'not last') };
  </script>`);
  await act('drag_and_drop', { label: 'Ada', destinationLabel: 'Ed' });
  expect(await page.innerText('output')).toBe('last');
});

// After each exchange the page ignores the pointer for 150ms, and it reacts to movements only, not
// to the release. Olten is last and has to end up before Bern. If the pointer rushed across the
// others and stopped, the exchange with Thun could use up the attention of the page, and Olten
// would stay below. It takes further movement over Bern once the page listens again.
test('an entry passes others that take their time to make room', async () => {
  await show(`<ul>${['Bern', 'Chur', 'Thun', 'Olten'].map(name => `<li>${name}</li>`).join('')}</ul><script>
    let held, deafUntil = 0;
    onpointerdown = ({ target }) => { held = target };
    onpointermove = ({ clientX, clientY }) => {
      const entry = document.elementFromPoint(clientX, clientY).closest('li');
      if (!held || !entry || entry === held || performance.now() < deafUntil) return;
      entry.before(held);
      deafUntil = performance.now() + 150;
    };
    onpointerup = () => { held = undefined };
  </script>`);
  await act('drag_and_drop', { label: 'Olten', destinationLabel: 'Bern' });
  // textContent reads the first match, so this is the entry at the top.
  expect(await page.textContent('li')).toBe('Olten');
});

// The page judges the direction once, at the first movement of more than 3px, and ??= keeps that
// verdict until the next press. Sideways means more than twice as far across as down: 4px across
// and 1 down will do, 4 across and 2 down will not. A first step downwards, even a tiny one to
// start the drag, would spoil the swipe. Movements before the press give NaN here and decide
// nothing.
test('what is swiped aside begins to move that way', async () => {
  await show(`<p id="row" style="width:400px">Milk</p><script>
    let start, isSideways;
    onpointerdown = event => { start = event; isSideways = undefined };
    onpointermove = ({ clientX, clientY }) => {
      const [across, down] = [clientX - start?.clientX, clientY - start?.clientY].map(Math.abs);
      if (Math.max(across, down) > 3) isSideways ??= across > 2 * down;
    };
    onpointerup = () => { if (isSideways) row.innerHTML += '<button>Delete</button>'; start = undefined };
  </script>`);
  // Both ends are 25px from the top, so the way is level, 200px to the left. The answer of point
  // is spread for the start, while the end needs its two numbers under other names.
  const { aiSnapshot } = await act('drag_and_drop', {
    ...point(300, 25),
    destinationX: point(100, 0).x,
    destinationY: point(0, 25).y,
  });
  expect(aiSnapshot).toContain('Delete');
});

// The name Volume belongs to a range input that is clipped to nothing, so the grip has to be taken
// on the paragraph drawn around it. The handler for movements is set only by a press on that knob,
// and pressing anywhere else would leave it where it is.
test('the knob of a slider is dragged, though the real one in it is unseen', async () => {
  await show(`<p id="knob" style="position:relative;width:20px;height:20px;background:teal"><input type="range" aria-label="Volume"
    style="position:absolute;clip:rect(0 0 0 0);width:100%;height:100%;margin:0"></p><p style="margin-left:200px">Loud</p><script>
    knob.onmousedown = () => { onmousemove = ({ clientX }) => { knob.style.left = clientX + 'px' } };
    onmouseup = () => { onmousemove = null };
  </script>`);
  const { metadata } = await act('drag_and_drop', { label: 'Volume', destinationLabel: 'Loud' });
  // Passes if there is no error or an undefined one, whatever else the metadata holds.
  expect(metadata).toEqual(expect.not.objectContaining({ error: expect.anything() }));
  // The paragraph Loud starts 200px from the left, so a knob that has followed the pointer there
  // is well past 100. The exact place is left open, as it depends on where in the wide paragraph
  // the drag ends.
  expect(await page.evaluate('parseFloat(knob.style.left)')).toBeGreaterThan(100);
});

// The heading is taken up only when the button has been down for 250ms, and a release before that
// clears the timer. A quick drag would thus look complete and move nothing. What is held is the
// element that was pressed, so Status is meant even if the pointer has gone on before the time is
// up.
test('a column is dragged that is only taken up by a button that rests on it', async () => {
  await show(`<table><tr><th>City</th><th>Status</th></tr></table><script>
    let waiting, held;
    addEventListener('mousedown', ({ target }) => { waiting = setTimeout(() => { held = target; }, 250); });
    addEventListener('mouseup', ({ clientX, clientY }) => {
      clearTimeout(waiting);
      if (held) document.elementFromPoint(clientX, clientY).before(held);
    });
  </script>`);
  const { metadata } = await act('drag_and_drop', { label: 'Status', destinationLabel: 'City' });
  expect(metadata?.note).toBeUndefined();
  // The held heading is put before the one under the pointer, so the row reads Status first.
  expect(await page.textContent('tr')).toBe('StatusCity');
});

// On release the card only begins to slide. It is moved into the other list when its transition
// ends 0.35 seconds later, so an outline taken at once would still show it under Doing.
test('the page after a drag is told when its board has taken over the card', async () => {
  await show(`<ul aria-label="Doing"><li role="button" id="card">Call printer</li></ul><ul aria-label="Done"><li>Draft budget</li></ul><script>
    onpointerup = () => { card.style.cssText = 'transition: transform .35s; transform: translateY(50px)'; };
    card.ontransitionend = () => { card.style.cssText = ''; document.querySelector('ul + ul').append(card); };
  </script>`);
  const { aiSnapshot = '' } = await act('drag_and_drop', {
    label: 'Call printer',
    destinationLabel: 'Draft budget',
  });
  // The outline lists things in the order of the document. A card that comes after the name of the
  // second list stands in that list.
  expect(aiSnapshot.indexOf('Call printer')).toBeGreaterThan(aiSnapshot.indexOf('"Done"'));
});

// The box is 600px wide and each column at least 300px, so Done starts beyond its right edge. By
// the time Done is fully in view, To do has been scrolled out together with the card that is being
// held. The drop goes to whatever list is under the release, so the pointer must be over Done at
// that moment.
test('a card reaches the column of a board that is scrolled away when the card is taken up', async () => {
  const columns = ['To do', 'Doing', 'Done'].map(name => `<ul aria-label="${name}"><li>${name}</li></ul>`);
  await show(`<style>ul { flex: 0 0 300px; height: 150px; margin: 0 }</style>
    <div style="display:flex;width:600px;overflow-x:auto">${columns.join('')}</div><script>
    document.querySelector('ul').innerHTML += '<li id="card">Call printer</li>';
    onpointerup = ({ clientX, clientY }) => document.elementFromPoint(clientX, clientY).closest('ul')?.append(card);
  </script>`);
  await act('drag_and_drop', { label: 'Call printer', destinationLabel: 'Done' });
  expect(await page.evaluate('card.parentElement.ariaLabel')).toBe('Done');
});

// The column is a list entry that holds a heading and a list of 300px. A release on the heading
// finds no ol around it, and the title then says so. A release in the list gives its id, and that
// is the part of the column that can take a card.
test('a card is dropped into a column that is an entry itself, and not onto its heading', async () => {
  const columns = ['Doing', 'Done'].map(
    name =>
      `<li style="width:200px"><h2>${name}</h2><ol id="${name}" style="height:300px"><li>Draft ${name}</li></ol></li>`,
  );
  await show(`<ul style="display:flex;user-select:none">${columns.join('')}</ul><script>
    onpointerup = ({ target }) => { document.title = target.closest('ol')?.id ?? target.textContent + ', the heading' };
  </script>`);
  const opened = await act('snapshot');
  // The columns have no name to look for. Their lines end right after the colon because their
  // contents follow below, whereas the drafts have their text on the same line and do not match.
  // The first match is Doing, which is skipped, and the second is Done.
  const [, column] = [...opened.aiSnapshot!.matchAll(/listitem \[ref=(\w+)\]:\n/g)].map(([, ref]) => ref);
  await act('drag_and_drop', { label: 'Draft Doing', destinationRef: column });
  expect(await page.title()).toBe('Done');
});

// The inner button covers the card from 50 to 150px, so the card has to be held nearer to one of
// its ends. The page looks at the distance travelled and not at where the pointer is. Card and
// column are both 200px wide and start 600px apart, so a way of 600 lays one exactly over the
// other, and less than 100 either way is accepted.
test('a card comes over its column with its middle, though it is held at its beginning', async () => {
  await show(`<div role="button" aria-label="Draft" ${at('left:0;top:0;width:200px;height:60px')}><button ${at('left:50px;width:100px;height:60px')}>Open</button></div>
    <ul aria-label="Done" ${at('left:600px;top:0;padding:0;width:200px;height:200px')}></ul><script>
    let start;
    onpointerdown = ({ clientX }) => { start = clientX };
    onpointerup = ({ clientX }) => { document.title = Math.abs(clientX - start - 600) < 100 ? 'Done' : 'beside it' };
  </script>`);
  await act('drag_and_drop', { label: 'Draft', destinationLabel: 'Done' });
  expect(await page.title()).toBe('Done');
});

// The card joins a list while the held pointer moves over it. On the way to the word Done the
// pointer crosses the list of Doing, then ends on a heading, which is in no list. The card is thus
// left one column short: the page has changed, so a mere look for changes would call this a
// success.
test('a card that was let go on the heading of a column, and stays in another on the way, says so', async () => {
  const columns = ['To do', 'Doing', 'Done'].map(
    name => `<div style="width:200px"><h2>${name}</h2><ul style="height:150px"></ul></div>`,
  );
  await show(`<div style="display:flex;user-select:none">${columns.join('')}</div><script>
    document.querySelector('ul').innerHTML = '<li id="card" style="margin-top:30px">Call printer</li>';
    onpointermove = event => { if (event.buttons) event.target.closest('ul')?.append(card); };
  </script>`);
  // The backslash is doubled because the text is evaluated in the page, which has to receive the
  // escape and not a line break. The first line of a column is its heading.
  const columnOfCard = () => page.evaluate('card.closest("div").innerText.split("\\n")[0]');
  const dragTo = async (target: object) =>
    (await act('drag_and_drop', { label: 'Call printer', ...target })).metadata?.note;
  expect(await dragTo({ destinationLabel: 'Done' })).toContain('let go on a heading');
  expect(await columnOfCard()).toBe('Doing');
  // These numbers are already on the scale of 0 to 1000: 400 is 512px and 250 is 180px. That lies
  // in the list of the third column, which runs from 400 to 600px.
  expect(await dragTo({ destinationX: 400, destinationY: 250 })).toBeUndefined();
  expect(await columnOfCard()).toBe('Done');
});

// The drag changes a good deal without moving anything: the box has to scroll to reach the last
// entry, a live region speaks, and a copy of a hidden hint is added, which is hidden as well. None
// of this may count as a result of the drop.
test('a drag to a place further down that moves nothing says so', async () => {
  const entries = Array.from({ length: 40 }, (_, index) => `<p>Entry ${index}</p>`).join('');
  await show(`<div style="height:300px;overflow:auto">${entries}</div><p aria-live="polite" id="spoken"></p>
    <script>addEventListener('pointerup', () => { spoken.textContent += 'Dropped. '; document.body.append(hint.cloneNode(true)) })</script><p id="hint" hidden>Hint</p>`);
  const opened = await act('snapshot');
  const target = { ref: refOf(opened, 'Entry 1'), destinationRef: refOf(opened, 'Entry 39') };
  expect((await act('drag_and_drop', target)).metadata?.note).toContain('Nothing has moved');
});

// The first drop changes nothing but the d attribute of a path, with no text or element added or
// moved. The listener runs once, so the second drag, which ends in a frame, cannot profit from the
// wire and still must not be told that nothing has moved.
test('a drag that ends a line elsewhere, or fills a frame, has moved something', async () => {
  await show(`<svg width="300" height="60"><path id="wire" d="M0 5L9 5" stroke="red"/></svg><p id="plug">Plug</p><p>Socket</p>
    <iframe srcdoc="<p>Inbox</p>"></iframe>
    <script>addEventListener('pointerup', () => wire.setAttribute('d', 'M0 5L90 50'), { once: true })</script>`);
  const opened = await act('snapshot');
  for (const destination of ['Socket', 'Inbox']) {
    const target = { ref: refOf(opened, 'Plug'), destinationRef: refOf(opened, destination) };
    // The destination is passed along as a message, so that a failure inside the loop tells which
    // of the two it was.
    expect((await act('drag_and_drop', target)).metadata?.note, destination).toBeUndefined();
  }
});

// The pane is 9px wide, while the drag starts 256px from the left, on the empty part of the box.
// What moves is therefore not the element under the grip but one beside it, and only by a
// transform.
test('a map that follows the pointer has moved', async () => {
  await show(`<div style="width:600px;height:300px;overflow:hidden"><div id="pane" style="width:9px"><b>Bern</b></div></div>
    <script>addEventListener('pointerup', () => { pane.style.transform = 'translate(90px)' })</script>`);
  const { metadata } = await act('drag_and_drop', { x: 200, y: 200, destinationX: 300, destinationY: 200 });
  expect(metadata?.note).toBeUndefined();
});

// The two tooltips come from different places. The first is the title attribute of the paragraph
// around the hovered letter, the second a title element inside a drawing, which has to be found
// from the button.
test('a tooltip of the browser is in no picture, and told', async () => {
  await show(
    '<p title="With 19 % VAT">20 € <b>i</b></p><button><svg width="9" height="9"><title>Delete</title></svg></button>',
  );
  expect((await act('hover_at', { label: 'i' })).metadata?.note).toContain('tooltip "With 19 % VAT"');
  expect((await act('hover_at', { label: 'Delete' })).metadata?.note).toContain('tooltip "Delete"');
});

// The ref of the entry is taken from a snapshot after the hover. That snapshot must not disturb
// the pointer, since the menu has to be open still when the click comes.
test('a menu opens under the pointer and stays for the click', async () => {
  const opened = await open('hover');
  const hovered = await act('hover_at', { ref: refOf(opened, 'button "Collections"') });
  // Hovering clicks nothing, so the answer must not speak of a click target.
  expect(hovered.metadata?.clickTarget).toBeUndefined();
  await act('click_at', { ref: refOf(await act('snapshot'), 'button "Reading corner"') });
  expect(await output()).toBe('Reading corner');
});

// This page calls a click double if it comes more than 20 and less than 450ms after the last. The
// clicks on Ada and Bo must be further apart than that, and so must the double click that follows.
// Its own two clicks have to fall between the limits. The first of them counts as single and the
// second as double, which gives four words in all.
test('an app that times double clicks itself takes clicks on two things for two, and a double click for one', async () => {
  await show(`<p>Ada</p><p>Bo</p><output></output><script>{
    let last = -999;
    addEventListener('click', () => {
      const apart = Date.now() - last;
      document.querySelector('output').textContent += apart > 20 && apart < 450 ? 'double ' : 'single ';
      last = Date.now();
    });
  }</script>`);
  for (const label of ['Ada', 'Bo']) await act('click_at', { label });
  await act('double_click_at', { label: 'Ada' });
  expect(await page.locator('output').innerText()).toBe('single single single double');
});

// A paragraph is as wide as the page, so the middle of its box lies in the empty space behind
// these short texts. A double click has to land on the words to select the first of them.
test('a double click on a text that can be edited selects a word, however much room there is behind it', async () => {
  await show(
    `<div contenteditable><p>Thank you.</p><p><b>Kind</b> regards</p></div><iframe srcdoc="<body contenteditable><p>I see</p>"></iframe>`,
  );
  const selected: string[] = [];
  for (const label of ['Thank you.', 'Kind regards', 'I see']) {
    await act('double_click_at', { label });
    for (const frame of page.frames()) selected.push(await frame.evaluate('getSelection().toString()'));
  }
  // A double click may take the space behind a word along, which trim removes. Documents without a
  // selection give empty texts, which the filter drops.
  expect(selected.map(text => text.trim()).filter(Boolean)).toEqual(['Thank', 'Kind', 'Kind', 'I']);
});

// The second variant splits the caption into two parts on separate lines, which still have to be
// found as one name. The clear rectangle lies over the text and takes all pointer events, so the
// click is right if it hits the rectangle. It must not be refused as covered.
test.each(['<tspan>Check order</tspan>', '<tspan>Check</tspan> <tspan x="9" y="35">order</tspan>'])(
  'a caption in a diagram is clicked through the clear shape over it, and the drawing is not called by it: %s',
  async text => {
    await show(`<svg width="600" height="300" onclick="document.title = event.target.id">
    <g><circle cx="9" cy="250" r="8"/><g transform="translate(400 0)"><g><rect width="90" height="40" fill="gold"/><text x="9" y="20">${text}</text></g>
    <rect id="area" width="90" height="40" fill="none" stroke="white" stroke-opacity="0" pointer-events="all"/></g></g></svg>`);
    await act('snapshot');
    expect((await act('click_at', { label: 'Check order' })).metadata?.error).toBeUndefined();
    expect(await page.title()).toBe('area');
    // This point is 200px from the left and 80px down, while the box with the caption begins at
    // 400px. The click hits the bare drawing, whose name has to stay empty and not be put together
    // from captions inside it.
    const { metadata } = await act('click_at', point(200, 80));
    expect(metadata?.clickTarget).toMatchObject({ tag: 'svg', accessibleName: '' });
  },
);

// Remove stays invisible whatever the pointer does, while Delete comes out when its paragraph is
// hovered, so only the second may be clicked. Its rule needs !important to win against the inline
// style. Terms is cut off by a box without height. Save exists twice, as an unseen entry and as a
// button, and the name has to lead to the button.
test('a click on what nobody sees reaches nothing, and says so', async () => {
  const hidden = 'opacity:0;pointer-events:none';
  await show(`<style>a { display:inline-block;width:20px;height:20px } p:hover .late { opacity:1!important;pointer-events:auto!important }</style>
    <p>One <a title="Remove" onclick="this.parentNode.remove()" style="${hidden}"></a></p>
    <p>Two <a title="Delete" class="late" onclick="this.parentNode.remove()" style="${hidden}"></a></p>
    <div onclick="document.title = 'opened'">English <ul style="${hidden}"><li>Deutsch</li><li>Save</li></ul></div>
    <div style="height:0;overflow:hidden"><a href="#terms">Terms</a></div><button id="save">Save</button>`);
  for (const label of ['Remove', 'Deutsch', 'Terms'])
    expect((await act('click_at', { label })).metadata?.error).toContain('no visible part');
  for (const label of ['Delete', 'Save'])
    expect((await act('click_at', { label })).metadata?.error).toBeUndefined();
  // The paragraph of Delete has removed itself, and the one of Remove is still there, so the
  // refused click did not arrive after all.
  expect(await page.locator('p').allInnerTexts()).toEqual(['One ']);
  // The title would read "opened" if the press meant for the hidden entry had gone to the box
  // around it.
  expect(await page.title()).toBe('');
  expect(await hits()).toBe('save');
});

// The row is twice as wide as its frame, so the second slide starts just outside. A box with
// hidden overflow has no scroll bar but can still be scrolled by a script, which would bring Buy
// into view in a way that the page does not offer. Typing is held to the same rule as clicking.
test('a slide that is not its turn is neither used nor scrolled to, as no person could', async () => {
  await show(`<div id="frame" style="width:200px;overflow:hidden"><div id="row" style="display:flex;width:400px"><p style="width:200px">One</p>
    <p style="width:200px"><button id="buy">Buy</button><input aria-label="City"></p></div></div><button onclick="row.style.transform = 'translateX(-200px)'">Next</button>`);
  expect((await act('click_at', { label: 'Buy' })).metadata?.error).toContain('no visible part');
  const typed = await act('type_text_at', { label: 'City', text: 'Bern' });
  expect(typed.metadata?.error).toContain('no visible part');
  // A look at the position itself, because the two refusals alone would not show that the frame
  // had been scrolled on the way.
  expect(await page.evaluate('frame.scrollLeft')).toBe(0);
  // The button of the page shifts the row by 200px. After this the same name that was refused
  // before must work.
  await act('click_at', { label: 'Next' });
  await act('click_at', { label: 'Buy' });
  expect(await hits()).toContain('buy');
});

// The counterpart to the slide. Start is just as far out of a box with hidden overflow, but here a
// box of the same width and with contents as wide follows below, and that one can be scrolled. The
// heading belongs to something that people can move, so it may be reached.
test('the heading of a table that is scrolled below it can be clicked wherever it stands', async () => {
  await show(`<div style="width:200px;overflow:hidden"><p style="width:600px;text-align:right"><button id="start">Start</button></p></div>
    <div style="width:200px;overflow:auto"><p style="width:600px">2020</p></div>`);
  await act('click_at', { label: 'Start' });
  expect(await hits()).toBe('start');
});

// A right click at a point and a double click by name go through the same record as plain clicks,
// and leave it as two clicks, a double click and a context menu.
test('other ways to click', async () => {
  await show(
    `<button id="a">A</button><p id="rows" onclick="this.title += event.shiftKey + ',' + event.ctrlKey">Rows</p>`,
  );
  await act('double_click_at', { label: 'A' });
  await act('right_click_at', point(10, 10));
  expect(await hits()).toBe('a,a,dblclick a,contextmenu a');
  // Two names are outside the type and need the casts. "Ctrl" has to work like Control, and
  // "Escape" is no modifier and must be ignored without failing the click. The handler then reads
  // true for both keys.
  await act('click_at', { ...point(10, 45), modifiers: ['Shift', 'Ctrl' as 'Control', 'Escape' as 'Alt'] });
  expect(await page.locator('#rows').getAttribute('title')).toBe('true,true');
});

// The options of a closed list cannot be clicked by name, as nobody would see them. The click on
// the list makes them known to the next click. The title is set by the change event, so it proves
// that the page has been told of the choice and not just that the value is different.
test('a list is set by a click on one of its options, after a click on the list', async () => {
  await show(
    `<label>Colour <select onchange="document.title = this.value"><option>Red</option><option>Blue</option></select></label>`,
  );
  expect((await act('click_at', { label: 'Blue' })).metadata?.error).toContain('No control named "Blue"');
  await act('click_at', { label: 'Colour' });
  const { metadata } = await act('click_at', { label: 'Blue' });
  expect(metadata).toMatchObject({ elementType: 'select', valueBefore: 'Red', valueAfter: 'Blue' });
  expect(await page.title()).toBe('Blue');
});

// The real select is clipped away, and a div stands in its place. Choosing an option and typing
// into the list must both be refused, with a hint at the div. A plain click on the list is not
// refused but goes to the div instead.
test('a list that the page hides behind one of its own is opened there, and not set where nobody sees it', async () => {
  const hidden = 'position:absolute;clip:rect(0,0,0,0)';
  await show(`<label for="real">Field</label><div style="width:200px"><div tabindex="0" id="drawn">field...</div>
    <select multiple id="real" aria-label="Sort" style="${hidden}"><option>name</option><option>price</option></select></div>`);
  const opened = await act('snapshot');
  const chosen = await act('click_at', { ref: refOf(opened, 'option "price"') });
  const typed = await act('type_text_at', { ref: refOf(opened, 'listbox "Sort"'), text: 'price' });
  for (const { metadata } of [chosen, typed])
    expect(metadata?.error).toContain('div "field..." in its place');
  // With multiple set and nothing chosen, the value is empty, so neither of the refused actions
  // has set the list in secret.
  expect(await page.locator('select').inputValue()).toBe('');
  await act('click_at', { ref: refOf(opened, 'listbox "Sort"') });
  expect(await hits()).toBe('drawn');
});

// The input is clicked through its label in one case and by a script in the other, where it is
// hidden. Both have to end in the same answer, with what the input accepts.
test.each([
  ['a file input', '<label>Photo <input type="file" accept=".png" multiple></label>'],
  [
    'a button that asks for files',
    `<input type="file" accept=".png" multiple hidden><button onclick="document.querySelector('input').click()">Photo</button>`,
  ],
])('%s opens no window and is ready for the upload', async (_, html) => {
  // The suggestion is fixed, so the expected list does not depend on the files that happen to lie
  // on the machine.
  vi.spyOn(service, 'suggestFiles').mockReturnValue(['/samples/sample.png']);
  await show(html);
  const { metadata } = await act('click_at', { label: 'Photo' });
  expect(metadata).toMatchObject({
    elementType: 'file',
    accept: '.png',
    multiple: true,
    suggestedFiles: ['/samples/sample.png'],
  });
  // The click has to leave a mark on the input by which it can be found again, and on exactly one
  // element.
  expect(await page.locator('[data-zorvanta-file-target]').count()).toBe(1);
});

// Two outcomes of a link that replace an ordinary change of page: a file that is saved, and an
// address that may not be opened.
test('a download is reported, and a link that leads out of the scope stays closed', async () => {
  const opened = await open('downloads');
  const { metadata } = await act('click_at', { ref: refOf(opened, 'link "Price list"') });
  expect(metadata).toMatchObject({ elementType: 'download', downloadFilename: 'prices.csv' });
  expect(metadata?.downloadUrl).toContain('/obstacles/downloads/prices.csv');

  await show(`<a href="http://elsewhere.test/" id="out"><b>Elsewhere</b></a>`);
  // This goes past act because the call carries a config with a scope, which here holds the
  // address of the test site alone. The cast lets that single key stand for a whole config.
  const answer = await service.invoke({
    sessionId,
    action: 'click_at',
    args: point(10, 10),
    config: { browserNavigationScope: [stand.site.url] } as never,
  });
  expect(answer.metadata?.scopedNavigation?.status).toBe('blocked');
  // The link has an id, so an empty record shows that it was stopped before the click and not
  // merely when its address was about to load.
  expect(await hits()).toBe('');
});
