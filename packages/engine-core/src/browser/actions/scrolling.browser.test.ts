/*
 * Checks the scroll actions by the positions that they leave behind in the page. Each fixture
 * replaces the whole document, and the tests then act on it and read the positions back through
 * run_js. The expected numbers follow from a window of 1280 by 720 pixels, from steps of 80% of a
 * view, and from points and wheel distances given in thousandths of the window.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../../tests/stand/browserService.ts';

const stand = openAgentBrowser();

async function openFixture(body: string) {
  const { act } = stand.openSession();
  await act('navigate', { url: '/about' });
  const state = await act('run_js', { code: `document.documentElement.innerHTML = ${JSON.stringify(body)}` });
  // run_js gives its value as JSON text, so code passed here must return something that JSON can
  // hold.
  const read = async (code: string) => JSON.parse((await act('run_js', { code })).metadata!.jsResult!.value);
  return { act, read, state };
}

const tall = '<div style="height: 3000px; width: 3000px">Far</div>';
/**
 * The first two entries are numbers without a scrollTop, so they stand for themselves, and each
 * marked part is replaced by its own position.
 */
const positions =
  '[scrollX, scrollY, ...document.querySelectorAll("[data-part]")].map(e => e.scrollTop ?? e)';

test('the page scrolls by most of a view, and says when it ends', async () => {
  const { act, read } = await openFixture(tall);
  const down = await act('scroll_document', { direction: 'down' });
  expect(down.metadata).not.toHaveProperty('note');
  // 80% of the height of 720 is 576, and to the right 80% of 1280 is 1024.
  expect(await read(positions)).toEqual([0, 576]);
  await act('scroll_document', { direction: 'right' });
  expect(await read(positions)).toEqual([1024, 576]);
  await act('scroll_document', { direction: 'up' });
  // The first step up returns to 0, so the second cannot move anything and has to say so.
  expect((await act('scroll_document', { direction: 'up' })).metadata?.note).toMatch(/end is reached/);
  // The cast gets a direction past the types that the action must refuse at run time.
  expect((await act('scroll_document', { direction: 'sideways' as 'up' })).metadata?.error).toMatch(
    /direction/,
  );
});

test('a page that scrolls in a part of its window scrolls there', async () => {
  const { act, read } =
    await openFixture(`<style>html, body { height: 100%; margin: 0; overflow: hidden }</style>
    <nav data-part style="float: left; width: 200px; height: 100%; overflow: auto">${tall}</nav>
    <main data-part style="height: 100%; overflow: auto">${tall}</main>`);
  await act('scroll_document', { direction: 'down' });
  // The navigation comes first in the document, but the larger main part is the one that scrolls.
  expect(await read(positions)).toEqual([0, 0, 0, 576]);
  await act('scroll_to_bottom');
  // The content is 3000 pixels high and the view 720, which leaves 2280 to scroll.
  expect(await read(positions)).toEqual([0, 0, 0, 2280]);
  // The point lies 64 pixels from the left, inside the navigation that is 200 wide. The wheel
  // turns by 100 thousandths of 720, which is 72, and the main part keeps its place.
  await act('scroll_at', { x: 50, y: 500, direction: 'down', magnitude: 100 });
  expect(await read(positions)).toEqual([0, 0, 72, 2280]);
});

test('a part inside a shadow tree scrolls like any other', async () => {
  const { act, read } = await openFixture('<app-content></app-content>');
  await act('run_js', {
    code: `document.querySelector('app-content').attachShadow({ mode: 'open' }).innerHTML =
      '<div style="height: 300px; overflow: auto">${tall}</div>'; return 1`,
  });
  const top = 'document.querySelector("app-content").shadowRoot.firstChild.scrollTop';
  await act('scroll_document', { direction: 'down' });
  // The step is measured by the part that scrolls and not by the window: 80% of 300 is 240.
  expect(await read(top)).toBe(240);
  const turned = await act('scroll_at', { x: 100, y: 100, direction: 'down', magnitude: 100 });
  expect(turned.metadata).not.toHaveProperty('note');
  // The wheel adds its 72 pixels to the 240 from before.
  expect(await read(top)).toBe(312);
});

test('the wheel turns over the element that is meant, also in a frame, and where the page listens to it', async () => {
  const { act, read, state } = await openFixture(`
    <ul data-part aria-label="Log" style="height: 100px; overflow: auto">${'<li>line</li>'.repeat(50)}</ul>
    <div id="map" style="height: 100px" onwheel="event.preventDefault(); this.dataset.zoom = event.deltaY">Map</div>
    <iframe title="Frame" srcdoc="${tall.replaceAll('"', '&quot;')}" style="width: 300px; height: 200px"></iframe>`);
  await act('scroll_at', { ref: refOf(state, 'list "Log"'), direction: 'down', magnitude: 50 });
  expect(await read(positions)).toEqual([0, 0, 36]);
  // The list has nothing to scroll sideways, so a turn to the left moves nothing and is reported
  // as the end.
  const ended = await act('scroll_at', { ref: refOf(state, 'list "Log"'), direction: 'left' });
  expect(ended.metadata?.note).toMatch(/end is reached/);

  const [x, y] = await read(
    'const b = document.querySelector("#map").getBoundingClientRect(); return [b.x + 20, b.y + 20]',
  );
  // Pixels are turned into thousandths of the window, 1.28 pixels each across and 0.72 down.
  const onMap = await act('scroll_at', { x: x / 1.28, y: y / 0.72, direction: 'down' });
  // The map cancels the scrolling and nothing moves, yet the page has used the wheel, so there
  // must be no note about an end.
  expect(onMap.metadata).not.toHaveProperty('note');
  // Without a magnitude the wheel turns by 360 pixels, half the height of the window, and the
  // frame below moves just as far.
  expect(await read('document.querySelector("#map").dataset.zoom')).toBe('360');

  const inFrame = await act('scroll_at', { ref: refOf(await act('snapshot'), 'iframe'), direction: 'down' });
  expect(inFrame.metadata).not.toHaveProperty('note');
  expect(await read('document.querySelector("iframe").contentWindow.scrollY')).toBe(360);
});

test('a list that loads more at its end is followed, but not for ever', async () => {
  const { act } = stand.openSession();
  await act('navigate', { url: '/obstacles/endless' });
  const bottom = await act('scroll_to_bottom');
  // The list grows whenever its end is reached, so only the limit of 10 rounds ends this action.
  expect(bottom.metadata?.note).toMatch(/grew each of the 10 times/);
  const { metadata } = await act('run_js', { code: 'document.querySelectorAll("ol li").length' });
  // The number of entries shows that the scrolling really made the list load more.
  expect(Number(metadata?.jsResult?.value)).toBeGreaterThanOrEqual(200);
});
