import type { Page } from 'playwright-core';
import type { Pane } from '../../inPage/capture/scrollPanes.ts';
import { askPage } from '../pageTools.ts';
import { takePicture } from './picture.ts';
import { type Picture, readPng, writePng } from './png.ts';

const MOST_STEPS = 60;

/**
 * One picture of a page whose content scrolls in a part of the window: the window, with that part at its full height.
 * Nothing when the part cannot be scrolled through, or is higher than the limit in CSS pixels.
 */
export async function stitchPane(page: Page, limit: number): Promise<Buffer | undefined> {
  const pane = await askPage(page, 'openPane', limit);
  if (!pane || pane.contentHeight > limit) return undefined;
  const { contentHeight } = pane;
  const window = await look(page);
  const scale = window.width / (page.viewportSize()?.width ?? window.width);
  const whole = stretch(window, pane, scale);

  // Down to here the content is on the picture.
  let done = 0;
  // Bars that stay at the upper edge hide the first rows, so what comes next is brought below them.
  let barHeight = 0;
  for (let step = 0; step < MOST_STEPS && done < contentHeight; step += 1) {
    const view = await askPage(page, 'scrollPane', done - barHeight);
    if (!view || view.contentHeight > contentHeight + 1) return undefined;
    const { offset, coveredTop, coveredBottom } = view;
    if (offset > 0 && offset + coveredTop > done + 1) {
      if (coveredTop <= barHeight) return undefined;
      barHeight = coveredTop;
      continue;
    }
    const isLast = offset + pane.height >= contentHeight - 1;
    const end = isLast ? contentHeight : offset + pane.height - coveredBottom;
    copyRows(await look(page), whole, pane, { from: done, to: end, offset, scale });
    done = end;
  }
  return done < contentHeight ? undefined : writePng(whole);
}

const look = async (page: Page): Promise<Picture> => readPng(Buffer.from(await takePicture(page), 'base64'));

/** The window with room for the whole pane. Beside the new rows the last one above them is repeated. */
function stretch(window: Picture, pane: Pane, scale: number): Picture {
  const stride = window.width * window.channels;
  const edge = Math.round((pane.top + pane.height) * scale);
  const added = Math.round((pane.contentHeight - pane.height) * scale);
  const pixels = Buffer.alloc(stride * (window.height + added));
  window.pixels.copy(pixels, 0, 0, edge * stride);
  for (let row = edge; row < edge + added; row += 1)
    window.pixels.copy(pixels, row * stride, (edge - 1) * stride, edge * stride);
  window.pixels.copy(pixels, (edge + added) * stride, edge * stride);
  return { ...window, height: window.height + added, pixels };
}

interface Rows {
  /** In CSS pixels of the pane's content. */
  from: number;
  to: number;
  /** How far the pane is scrolled. */
  offset: number;
  scale: number;
}

function copyRows(window: Picture, whole: Picture, pane: Pane, { from, to, offset, scale }: Rows): void {
  const stride = window.width * window.channels;
  const left = Math.round(pane.left * scale) * window.channels;
  const right = Math.round((pane.left + pane.width) * scale) * window.channels;
  const shift = Math.round(offset * scale);
  const end = Math.round((pane.top + to) * scale);
  for (let row = Math.round((pane.top + from) * scale); row < end; row += 1) {
    const source = (row - shift) * stride;
    window.pixels.copy(whole.pixels, row * stride + left, source + left, source + right);
  }
}
