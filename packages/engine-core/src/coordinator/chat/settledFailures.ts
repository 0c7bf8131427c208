// When a later run settles an earlier failure. Lists of runs ask this as well, and the window's first page is among them:
// nothing here may need a model.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { areInOnePlace, hostOf } from './runsInWords.ts';

/** Also where one of the two is unknown, as of older runs. */
export const areInOneSize = (layout: string | undefined, other: string | undefined): boolean =>
  !layout || !other || layout === other;

type RunPlace = Pick<TestPlanV2Run, 'place' | 'layout'>;

/**
 * Whether a failure is over when a later run passes. That does at `home`, where what is to be released stands. What passes on any
 * other server, or in the size of a phone, may still be broken in the app itself, which begins at `ownUrl`. What has failed on a
 * preview, which may be gone by now, is settled by a pass anywhere.
 */
export const canSettle = (
  later: RunPlace,
  failure: RunPlace,
  ownUrl: string | undefined,
  home = ownUrl,
): boolean =>
  areInOneSize(failure.layout, later.layout) &&
  (areInOnePlace(failure.place, later.place) ||
    hostOf(later.place) === hostOf(home) ||
    ![ownUrl, home].some(url => areInOnePlace(failure.place, url)));

interface DatedRun extends RunPlace {
  createdAt: number;
}

/** Whether a later one of `runs` speaks for the plan. All of them have come to a verdict. */
export const isOver = (
  failure: DatedRun,
  runs: readonly DatedRun[],
  ownUrl: string | undefined,
  home?: string,
): boolean =>
  runs.some(later => later.createdAt > failure.createdAt && canSettle(later, failure, ownUrl, home));
