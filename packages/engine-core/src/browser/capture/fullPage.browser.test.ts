/*
 * Writes pages of coloured bands, scrolls them, takes a full page picture and decodes the PNG.
 * Mode and height show which way the picture was made, the order of the colours shows that no band
 * is missing or repeated, and the scroll position must be the same afterwards. The cases share one
 * session, so each navigates first and then replaces the document.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { type Picture, readPng } from './png.ts';

const stand = openAgentBrowser();
const { act } = stand.openSession();

/** Rows of 40 pixels in grey, the last of them green. */
const rows = (count: number) =>
  `<div style="height:${(count - 1) * 40}px;background:#888"></div><div style="height:40px;background:#0f0"></div>`;
const APPLICATION =
  'body{display:grid;grid:50px 1fr 30px/100px 1fr;height:100vh}nav{grid-row:2}header,footer{grid-column:1/3}main{overflow:auto}';
const COLUMNS = 'body{display:grid;grid:100%/1fr 1fr;height:100vh}main{overflow:auto}';
/** Stays at the upper edge. */
const BAR = '<div style="position:sticky;top:0;height:40px;background:#00f"></div>';

/**
 * The 2000 pixels stay white and the ten rows add 400, which makes 2400. Disconnecting keeps the
 * rows from being added twice.
 */
const LATE = `<div id=late style="height:2000px"></div><script>
  new IntersectionObserver(([{ isIntersecting }], watch) => {
    if (!isIntersecting) return;
    late.insertAdjacentHTML('afterend', '${rows(10)}');
    watch.disconnect();
  }).observe(late)</script>`;
const ALL = ['blue', 'grey', 'green'];
/**
 * Keys are the red, green and blue bytes as join() writes them. Other colours, such as white, give
 * undefined.
 */
const COLOURS: Record<string, string> = { '0,0,255': 'blue', '136,136,136': 'grey', '0,255,0': 'green' };
const SCROLLED = `(document.querySelector('main') ?? document.scrollingElement).scrollTop`;

// Heights follow from the rows: 40 for the bar and 60 × 40 make 2440, and header and footer add 80
// for 2520. 300 rows are 12000 pixels, shrunk by two thirds to 8000. 600 rows are 24000 and would
// need a scale of a third, below the smallest allowed, so the picture is cut at 8000 and the green
// end is missing.
test.each([
  ['a long page', '', BAR + rows(60), 'document_full', 2440, ALL],
  ['a page that fits', '', rows(5), 'document_full', 720, ['grey', 'green']],
  ['what loads only when it comes into view', '', LATE, 'document_full', 2400, ['grey', 'green']],
  [
    'a page that scrolls inside',
    APPLICATION,
    `<header></header><nav></nav><main>${BAR}${rows(60)}</main><footer></footer>`,
    'scroll_stitch',
    2520,
    ALL,
  ],
  [
    'two parts that scroll',
    COLUMNS,
    `<main>${rows(40)}</main><main>${rows(60)}</main>`,
    'cdp_full',
    2400,
    ['grey', 'green'],
  ],
  ['a very long page, smaller', '', rows(300), 'document_full', 8000, ['grey', 'green']],
  ['the beginning of a page without end', '', rows(600), 'viewport_degraded', 8000, ['grey']],
])('pictures %s', async (_, style, body, captureMode, height, colours) => {
  const html = `<!doctype html><style>body{margin:0}${style}</style>${body}`;
  await act('navigate', { url: '/obstacles/guest-book' });
  await act('run_js', { code: `document.write(${JSON.stringify(html)}); document.close()` });
  // Reads the position back because the browser limits it: a page that fits stays at 0, not 120.
  const before = await act('run_js', { code: `${SCROLLED} = 120, ${SCROLLED}` });
  const { captureMode: mode, screenshot } = await act('full_page_screenshot');
  const after = await act('run_js', { code: SCROLLED });

  const picture = readPng(Buffer.from(screenshot, 'base64'));
  expect([mode, picture.height]).toEqual([captureMode, height]);
  // Each part once: a bar that stays at the edge must not come again with every piece.
  expect(coloursDown(picture)).toEqual(colours);
  expect(after.metadata?.jsResult).toEqual(before.metadata?.jsResult);
});

/** The coloured parts from top to bottom, near the right edge. */
function coloursDown({ width, height, channels, pixels }: Picture): string[] {
  const seen = Array.from({ length: height }, (_, row) => {
    const start = (row * width + Math.floor(width * 0.9)) * channels;
    return COLOURS[pixels.subarray(start, start + 3).join()];
  });
  // Keeps a row only where its colour differs from the row above, so a bar repeated further down
  // would be listed again.
  return seen.filter((colour, row) => colour !== undefined && colour !== seen[row - 1]) as string[];
}
