import { atom } from 'jotai';
import { postUserActivity } from '../bridge/activityReports.ts';
import { forgetUnsentMessages } from '../chats/outgoingMessages.ts';
import { deletedPlanTitlesAtom } from '../projects/deletedPlans.ts';
import { planDraftsAtom } from '../projects/planDrafts.ts';
import { releasePlanFiles } from '../projects/planFiles.ts';
import { testPlansAtom, testPlansErrorAtom } from '../projects/testPlans.ts';
import { stopPlanRun } from '../runs/planRuns.ts';
import { removeRunners } from '../runs/runnerRegistry.ts';
import { getPlatform } from '../services/platformServices.ts';
import { showingFailure } from '../state/projectRecords.ts';
import { dropFromProject } from '../state/recordLists.ts';

export interface TestPlanRef {
  projectId: string;
  testPlanId: string;
}

export const deleteTestPlan = atom(null, async (_get, set, { projectId, testPlanId }: TestPlanRef) => {
  const { testPlans } = getPlatform().data;
  await showingFailure(set, testPlansErrorAtom, 'Failed to delete test plan', async () => {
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
    // Its files go last: a plan that could not be deleted still needs them.
    if (plan) {
      releasePlanFiles(plan).catch((error: unknown) =>
        console.warn('[deleteTestPlan] Failed to clean up files:', error),
      );
    }
  });
  postUserActivity('test_plan_deleted', projectId, { testPlanId });
  set(testPlansAtom, lists => dropFromProject(lists, projectId, testPlanId));
  set(planDraftsAtom, ({ [testPlanId]: _gone, ...others }) => others);
  forgetUnsentMessages([testPlanId]);
});
