import { isDataKept, surfaceOf } from '../../runtime/startState.ts';
import type { PlanRun } from '../planRun.ts';
import type { Stage } from './report.ts';
import { failuresIn } from './rulings.ts';

/** On a phone where the app is not emptied before each run, the entries of earlier ones are still there. */
export const keepsData = ({ session }: Pick<PlanRun, 'session'>): boolean =>
  surfaceOf(session).isMobile && isDataKept(session.config.mobileConfig ?? {});

/** They may be all that fails this one. */
export const tellKeptData: Stage = ({ run, steps }) => {
  if (!keepsData(run)) return;
  const failed = steps.find(({ facts, reported }) => facts.isVerify && reported === 'failed');
  if (failed) failed.note = [failed.note || failuresIn(failed), KEPT].join(' ');
};

const KEPT =
  'This phone keeps what the app has stored. If an earlier entry is behind this, delete it, or name the app in the project settings and let it be reinstalled before each test run.';
