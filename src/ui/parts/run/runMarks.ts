// How each verdict looks beside a run.
import type { RunVerdict } from '@zorvanta/shared-types';

/** "warning": somebody should look; "stopped": no verdict, as the user wanted it. */
export type RunMark = 'running' | 'passed' | 'failed' | 'warning' | 'stopped';

export const VERDICTS: Readonly<Record<RunVerdict, { label: string; letter: string; mark: RunMark }>> = {
  pass: { label: 'Passed', letter: 'P', mark: 'passed' },
  warned: { label: 'Passed with warnings', letter: 'W', mark: 'warning' },
  fail: { label: 'Failed', letter: 'F', mark: 'failed' },
  inconclusive: { label: 'Inconclusive', letter: 'I', mark: 'warning' },
  infra: { label: 'Broke off', letter: 'E', mark: 'warning' },
  excluded: { label: 'Cancelled', letter: 'C', mark: 'stopped' },
  running: { label: 'Running', letter: 'R', mark: 'running' },
};
