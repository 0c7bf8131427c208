import { displayedStepStatus, type TestPlanV2Run } from '@zorvanta/shared-types';
import { getPlatform } from '../services/platformServices.ts';

/**
 * Earlier versions wrote "blocked by an issue" of every run that ended without a verdict, also after a question, at a
 * limit or on a slow site. Their rows do not carry the steps yet.
 */
const isDoubtful = ({ status, terminationReason, stepResults = [] }: TestPlanV2Run): boolean =>
  status === 'blocked' &&
  terminationReason === 'blocked_by_issue' &&
  stepResults.every(result => !result.step && displayedStepStatus(result) !== 'failed');

/** As the run would be written today: only what it has said tells whether it had reported anything. */
export function withReasonOfBlock(run: TestPlanV2Run): TestPlanV2Run {
  const { messages } = run;
  if (!isDoubtful(run) || !messages?.length) return run;
  const hasReported = messages.some(({ actionName }) => actionName === 'report_issue');
  return hasReported ? run : { ...run, terminationReason: 'supervisor_halted' };
}

/** For lists, which come without messages. Such runs are few, and only theirs are read. */
export const withReasonsOfBlocks = (runs: readonly TestPlanV2Run[]): Promise<TestPlanV2Run[]> =>
  Promise.all(
    runs.map(async run => {
      if (!isDoubtful(run)) return run;
      const whole = await getPlatform()
        .data.testPlanRuns.get(run.id)
        .catch(() => null);
      return whole ? { ...run, terminationReason: withReasonOfBlock(whole).terminationReason } : run;
    }),
  );
