import type { Page } from 'playwright-core';
import type { EnvState } from '../../contracts/browserService.ts';
import { capturedFullPageIsDegraded, classifyCaptureNeed } from '../../grading/screens/captureFidelity.ts';
import type { PageExtent } from '../../inPage/capture/scrollPanes.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { showsPdf, waitUntilDrawn } from './pdf.ts';
import { devToolsOf, takePicture } from './picture.ts';
import { stitchPane } from './stitchPane.ts';

export type FullPicture = Required<Pick<EnvState, 'screenshot' | 'captureMode'>>;

/** Models take no larger pictures. */
const LONGEST_SIDE_PX = 8000;
/** Text that is smaller cannot be read. */
const SMALLEST_SCALE = 0.5;

/** One picture of all that one can scroll to, and how it came about. The page ends up scrolled as it was. */
export async function fullPageScreenshot(session: BrowserSession): Promise<FullPicture> {
  const { page } = session;
  if (await showsPdf(page)) {
    await waitUntilDrawn(session);
    return { screenshot: await takePicture(page), captureMode: 'viewport_degraded' };
  }
  try {
    await askPage(page, 'hideClickMark').catch(() => {});
    await askPage(page, 'openDocument', LONGEST_SIDE_PX / SMALLEST_SCALE).catch(() => {});
    const extent = await measureFullPageGeometry(session);
    for (const way of waysToPicture(extent)) {
      const picture = await way(page, extent).catch(() => undefined);
      if (picture && !capturedFullPageIsDegraded(heightOf(picture.screenshot), extent)) return picture;
    }
    session.note('The picture shows only the beginning of the page. Scroll to see the rest.');
    return { screenshot: await pictureOfBeginning(page, extent), captureMode: 'viewport_degraded' };
  } finally {
    await askPage(page, 'putScrollBack').catch(() => {});
  }
}

type Way = (page: Page, extent: PageExtent) => Promise<FullPicture | undefined>;

/** Pieces leave the page as it is, but show only one scrolled part of it. A higher window shows all, and is noticed. */
function waysToPicture(extent: PageExtent): Way[] {
  const panes = extent.tallPanes > 1 ? [inHigherWindow] : [inPieces, inHigherWindow];
  return classifyCaptureNeed(extent) === 'inner_scroll' ? panes : [asDocument, ...panes];
}

/** An unknown page counts as higher than its window, so that no picture of it passes for the whole. */
export async function measureFullPageGeometry(
  { page }: Pick<BrowserSession, 'page'>,
  paneHeight?: number,
): Promise<PageExtent> {
  try {
    return await askPage(page, 'measurePage', paneHeight);
  } catch {
    const viewportH = page.viewportSize()?.height ?? 0;
    return { viewportH, documentH: viewportH + 5, innerContainerH: 0, dpr: 1, tallPanes: 0, hiddenH: 0 };
  }
}

const asDocument: Way = async (page, { dpr }) => {
  const devTools = await devToolsOf(page);
  const { width, height } = (await devTools.send('Page.getLayoutMetrics')).cssContentSize;
  const scale = Math.min(1, LONGEST_SIDE_PX / (Math.max(width, height) * dpr));
  if (scale < SMALLEST_SCALE) return undefined;
  const clip = { x: 0, y: 0, width, height, scale };
  return {
    screenshot: await takePicture(page, { clip, captureBeyondViewport: true }),
    captureMode: 'document_full',
  };
};

const inPieces: Way = async (page, { dpr }) => {
  const stitched = await stitchPane(page, LONGEST_SIDE_PX / dpr);
  return stitched && { screenshot: stitched.toString('base64'), captureMode: 'scroll_stitch' };
};

const inHigherWindow: Way = async (page, { viewportH, hiddenH, documentH, dpr }) => {
  const size = page.viewportSize();
  const height = Math.max(documentH, viewportH + hiddenH);
  if (!size || height * dpr > LONGEST_SIDE_PX) return undefined;
  await page.setViewportSize({ ...size, height });
  try {
    const stretched = await measureFullPageGeometry({ page }, viewportH);
    if (stretched.tallPanes > 0) return undefined;
    return { screenshot: await takePicture(page), captureMode: 'cdp_full' };
  } finally {
    await page.setViewportSize(size);
  }
};

/** More than the window where that is possible, but no more than can be read. */
function pictureOfBeginning(page: Page, { documentH, viewportH, dpr }: PageExtent): Promise<string> {
  const { width } = page.viewportSize() ?? { width: 1280 };
  const height = Math.min(documentH, LONGEST_SIDE_PX / dpr);
  if (height <= viewportH) return takePicture(page);
  return takePicture(page, { clip: { x: 0, y: 0, width, height, scale: 1 }, captureBeyondViewport: true });
}

/** Where every PNG tells it. */
const heightOf = (png: string): number => Buffer.from(png.slice(0, 32), 'base64').readUInt32BE(20);
