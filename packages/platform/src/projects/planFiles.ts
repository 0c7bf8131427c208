// The files of upload steps. They came with a chat, and stay for as long as a plan needs them.
import { isProjectFileAsset, type TestPlanRecord } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getPlatform } from '../services/platformServices.ts';

const refOf = ({ id }: TestPlanRecord): string => `testPlan:${id}`;

/** Without those that the project keeps for all its plans. */
const filesOf = ({ steps }: TestPlanRecord): string[] => {
  const assets = steps.flatMap(({ fileAssets = [] }) => fileAssets);
  return [...new Set(assets.filter(asset => !isProjectFileAsset(asset)).map(({ storedPath }) => storedPath))];
};

/** Without this, the files would go when the chat is archived. */
export function keepPlanFiles(plan: TestPlanRecord): void {
  const attachments = getDesktopApi()?.attachments;
  for (const file of filesOf(plan)) {
    attachments?.addRef(file, refOf(plan)).catch((error: unknown) => {
      console.warn('[planFiles] Failed to keep a file:', error);
    });
  }
}

/** For a plan that is gone. */
export async function releasePlanFiles(plan: TestPlanRecord): Promise<void> {
  const host = getDesktopApi();
  const files = filesOf(plan);
  if (!host || files.length === 0) return;
  await Promise.all(files.map(file => host.attachments.removeRef(file, refOf(plan))));
  // Only now the host can tell what nothing uses any more.
  if (plan.sourceSessionId) await host.attachments.deleteUnreferenced(plan.sourceSessionId);
  // Older plans keep theirs in another place, by bare names, and no record tells who uses them.
  const others = await getPlatform().data.testPlans.list({ projectId: plan.projectId });
  const used = new Set(others.flatMap(filesOf));
  const unused = files.filter(file => !/[\\/]/.test(file) && !used.has(file));
  if (unused.length > 0) await host.testAssetStorage.deleteMultiple(unused);
}
