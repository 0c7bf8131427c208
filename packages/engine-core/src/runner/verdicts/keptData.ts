import { isReinstalled } from '@zorvanta/shared-types';
import { surfaceOf } from '../../runtime/startState.ts';
import type { Stage } from './report.ts';

/** On a phone that keeps an app's data, the entries of an earlier run may be all that fails this one. */
export const tellKeptData: Stage = ({ run: { session }, steps }) => {
  if (!surfaceOf(session).isMobile || isReinstalled(session.config.mobileConfig ?? {})) return;
  const failed = steps.find(({ facts, reported }) => facts.isVerify && reported === 'failed');
  if (failed) failed.note = [failed.note, KEPT].filter(Boolean).join(' ');
};

const KEPT =
  'This phone keeps what the app has stored. If an earlier entry is behind this, delete it, or let the project reinstall the app before each test run.';
