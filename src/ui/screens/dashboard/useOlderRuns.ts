import { appStore, loadRunsAction, planRunsOf } from '@zorvanta/platform';
import { isDecisive, runVerdict, type TestPlanRecord, type TestPlanV2Run } from '@zorvanta/shared-types';
import { atom, useAtomValue } from 'jotai';
import { useEffect, useMemo } from 'react';

/** Enough to come to a verdict behind a row of runs that had none. */
const OF_EACH = 50;

/** Runs of the plans whose last verdict is older than all `runs`. Absent until they are known. */
export function useOlderRuns(
  plans: readonly TestPlanRecord[] = [],
  runs: readonly TestPlanV2Run[] = [],
  isTruncated: boolean,
): readonly TestPlanV2Run[] | undefined {
  const wanted = useMemo(() => {
    if (!isTruncated) return '';
    const judged = new Set(
      runs.filter(run => isDecisive(runVerdict(run))).map(({ testPlanId }) => testPlanId),
    );
    return JSON.stringify(plans.map(({ id }) => id).filter(id => !judged.has(id)));
  }, [plans, runs, isTruncated]);
  const planIds = useMemo<string[]>(() => (wanted ? JSON.parse(wanted) : []), [wanted]);
  useEffect(() => {
    let isWanted = true;
    const load = async () => {
      for (const testPlanId of planIds) {
        if (isWanted) await appStore.set(loadRunsAction, { testPlanId, limit: OF_EACH });
      }
    };
    void load();
    return () => {
      isWanted = false;
    };
  }, [planIds]);
  const older = useMemo(
    () =>
      atom(get => {
        const lists = planIds.map(id => get(planRunsOf(id)).runs);
        return lists.every(list => list !== undefined) ? lists.flat() : undefined;
      }),
    [planIds],
  );
  return useAtomValue(older);
}
