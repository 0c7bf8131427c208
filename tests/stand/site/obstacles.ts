/*
 * Serves a set of pages that are hard to automate, each with one difficulty. The table `OBSTACLES`
 * holds the markup of each page, and `showObstacle` looks up the slug, waits if the page is the
 * slow one, and wraps the markup in a bare layout with the right script. The markup mostly carries
 * data attributes through which the page scripts learn what to do, so a renamed attribute must
 * change on both sides. A few extra routes supply what the pages fetch later: a late picture, a
 * visitor count, more list entries and a file.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { type Content, html } from './html.ts';
import { page } from './layout.ts';
import { money } from './products.ts';
import { json, numberOf, type Reply, type Routes, type Visit } from './router.ts';

interface Obstacle {
  title: string;
  about: string;
  /** Addresses worth trying besides the plain one. */
  queries?: string[];
  /**
   * Called anew for each request, so a page can read its settings from the address in `visit.url`.
   */
  body: (visit: Visit) => Content;
}

/** Things on pages that make life hard for whoever drives a browser. `obstacles.js` holds their behaviour. */
const OBSTACLES: Record<string, Obstacle> = {
  toast: {
    title: 'A message that vanishes',
    about: 'It stays for 2.5 seconds, or as long as the address says.',
    queries: ['ms=600'],
    // The page's script gets the time in milliseconds through the attribute; 2500 is the 2.5
    // seconds that `about` promises.
    body: ({ url }) => html`<button data-toast="${numberOf(url, 'ms', 2500, 60_000)}">Save settings</button>`,
  },
  board: {
    title: 'A drawing board',
    about: 'Everything is painted on one canvas. Scripts read what is on it from window.board.shapes.',
    // `String` is needed for `aria-pressed`, since `html` renders a plain false as nothing and the
    // attribute would be empty. Only the first tool, the pen, starts as pressed.
    body: () => html`<div class="board">
  <div class="tools" role="toolbar" aria-label="Tools">
    ${['Pen', 'Box', 'Note'].map((name, index) => html`<button class="quiet" data-tool="${name.toLowerCase()}" aria-pressed="${String(index === 0)}">${name}</button>`)}
    <button class="quiet" data-clear>Clear</button>
  </div>
  <canvas></canvas>
</div>`,
  },
  frames: {
    title: 'Pages within the page',
    about: 'One frame from this site, with another inside it, and one from elsewhere.',
    // The query `frame=inner` makes the guest book embed a second one. The card comes from another
    // origin, so scripts of this page cannot reach into its document.
    body: ({ site }) => html`<div class="pair">
  <iframe title="Guest book" src="/obstacles/guest-book?frame=inner"></iframe>
  <iframe title="Card" src="${site.outsideOrigin}/card"></iframe>
</div>
<p>Card: <output data-card-output>none yet</output></p>`,
  },
  'guest-book': {
    title: 'Guest book',
    about: 'What the frame of this site shows.',
    // The inner frame's address has no `frame` parameter, so the nesting ends after two levels
    // instead of going on for ever.
    body: ({
      url,
    }) => html`<form data-guest-book><label for="guest">Your name</label><div class="joined"><input id="guest" required><button>Sign</button></div></form>
<ul class="rows"></ul>
${url.searchParams.has('frame') && html`<iframe title="Inner guest book" src="/obstacles/guest-book"></iframe>`}`,
  },
  shadow: {
    title: 'Shadow trees',
    about: 'Stars in an open shadow tree, a switch in one inside it, and a counter in a closed one.',
    body: () =>
      html`<star-rating></star-rating><closed-counter></closed-counter><p>You chose: <output>nothing yet</output></p>`,
  },
  slow: {
    title: 'A slow page',
    about:
      'The answer takes 3 seconds, or as many as the address says. With part=picture only a picture is late.',
    queries: ['seconds=8', 'seconds=8&part=picture'],
    // With `part=picture` the page itself comes at once and the delay moves to the picture's
    // address, which carries the same number of seconds. Without it the waiting has already
    // happened in `showObstacle`.
    body: ({ url }) => html`<p>Good things take time.</p>
${url.searchParams.get('part') === 'picture' && html`<img src="/obstacles/slow/picture?seconds=${numberOf(url, 'seconds', 3, 120)}" alt="A late picture" width="120" height="120">`}`,
  },
  restless: {
    title: 'A page that never settles',
    about: 'It asks the server without end, and always changes.',
    body: () =>
      html`<p>Visitors right now: <output data-testid="visitors">…</output></p><div class="ticker" aria-hidden="true"></div><button data-count>Count me: <b>0</b></button>`,
  },
  table: {
    title: 'Orders',
    about: 'A long table; the address says how long.',
    queries: ['rows=50', 'rows=200', 'rows=1000'],
    // Rounds a fraction down, so `rows=50.7` gives 50 rows.
    body: ({ url }) => ordersTable(Math.floor(numberOf(url, 'rows', 50, 20_000))),
  },
  dialogs: {
    title: 'Dialogs of the browser',
    about: 'Alert, confirm, prompt, and the question before one leaves.',
    body: () => html`<p class="buttons"><button data-dialog="alert">Say hello</button><button data-dialog="confirm">Delete everything</button><button data-dialog="prompt">Rename</button></p>
<label class="tick"><input type="checkbox" data-guards-leaving> <span>Ask before I leave this page</span></label>
<p>Answer: <output>none yet</output></p><p><a href="/">Leave</a></p>`,
  },
  tabs: {
    title: 'New tabs',
    about: 'One from a link, one from a script, one that closes itself.',
    // The last button opens the rogue page with `does=close`, so the tab that closes itself
    // depends on that entry as well.
    body: () => html`<p class="buttons"><a class="button" href="/obstacles/guest-book" target="_blank">Guest book in a new tab</a>
<button data-opens="/obstacles/guest-book">Guest book by script</button><button data-opens="/obstacles/rogue?does=close">A tab that closes itself</button></p>`,
  },
  downloads: {
    title: 'Downloads',
    about: 'One from the server, one made in the page.',
    // The link leads to the route that sends `prices.csv` as an attachment; the button has no
    // address, because its file is made in the page.
    body: () =>
      html`<p class="buttons"><a class="button" href="/obstacles/downloads/prices.csv">Price list</a><button data-download="notes.txt">My notes</button></p>`,
  },
  dragging: {
    title: 'Drag and drop',
    about: 'The cards follow the browser’s own drag events, the disc plain pointer events.',
    // Each card carries its own text in `data-drag`, and each list names itself in `data-bin`. The
    // disc's position goes to the `output` below, which starts at 0.
    body: () => html`<div class="bins">
  <ul data-bin="to do" aria-label="To do">${['Water the fern', 'Oil the boards', 'Wind the clock'].map(text => html`<li draggable="true" data-drag="${text}">${text}</li>`)}</ul>
  <ul data-bin="done" aria-label="Done"></ul>
</div>
<div class="track"><button data-disc aria-label="Disc"></button></div><p>The disc is at <output>0</output> %.</p>`,
  },
  hover: {
    title: 'A menu that opens under the pointer',
    about: 'Its entries exist only while the pointer is there.',
    body: () => html`<div class="hover-menu"><button class="quiet">Collections</button><div>${['Tea time', 'Reading corner', 'Window sill'].map(name => html`<button class="link" data-choice="${name}">${name}</button>`)}</div></div>
<p>You chose: <output>nothing yet</output></p>`,
  },
  endless: {
    title: 'A list without an end',
    about: 'More comes whenever one reaches the bottom.',
    // The list starts empty. Its attribute names the route that delivers the entries, including
    // the first ones.
    body: () => html`<ol class="rows" data-endless="/obstacles/endless/more"></ol><p data-end>Loading…</p>`,
  },
  busy: {
    title: 'A page that stops answering',
    about: 'Its own work blocks it for 3 seconds, or as many as the address says; with when=load at once.',
    queries: ['seconds=10', 'seconds=5&when=load'],
    // The `data-at-once` attribute is present only with `when=load`; otherwise the work waits for
    // a click on the button.
    body: ({ url }) =>
      html`<button data-blocks="${numberOf(url, 'seconds', 3, 120)}"${url.searchParams.get('when') === 'load' && html` data-at-once`}>Compute</button><p>Result: <output>none yet</output></p>`,
  },
  rogue: {
    title: 'Pages that misbehave',
    about: 'They start half a second after loading.',
    queries: ['does=dialogs', 'does=reload', 'does=flood', 'does=print', 'does=close', 'does=route'],
    // Without `does` in the address the attribute is empty, as a missing parameter renders as
    // nothing.
    body: ({ url }) => html`<p data-rogue="${url.searchParams.get('does')}">Nothing to see here.</p>`,
  },
};

const CUSTOMERS = [
  'Ada Moss',
  'Jonas Feld',
  'Priya Nair',
  'Elena Ruiz',
  'Tom Aldin',
  'Aiko Mori',
  'Marta Lind',
];
/**
 * "Open" stands here twice, so two of every five rows are open. With seven customers and five
 * states, the pairs of both repeat only after 35 rows.
 */
const STATES = ['Paid', 'Open', 'Sent', 'Open', 'Returned'];

/**
 * Every cell follows from the row's index, so the same address gives the same table each time and
 * tests can rely on it. Row index 28 becomes BW-2029 for Ada Moss, in state "Open"; its amount is
 * 28 × 737 = 20636, which wraps to 636 and gives 1836 with the base of 1200.
 */
function ordersTable(rows: number): Content {
  return html`<div class="scrolls"><table>
<thead><tr>${['Order', 'Customer', 'State', 'Total', ''].map(name => html`<th>${name}</th>`)}</tr></thead>
<tbody>${Array.from({ length: rows }, (_, row) => {
    const number = `BW-${2001 + row}`;
    return html`<tr><td><a href="#${number}">${number}</a></td><td>${CUSTOMERS[row % CUSTOMERS.length]}</td><td data-state>${STATES[row % STATES.length]}</td><td>${money(1200 + ((row * 737) % 20_000))}</td><td><button class="quiet" data-pays aria-label="Mark ${number} as paid">Mark as paid</button></td></tr>`;
  })}</tbody></table></div>`;
}

async function showObstacle(visit: Visit): Promise<Reply> {
  const { params, url } = visit;
  const slug = params.slug!;
  // Checks own keys only, as a slug such as "constructor" would otherwise find something inherited
  // from the object prototype.
  if (!Object.hasOwn(OBSTACLES, slug)) return { status: 404, body: 'There is no such page.' };
  const { title, body } = OBSTACLES[slug]!;
  // Holds back the whole answer, so the browser has nothing to show meanwhile; 0.5 seconds becomes
  // 500 milliseconds. The wait is asynchronous, so other requests are still served.
  if (slug === 'slow' && !url.searchParams.has('part')) await pause(numberOf(url, 'seconds', 3, 120) * 1000);
  // The board has a script of its own; all other obstacles share one.
  const scripts = [slug === 'board' ? 'board' : 'obstacles'];
  // False for the board, which leaves out the heading, since false renders as nothing.
  const heading = slug !== 'board' && html`<h1>${title}</h1>`;
  return page(visit, { title, look: 'bare', scripts, body: [heading, body(visit)] });
}

const PRICES = 'Article,Price\r\nStoneware mug,18.00\r\nEnamel teapot,42.00\r\n';
const LATE_PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><circle cx="4.5" cy="4.5" r="4" fill="#1f5c4a"/></svg>';

/**
 * The index page is made from `OBSTACLES` itself, so a new entry there is listed and served
 * without another route. Each entry in `queries` becomes a further link to try.
 */
export const obstacleRoutes: Routes = {
  'GET /obstacles': visit =>
    page(visit, {
      title: 'Obstacles',
      look: 'bare',
      body: html`<h1>Obstacles</h1><p>Pages that are hard to drive, each with one difficulty.</p>
<ul class="index">${Object.entries(OBSTACLES).map(
        ([
          slug,
          { title, about, queries = [] },
        ]) => html`<li><a href="/obstacles/${slug}">${title}</a><p>${about}</p>
${queries.map(query => html`<a href="/obstacles/${slug}?${query}"><code>${query}</code></a> `)}</li>`,
      )}</ul>`,
    }),
  'GET /obstacles/:slug': showObstacle,
  'GET /obstacles/slow/picture': async ({ url }) => {
    // Uses the same default as the page that embeds the picture, so both agree when the address
    // gives no time.
    await pause(numberOf(url, 'seconds', 3, 120) * 1000);
    return { headers: { 'content-type': 'image/svg+xml' }, body: LATE_PICTURE };
  },
  'GET /obstacles/restless/visitors': () => json({ visitors: 20 + (Date.now() % 80) }),
  'GET /obstacles/endless/more': ({ url }) => {
    // The number of letters the list already has: 0 gives letters 1 to 20, and 20 gives 21 to 40.
    // There is no last batch.
    const from = numberOf(url, 'from', 0, 1_000_000);
    return json(Array.from({ length: 20 }, (_, index) => `Letter ${from + index + 1}`));
  },
  'GET /obstacles/downloads/prices.csv': () => ({
    headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment; filename="prices.csv"' },
    body: PRICES,
  }),
};
