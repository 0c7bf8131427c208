/*
 * Deletes a test plan at once but holds its files back until the web service has decided about the
 * deletion. The deletion notes the whole record in a durable list under the plan's id, and
 * releaseDeletedPlans works that list off, now or in a later call. An entry stays there while a
 * change to the plan is waiting or when an attempt fails.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { postUserActivity } from '../bridge/activityReports.ts';
import { forgetUnsentMessages } from '../chats/sending/outgoingMessages.ts';
import { deletedPlanTitlesAtom } from '../projects/deletedPlans.ts';
import { planDraftsAtom } from '../projects/planDrafts.ts';
import { releasePlanFiles } from '../projects/planFiles.ts';
import { testPlansAtom, testPlansErrorAtom } from '../projects/testPlans.ts';
import { stopPlanRun } from '../runs/planRuns.ts';
import { removeRunners } from '../runs/runnerRegistry.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom } from '../state/durableRecords.ts';
import { showingFailure } from '../state/projectRecords.ts';
import { dropFromProject } from '../state/recordLists.ts';
import { isChangeWaiting, noteNews } from './outbox.ts';

export interface TestPlanRef {
  projectId: string;
  testPlanId: string;
}

/** By id: their files are still there. A plan that the web service keeps all the same needs them. */
const deletedPlansAtom = durableRecordsAtom<TestPlanRecord>('deletedPlans');

/** For whenever the web service may have decided. Never fails. */
export async function releaseDeletedPlans(): Promise<void> {
  for (const [id, plan] of Object.entries(appStore.get(deletedPlansAtom))) {
    try {
      // While the change still waits, the service has decided nothing, so the entry stays for the
      // next call.
      if (!plan || (await isChangeWaiting('test-plans', id))) continue;
      // Asks past the cache, which may not know what the service decided. If the plan is still
      // there, its files stay too; the entry goes in both cases, because the matter is settled.
      if (!(await getPlatform().data.testPlans.get(id, { bypassCache: true }))) await releasePlanFiles(plan);
      // Takes out this one id from the list as it is now: others may have been added during the
      // awaits above.
      appStore.set(deletedPlansAtom, ({ [id]: _done, ...others }) => others);
    } catch (error) {
      console.warn('[deleteTestPlan] The files of a deleted plan are still there:', error);
    }
  }
}

export const deleteTestPlan = atom(null, async (_get, set, { projectId, testPlanId }: TestPlanRef) => {
  const { testPlans } = getPlatform().data;
  await showingFailure(set, testPlansErrorAtom, 'Failed to delete test plan', async () => {
    // Read before the deletion, because the title and the files can't be learned from the record
    // afterwards. Without a record, neither is noted.
    const plan = await testPlans.get(testPlanId);
    // Nobody could stop its run any more, whoever has started it.
    await stopPlanRun(testPlanId);
    await removeRunners(session => session.testPlanId === testPlanId);
    await testPlans.delete(testPlanId);
    if (plan) {
      set(deletedPlanTitlesAtom, all => ({
        ...all,
        [projectId]: { ...all[projectId], [testPlanId]: plan.title },
      }));
    }
    if (plan) set(deletedPlansAtom, plans => ({ ...plans, [testPlanId]: plan }));
    // Has to come after the note above, as it goes through that list. Nobody waits for it, and it
    // catches its own failures.
    void releaseDeletedPlans();
  });
  postUserActivity('test_plan_deleted', projectId, { testPlanId });
  set(testPlansAtom, lists => dropFromProject(lists, projectId, testPlanId));
  set(planDraftsAtom, ({ [testPlanId]: _gone, ...others }) => others);
  forgetUnsentMessages([testPlanId]);
  noteNews();
});
