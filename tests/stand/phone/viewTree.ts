/*
 * Turns what a page shows into the XML of an Android view hierarchy. describeScreen measures the
 * visible part of the page, readFrame gathers the views of the main frame and then those of its
 * child frames, and the collected list is written out flat inside two wrapping nodes. Boxes stay
 * in CSS pixels, counted from the main page's corner, until a node is written; only there do they
 * become pixels of the picture.
 */
import type { Frame, Page } from 'playwright-core';
import { attributes, html } from '../site/html.ts';
import { readContentBox, readViews } from './views.ts';

/** In CSS pixels, as pages measure. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

type Corner = Pick<Box, 'left' | 'top'>;

export interface View extends Box {
  type: string;
  text: string;
  label?: string;
  hint?: string;
  id?: string;
  states: string[];
}

const STATES = [
  'checkable',
  'checked',
  'clickable',
  'enabled',
  'focusable',
  'focused',
  'scrollable',
  'long-clickable',
  'password',
  'selected',
];

interface Owner {
  name: string;
  /** Shows views of the system, and no page. */
  isNative: boolean;
  isBrowser: boolean;
}

/** What is on the screen, as Android's own inspector writes it: boxes in pixels of the picture. */
export async function describeScreen(
  page: Page,
  { name: appPackage, isNative, isBrowser }: Owner,
  density: number,
): Promise<string> {
  const { zoom, left, top, width, height, title, isLong } = await page.evaluate(() => {
    // The visual viewport is what a pinch zoom leaves in sight, and its offsets count from the
    // same corner as the boxes that elements report.
    const { scale, offsetLeft, offsetTop, width, height } = visualViewport!;
    const isLong = document.documentElement.scrollHeight > innerHeight;
    return { zoom: scale, left: offsetLeft, top: offsetTop, width, height, title: document.title, isLong };
  });
  const screen: Box = { left, top, right: left + width, bottom: top + height };
  // With a zoom of 2, a density of 3 and a screen that starts at 10, a box edge at 15 lands on (15
  // - 10) * 2 * 3 = 30.
  const pixels = (css: number, from: number) => Math.round((css - from) * zoom * density);
  // Writes the opening tag only, so whoever calls it must add the closing one.
  const open = ({ type, text, label = '', hint = '', id = '', states, ...box }: View, index: number) =>
    html`<node${attributes({
      index: String(index),
      text,
      'resource-id': id,
      class: `android.${type}`,
      package: appPackage,
      'content-desc': label,
      ...Object.fromEntries(STATES.map(state => [state, String(states.includes(state))])),
      bounds: `[${pixels(box.left, left)},${pixels(box.top, top)}][${pixels(box.right, left)},${pixels(box.bottom, top)}]`,
      hint,
    })}>`.text;
  const frame = { ...screen, text: '', states: ['enabled'] };
  const views = await readFrame(page.mainFrame(), { left: 0, top: 0 }, screen);
  const bar = {
    ...{ ...frame, bottom: screen.top + 1, type: 'widget.EditText' },
    ...{ text: page.url().replace(/^https?:\/\//, ''), id: `${appPackage}:id/url_bar` },
  };
  const parts = views.map((view, index) => {
    // Links in the system's own views are texts that take taps.
    const type = isNative && view.type === 'view.View' ? 'widget.TextView' : view.type;
    return `${open({ ...view, type }, index)}</node>`;
  });
  // The FrameLayout and the ScrollView or WebView stay open around the parts, and the last entry
  // closes both. The address bar closes itself, which makes it a sibling of the web view.
  return [
    `<?xml version='1.0' encoding='UTF-8' standalone='yes' ?><hierarchy rotation="${width > height ? 1 : 0}">`,
    open({ ...frame, type: 'widget.FrameLayout' }, 0),
    isBrowser ? `${open(bar, 0)}</node>` : '',
    isNative
      ? open({ ...frame, type: 'widget.ScrollView' }, 0)
      : open(
          {
            ...frame,
            type: 'webkit.WebView',
            text: title,
            states: ['enabled', ...(isLong ? ['scrollable'] : [])],
          },
          0,
        ),
    ...parts,
    '</node></node></hierarchy>',
  ].join('');
}

/** The frame's views, then those of the frames in it, all counted from the page's corner, where `corner` is the frame's. */
async function readFrame(frame: Frame, corner: Corner, visible: Box): Promise<View[]> {
  // readViews measures from the frame's own corner, so the visible box is moved there first and
  // the views are moved back on return.
  const views = await frame.evaluate(readViews, shift(visible, { left: -corner.left, top: -corner.top }));
  const inner = await Promise.all(
    frame.childFrames().map(async child => {
      const owner = await child.frameElement();
      const box = shift(await owner.evaluate(readContentBox), corner);
      const seen = overlap(box, visible);
      // A frame wholly out of sight is not read, and neither are the frames in it.
      return seen ? readFrame(child, box, seen) : [];
    }),
  );
  return [...views.map(view => ({ ...view, ...shift(view, corner) })), ...inner.flat()];
}

function shift(box: Box, { left, top }: Corner): Box {
  return {
    left: box.left + left,
    top: box.top + top,
    right: box.right + left,
    bottom: box.bottom + top,
  };
}

function overlap(one: Box, other: Box): Box | undefined {
  const both = {
    left: Math.max(one.left, other.left),
    top: Math.max(one.top, other.top),
    right: Math.min(one.right, other.right),
    bottom: Math.min(one.bottom, other.bottom),
  };
  // Boxes that only touch have no overlap: a right edge of 100 against a left edge of 100 gives
  // undefined.
  return both.right > both.left && both.bottom > both.top ? both : undefined;
}
