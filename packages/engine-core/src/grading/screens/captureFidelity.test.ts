/*
 * Runs several page shapes through the choice of capture and the test for a cut-off full-page
 * picture, then sorts capture modes by whether they show the whole page.
 */
import { expect, test } from 'vitest';
import {
  capturedFullPageIsDegraded,
  captureModeGroundsAbsence,
  classifyCaptureNeed,
} from './captureFidelity.ts';

const page = (documentH: number, innerContainerH = 0, dpr = 2) => ({
  viewportH: 800,
  documentH,
  innerContainerH,
  dpr,
});

// At ratio 2, 1600 pixels are 800 CSS pixels, within 800 + 4, so a taller page counts as cut off.
// Ratio 0 is taken as 1, and 1600 exceeds 804.
test.each([
  ['a tall document', page(3000), 'document_full', true],
  ['a page that fits but for rounding', page(803), 'viewport_only', false],
  ['a list that scrolls inside the page', page(800, 2000), 'inner_scroll', true],
  ['an unknown pixel ratio', page(3000, 0, 0), 'document_full', false],
] as const)('%s, captured 1600 pixels high', (_, geometry, need, isDegraded) => {
  expect(classifyCaptureNeed(geometry)).toBe(need);
  expect(capturedFullPageIsDegraded(1600, geometry)).toBe(isDegraded);
});

test('a picture of the viewport, or of nobody knows what, never proves that something is missing', () => {
  const modes = ['document_full', 'cdp_full', 'scroll_stitch', 'viewport_degraded', 'new_mode', undefined];
  expect(modes.filter(captureModeGroundsAbsence)).toEqual(['document_full', 'cdp_full', 'scroll_stitch']);
});
