// When a later run settles an earlier failure. Lists of runs ask this as well, and the window's first page is among them:
// nothing here may need a model.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { areInOnePlace } from './runsInWords.ts';

/** Also where one of the two is unknown, as of older runs. */
export const areInOneSize = (layout: string | undefined, other: string | undefined): boolean =>
  !layout || !other || layout === other;

type RunPlace = Pick<TestPlanV2Run, 'place' | 'layout'>;

/**
 * Whether a failure is over when a later run passes. What passes on staging, or in the size of a phone, may still be broken in
 * the app itself, which begins at `ownUrl`. What has failed on a preview, which may be gone by now, is settled by a pass
 * anywhere.
 */
export const canSettle = (later: RunPlace, failure: RunPlace, ownUrl: string | undefined): boolean =>
  areInOneSize(failure.layout, later.layout) &&
  (areInOnePlace(failure.place, later.place) || !areInOnePlace(failure.place, ownUrl));
