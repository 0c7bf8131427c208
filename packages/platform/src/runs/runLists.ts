// The runs of a plan and of a project, for the screens that show many of them.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { atom, type Getter, type Setter } from 'jotai';
import { compareNewestFirst } from '../bridge/webClient.ts';
import { getPlatform } from '../services/platformServices.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { failureText } from '../state/failureText.ts';
import { mergeListed } from '../state/recordLists.ts';
import { noteVerdict } from './lastVerdicts.ts';
import { withReasonsOfBlocks } from './oldBlocks.ts';

export interface RunList {
  /** Newest first, without their messages. Absent until they were read once; then they stay, whatever fails. */
  runs?: readonly TestPlanV2Run[];
  /** When it was last known to be complete. */
  asOf: number;
  /** Why it could not be read the last time, in words for the user. */
  failure?: string;
}

const UNREAD: RunList = { asOf: 0 };

/** Of one plan. Runs of this window appear in it by themselves, and so in the next one. */
export const planRunsOf = atomPerKey((_testPlanId: string) => atom(UNREAD));

/** Of all plans of a project, those that are deleted too. */
export const projectRunsOf = atomPerKey((_projectId: string) => atom(UNREAD));

type RunListAtom = ReturnType<typeof planRunsOf>;

/** Which list, and how many runs of it at most. */
export type WantedRuns = ({ testPlanId: string } | { projectId: string }) & { limit: number };

/** Never fails: what went wrong stands in the list. */
export const loadRunsAction = atom(null, async (get, set, wanted: WantedRuns): Promise<void> => {
  const { limit, ...owner } = wanted;
  const list = 'testPlanId' in owner ? planRunsOf(owner.testPlanId) : projectRunsOf(owner.projectId);
  const before = get(list).runs ?? [];
  try {
    const listed = await getPlatform().data.testPlanRuns.list({ ...owner, limit: String(limit) });
    const read = await withReasonsOfBlocks(listed);
    for (const run of read) noteVerdict(get, set, run);
    const runs = mergeListed(read, [...before], [...(get(list).runs ?? [])]).sort(compareNewestFirst);
    set(list, { runs, asOf: Date.now() });
  } catch (error) {
    console.error('[runs] They could not be read:', error);
    set(list, shown => ({ ...shown, failure: failureText(error, 'The runs could not be read') }));
  }
});

/** Takes a run as it stands into the lists that are shown. */
export function putRunInLists(get: Getter, set: Setter, { messages: _, ...run }: TestPlanV2Run): void {
  const put = (list: RunListAtom) => {
    const { runs } = get(list);
    if (!runs) return;
    const others = runs.filter(({ id }) => id !== run.id);
    set(list, shown => ({ ...shown, runs: [run, ...others].sort(compareNewestFirst), asOf: Date.now() }));
  };
  put(planRunsOf(run.testPlanId));
  put(projectRunsOf(run.projectId));
}
