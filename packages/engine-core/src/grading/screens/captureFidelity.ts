import type { CaptureMode } from '@zorvanta/shared-types';

/** Page heights in CSS pixels, measured before the capture. */
export interface PageGeometry {
  viewportH: number;
  /** The larger scroll height of the scrolling element and the body. */
  documentH: number;
  /** The largest scroll height of a visible scroll container inside the page. */
  innerContainerH: number;
  /** Device pixels for each CSS pixel; 0 when unknown. */
  dpr: number;
}

export type CaptureNeed = 'document_full' | 'inner_scroll' | 'viewport_only';

/** Rounding makes the measured heights of a page that fits differ by a few pixels. */
const CAPTURE_HEIGHT_TOLERANCE_PX = 4;

export function classifyCaptureNeed(
  geometry: PageGeometry,
  tolerancePx = CAPTURE_HEIGHT_TOLERANCE_PX,
): CaptureNeed {
  const fittingH = geometry.viewportH + tolerancePx;
  if (geometry.documentH > fittingH) return 'document_full';
  return geometry.innerContainerH > fittingH ? 'inner_scroll' : 'viewport_only';
}

/** Whether a full-page screenshot shows no more than the viewport of a page that is taller. */
export function capturedFullPageIsDegraded(
  capturedHeightPx: number,
  geometry: PageGeometry,
  tolerancePx = CAPTURE_HEIGHT_TOLERANCE_PX,
): boolean {
  if (!(capturedHeightPx > 0) || classifyCaptureNeed(geometry, tolerancePx) === 'viewport_only') return false;
  const capturedH = capturedHeightPx / (geometry.dpr > 0 ? geometry.dpr : 1);
  return capturedH <= geometry.viewportH + tolerancePx;
}

const WHOLE_PAGE_MODES: ReadonlySet<string | undefined> = new Set<CaptureMode>([
  'document_full',
  'cdp_full',
  'scroll_stitch',
]);

/** Whether something missing from the picture is missing from the page. Only a picture of the whole page shows that. */
export function captureModeGroundsAbsence(mode?: string): boolean {
  return WHOLE_PAGE_MODES.has(mode);
}
